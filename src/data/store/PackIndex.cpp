#include "data/store/PackIndex.h"

#include <algorithm>

#include "base/Errors.h"

namespace Velmora::World {

namespace {
constexpr std::string_view Magic = "KQPK1";
}

PackIndexReader::PackIndexReader(std::span<const std::uint8_t> file) : _reader(file) {
    if (!std::ranges::equal(file.first(std::min(file.size(), Magic.size())), Magic))
        throw InvalidDataException("not an index");
    _reader.Skip(Magic.size());
    _count = _reader.I32();
    _dead = _reader.I64();
}

PackIndexEntry PackIndexReader::Next() {
    std::uint64_t length = 0;
    for (int shift = 0;; shift += 7) {
        const std::uint8_t byte = _reader.U8();
        length |= std::uint64_t{byte & 0x7Fu} << shift;
        if (byte < 0x80) break;
        if (shift == 28) throw InvalidDataException("bad path length in an index");
    }
    const auto path = _reader.ReadBytes(length);
    PackIndexEntry entry{{reinterpret_cast<const char*>(path.data()), path.size()}};
    entry.Offset = _reader.I64();
    entry.Size = _reader.I64();
    return entry;
}

template <class T> void PackIndexWriter::Put(T value) {
    _bytes.resize(_bytes.size() + sizeof value);
    StoreLittle(_bytes.data() + _bytes.size() - sizeof value, value);
}

PackIndexWriter::PackIndexWriter(std::size_t count, std::int64_t dead) : _bytes(Magic.begin(), Magic.end()) {
    Put(static_cast<std::int32_t>(count));
    Put(dead);
}

void PackIndexWriter::Add(const PackIndexEntry& entry) {
    std::size_t length = entry.Path.size();
    for (; length > 0x7F; length >>= 7) _bytes.push_back(static_cast<std::uint8_t>(length | 0x80));
    _bytes.push_back(static_cast<std::uint8_t>(length));
    _bytes.insert(_bytes.end(), entry.Path.begin(), entry.Path.end());
    Put(entry.Offset);
    Put(entry.Size);
}

}  // namespace Velmora::World
