// The shapes that the kit draws itself.
#include <map>

#include "base/Forever.h"
#include "ui/Painting.h"
#include "ui/UiKit.h"

namespace Velmora::UI {

using namespace Platform;

Sprite UiKit::Round(int radius) {
    static auto& kept = Forever<std::map<int, Asset<Texture2D>>>();
    auto& picture = kept[radius];
    if (!picture) {
        const int side = 2 * radius + 4;
        const float centre = static_cast<float>(side) / 2, r = static_cast<float>(radius);
        const auto beyond = [&](int texel) {
            return std::max(std::abs(static_cast<float>(texel) + 0.5f - centre) - (centre - r), 0.0f);
        };
        picture = Paint(side, side, [&](int column, int row) {
            return White(r - std::hypot(beyond(column), beyond(row)) + 0.5f);
        });
    }
    return {.Texture = picture, .Border = static_cast<float>(radius) + 1};
}

// Distances from the edges of shapes in a square from -1 to 1, negative inside.

static float Tri(float u, float v) {
    return 0.02f - std::min(v + 0.55f, (0.75f - v - 1.7f * std::abs(u)) / 1.97f);
}

static float Chevron(float u, float v) {
    return std::min(SegmentDistance({u, v}, {-0.3f, 0.6f}, {0.35f, 0}),
                    SegmentDistance({u, v}, {0.35f, 0}, {-0.3f, -0.6f})) -
           0.13f;
}

static float ShapeDistance(std::string_view kind, float x, float y) {
    if (kind == "circle") return std::hypot(x, y) - 0.96f;
    if (kind == "ring") return std::abs(std::hypot(x, y) - 0.86f) - 0.12f;
    if (kind == "up") return Tri(x, y);
    if (kind == "down") return Tri(x, -y);
    if (kind == "right") return Chevron(x, y);
    if (kind == "left") return Chevron(-x, y);
    return 1;
}

Sprite UiKit::Shape(std::string_view kind) {
    static auto& kept = Forever<std::map<std::string, Asset<Texture2D>, std::less<>>>();
    auto& picture = kept.try_emplace(std::string(kind)).first->second;
    if (!picture) {
        const auto at = [](int texel) { return (static_cast<float>(texel) + 0.5f) / 64 - 1; };
        picture = Paint(
            128, 128,
            [&](int column, int row) {
                return White(0.5f - ShapeDistance(kind, at(column), at(row)) * 128 / 3);
            },
            Texture::AllLevels);
    }
    return {.Texture = picture};
}

Asset<Texture2D> UiKit::Gradient(const Colour& top, const Colour& bottom) {
    return Paint(1, 64,
                 [&](int, int row) { return ToBytes(Mix(bottom, top, static_cast<float>(row) / 63)); });
}

const Asset<Texture2D>& UiKit::Radial() {
    static auto& kept = Forever<Asset<Texture2D>>();
    if (!kept)
        kept = Paint(128, 128, [](int column, int row) {
            const float distance =
                std::hypot(static_cast<float>(column) - 63.5f, static_cast<float>(row) - 63.5f);
            const float a = std::clamp(1 - distance / 64, 0.0f, 1.0f);
            return White(a * a * (3 - 2 * a));
        });
    return kept;
}

}  // namespace Velmora::UI
