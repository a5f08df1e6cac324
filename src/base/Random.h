// Random numbers: a plain source for play, and bytes that nobody can guess.
#pragma once

#include <cstdint>
#include <span>

namespace Velmora {

class Random {
  public:
    // 0 to below 2^31 - 1; any thread may ask.
    static std::int32_t Next();
    // From the operating system, fit for keys.
    static void Secure(std::span<std::uint8_t> bytes);
};

}  // namespace Velmora
