// The app's own pack store, which contains most of the game data on phones.
#pragma once

#include "data/store/PackStore.h"
#include "data/store/PathRules.h"

namespace Velmora::World {

// Any thread may call these functions.
class DataPak {
  public:
    // Whether game data is stored in packs: always on phones, elsewhere only with the start word "-pak". The
    // first call decides this for the whole run of the app.
    static bool On();
    // The folder of the packs: the one after the start word "-pakroot", or else "paks" in the app's own
    // folder. The first call decides this for the whole run of the app.
    static std::string Root();
    // The app's pack store. The first call loads the indexes of all packs. If On() is false, the store is
    // empty, and nothing can be written to it. Throws an InvalidOperationException if another process uses
    // the folder, and an IoException if the disk cannot read the packs right now; the next call then tries
    // again. At the start of the app, DataStart waits until this succeeds.
    static PackStore& Store();

    // Opens the store now, because the first call of Store may take long. The packs of damaged files count as
    // lost.
    static void Prepare(const DamagedFiles& damaged = {});

    // ---- Short forms for PackGroup and for functions of the PackStore, which are explained there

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
