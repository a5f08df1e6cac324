// The moving shapes of the intro: tiles, their edges, the grid and the lights on it.
#include <algorithm>
#include <cmath>
#include <numbers>

#include "boot/screens/IntroStage.h"
#include "platform/core/Time.h"

namespace Velmora::UI {

using namespace Platform;

void IntroMesh::AddTriangles(UiMesh& into) {
    into.SetTexture(Texture);
    if (Draw) Draw(into);
}

// Slow at both ends: the curve with the control points (0.5, 0) and (0.55, 1).
static float Bezier(float x) {
    float low = 0, high = 1, e = 0;
    for (int i = 0; i < 12; ++i) {
        e = (low + high) / 2;
        const float at = 1.5f * e * (1 - e) * (1 - e) + 1.65f * e * e * (1 - e) + e * e * e;
        (at < x ? low : high) = e;
    }
    return 3 * e * e * (1 - e) + e * e * e;
}

IntroStage::Pose IntroStage::TilePose(const Tile& tile, float u) const {
    Pose pose{.Corners = {},
              .Done = std::clamp((u - tile.Delay) / FlipTime, 0.0f, 1.0f),
              .Brightness = 1,
              .Alpha = 1};
    float tiltX, tiltY, lift, size = 1;
    if (const float k = Bezier(pose.Done); k < 0.42f) {
        const float p = k / 0.42f;
        pose.Brightness = 1 + 0.55f * p;
        tiltX = tile.Rx0 * p, tiltY = 48 * p, lift = 30 * p;
    } else {
        const float q = (k - 0.42f) / 0.58f;
        pose.Brightness = 1.55f - 1.05f * q;
        pose.Alpha = 1 - q;
        tiltX = tile.Rx0 + (tile.Rx1 - tile.Rx0) * q, tiltY = 48 + 48 * q;
        lift = 30 + 110 * q, size = 1 - 0.08f * q;
    }
    const Quat turn =
        Quat::AngleAxis(tiltY * tile.SignY, Vec3::Up()) * Quat::AngleAxis(tiltX * tile.SignX, Vec3::Right());
    const float x = _w / 24 * size, y = _h / 12 * size;
    const Vec3 corners[] = {{-x, -y, 0}, {-x, y, 0}, {x, y, 0}, {x, -y, 0}};
    for (std::size_t i = 0; i < 4; ++i) {
        const Vec3 v = turn * corners[i];
        const float near = Perspective / std::max(Perspective - (lift + v.Z), 1.0f);
        pose.Corners[i] = {(tile.Center.X + v.X) * near, (tile.Center.Y + v.Y) * near};
    }
    return pose;
}

void IntroStage::DrawTiles(UiMesh& into) const {
    const auto u = static_cast<float>(Time::Real() - _flipStart);
    for (const Tile& tile : _all) {
        const Pose pose = TilePose(tile, u);
        if (pose.Done == 1) continue;
        const float light = std::min(pose.Brightness, 1.0f);
        const Colour32 tint = ToBytes({light, light, light, pose.Alpha});
        const float right = tile.Uv.X + tile.Uv.Width, top = tile.Uv.Y + tile.Uv.Height;
        const std::uint32_t first = into.AddVertex(pose.Corners[0], {tile.Uv.X, tile.Uv.Y}, tint);
        into.AddVertex(pose.Corners[1], {tile.Uv.X, top}, tint);
        into.AddVertex(pose.Corners[2], {right, top}, tint);
        into.AddVertex(pose.Corners[3], {right, tile.Uv.Y}, tint);
        into.AddTriangle(first, first + 1, first + 2);
        into.AddTriangle(first, first + 2, first + 3);
    }
}

// ---- Lines

static void DrawLine(UiMesh& into, Vec2 a, Vec2 b, float width, const Colour& colour) {
    const float x = b.X - a.X, y = b.Y - a.Y, length = std::hypot(x, y);
    if (length * length < 0.01f) return;
    const float nx = -y / length * width / 2, ny = x / length * width / 2;
    const Colour32 tint = ToBytes(colour);
    const std::uint32_t first = into.AddVertex({a.X - nx, a.Y - ny}, {}, tint);
    into.AddVertex({a.X + nx, a.Y + ny}, {}, tint);
    into.AddVertex({b.X + nx, b.Y + ny}, {}, tint);
    into.AddVertex({b.X - nx, b.Y - ny}, {}, tint);
    into.AddTriangle(first, first + 1, first + 2);
    into.AddTriangle(first, first + 2, first + 3);
}

static void DrawGlow(UiMesh& into, Vec2 a, Vec2 b, float glowWidth, float coreWidth, float glow, float core) {
    DrawLine(into, a, b, glowWidth, {0.55f, 0.75f, 1, glow});
    DrawLine(into, a, b, coreWidth, {1, 1, 1, core});
}

void IntroStage::DrawEdges(UiMesh& into) const {
    const auto u = static_cast<float>(Time::Real() - _flipStart);
    for (const Tile& tile : _all) {
        const Pose pose = TilePose(tile, u);
        const float f = pose.Done;
        if (f == 0 || f == 1) continue;
        const float g = f < 0.3f   ? f / 0.3f
                        : f < 0.8f ? 1 - 0.8f * std::clamp(2 * (f - 0.3f), 0.0f, 1.0f)
                                   : 0.2f - 0.2f * std::clamp((f - 0.8f) / 0.2f, 0.0f, 1.0f);
        for (std::size_t i = 0; i < 4; ++i)
            DrawGlow(into, pose.Corners[i], pose.Corners[(i + 1) % 4], 8, 2, 0.3f * g, 0.95f * g);
    }
}

void IntroStage::DrawLines(UiMesh& into) {
    const double now = Time::Real();
    const float seen = _flipStart < 0
                           ? std::clamp((static_cast<float>(now - _t0) - 1.1f) / 0.3f, 0.0f, 1.0f)
                           : 1 - std::clamp((static_cast<float>(now - _flipStart) - 0.6f) / 1.3f, 0.0f, 1.0f);
    if (const Colour grid{1, 1, 1, 0.07f * seen}; grid.A > 0.002f) {
        for (int i = 0; i <= Cols; ++i) {
            const float x = _w * static_cast<float>(i) / Cols - _w / 2;
            DrawLine(into, {x, -_h / 2}, {x, _h / 2}, 1.5f, grid);
        }
        for (int i = 0; i <= Rows; ++i) {
            const float y = _h * static_cast<float>(i) / Rows - _h / 2;
            DrawLine(into, {-_w / 2, y}, {_w / 2, y}, 1.5f, grid);
        }
    }
    std::erase_if(_streaks, [now](const Streak& streak) { return now - streak.Born >= StreakLife; });
    for (auto streak = _streaks.rbegin(); streak != _streaks.rend(); ++streak) {
        const float c = static_cast<float>(now - streak->Born) / StreakLife, rest = 1 - c;
        if (c < 0) continue;
        const float head = std::clamp(1 - rest * rest * rest, 0.0f, 1.0f),
                    tail = std::clamp(head - 0.45f, 0.0f, 1.0f), e = std::sin(std::numbers::pi_v<float> * c);
        const auto at = [&](float part) {
            return Vec2{streak->A.X + part * (streak->B.X - streak->A.X),
                        streak->A.Y + part * (streak->B.Y - streak->A.Y)};
        };
        DrawGlow(into, at(tail), at(head), 9, 2.5f, 0.3f * e, e);
    }
}

}  // namespace Velmora::UI
