#include "data/store/DataPak.h"

#include <filesystem>

#include "base/Forever.h"
#include "data/StartWords.h"
#include "platform/device/App.h"
#include "platform/device/Device.h"

namespace Velmora::World {

bool DataPak::On() {
    static const bool on = Platform::Device::IsPhone() || StartWords::Has("-pak");
    return on;
}

std::string DataPak::Root() {
    static const std::string& root = Forever<std::string>(
        StartWords::After("-pakroot").value_or(Files::Join(Platform::App::DataFolder, "paks")));
    return root;
}

static bool IsAppFolder(const std::string& folder) {
    std::error_code unknown;
    return std::filesystem::equivalent(folder, Platform::App::DataFolder, unknown);
}

// Returns the store, and opens it in the first call that succeeds.
static PackStore& OpenStore(const DamagedFiles& damaged) {
    struct LockedStore {
        explicit LockedStore(const DamagedFiles& damagedFiles) : Store(Folder, damagedFiles) {}

        const std::string Folder = DataPak::On() ? DataPak::Root() : "";
        // The app has already locked its own folder, and a second lock of the same folder would fail.
        std::optional<FolderLock> Lock =
            Folder.empty() || IsAppFolder(Folder) ? std::nullopt : std::make_optional<FolderLock>(Folder);
        PackStore Store;
    };
    static LockedStore& locked = Forever<LockedStore>(damaged);
    return locked.Store;
}

PackStore& DataPak::Store() { return OpenStore({}); }
void DataPak::Prepare(const DamagedFiles& damaged) { OpenStore(damaged); }

}  // namespace Velmora::World
