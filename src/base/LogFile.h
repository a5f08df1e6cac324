// A log file of limited size.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/Files.h"

namespace Velmora {

// Deletes lines from the middle when the file gets too large. It keeps the beginning and the latest lines,
// because both are needed to find a fault. Not thread-safe.
class LogFile {
  public:
    // Deletes the content of an existing file. `partSize` is the size in bytes of the beginning that is kept,
    // and also of the latest lines. The file is shortened when it is larger than four times this size.
    explicit LogFile(const std::string& path, std::int64_t partSize = 1'000'000)
        : _file(path, FileHandle::Mode::Write), _partSize(partSize) {}

    // `lines` must be complete lines, each with its line end.
    void Write(std::string_view lines);

  private:
    void Shorten();

    FileHandle _file;
    const std::int64_t _partSize;
    std::int64_t _beginningSize = 0;  // the size of the lines at the beginning that are always kept
};

}  // namespace Velmora
