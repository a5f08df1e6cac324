// ByteBuffer, and functions that read and write little-endian numbers at any address, aligned or not.
#pragma once

#include <bit>
#include <cstdint>
#include <cstring>
#include <type_traits>
#include <vector>

namespace Velmora {

using ByteBuffer = std::vector<std::uint8_t>;

static_assert(std::endian::native == std::endian::little,
              "LoadLittle and StoreLittle copy the bytes as they are");

template <class T> T LoadLittle(const std::uint8_t* from) {
    static_assert(std::is_trivially_copyable_v<T>);
    T value;
    std::memcpy(&value, from, sizeof value);
    return value;
}

template <class T> void StoreLittle(std::uint8_t* to, T value) {
    static_assert(std::is_trivially_copyable_v<T>);
    std::memcpy(to, &value, sizeof value);
}

}  // namespace Velmora
