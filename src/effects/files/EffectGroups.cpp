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

struct Lists {
    std::map<std::string, EffectGroups::Item, LessIgnoringCase> Items;
    std::map<std::string, std::vector<std::string>, LessIgnoringCase> Groups;

    void Read(std::string_view text);
    void ReadBody(EffectGroups::Item& item, std::string_view body);
};

std::optional<std::string_view> Attr(std::string_view attributes, std::string_view name) {
    return AttributeIn(attributes, name, Match::Ending);
}
// The value of an attribute that comes first.
std::optional<std::string_view> FirstAttribute(std::string_view attributes, std::string_view name) {
    return attributes.starts_with(name) ? AttributeIn(attributes, name) : std::nullopt;
}
bool Loops(std::string_view attributes) { return Attr(attributes, "loop").value_or("") == "true"; }

void Lists::Read(std::string_view text) {
    std::size_t at = 0;
    while (const auto tag = NextTag(text, at, "effectItem")) {
        const std::string_view attributes = tag->Attributes;
        const auto name = Attr(attributes, "name"), file = Attr(attributes, "fileName");
        if (!name || !file) continue;
        EffectGroups::Item item{.Name = std::string(*name), .File = std::string(*file)};
        item.Attach = Attr(attributes, "attatchType").value_or("");
        if (const auto type = Attr(attributes, "rotType")) item.RotType = *type;
        if (const auto p = Words(Attr(attributes, "posOffset").value_or("")); p.size() == 3)
            item.Offset = {NumberIn<float>(p[0]), NumberIn<float>(p[1]), NumberIn<float>(p[2])};
        item.Loop = Loops(attributes);
        Items.insert_or_assign(item.Name, std::move(item));
    }

    at = 0;
    while (const auto tag = NextTag(text, at, "effectItem")) {
        const auto name = Attr(tag->Attributes, "name");
        const auto body = name && tag->HasBody ? BodyOf(text, at, "effectItem") : std::nullopt;
        if (!body) continue;
        if (const auto item = Items.find(*name); item != Items.end()) ReadBody(item->second, *body);
    }

    at = 0;
    while (const auto group = NextTag(text, at, "effectGroup")) {
        const auto name = FirstAttribute(group->Attributes, "name");
        const bool isAlone = name && name->end() + 1 == group->Attributes.end();
        const auto body = isAlone ? BodyOf(text, at, "effectGroup") : std::nullopt;
        if (!body) continue;
        std::vector<std::string> names;
        std::size_t within = 0;
        while (const auto item = NextTag(*body, within, "item", true))
            if (const auto known = FirstAttribute(item->Attributes, "name");
                known && std::ranges::find(names, *known) == names.end())
                names.emplace_back(*known);
        Groups.insert_or_assign(std::string(*name), std::move(names));
    }
}

void Lists::ReadBody(EffectGroups::Item& item, std::string_view body) {
    std::size_t at = 0;
    while (const auto step = NextTag(body, at, "seq"))
        if (const auto file = Attr(step->Attributes, "fileName"))
            item.Seq.emplace_back(*file, Loops(step->Attributes));
    at = 0;
    while (const auto row = NextTag(body, at, "val")) {
        const auto speed = FirstAttribute(row->Attributes, "s"), v = AttributeIn(row->Attributes, "v");
        if (!speed || !v) continue;
        const auto pieces = Words(*v);
        const auto part = [&](std::size_t i) { return i < pieces.size() ? NumberIn<float>(pieces[i]) : 0; };
        item.Speed.emplace_back(NumberIn<float>(*speed),
                                Platform::Colour{part(0), part(1), part(2), part(3)});
    }
}

}  // namespace

std::vector<EffectGroups::Item> EffectGroups::Get(std::string_view name) {
    static Lists lists;
    static bool isRead = false;
    if (!std::exchange(isRead, true)) lists.Read(EffectListText());
    std::vector<Item> found;
    const auto add = [&](std::string_view item) {
        if (const auto known = lists.Items.find(item); known != lists.Items.end())
            found.push_back(known->second);
    };
    if (const auto group = lists.Groups.find(name); group != lists.Groups.end())
        std::ranges::for_each(group->second, add);
    else
        add(name);
    return found;
}

float EffectGroups::Item::SpeedFade(float kmh) const {
    if (Speed.empty()) return 1;
    if (kmh <= Speed.front().first) return Speed.front().second.A;
    for (std::size_t i = 1; i < Speed.size(); ++i) {
        const auto& [s0, from] = Speed[i - 1];
        const auto& [s1, to] = Speed[i];
        if (s1 <= kmh) continue;
        const float t = std::clamp((kmh - s0) / std::max(s1 - s0, 0.001f), 0.0f, 1.0f);
        return from.A + (to.A - from.A) * t;
    }
    return Speed.back().second.A;
}

}  // namespace Velmora::World
