// A temporary folder, which is deleted together with its TempFolder object.
#pragma once

#include <cstdlib>
#include <filesystem>
#include <string>

#include "base/Files.h"

namespace Velmora::Testing {

class TempFolder {
  public:
    TempFolder() {
        const char* given = std::getenv(Parent);
        std::string pattern = given ? given : HasMemoryDisk() ? "/dev/shm" : "/tmp";
        pattern += "/velmora-XXXXXX";
        if (!mkdtemp(pattern.data())) std::abort();
        Path = pattern;
    }
    ~TempFolder() { std::filesystem::remove_all(Path); }
    TempFolder(const TempFolder&) = delete;
    TempFolder& operator=(const TempFolder&) = delete;

    std::string operator/(std::string_view name) const { return Files::Join(Path, name); }

    std::string Path;

    // The environment variable that names the folder in which temporary folders are created. It is for
    // processes that may end without deleting them.
    static constexpr const char* Parent = "VELMORA_TEMP_FOLDERS";

  private:
    // Whether /dev/shm, which is in main memory, has room for many tests at the same time. It is faster than
    // a disk for tests that flush many files. In containers, it is often too small.
    static bool HasMemoryDisk() {
        constexpr std::uintmax_t gigabyte = 1 << 30;
        return Files::FolderExists("/dev/shm") && std::filesystem::space("/dev/shm").capacity >= gigabyte;
    }
};

}  // namespace Velmora::Testing
