// The game data's tables of cars, their items and paints: a row a line, in fields.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/Errors.h"
#include "base/Scan.h"

namespace Velmora::World {

using Fields = std::vector<std::string_view>;

// The rows in their order, each with one field at least; a missing file has none. White space around a row
// goes, but not where tabs part the fields.
void ForEachRow(const std::string& rel, char separator, const std::function<void(const Fields&)>& use);

// None for what is no number, or too large.
template <class T> std::optional<T> NumberOrNone(std::string_view text) {
    try {
        return NumberIn<T>(text);
    } catch (const InvalidDataException&) {
        return {};
    }
}

// Of 0 to 255 as 0 to 1. Throws for anything else.
float Share(std::string_view field);

}  // namespace Velmora::World
