/*
 * Scales 32-bit numbers from one generator, which is shared under a lock and replaceable by tests,
 * to the requested ranges, while the secure bytes come from OpenSSL and ignore the replacement.
 */
#include "base/Random.h"

#include <openssl/rand.h>

#include <limits>
#include <mutex>
#include <random>

#include "base/Errors.h"

namespace Velmora {

namespace {

struct Generator {
    std::mutex Mutex;
    std::mt19937 Normal{std::random_device{}()};
    std::function<std::uint32_t()> Replacement;  // set by tests
};

Generator& TheGenerator() {
    static Generator generator;
    return generator;
}

std::uint32_t Next32Bits() {
    Generator& generator = TheGenerator();
    const std::scoped_lock lock(generator.Mutex);
    // The replacement runs under the lock, so it must not call Next, Below, Unit or SetSource.
    return generator.Replacement ? generator.Replacement() : static_cast<std::uint32_t>(generator.Normal());
}

}  // namespace

std::int32_t Random::Next() { return Below(std::numeric_limits<std::int32_t>::max()); }

int Random::Below(int limit) {
    // Takes the upper half of the 64-bit product: 0x80000000 with limit 6 gives 3.
    return static_cast<int>(std::uint64_t{Next32Bits()} * static_cast<std::uint32_t>(limit) >> 32);
}

// A float holds 24 bits exactly, so the largest result, 1 - 2^-24, is not rounded up to 1.
float Random::Unit() { return static_cast<float>(Next32Bits() >> 8) * 0x1p-24f; }

void Random::SetSource(std::function<std::uint32_t()> replacement) {
    Generator& generator = TheGenerator();
    const std::scoped_lock lock(generator.Mutex);
    generator.Replacement = std::move(replacement);
}

void Random::Secure(std::span<std::uint8_t> bytes) {
    if (RAND_bytes(bytes.data(), static_cast<int>(bytes.size())) != 1)
        throw InvalidOperationException("no secure random source");
}

}  // namespace Velmora
