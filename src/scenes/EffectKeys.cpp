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
    const auto i = static_cast<std::size_t>(next - T.begin()) - 1;
    const Vec4 &a = V[i], &b = V[i + 1];
    if (Step) return a;
    const float u = (t - T[i]) / std::max(T[i + 1] - T[i], 0.00001f);
    if (!TanOut.empty() && EffectFlags::Current().PcHermite) {
        const float p = a.X, d = b.X - p, m0 = TanOut[i], m1 = TanIn[i + 1];
        return {p + u * (m0 + u * (3 * d - 2 * m0 - m1 + u * (m0 + m1 - 2 * d))), 0, 0, 0};
    }
    const auto mix = [u = std::clamp(u, 0.0f, 1.0f)](float from, float to) { return from + (to - from) * u; };
    return {mix(a.X, b.X), mix(a.Y, b.Y), mix(a.Z, b.Z), mix(a.W, b.W)};
}

Quat EffectKeys::RotAt(float t) const {
    const Vec4 v = At(t);
    if (!Euler) return EffectScene::QuatToEngine({v.X, v.Y, v.Z, v.W});
    const float a = std::cos(v.X), b = std::sin(v.X), c = std::cos(v.Y), d = std::sin(v.Y), e = std::cos(v.Z),
                f = std::sin(v.Z);
    return EffectScene::Rot({c * e, b * d * e - a * f, a * d * e + b * f},
                            {c * f, b * d * f + a * e, a * d * f - b * e}, {-d, b * c, a * c})
        .Rotation;
}

EffectScene::Turn EffectScene::Rot(const Vec3& x, const Vec3& y, const Vec3& z) {
    Vec3 right = x, forward = y, up = z;
    if (EffectFlags::Current().Cols) right = {x.X, y.X, z.X}, forward = {x.Y, y.Y, z.Y}, up = {x.Z, y.Z, z.Z};
    const bool isMirror = Dot(right, Cross(forward, up)) < 0;
    constexpr float least = 0.000001f;
    for (const Vec3& axis : {right, forward, up})
        if (Dot(axis, axis) < least) return {Quat(), isMirror};
    return {Quat::LookRotation(GameData::ToEngine(forward), GameData::ToEngine(up)), isMirror};
}

}  // namespace Velmora::World
