/*
 * Parses the effect list into plain records and looks them up by the name of a group or item.
 * Read() goes over the text three times: for the attributes of the items, for the steps and speed
 * rows in their bodies, and for the groups. The second pass finds its items by name, so it depends
 * on the first. Get() has the list read through KnownEffectList() and returns copies, and
 * SpeedFade() interpolates between the speed rows that ReadBody() has stored.
 */
#include "effects/files/EffectGroups.h"

#include <algorithm>
#include <map>
#include <utility>

#include "base/Scan.h"
#include "base/Text.h"
#include "effects/files/FxItemList.h"
#include "effects/files/FxTags.h"

namespace Velmora::World {

using namespace FxPcSys;

namespace {

// All items and groups of the game's list.
struct Lists {
    std::map<std::string, EffectGroups::Item, LessIgnoringCase> Items;
    std::map<std::string, std::vector<std::string>, LessIgnoringCase> Groups;

    void Read(std::string_view text);
    void ReadItem(std::string_view attributes);
    static void ReadBody(EffectGroups::Item& item, std::string_view body);
};

// Accepts any attribute whose name ends in `name`.
std::optional<std::string_view> Attr(std::string_view attributes, std::string_view name) {
    return AttributeIn(attributes, name, Match::Ending);
}
// Returns the value of an attribute only if it is the first one.
std::optional<std::string_view> FirstAttribute(std::string_view attributes, std::string_view name) {
    // The attributes must start with the name itself, so another attribute before it makes the
    // result empty.
    return attributes.starts_with(name) ? AttributeIn(attributes, name) : std::nullopt;
}
// A missing attribute and any text other than exactly "true" mean no repetition.
bool Loops(std::string_view attributes) { return Attr(attributes, "loop").value_or("") == "true"; }

void Lists::Read(std::string_view text) {
    Elements tags(text, "effectItem");
    while (const auto attributes = tags.Next()) ReadOrSkip(*attributes, [&] { ReadItem(*attributes); });

    Elements elements(text, "effectItem");
    while (const auto attributes = elements.Next()) {
        const auto name = Attr(*attributes, "name");
        const auto body = name ? elements.Body() : std::nullopt;
        if (!body) continue;
        // Items that the first pass has skipped are not in the map, so their bodies are ignored
        // too.
        if (const auto item = Items.find(*name); item != Items.end())
            ReadOrSkip(*attributes, [&] { ReadBody(item->second, *body); });
    }

    Elements groups(text, "effectGroup");
    while (const auto attributes = groups.Next()) {
        const auto name = FirstAttribute(*attributes, "name");
        // Both views point into the same text, so their ends can be compared. In name="a" only the
        // closing quote follows the value, which makes the ends differ by 1. With a further
        // attribute the distance is larger, and the group is skipped.
        const bool isOnlyAttribute = name && name->end() + 1 == attributes->end();
        const auto body = isOnlyAttribute ? groups.Body() : std::nullopt;
        if (!body) continue;
        std::vector<std::string> names;
        Elements members(*body, "item", true);
        // Each name is kept once, at its first place. This comparison is exact, unlike the lookup
        // in the maps.
        while (const auto member = members.Next())
            if (const auto known = FirstAttribute(*member, "name");
                known && std::ranges::find(names, *known) == names.end())
                names.emplace_back(*known);
        // A later group replaces an earlier one whose name differs at most in case.
        Groups.insert_or_assign(std::string(*name), std::move(names));
    }
}

void Lists::ReadItem(std::string_view attributes) {
    const auto name = Attr(attributes, "name");
    const auto file = Attr(attributes, "fileName");
    // An item needs both a name and a file; without either it is left out.
    if (!name || !file) return;
    EffectGroups::Item item{.Name = std::string(*name), .File = std::string(*file)};
    item.Attach = Attr(attributes, "attatchType").value_or("");
    if (const auto type = Attr(attributes, "rotType")) item.RotType = *type;
    // An offset counts only if it has exactly three parts. If one is not a number, the exception
    // leaves this function before the item is stored.
    if (const auto p = Words(Attr(attributes, "posOffset").value_or("")); p.size() == 3)
        item.Offset = {ToNumberOrThrow<float>(p[0]), ToNumberOrThrow<float>(p[1]),
                       ToNumberOrThrow<float>(p[2])};
    item.Loop = Loops(attributes);
    Items.insert_or_assign(item.Name, std::move(item));
}

void Lists::ReadBody(EffectGroups::Item& item, std::string_view body) {
    // Each scanner goes through the whole body by itself, so steps and rows may be mixed in the
    // file.
    Elements steps(body, "seq");
    Elements rows(body, "val");
    while (const auto step = steps.Next())
        if (const auto file = Attr(*step, "fileName")) item.Seq.emplace_back(*file, Loops(*step));
    while (const auto row = rows.Next()) {
        const auto speed = FirstAttribute(*row, "s");
        const auto colour = AttributeIn(*row, "v");
        // A row needs its speed as the first attribute, and a colour.
        if (!speed || !colour) continue;
        const auto parts = Words(*colour);
        // Missing parts of a colour count as 0: "1 0.5" becomes red 1, green 0.5, blue 0 and alpha
        // 0.
        const auto part = [&](std::size_t i) {
            return i < parts.size() ? ToNumberOrThrow<float>(parts[i]) : 0;
        };
        item.Speed.emplace_back(ToNumberOrThrow<float>(*speed),
                                Platform::Colour{part(0), part(1), part(2), part(3)});
    }
}

}  // namespace

std::vector<EffectGroups::Item> EffectGroups::Get(std::string_view name) {
    const auto& lists = KnownEffectList<Lists>();
    std::vector<Item> found;
    const auto add = [&](std::string_view item) {
        // Names in a group that belong to no item are left out, so the result can be shorter than
        // the group.
        if (const auto known = lists.Items.find(item); known != lists.Items.end())
            found.push_back(known->second);
    };
    // A group takes precedence over an item of the same name, even if none of its members is
    // known.
    if (const auto group = lists.Groups.find(name); group != lists.Groups.end())
        std::ranges::for_each(group->second, add);
    else
        add(name);
    return found;
}

float EffectGroups::Item::SpeedFade(float kmh) const {
    // Without rows the effect keeps its full alpha.
    if (Speed.empty()) return 1;
    if (kmh <= Speed.front().first) return Speed.front().second.A;
    for (std::size_t i = 1; i < Speed.size(); ++i) {
        const auto& [s0, from] = Speed[i - 1];
        const auto& [s1, to] = Speed[i];
        // Looks for the first row above the speed. As the rows ascend, the row before it is at or
        // below the speed.
        if (s1 <= kmh) continue;
        // With alpha 0.2 at 50 km/h and 1 at 100 km/h, a speed of 75 gives t = 25 / 50 = 0.5 and
        // alpha 0.6. The lower limit of the divisor prevents a division by zero.
        const float t = std::clamp((kmh - s0) / std::max(s1 - s0, 0.001f), 0.0f, 1.0f);
        return from.A + (to.A - from.A) * t;
    }
    // Reached at or above the speed of the last row, whose alpha then stays.
    return Speed.back().second.A;
}

}  // namespace Velmora::World
