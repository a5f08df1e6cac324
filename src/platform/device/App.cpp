#include "platform/device/App.h"

#include <filesystem>

#include "base/Files.h"
#include "base/Log.h"
#include "platform/device/Device.h"
#include "platform/device/Input.h"
#include "platform/device/Preferences.h"

namespace Velmora::Platform {

// Returns the folder "resources" beside the program, or the one in the source tree if the program has no such
// folder.
static std::string FindResources() {
    std::error_code error;
    const auto beside = std::filesystem::read_symlink("/proc/self/exe", error).replace_filename("resources");
    return std::filesystem::is_directory(beside, error) ? beside.string() : RESOURCE_FOLDER;
}

std::string App::ResourceFolder = FindResources();

void App::SetInBackground(bool isInBackground) {
    if (IsInBackground.exchange(isInBackground) == isInBackground) return;
    if (isInBackground) {
        Input::CancelTouches();
        Input::ReleaseKeys();
    }
    BackgroundChanged.CallAll([](const std::exception& error) { Log::Error(error.what()); }, isInBackground);
    if (isInBackground) Preferences::SaveChanges();  // last, because the handlers may have changed some
}

void App::CreateDataFolder() {
    if (Device::IsPhone()) Files::CreateFolders(DataFolder);
}

}  // namespace Velmora::Platform
