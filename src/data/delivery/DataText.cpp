/*
 * Parses with ToNumber as 64 bits, so large byte counts fit.
 */
#include "data/delivery/DataText.h"

#include "base/Numbers.h"

namespace Velmora::World {

std::optional<std::int64_t> ParseNumber(std::string_view text) { return ToNumber<std::int64_t>(text); }

}  // namespace Velmora::World
