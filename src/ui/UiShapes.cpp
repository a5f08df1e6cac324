// The shapes of the UI kit, which are drawn into textures at their first use.
#include <map>

#include "base/Forever.h"
#include "ui/Painting.h"
#include "ui/UiKit.h"

namespace Velmora::UI {

using namespace Platform;

Sprite UiKit::Round(int radius) {
    static auto& kept = Forever<std::map<int, Asset<Texture2D>>>();
    auto& texture = kept[radius];
    if (!texture) {
        const int side = 2 * radius + 4;
        const float centre = static_cast<float>(side) / 2;
        const float r = static_cast<float>(radius);
        // Returns how far a column or row is from the part between the round corners. Inside, it is 0.
        const auto beyondMiddle = [&](int texel) {
            return std::max(std::abs(static_cast<float>(texel) + 0.5f - centre) - (centre - r), 0.0f);
        };
        texture = Paint(side, side, [&](int column, int row) {
            return White(r - std::hypot(beyondMiddle(column), beyondMiddle(row)) + 0.5f);
        });
    }
    return {.Texture = texture, .Border = static_cast<float>(radius) + 1};
}

// The following functions return the distance of the point (x, y) from the edge of a shape, negative inside.
// The shapes lie within the square from -1 to 1.

// A triangle that points up.
static float TriangleDistance(float x, float y) {
    return 0.02f - std::min(y + 0.55f, (0.75f - y - 1.7f * std::abs(x)) / 1.97f);
}

// An arrowhead that points to the right, made of two lines.
static float ArrowheadDistance(float x, float y) {
    return std::min(SegmentDistance({x, y}, {-0.3f, 0.6f}, {0.35f, 0}),
                    SegmentDistance({x, y}, {0.35f, 0}, {-0.3f, -0.6f})) -
           0.13f;
}

static float ShapeDistance(std::string_view kind, float x, float y) {
    if (kind == "circle") return std::hypot(x, y) - 0.96f;
    if (kind == "ring") return std::abs(std::hypot(x, y) - 0.86f) - 0.12f;
    if (kind == "up") return TriangleDistance(x, y);
    if (kind == "down") return TriangleDistance(x, -y);
    if (kind == "right") return ArrowheadDistance(x, y);
    if (kind == "left") return ArrowheadDistance(-x, y);
    return 1;  // an unknown shape is empty
}

Sprite UiKit::Shape(std::string_view kind) {
    static auto& kept = Forever<std::map<std::string, Asset<Texture2D>, std::less<>>>();
    auto& texture = kept.try_emplace(std::string(kind)).first->second;
    if (!texture) {
        const auto toSquare = [](int texel) { return (static_cast<float>(texel) + 0.5f) / 64 - 1; };
        texture = Paint(
            128, 128,
            [&](int column, int row) {
                return White(0.5f - ShapeDistance(kind, toSquare(column), toSquare(row)) * 128 / 3);
            },
            Texture::AllLevels);
    }
    return {.Texture = texture};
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
