// What moves in effect scenes: tracks of keys, and the curves by which particles change. Immutable once read,
// so any thread may sample them.
#pragma once

#include <algorithm>
#include <memory>
#include <vector>

#include "platform/core/Math.h"

namespace Velmora::World {

// Values over seconds, in game space.
struct EffectKeys {
    std::vector<float> T;              // ascending
    std::vector<Platform::Vec4> V;     // as many
    bool Euler = false;                // angles about x, y and z in radians; else rotations are quaternions
    bool Step = false;                 // each value holds until the next key
    std::vector<float> TanIn, TanOut;  // of the x values; or none

    // Zeros without keys.
    Platform::Vec4 At(float t) const;
    // In engine space, and only as long as the keys make it.
    Platform::Quat RotAt(float t) const;
    float Length() const { return T.empty() ? 0 : T.back(); }
};
using EffectTrack = std::shared_ptr<const EffectKeys>;  // or none

// Values over whatever its user counts. Without keys it counts as absent, and is 1 or white.
template <class Value> struct EffectCurve {
    std::vector<int> T;
    std::vector<Value> V;

    bool Empty() const { return T.empty(); }
    Value At(float t) const {
        if (Empty()) return White(Value{});
        if (t <= static_cast<float>(T.front())) return V.front();
        const auto next = std::upper_bound(T.begin(), T.end(), t);
        if (next == T.end()) return V.back();
        const auto i = static_cast<std::size_t>(next - T.begin()) - 1;
        const float span = static_cast<float>(T[i + 1]) - static_cast<float>(T[i]);
        const float u = (t - static_cast<float>(T[i])) / (span < 2 ? 1 : span);
        return Between(V[i], V[i + 1], std::clamp(u, 0.0f, 1.0f));
    }

  private:
    static float White(float) { return 1; }
    static Platform::Colour White(const Platform::Colour&) { return Platform::Colour::White(); }
    static float Between(float a, float b, float u) { return a + (b - a) * u; }
    static Platform::Colour Between(const Platform::Colour& a, const Platform::Colour& b, float u) {
        return Platform::Mix(a, b, u);
    }
};
using FxCurve = EffectCurve<float>;
using FxColorCurve = EffectCurve<Platform::Colour>;

}  // namespace Velmora::World
