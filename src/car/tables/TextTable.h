// Reads the game data's text files about cars, and keeps what was read. Some of the files are tables: each
// line is a row, whose fields are separated by a certain character.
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

// Returns the text of a file, which is read only once. The text is empty if the file is missing. It is also
// empty if the disk could not read the file; then a later call tries again.
const std::string& CachedText(const std::string& path);

// Calls use(fields) for each line of a file, except for empty lines. There is at least one field, which may
// be empty. White space around a line is removed, unless tabs separate the fields. If `use` throws an
// InvalidDataException, the line is skipped, and the first such error of the file is logged. Throws an
// IoException if the disk could not read the file.
void ForEachRow(const std::string& path, char separator, const std::function<void(const Fields&)>& use);

// Returns a table that is filled by calling add(table, fields) for each line of a file, which is read only
// once. If the disk could not read the file, the table is empty, and a later call tries again.
template <class T, class F> const T& CachedTable(const std::string& path, char separator, F add) {
    static auto& tables = Forever<ReadOnce<T>>("cars: ");
    return tables.Get(path, [&] {
        T table;
        ForEachRow(path, separator, [&](const Fields& row) { add(table, row); });
        return table;
    });
}

// Converts the first N texts that a pattern has captured to numbers. Returns nothing if one of them is not an
// int, for example because it is too large.
template <std::size_t N> std::optional<std::array<int, N>> ToInts(const ScanResult& found) {
    std::array<int, N> numbers{};
    for (std::size_t i = 0; i < N; ++i) {
        const auto number = ToNumber<int>(found[i]);
        if (!number) return {};
        numbers[i] = *number;
    }
    return numbers;
}

// Converts a field from "0" to "255" to a number from 0 to 1. Throws an InvalidDataException for other
// fields.
float ByteAsFraction(std::string_view field);

}  // namespace Velmora::World
