// The hash by which data lists and the names of downloads identify the content of a file: the first 8 bytes
// of its MD5 hash, as 16 lower-case hexadecimal digits.
#pragma once

#include <span>
#include <stop_token>
#include <string>

#include "base/Crypto.h"

namespace Velmora::World {

std::string ShortHash(const Md5Hash& hash);
std::string ShortHash(std::span<const std::uint8_t> bytes);
// Throws an IoException if the file cannot be read, or if a stop is requested.
std::string ShortHashOfFile(const std::string& path, const std::stop_token& stop = {});

}  // namespace Velmora::World
