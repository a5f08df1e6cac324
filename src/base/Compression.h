// Compresses and decompresses deflate data, which gzip files, PNG files and HTTP responses contain. The
// caller limits the size of the result, so damaged or hostile data cannot use up the memory.
#pragma once

#include <cstdint>
#include <span>

#include "base/Bytes.h"

namespace Velmora {

// Decompresses raw deflate data (without header and checksum) until the data ends or `output` is full.
// Returns the number of bytes written, which is smaller than expected if the data is cut short. Ignores bytes
// after the end of the deflate data. Throws an InvalidDataException if the data is damaged in another way.
std::size_t InflateInto(std::span<const std::uint8_t> deflated, std::span<std::uint8_t> output);

// Decompresses a gzip file. Throws an InvalidDataException if the file is damaged or incomplete, or if the
// result is larger than `maxSize` bytes.
ByteBuffer Gunzip(std::span<const std::uint8_t> gzipFile, std::size_t maxSize);

ByteBuffer Gzip(std::span<const std::uint8_t> bytes);

}  // namespace Velmora
