// The texts of the game data about cars, their items and paints, among them tables: a row a line, in fields.
#pragma once

#include <array>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/Errors.h"
#include "base/Forever.h"
#include "base/Numbers.h"
#include "base/ReadOnce.h"
#include "base/Scan.h"

namespace Velmora::World {

using Fields = std::vector<std::string_view>;

// A file's text, kept for good: empty for a missing file, and for one that the disk refuses until it gives
// it.
const std::string& KnownText(const std::string& rel);

// The rows in their order, each with one field at least. A row at which `use` throws an InvalidDataException
// is left out; the first one is logged. White space around a row goes, but not where tabs part the fields.
// Throws an IoException for a file that the disk refuses.
void ForEachRow(const std::string& rel, char separator, const std::function<void(const Fields&)>& use);

// What add(table, row) makes of a file's rows, kept in the same way.
template <class T, class F> const T& KnownTable(const std::string& rel, char separator, F add) {
    static auto& tables = Forever<ReadOnce<T>>("cars: ");
    return tables.Get(rel, [&] {
        T table;
        ForEachRow(rel, separator, [&](const Fields& row) { add(table, row); });
        return table;
    });
}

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
