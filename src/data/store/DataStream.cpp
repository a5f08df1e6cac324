#include "data/store/DataStream.h"

#include <algorithm>

namespace Velmora::World {

void DataStream::SetPosition(std::int64_t position) {
    _position = std::clamp<std::int64_t>(position, 0, _length);
}

std::int64_t DataStream::Seek(std::int64_t offset, From from) {
    const std::int64_t base = from == From::Begin ? 0 : from == From::Current ? _position : _length;
    // Limits the offset first, because the sum of a huge offset and the base could overflow.
    SetPosition(std::clamp(offset, -_length, _length) + base);
    return _position;
}

std::size_t DataStream::Read(std::span<std::uint8_t> into) {
    constexpr std::int64_t bufferSize = 65536;
    into = into.first(static_cast<std::size_t>(
        std::min<std::int64_t>(static_cast<std::int64_t>(into.size()), _length - _position)));
    if (into.size() >= bufferSize) {
        const std::size_t count = _file->ReadAt(_start + _position, into);
        _position += static_cast<std::int64_t>(count);
        return count;
    }
    std::size_t done = 0;
    while (done < into.size()) {
        const std::int64_t skip = _position - _bufferedStart;
        if (skip < 0 || skip >= static_cast<std::int64_t>(_buffer.size())) {
            _buffer.resize(static_cast<std::size_t>(std::min(bufferSize, _length - _position)));
            _buffer.resize(_file->ReadAt(_start + _position, _buffer));
            _bufferedStart = _position;
            if (_buffer.empty()) break;
            continue;
        }
        const std::size_t count =
            std::min(into.size() - done, _buffer.size() - static_cast<std::size_t>(skip));
        std::copy_n(_buffer.begin() + skip, count, into.begin() + static_cast<std::ptrdiff_t>(done));
        done += count;
        _position += static_cast<std::int64_t>(count);
    }
    return done;
}

}  // namespace Velmora::World
