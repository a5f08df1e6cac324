#include "data/store/ShortHash.h"

#include "base/Errors.h"
#include "base/Files.h"

namespace Velmora::World {

std::string ShortHash(const Md5Hash& hash) { return ToHex(std::span(hash).first(8)); }

std::string ShortHash(std::span<const std::uint8_t> bytes) { return ShortHash(Md5(bytes)); }

std::string ShortHashOfFile(const std::string& path) try {
    const FileHandle file(path, FileHandle::Mode::Read);
    Md5Hasher hasher;
    ByteBuffer buffer(65536);
    for (std::int64_t position = 0;;) {
        const std::size_t count = file.ReadAt(position, buffer);
        hasher.Add(std::span(buffer).first(count));
        if (count < buffer.size()) return ShortHash(hasher.Finish());
        position += static_cast<std::int64_t>(count);
    }
} catch (const IoException&) {
    return "";
}

}  // namespace Velmora::World
