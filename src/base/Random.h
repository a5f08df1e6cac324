// Random numbers: a plain source for play, seeded anew at every start, and bytes that nobody can guess. Any
// thread may ask.
#pragma once

#include <cstdint>
#include <functional>
#include <span>

namespace Velmora {

class Random {
  public:
    // 0 to below 2^31 - 1.
    static std::int32_t Next();
    // 0 to below the limit, which is at least 1.
    static int Below(int limit);
    // 0 to below 1.
    static float Unit();

    // Draws in place of the plain source, each one of 32 bits, so that a test knows what comes; an empty one
    // gives it back.
    static void SetSource(std::function<std::uint32_t()> draws);

    // From the operating system, fit for keys.
    static void Secure(std::span<std::uint8_t> bytes);
};

}  // namespace Velmora
