// Draws the moving shapes of the intro: the tiles, their edges, the grid, and the streaks of light on it.
#include <algorithm>
#include <cmath>
#include <numbers>

#include "boot/screens/IntroStage.h"
#include "platform/core/Time.h"

namespace Velmora::UI {

using namespace Platform;

// Without a Draw function the shape stays empty. BuildOverlay creates the meshes first and assigns
// their functions afterwards.
void IntroMesh::AddTriangles(UiMesh& into) {
    into.SetTexture(Texture);
    if (Draw) Draw(into);
}

// Maps 0 to 1 onto 0 to 1, slowly at both ends: a cubic Bezier curve with the control points (0.5, 0) and
// (0.55, 1). Finds the curve's parameter for x by bisection, and returns y.
static float EaseInOut(float x) {
    float low = 0, high = 1, t = 0;
    // Bisection works because curveX only grows as t goes from 0 to 1. Twelve halvings bring t to
    // within 1/4096. For x = 0 or 1 the result is therefore only nearly 0 or 1, so callers that
    // need the exact ends compare Progress, not the eased value.
    for (int i = 0; i < 12; ++i) {
        t = (low + high) / 2;
        // The factors are three times the x values of the control points: 3 * 0.5 = 1.5 and 3 *
        // 0.55 = 1.65.
        const float curveX = 1.5f * t * (1 - t) * (1 - t) + 1.65f * t * t * (1 - t) + t * t * t;
        (curveX < x ? low : high) = t;
    }
    return 3 * t * t * (1 - t) + t * t * t;
}

// Computes the flip in two phases that meet where the eased progress is 0.42. There, both give
// brightness 1.55, alpha 1, MiddleTilt, 48 degrees, lift 30 and size 1. A change to one of these
// values must be made in both branches, or the tile jumps.
IntroStage::TileView IntroStage::ViewOf(const Tile& tile, float seconds) const {
    TileView view{.Corners = {},
                  .Progress = std::clamp((seconds - tile.Delay) / FlipTime, 0.0f, 1.0f),
                  .Brightness = 1,
                  .Alpha = 1};
    float tiltX, tiltY;  // degrees
    float lift;          // distance from the screen towards the viewer, in canvas units
    float size = 1;
    if (const float eased = EaseInOut(view.Progress); eased < 0.42f) {
        const float part = eased / 0.42f;
        view.Brightness = 1 + 0.55f * part;
        tiltX = tile.MiddleTilt * part;
        tiltY = 48 * part;
        lift = 30 * part;
    } else {
        // In this phase the tile fades out while it turns past its edge, to 96 degrees, and comes
        // closer, to a lift of 140.
        const float part = (eased - 0.42f) / 0.58f;
        view.Brightness = 1.55f - 1.05f * part;
        view.Alpha = 1 - part;
        tiltX = tile.MiddleTilt + (tile.EndTilt - tile.MiddleTilt) * part;
        tiltY = 48 + 48 * part;
        lift = 30 + 110 * part;
        size = 1 - 0.08f * part;
    }
    const Quat turn =
        Quat::AngleAxis(tiltY * tile.SignY, Vec3::Up()) * Quat::AngleAxis(tiltX * tile.SignX, Vec3::Right());
    // Half the tile's size, because the corners are measured from its middle: 2400 / 24 = 100
    // units, and 92 at the end of the flip.
    const float x = _width / (2 * Cols) * size;
    const float y = _height / (2 * Rows) * size;
    // The order goes around the tile. DrawTiles matches it with the texture coordinates, and
    // DrawEdges joins each corner to the next.
    const Vec3 corners[] = {{-x, -y, 0}, {-x, y, 0}, {x, y, 0}, {x, -y, 0}};
    for (std::size_t i = 0; i < 4; ++i) {
        const Vec3 corner = turn * corners[i];
        // Closer points are spread away from the middle of the screen: a flat tile with lift 140
        // is scaled by 1100 / 960, about 1.15. The lower limit of 1 prevents a division by zero or
        // a negative scale.
        const float scale = Perspective / std::max(Perspective - (lift + corner.Z), 1.0f);
        view.Corners[i] = {(tile.Center.X + corner.X) * scale, (tile.Center.Y + corner.Y) * scale};
    }
    return view;
}

void IntroStage::DrawTiles(UiMesh& into) const {
    // The subtraction is done in double, because a float would lose fractions of a second once the
    // clock has a large value.
    const auto seconds = static_cast<float>(Time::Real() - _flipStart);
    for (const Tile& tile : _allTiles) {
        const TileView view = ViewOf(tile, seconds);
        if (view.Progress == 1) continue;
        // The tint cannot be brighter than white, so the tile looks darker only when Brightness
        // falls below 1, about halfway through the second phase.
        const float light = std::min(view.Brightness, 1.0f);
        const Colour32 tint = ToBytes({light, light, light, view.Alpha});
        const float right = tile.Uv.X + tile.Uv.Width;
        const float top = tile.Uv.Y + tile.Uv.Height;
        const std::uint32_t first = into.AddVertex(view.Corners[0], {tile.Uv.X, tile.Uv.Y}, tint);
        into.AddVertex(view.Corners[1], {tile.Uv.X, top}, tint);
        into.AddVertex(view.Corners[2], {right, top}, tint);
        into.AddVertex(view.Corners[3], {right, tile.Uv.Y}, tint);
        // The indices rely on the four vertices being added directly one after another.
        into.AddTriangle(first, first + 1, first + 2);
        into.AddTriangle(first, first + 2, first + 3);
    }
}

// ---- Lines

static void DrawLine(UiMesh& into, Vec2 a, Vec2 b, float width, const Colour& colour) {
    const float x = b.X - a.X;
    const float y = b.Y - a.Y;
    const float length = std::hypot(x, y);
    // Skips lines shorter than 0.1 units, since the length is a divisor below. A streak that has
    // just started has its head and tail at the same point.
    if (length * length < 0.01f) return;
    // Half the line's width, at right angles to the line.
    const float sideX = -y / length * width / 2;
    const float sideY = x / length * width / 2;
    const Colour32 tint = ToBytes(colour);
    const std::uint32_t first = into.AddVertex({a.X - sideX, a.Y - sideY}, {}, tint);
    into.AddVertex({a.X + sideX, a.Y + sideY}, {}, tint);
    into.AddVertex({b.X + sideX, b.Y + sideY}, {}, tint);
    into.AddVertex({b.X - sideX, b.Y - sideY}, {}, tint);
    into.AddTriangle(first, first + 1, first + 2);
    into.AddTriangle(first, first + 2, first + 3);
}

// Draws a white line with a wider blue glow around it. `glow` and `core` are their alphas.
static void DrawGlow(UiMesh& into, Vec2 a, Vec2 b, float glowWidth, float coreWidth, float glow, float core) {
    DrawLine(into, a, b, glowWidth, {0.55f, 0.75f, 1, glow});
    DrawLine(into, a, b, coreWidth, {1, 1, 1, core});
}

void IntroStage::DrawEdges(UiMesh& into) const {
    const auto seconds = static_cast<float>(Time::Real() - _flipStart);
    for (const Tile& tile : _allTiles) {
        const TileView view = ViewOf(tile, seconds);
        const float progress = view.Progress;
        if (progress == 0 || progress == 1) continue;
        // Rises to 1 at progress 0.3, falls to 0.2 at 0.8 and to 0 at 1. At 0.55, for example, it
        // is 1 - 0.8 * 0.5 = 0.6.
        const float light = progress < 0.3f ? progress / 0.3f
                            : progress < 0.8f
                                ? 1 - 0.8f * std::clamp(2 * (progress - 0.3f), 0.0f, 1.0f)
                                : 0.2f - 0.2f * std::clamp((progress - 0.8f) / 0.2f, 0.0f, 1.0f);
        for (std::size_t i = 0; i < 4; ++i)
            DrawGlow(into, view.Corners[i], view.Corners[(i + 1) % 4], 8, 2, 0.3f * light, 0.95f * light);
    }
}

void IntroStage::DrawLines(UiMesh& into) {
    const double now = Time::Real();
    // The grid fades in from 1.1 to 1.4 seconds after the start. Once the flip begins, it stays
    // for 0.6 seconds and is gone at 1.9, the earliest time at which Update removes the stage.
    const float gridAlpha =
        _flipStart < 0 ? std::clamp((static_cast<float>(now - _start) - 1.1f) / 0.3f, 0.0f, 1.0f)
                       : 1 - std::clamp((static_cast<float>(now - _flipStart) - 0.6f) / 1.3f, 0.0f, 1.0f);
    if (const Colour grid{1, 1, 1, 0.07f * gridAlpha}; grid.A > 0.002f) {
        // Twelve columns need 13 lines, including both borders.
        for (int i = 0; i <= Cols; ++i) {
            const float x = _width * static_cast<float>(i) / Cols - _width / 2;
            DrawLine(into, {x, -_height / 2}, {x, _height / 2}, 1.5f, grid);
        }
        for (int i = 0; i <= Rows; ++i) {
            const float y = _height * static_cast<float>(i) / Rows - _height / 2;
            DrawLine(into, {-_width / 2, y}, {_width / 2, y}, 1.5f, grid);
        }
    }
    // Streaks that start in the future give a negative age here, and so are kept.
    std::erase_if(_streaks, [now](const Streak& streak) { return now - streak.Start >= StreakLife; });
    for (auto streak = _streaks.rbegin(); streak != _streaks.rend(); ++streak) {
        const float age = static_cast<float>(now - streak->Start) / StreakLife;  // 1 at its end
        if (age < 0) continue;  // the streak has not started yet
        const float rest = 1 - age;
        // The head starts fast and slows down, with the tail up to 0.45 of the edge behind it. At
        // age 0.5, the head is at 0.875, the tail at 0.425, and the light is at its brightest.
        const float head = std::clamp(1 - rest * rest * rest, 0.0f, 1.0f);
        const float tail = std::clamp(head - 0.45f, 0.0f, 1.0f);
        const float light = std::sin(std::numbers::pi_v<float> * age);
        const auto pointAt = [&](float part) {
            return Vec2{streak->A.X + part * (streak->B.X - streak->A.X),
                        streak->A.Y + part * (streak->B.Y - streak->A.Y)};
        };
        DrawGlow(into, pointAt(tail), pointAt(head), 9, 2.5f, 0.3f * light, light);
    }
}

}  // namespace Velmora::UI
