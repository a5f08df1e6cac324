// Reads a file of the game data, packed or loose, in parts. Only one thread at a time may use a stream.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "base/Files.h"

namespace Velmora::World {

class DataStream {
  public:
    enum class From { Begin, Current, End };

    // The stream consists of `length` bytes of `file`, beginning at `start`.
    DataStream(std::shared_ptr<const FileHandle> file, std::int64_t start, std::int64_t length)
        : _file(std::move(file)), _start(start), _length(length) {}

    std::int64_t Length() const { return _length; }
    std::int64_t Position() const { return _position; }
    // Moves to a position. Positions outside of the stream become its beginning or its end.
    void SetPosition(std::int64_t position);
    // Moves like SetPosition, and returns the new position.
    std::int64_t Seek(std::int64_t offset, From from);

    // Returns the number of bytes read. It is less than asked for only at the end of the file.
    std::size_t Read(std::span<std::uint8_t> into);

  private:
    std::shared_ptr<const FileHandle> _file;
    std::int64_t _start, _length, _position = 0;
    ByteBuffer _buffer;               // bytes that were read ahead for the next small reads
    std::int64_t _bufferedStart = 0;  // the stream position of the buffer's first byte
};

}  // namespace Velmora::World
