// The number of rounds of tests that look for rare faults with random timing. The environment variable
// SOAK_ROUNDS sets a higher number for a thorough search.
#pragma once

#include <cstdlib>

#include "base/Numbers.h"

namespace Velmora::Testing {

// Returns SOAK_ROUNDS, or `normalRounds` if it is not set.
inline int SoakRounds(int normalRounds) {
    const char* rounds = std::getenv("SOAK_ROUNDS");
    return ToNumber<int>(rounds ? rounds : "").value_or(normalRounds);
}

}  // namespace Velmora::Testing
