/*
 * Calculates the values of tracks at a given time, and converts rotations to engine space. RotAt
 * gets its numbers from At; quaternions are then converted directly, while angles first become a
 * matrix for EffectScene::Rot. The results also depend on the current EffectFlags.
 */
#include "scenes/EffectKeys.h"

#include "data/GameData.h"
#include "scenes/EffectFlags.h"
#include "scenes/EffectScene.h"

namespace Velmora::World {

using namespace Platform;

Vec4 EffectKeys::At(float t) const {
    if (T.empty()) return {};
    if (t <= T.front()) return V.front();
    const auto next = std::upper_bound(T.begin(), T.end(), t);
    if (next == T.end()) return V.back();
    // t is later than the first key here, so `next` has a key before it. With keys at 0, 1 and 2,
    // t = 1 gives i = 1.
    const auto i = static_cast<std::size_t>(next - T.begin()) - 1;
    const Vec4& a = V[i];
    const Vec4& b = V[i + 1];
    if (Step) return a;
    const float u = (t - T[i]) / std::max(T[i + 1] - T[i], 0.00001f);
    if (!TanOut.empty() && EffectFlags::Current().PcHermite) {
        // A cubic Hermite curve: u = 0 gives a.X, and u = 1 gives b.X. The tangents are changes
        // per interval, not per second.
        const float start = a.X;
        const float change = b.X - start;
        const float m0 = TanOut[i];
        const float m1 = TanIn[i + 1];
        return {start + u * (m0 + u * (3 * change - 2 * m0 - m1 + u * (m0 + m1 - 2 * change))), 0, 0, 0};
    }
    const auto mix = [u = std::clamp(u, 0.0f, 1.0f)](float from, float to) { return from + (to - from) * u; };
    return {mix(a.X, b.X), mix(a.Y, b.Y), mix(a.Z, b.Z), mix(a.W, b.W)};
}

Quat EffectKeys::RotAt(float t) const {
    const Vec4 v = At(t);
    if (!Euler) return EffectScene::QuatToEngine({v.X, v.Y, v.Z, v.W});
    const float cosX = std::cos(v.X);
    const float sinX = std::sin(v.X);
    const float cosY = std::cos(v.Y);
    const float sinY = std::sin(v.Y);
    const float cosZ = std::cos(v.Z);
    const float sinZ = std::sin(v.Z);
    return EffectScene::Rot({cosY * cosZ, sinX * sinY * cosZ - cosX * sinZ, cosX * sinY * cosZ + sinX * sinZ},
                            {cosY * sinZ, sinX * sinY * sinZ + cosX * cosZ, cosX * sinY * sinZ - sinX * cosZ},
                            {-sinY, sinX * cosY, cosX * cosY})
        .Rotation;
}

EffectScene::Orientation EffectScene::Rot(const Vec3& x, const Vec3& y, const Vec3& z) {
    Vec3 right = x, forward = y, up = z;
    if (EffectFlags::Current().Cols) {
        right = {x.X, y.X, z.X};
        forward = {x.Y, y.Y, z.Y};
        up = {x.Z, y.Z, z.Z};
    }
    // LookRotation gets only two axes and cannot express a mirrored set, so the sign of the triple
    // product is returned separately.
    const bool isMirror = Dot(right, Cross(forward, up)) < 0;
    constexpr float least = 0.000001f;
    for (const Vec3& axis : {right, forward, up})
        if (Dot(axis, axis) < least) return {Quat(), isMirror};
    return {Quat::LookRotation(GameData::ToEngine(forward), GameData::ToEngine(up)), isMirror};
}

}  // namespace Velmora::World
