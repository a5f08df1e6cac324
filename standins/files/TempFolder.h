// A folder of its own for one test, gone with it.
#pragma once

#include <cstdlib>
#include <filesystem>
#include <string>

#include "base/Files.h"

namespace Velmora::Testing {

class TempFolder {
  public:
    TempFolder() {
        // In memory where that is possible: tests that sync much need no disk.
        const char* given = std::getenv(Parent);
        std::string pattern = given ? given : Files::FolderExists("/dev/shm") ? "/dev/shm" : "/tmp";
        pattern += "/velmora-XXXXXX";
        if (!mkdtemp(pattern.data())) std::abort();
        Path = pattern;
    }
    ~TempFolder() { std::filesystem::remove_all(Path); }
    TempFolder(const TempFolder&) = delete;
    TempFolder& operator=(const TempFolder&) = delete;

    std::string operator/(std::string_view name) const { return Files::Join(Path, name); }

    std::string Path;

    // Names the folder for those of a process that ends without tidying up.
    static constexpr const char* Parent = "VELMORA_TEMP_FOLDERS";
};

}  // namespace Velmora::Testing
