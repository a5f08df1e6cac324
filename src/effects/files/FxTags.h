// Elements and attributes of the effects' text files, which are found as texts, without a parser.
#pragma once

#include <cstddef>
#include <optional>
#include <string_view>

namespace Velmora::World::FxPcSys {

enum class Match {
    Whole,            // the name alone
    Ending,           // longer names that end so, too, with a value that isn't empty
    EndingInAnyCase,  // the same without regard to case
};

// The value of the first such attribute anywhere in a text.
std::optional<std::string_view> AttributeIn(std::string_view text, std::string_view name,
                                            Match match = Match::Whole);

// Goes through the elements of one name that have attributes.
//
//     Elements items(text, "item");
//     while (const auto attributes = items.Next()) ...
class Elements {
  public:
    Elements(std::string_view text, std::string_view name, bool inAnyCase = false)
        : _text(text), _name(name), _inAnyCase(inAnyCase) {}

    // The attributes of the next one, or none after the last.
    std::optional<std::string_view> Next();
    // What stands between that one's tags, behind which the next one is looked for: nothing in an element of
    // one tag, none where the end tag is missing.
    std::optional<std::string_view> Body();

  private:
    std::string_view _text, _name;
    bool _inAnyCase;
    std::size_t _at = 0;
    bool _hasBody = false;
    bool _hasEnds = true;  // so that a text without end tags is searched for them only once
};

}  // namespace Velmora::World::FxPcSys
