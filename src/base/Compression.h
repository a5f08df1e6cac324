// Deflate data, as PNG files and HTTP answers carry it. Data from outside never decides how much memory is
// taken: every call has a bound.
#pragma once

#include <cstdint>
#include <span>

#include "base/Bytes.h"

namespace Velmora {

// Fills the output from raw deflate data, without a header or a check sum, and gives the count of bytes, or
// throws InvalidDataException. What follows in data or output is ignored.
std::size_t InflateInto(std::span<const std::uint8_t> deflated, std::span<std::uint8_t> output);

// Throws InvalidDataException for damaged data and for more than `largest` bytes.
ByteBuffer Gunzip(std::span<const std::uint8_t> gzipFile, std::size_t largest);

ByteBuffer Gzip(std::span<const std::uint8_t> bytes);

}  // namespace Velmora
