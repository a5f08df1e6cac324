/*
 * Shortens MD5 hashes in one place, so that equal content gives equal text, whether read from
 * memory or from disk.
 */
#include "data/store/ShortHash.h"

namespace Velmora::World {

std::string ShortHash(const Md5Hash& hash) { return ToHex(std::span(hash).first(8)); }

std::string ShortHash(std::span<const std::uint8_t> bytes) { return ShortHash(Md5(bytes)); }

std::string ShortHashOfFile(const std::string& path, const std::stop_token& stop) {
    return ShortHash(Md5Hasher::OfFile(path, stop));
}

}  // namespace Velmora::World
