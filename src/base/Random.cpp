#include "base/Random.h"

#include <openssl/rand.h>

#include <limits>
#include <mutex>
#include <random>

#include "base/Errors.h"

namespace Velmora {

std::int32_t Random::Next() {
    static std::mutex gate;
    static std::mt19937 source{std::random_device{}()};
    std::scoped_lock lock(gate);
    return std::uniform_int_distribution<std::int32_t>(0,
                                                       std::numeric_limits<std::int32_t>::max() - 1)(source);
}

void Random::Secure(std::span<std::uint8_t> bytes) {
    if (RAND_bytes(bytes.data(), static_cast<int>(bytes.size())) != 1)
        throw InvalidOperationException("no secure random source");
}

}  // namespace Velmora
