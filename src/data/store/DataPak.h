// The device's one pack store. Where it is off, everything is as if it were empty, and nothing is written.
#pragma once

#include "data/store/DataPaths.h"
#include "data/store/PackStore.h"

namespace Velmora::World {

class DataPak {
  public:
    // On phones, and elsewhere with the start word "-pak". Decided once, like the folder: the word after
    // "-pakroot", else "paks" in the app's own folder.
    static bool On();
    static std::string Root();
    static std::optional<std::string> Group(std::string_view path) { return PackGroup(path); }
    static void Prepare() { Store(); }

    static bool Has(std::string_view path) { return SizeOf(path) >= 0; }
    static std::int64_t SizeOf(std::string_view path) { return Store() ? Store()->SizeOf(path) : -1; }
    static bool AnyGroup(std::string_view prefix) { return Store() && Store()->AnyGroup(prefix); }
    static std::vector<std::string> Names(std::string_view group) {
        return Store() ? Store()->Names(group) : std::vector<std::string>{};
    }
    static bool TryRead(std::string_view path, ByteBuffer& into) {
        return Store() && Store()->Read(path, into);
    }
    static std::optional<DataStream> Open(std::string_view path) {
        return Store() ? Store()->Open(path) : std::nullopt;
    }

    static bool Write(std::string_view path, std::span<const std::uint8_t> bytes) {
        return Store() && Store()->Write(path, bytes);
    }
    static bool WriteFile(std::string_view path, const std::string& file) {
        return Store() && Store()->WriteFile(path, file);
    }
    static bool Delete(std::string_view path) { return Store() && Store()->Delete(path); }

    // ---- Upkeep, as PackStore has it

    static PackStore::Groups Flush() { return Store() ? Store()->Flush() : PackStore::Groups{}; }
    static void FlushEvery(std::int64_t milliseconds) {
        if (Store()) Store()->FlushEvery(milliseconds);
    }
    static void Reload() {
        if (Store()) Store()->Reload();
    }
    static std::int64_t Compact(const std::function<void(const std::string& group)>& stage = {}) {
        return Store() ? Store()->Compact(stage) : 0;
    }
    static int MigrateLoose(const std::string& root,
                            const std::function<void(int done, int total)>& progress = {},
                            const PackStore::IsCurrent& isCurrent = {}) {
        return Store() ? Store()->MigrateLoose(root, progress, isCurrent) : 0;
    }
    static void EnsureDirs(const std::string& root) {
        if (Store()) Store()->EnsureDirs(root);
    }
    static std::string Summary() { return Store() ? Store()->Summary() : "pak: off"; }
    static bool HasLosses() { return Store() && Store()->HasLosses(); }
    static void SettleLosses() {
        if (Store()) Store()->SettleLosses();
    }

    // None where it is off. Throws an InvalidOperationException while another client has its folder.
    static PackStore* Store();
};

}  // namespace Velmora::World
