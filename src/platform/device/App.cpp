#include "platform/device/App.h"

#include <filesystem>

namespace Velmora::Platform {

// Beside the program, wherever that was copied to, or else where it was built.
static std::string FindResources() {
    std::error_code error;
    const auto beside = std::filesystem::read_symlink("/proc/self/exe", error).replace_filename("resources");
    return std::filesystem::is_directory(beside, error) ? beside.string() : RESOURCE_FOLDER;
}

std::string App::ResourceFolder = FindResources();

}  // namespace Velmora::Platform
