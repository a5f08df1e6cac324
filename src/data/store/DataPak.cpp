#include "data/store/DataPak.h"

#include <filesystem>

#include "base/Forever.h"
#include "base/WorkerPool.h"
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

void DataPak::PrepareOnWorker() {
    // Only the main thread can read the start words, so it has to read these two settings.
    On();
    Root();
    WorkerPool::Shared().Run(Prepare);
}

static bool IsAppFolder(const std::string& folder) {
    std::error_code unknown;
    return std::filesystem::equivalent(folder, Platform::App::DataFolder, unknown);
}

PackStore& DataPak::Store() {
    struct LockedStore {
        const std::string Folder = On() ? Root() : "";
        // The app has already locked its own folder, and a second lock of the same folder would fail.
        std::optional<FolderLock> Lock =
            Folder.empty() || IsAppFolder(Folder) ? std::nullopt : std::make_optional<FolderLock>(Folder);
        PackStore Store{Folder};
    };
    static LockedStore& locked = Forever<LockedStore>();
    return locked.Store;
}

}  // namespace Velmora::World
