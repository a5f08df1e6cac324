// The device's one pack store, and the short way to its files.
#pragma once

#include "data/store/PackStore.h"
#include "data/store/PathRules.h"

namespace Velmora::World {

class DataPak {
  public:
    // On phones, and elsewhere with the start word "-pak". Decided once, like the folder: the word after
    // "-pakroot", else "paks" in the app's own folder.
    static bool On();
    static std::string Root();
    // Where there is none, one that is empty and takes nothing. Throws an InvalidOperationException while
    // another client has its folder.
    static PackStore& Store();
    static void Prepare() { Store(); }
    // The same on a worker.
    static void PrepareOnWorker();

    static std::optional<std::string> Group(std::string_view path) { return PackGroup(path); }
    static bool Has(std::string_view path) { return Store().Has(path); }
    static std::int64_t SizeOf(std::string_view path) { return Store().SizeOf(path); }
    static bool AnyGroup(std::string_view prefix) { return Store().AnyGroup(prefix); }
    static std::vector<std::string> Names(std::string_view group) { return Store().Names(group); }
    static bool TryRead(std::string_view path, ByteBuffer& into) { return Store().Read(path, into); }
    static std::optional<DataStream> Open(std::string_view path) { return Store().Open(path); }
    static bool Write(std::string_view path, std::span<const std::uint8_t> bytes) {
        return Store().Write(path, bytes);
    }
    static bool WriteFile(std::string_view path, const std::string& file) {
        return Store().WriteFile(path, file);
    }
    static bool Delete(std::string_view path) { return Store().Delete(path); }
};

}  // namespace Velmora::World
