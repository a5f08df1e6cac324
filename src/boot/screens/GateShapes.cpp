#include "boot/screens/GateShapes.h"

#include <fmt/format.h>

#include <limits>
#include <map>
#include <span>

#include "base/Forever.h"
#include "ui/Painting.h"

namespace Velmora::UI::GateShapes {

using namespace Platform;

namespace {

// Calls `make` at the first use of the name, and then returns the same texture again.
template <class F> Sprite PaintOnce(const std::string& name, F make) {
    static auto& kept = Forever<std::map<std::string, Asset<Texture2D>>>();
    auto& texture = kept[name];
    if (!texture) texture = make();
    return {.Texture = texture};
}

// Paints the round background of the box's icon: a disc, or only its edge.
Asset<Texture2D> Badge(bool isRing) {
    return Paint(
        208, 208,
        [isRing](int column, int row) {
            const float distance =
                std::hypot(static_cast<float>(column) - 103.5f, static_cast<float>(row) - 103.5f);
            const float disc = std::clamp(103.5f - distance, 0.0f, 1.0f);
            return White(isRing ? disc * std::clamp(distance - 98.5f, 0.0f, 1.0f) : disc);
        },
        Texture::AllLevels);
}

// Returns the distance of p from the outline of a polygon, negative inside.
float PolygonDistance(Vec2 p, std::span<const Vec2> corners) {
    float distance = std::numeric_limits<float>::max();
    bool isInside = false;
    for (std::size_t i = 0; i < corners.size(); ++i) {
        const Vec2 a = corners[i];
        const Vec2 b = corners[(i + 1) % corners.size()];
        distance = std::min(distance, SegmentDistance(p, a, b));
        if ((a.Y > p.Y) != (b.Y > p.Y) && p.X < a.X + (b.X - a.X) * (p.Y - a.Y) / (b.Y - a.Y))
            isInside = !isInside;
    }
    return isInside ? -distance : distance;
}

// The following functions return the distance of p from the edge of an icon, negative inside. The icons fill
// the square from -1 to 1.

// An arrow that points down into a tray.
float DownloadDistance(Vec2 p) {
    constexpr Vec2 head[] = {{-0.5f, 0.02f}, {0.5f, 0.02f}, {0, -0.48f}};
    constexpr Vec2 left{-0.8f, -0.78f}, right{0.8f, -0.78f};
    const float stem = SegmentDistance(p, {0, 0.86f}, {0, -0.1f}) - 0.13f;
    const float tray = std::min({SegmentDistance(p, left, right), SegmentDistance(p, left, {left.X, -0.42f}),
                                 SegmentDistance(p, right, {right.X, -0.42f})}) -
                       0.11f;
    return std::min({stem, PolygonDistance(p, head) - 0.04f, tray});
}

// A fan of radio waves, crossed out.
float NoSignalDistance(Vec2 p) {
    const float height = p.Y + 0.66f;  // above the fan's lower end
    const float radius = std::hypot(p.X, height);
    const float fan = std::max(radius - 1.42f, radius * (std::abs(std::atan2(p.X, height)) - 0.72f));
    const float fanWithGap = std::max(fan, 0.16f - SegmentDistance(p, {-0.9f, 0.9f}, {0.9f, -0.9f}));
    return std::min(fanWithGap, SegmentDistance(p, {-0.78f, 0.78f}, {0.78f, -0.78f}) - 0.07f);
}

}  // namespace

Sprite Disc() {
    return PaintOnce("disc", [] { return Badge(false); });
}

Sprite Ring() {
    return PaintOnce("ring", [] { return Badge(true); });
}

Sprite Icon(GateScreen::Kind kind) {
    const auto distance = kind == GateScreen::Kind::NoServer ? NoSignalDistance : DownloadDistance;
    return PaintOnce(fmt::format("icon{}", static_cast<int>(kind)), [distance] {
        const auto toSquare = [](int texel) { return (static_cast<float>(texel) + 0.5f) / 128 - 1; };
        return Paint(
            256, 256,
            [&](int column, int row) {
                return White(0.5f - 128 * distance({toSquare(column), toSquare(row)}));
            },
            Texture::AllLevels);
    });
}

Sprite GoldFace(Vec2 size) {
    const int width = static_cast<int>(size.X);
    const int height = static_cast<int>(size.Y);
    return PaintOnce(fmt::format("gold{}x{}", width, height), [=] {
        // Returns how far a column or row is from the part between the round corners. Inside, it is 0.
        const auto beyondMiddle = [](int texel, int length) {
            const float position = static_cast<float>(texel) + 0.5f;
            return std::max(10 - std::min(position, static_cast<float>(length) - position), 0.0f);
        };
        return Paint(width, height, [&](int column, int row) {
            const float up = std::clamp(static_cast<float>(row) / static_cast<float>(height - 1), 0.0f, 1.0f);
            Colour32 texel = ToBytes({0.36862746f + 0.10980392f * up, 0.29411766f + 0.09411764f * up,
                                      0.09411765f + 0.03921569f * up});
            texel.A = White(10.5f - std::hypot(beyondMiddle(column, width), beyondMiddle(row, height))).A;
            return texel;
        });
    });
}

}  // namespace Velmora::UI::GateShapes
