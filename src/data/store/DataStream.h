// A read stream over one data file, loose or inside a pack. It belongs to one thread at a time.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "base/Files.h"

namespace Velmora::World {

class DataStream {
  public:
    enum class From { Begin, Current, End };

    DataStream(std::shared_ptr<const FileHandle> file, std::int64_t start, std::int64_t length)
        : _file(std::move(file)), _start(start), _length(length) {}

    std::int64_t Length() const { return _length; }
    std::int64_t Position() const { return _position; }
    // Both keep the position inside the file; Seek gives the new one.
    void SetPosition(std::int64_t position);
    std::int64_t Seek(std::int64_t offset, From from);

    // Gives the count of bytes, less than asked for only where the file ends.
    std::size_t Read(std::span<std::uint8_t> into);

  private:
    std::shared_ptr<const FileHandle> _file;
    std::int64_t _start, _length, _position = 0;
    ByteBuffer _buffer;            // what small reads read ahead
    std::int64_t _bufferedAt = 0;  // position of its first byte
};

}  // namespace Velmora::World
