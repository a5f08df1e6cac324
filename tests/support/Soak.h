// Tests of accidents that seldom happen take a few rounds, and as many as SOAK_ROUNDS says when somebody
// wants to know.
#pragma once

#include <cstdlib>

#include "base/Numbers.h"

namespace Velmora::Testing {

inline int SoakRounds(int otherwise) {
    const char* wanted = std::getenv("SOAK_ROUNDS");
    return ToNumber<int>(wanted ? wanted : "").value_or(otherwise);
}

}  // namespace Velmora::Testing
