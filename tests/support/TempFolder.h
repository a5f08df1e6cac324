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
        std::string pattern =
            (Files::FolderExists("/dev/shm") ? "/dev/shm" : "/tmp") + std::string("/velmora-XXXXXX");
        if (!mkdtemp(pattern.data())) std::abort();
        Path = pattern;
    }
    ~TempFolder() { std::filesystem::remove_all(Path); }
    TempFolder(const TempFolder&) = delete;
    TempFolder& operator=(const TempFolder&) = delete;

    std::string operator/(std::string_view name) const { return Files::Join(Path, name); }

    std::string Path;
};

}  // namespace Velmora::Testing
