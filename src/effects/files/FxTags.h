// Elements and attributes of the effects' text files, which are found as texts, without a parser.
#pragma once

#include <cstddef>
#include <optional>
#include <string_view>
#include <vector>

namespace Velmora::World::FxPcSys {

enum class Match {
    Whole,            // the name alone
    Ending,           // longer names that end so, too, with a value that isn't empty
    EndingInAnyCase,  // the same without regard to case
};

// The value of the first such attribute anywhere in a text.
std::optional<std::string_view> AttributeIn(std::string_view text, std::string_view name,
                                            Match match = Match::Whole);

struct Tag {
    std::string_view Attributes;
    bool HasBody;
};
// The next start tag from a position on, which moves behind it. It must have an attribute.
std::optional<Tag> NextTag(std::string_view text, std::size_t& at, std::string_view name,
                           bool inAnyCase = false);
// What stands from there to the end tag, behind which the position moves; none without one.
std::optional<std::string_view> BodyOf(std::string_view text, std::size_t& at, std::string_view name);

}  // namespace Velmora::World::FxPcSys
