// A log in a file that cannot fill the device.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/Files.h"

namespace Velmora {

// The beginning stays, and the newest lines: who looks for a fault needs both. One thread at a time.
class LogFile {
  public:
    // Makes the file anew. It becomes at most four times as large as each of the two parts that stay.
    explicit LogFile(const std::string& path, std::int64_t part = 1'000'000)
        : _file(path, FileHandle::Mode::Write), _part(part) {}

    // Whole lines.
    void Write(std::string_view lines);

  private:
    void Shorten();

    FileHandle _file;
    const std::int64_t _part;
    std::int64_t _beginning = 0;  // its size
};

}  // namespace Velmora
