#include "base/Random.h"

#include <openssl/rand.h>

#include <limits>
#include <mutex>
#include <random>

#include "base/Errors.h"

namespace Velmora {

namespace {

struct Source {
    std::mutex Gate;
    std::mt19937 Plain{std::random_device{}()};
    std::function<std::uint32_t()> Draws;
};

Source& TheSource() {
    static Source source;
    return source;
}

std::uint32_t Draw() {
    Source& source = TheSource();
    std::scoped_lock lock(source.Gate);
    return source.Draws ? source.Draws() : static_cast<std::uint32_t>(source.Plain());
}

}  // namespace

std::int32_t Random::Next() { return Below(std::numeric_limits<std::int32_t>::max()); }

int Random::Below(int limit) {
    return static_cast<int>(std::uint64_t{Draw()} * static_cast<std::uint32_t>(limit) >> 32);
}

float Random::Unit() { return static_cast<float>(Draw() >> 8) * 0x1p-24f; }

void Random::SetSource(std::function<std::uint32_t()> draws) {
    Source& source = TheSource();
    std::scoped_lock lock(source.Gate);
    source.Draws = std::move(draws);
}

void Random::Secure(std::span<std::uint8_t> bytes) {
    if (RAND_bytes(bytes.data(), static_cast<int>(bytes.size())) != 1)
        throw InvalidOperationException("no secure random source");
}

}  // namespace Velmora
