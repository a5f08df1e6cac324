// The game data's tables of cars, their items and paints: a row a line, in fields.
#pragma once

#include <array>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/Bytes.h"
#include "base/Errors.h"
#include "base/Numbers.h"
#include "base/Scan.h"

namespace Velmora::World {

using Fields = std::vector<std::string_view>;

// Nothing for a file that is missing, or that cannot be read, which is logged.
ByteBuffer TableBytes(const std::string& rel);
// The rows in their order, each with one field at least. A row at which `use` throws an InvalidDataException
// is left out; the first one is logged. White space around a row goes, but not where tabs part the fields.
void ForEachRow(const std::string& rel, char separator, const std::function<void(const Fields&)>& use);

// The first so many that were captured; none where one of them is too large.
template <std::size_t N> std::optional<std::array<int, N>> IntsIn(const Found& found) {
    std::array<int, N> numbers{};
    for (std::size_t i = 0; i < N; ++i) {
        const auto number = ToNumber<int>(found[i]);
        if (!number) return {};
        numbers[i] = *number;
    }
    return numbers;
}

// Of 0 to 255 as 0 to 1. Throws for anything else.
float Share(std::string_view field);

}  // namespace Velmora::World
