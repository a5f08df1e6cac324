// Finds elements and attributes in the text files of the effects. These are not valid XML, so they are
// searched as plain text, without a parser.
#pragma once

#include <cstddef>
#include <optional>
#include <string_view>

namespace Velmora::World::FxPcSys {

// Which attributes AttributeIn accepts.
enum class Match {
    Whole,            // those with exactly this name
    Ending,           // those whose name ends like this and whose value is not empty
    EndingInAnyCase,  // like Ending, but case-insensitive
};

// Returns the value of the first matching attribute anywhere in a text.
std::optional<std::string_view> AttributeIn(std::string_view text, std::string_view name,
                                            Match match = Match::Whole);

// Iterates over the elements of one name. Elements without attributes are skipped.
//
//     Elements items(text, "item");
//     while (const auto attributes = items.Next()) ...
class Elements {
  public:
    Elements(std::string_view text, std::string_view name, bool isCaseInsensitive = false)
        : _text(text), _name(name), _isCaseInsensitive(isCaseInsensitive) {}

    // Returns the attributes of the next element, or no value if there are no more.
    std::optional<std::string_view> Next();
    // Returns the text between the tags of the current element, which is empty for <a/>, or no value if the
    // end tag is missing. Next then continues after this element, so it does not return elements inside of
    // it.
    std::optional<std::string_view> Body();

  private:
    std::string_view _text, _name;
    bool _isCaseInsensitive;
    std::size_t _position = 0;
    bool _hasBody = false;
    // False after the first search in vain, so that long texts are not searched again and again.
    bool _mayHaveEndTags = true;
};

}  // namespace Velmora::World::FxPcSys
