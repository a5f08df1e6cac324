/*
 * Throws the error for reads past the end, with sizes and position in its text.
 */
#include "base/ByteReader.h"

#include <fmt/format.h>

#include "base/Errors.h"

namespace Velmora {

void ByteReader::ThrowEndOfData(std::uint64_t count) const {
    throw EndOfDataException(fmt::format("need {} bytes at {}, have {}", count, _position, Remaining()));
}

}  // namespace Velmora
