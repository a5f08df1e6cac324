// Random numbers for effects and games, different at each start of the app, and secure random bytes for keys.
// Any thread may call these functions.
#pragma once

#include <cstdint>
#include <functional>
#include <span>

namespace Velmora {

class Random {
  public:
    // Returns a number from 0 to 2^31 - 2.
    static std::int32_t Next();
    // Returns a number from 0 to limit - 1. `limit` must be at least 1.
    static int Below(int limit);
    // Returns a number from 0 up to, but not including, 1.
    static float Unit();

    // Replaces the generator behind the functions above, so that a test gets known numbers. Each call of
    // `replacement` must return 32 random bits. An empty function restores the normal generator.
    static void SetSource(std::function<std::uint32_t()> replacement);

    // Fills the bytes with random numbers that are safe to use as keys.
    static void Secure(std::span<std::uint8_t> bytes);
};

}  // namespace Velmora
