// The identity of a file's content in data lists, pack lists and object keys: the first 8 bytes of its MD5 as
// 16 lower-case hex digits.
#pragma once

#include <span>
#include <string>

#include "base/Crypto.h"

namespace Velmora::World {

std::string ShortHash(const Md5Hash& hash);
std::string ShortHash(std::span<const std::uint8_t> bytes);
// Empty for a file that cannot be read.
std::string ShortHashOfFile(const std::string& path);

}  // namespace Velmora::World
