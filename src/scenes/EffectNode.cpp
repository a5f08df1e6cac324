/*
 * Reads from an AreaNode how a part of a prop collides: its mass, bounce and friction, and the
 * corners and triangles of its hull. Missing or unreadable numbers get fallbacks. ReadCol adds to
 * the hull lists without emptying them, so call it once for each part.
 */
#include "scenes/EffectNode.h"

#include <map>

#include "base/Numbers.h"
#include "base/Text.h"

namespace Velmora::World {

namespace {

float Number(std::string_view text, float fallback) { return ToNumber<float>(text).value_or(fallback); }

// Returns a number from the properties of an AreaNode, or the fallback if the node or the number is missing.
float Number(const AreaNode* area, std::string_view name, float fallback) {
    const std::string* text = area ? area->Get(name) : nullptr;
    return text ? Number(*text, fallback) : fallback;
}

int Index(const AreaNode& area, std::string_view name, float fallback) {
    // A float outside the range of int must not be converted, as the result would be undefined.
    // 3e9 becomes 1,000,000,000 instead.
    constexpr float most = 1e9f;
    return static_cast<int>(std::clamp(Number(&area, name, fallback), -most, most));
}

}  // namespace

void XrefPart::ReadCol(const AreaNode& area) {
    const auto use = [](const AreaNode& property) {
        const std::string* text = property.Get("use");
        return text ? *text : "";
    };
    Mass = Number(area.Sub("dimension"), "mass", 0);
    if (const AreaNode* bounce = area.Sub("bounce")) {
        // The defaults differ: bounce counts unless the file says "false", but friction counts
        // only if the file says "true".
        BounceUse = use(*bounce) != "false";
        Bounce = Number(bounce, "factor", 0.01f);
    }
    if (const AreaNode* friction = area.Sub("friction")) {
        FrictionUse = use(*friction) == "true";
        Friction = Number(friction, "friction", 1);
    }
    Col = false;
    const AreaNode* mesh = area.Sub("mesh");
    if (!mesh) return;
    std::map<int, Platform::Vec3> corners;
    for (const AreaNode& sub : mesh->Subs) {
        if (sub.A == "vertex") {
            const std::string* text = sub.Get("pos");
            const auto pos = Words(text ? std::string_view(*text) : "");
            if (pos.size() < 3) continue;
            corners[Index(sub, "i", static_cast<float>(corners.size()))] = {
                Number(pos[0], 0), Number(pos[1], 0), Number(pos[2], 0)};
        } else if (sub.A == "face") {
            for (const char* corner : {"v0", "v1", "v2"}) HullTris.push_back(Index(sub, corner, 0));
        }
    }
    // The map sorts the corners by their numbers, whatever their order in the file. If the numbers
    // run from 0 without gaps, they are also the indices into Hull.
    for (const auto& [index, position] : corners) Hull.push_back(position);
    Col = Hull.size() > 3 && HullTris.size() > 2;
}

}  // namespace Velmora::World
