// The index file of a pack: which files the pack holds, and where.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "base/ByteReader.h"

namespace Velmora::World {

struct PackIndexEntry {
    std::string_view Path;
    std::int64_t Offset = 0, Size = 0;
};

// Nothing in it is checked but that it can be read: InvalidDataException for what is no index,
// EndOfDataException for one that is cut short.
class PackIndexReader {
  public:
    explicit PackIndexReader(std::span<const std::uint8_t> file);

    std::int32_t Count() const { return _count; }
    std::int64_t Dead() const { return _dead; }
    PackIndexEntry Next();
    bool AtEnd() const { return _reader.Remaining() == 0; }

  private:
    ByteReader _reader;
    std::int32_t _count;
    std::int64_t _dead;
};

class PackIndexWriter {
  public:
    PackIndexWriter(std::size_t count, std::int64_t dead);
    void Add(const PackIndexEntry& entry);
    // What a file adds to an index, at most.
    static std::int64_t LargestEntry(std::string_view path) {
        return static_cast<std::int64_t>(path.size() + 5 + 2 * sizeof(std::int64_t));
    }
    const ByteBuffer& Bytes() const { return _bytes; }

  private:
    template <class T> void Put(T value);
    ByteBuffer _bytes;
};

}  // namespace Velmora::World
