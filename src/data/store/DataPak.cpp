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
    On(), Root();  // start words are the main thread's
    WorkerPool::Shared().Run(Prepare);
}

// The app has locked its own folder, and a second lock would be refused.
static bool IsAppFolder(const std::string& folder) {
    std::error_code unknown;
    return std::filesystem::equivalent(folder, Platform::App::DataFolder, unknown);
}

PackStore& DataPak::Store() {
    struct Locked {
        const std::string Folder = On() ? Root() : "";
        std::optional<FolderLock> Lock =
            Folder.empty() || IsAppFolder(Folder) ? std::nullopt : std::make_optional<FolderLock>(Folder);
        PackStore Store{Folder};
    };
    static Locked& locked = Forever<Locked>();
    return locked.Store;
}

}  // namespace Velmora::World
