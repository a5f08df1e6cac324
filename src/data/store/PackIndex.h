// Reads and writes the index file of a pack, which lists the files in the pack with their offsets.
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

// Throws an InvalidDataException if the bytes are no index, and an EndOfDataException if they end too early.
// Does not check paths, offsets and sizes. The bytes must stay in memory as long as the reader and its
// entries are used.
class PackIndexReader {
  public:
    explicit PackIndexReader(std::span<const std::uint8_t> file);

    // The number of entries.
    std::int32_t Count() const { return _count; }
    // The number of bytes in the pack that belong to no file any more.
    std::int64_t Dead() const { return _dead; }
    // Reads the next entry.
    PackIndexEntry Next();
    bool AtEnd() const { return _reader.Remaining() == 0; }

  private:
    ByteReader _reader;
    std::int32_t _count;
    std::int64_t _dead;
};

class PackIndexWriter {
  public:
    // `count` is the number of entries that will be added. `dead` is the number of bytes in the pack that
    // belong to no file any more.
    PackIndexWriter(std::size_t count, std::int64_t dead);
    void Add(const PackIndexEntry& entry);
    // The largest size that the entry of this file can have in an index.
    static std::int64_t LargestEntry(std::string_view path) {
        return static_cast<std::int64_t>(path.size() + 5 + 2 * sizeof(std::int64_t));
    }
    // The content of the index file.
    const ByteBuffer& Bytes() const { return _bytes; }

  private:
    template <class T> void Put(T value);
    ByteBuffer _bytes;
};

}  // namespace Velmora::World
