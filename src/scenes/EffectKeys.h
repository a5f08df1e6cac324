// The animation data of the older effects: tracks, by which the nodes of a scene move, and curves, by which
// particles change. They do not change after they were read, so any thread may use them.
#pragma once

#include <algorithm>
#include <memory>
#include <vector>

#include "platform/core/Math.h"

namespace Velmora::World {

// A track: values at certain times, in game space.
struct EffectKeys {
    std::vector<float> T;           // the times of the keys in seconds, in ascending order
    std::vector<Platform::Vec4> V;  // the value of each key. A single number is in X, a position in X, Y, Z.
    // Rotations are angles about the x, y and z axis, in radians. If false, they are quaternions.
    bool Euler = false;
    bool Step = false;  // each value stays until the next key, instead of changing gradually
    // For single numbers that follow a curve: the tangents before and after each key. Empty for other tracks.
    std::vector<float> TanIn, TanOut;

    // Returns the value at a time in seconds: before the first key its value, after the last key the last
    // value, and zeros if there are no keys.
    Platform::Vec4 At(float t) const;
    // Returns the rotation at a time in seconds, in engine space. Quaternions are mixed linearly, so
    // normalise the result before you use it.
    Platform::Quat RotAt(float t) const;
    // The time of the last key in seconds, or 0 if there are no keys.
    float Length() const { return T.empty() ? 0 : T.back(); }
};
using EffectTrack = std::shared_ptr<const EffectKeys>;  // nullptr if nothing is animated

// Numbers or colours that change gradually. The field that contains a curve says what its positions mean, for
// example the age of a particle. A curve without keys has the value 1 or white everywhere.
template <class Value> struct EffectCurve {
    std::vector<int> T;    // the positions of the keys, in ascending order
    std::vector<Value> V;  // the value of each key

    bool Empty() const { return T.empty(); }
    // Returns the value at a position. Between two keys, it changes linearly.
    Value At(float t) const {
        if (Empty()) return Neutral(Value{});
        if (t <= static_cast<float>(T.front())) return V.front();
        const auto next = std::upper_bound(T.begin(), T.end(), t);
        if (next == T.end()) return V.back();
        const auto i = static_cast<std::size_t>(next - T.begin()) - 1;
        const float span = static_cast<float>(T[i + 1]) - static_cast<float>(T[i]);
        const float u = (t - static_cast<float>(T[i])) / (span < 2 ? 1 : span);
        return Mixed(V[i], V[i + 1], std::clamp(u, 0.0f, 1.0f));
    }

  private:
    // The value of a curve without keys.
    static float Neutral(float) { return 1; }
    static Platform::Colour Neutral(const Platform::Colour&) { return Platform::Colour::White(); }
    static float Mixed(float a, float b, float u) { return a + (b - a) * u; }
    static Platform::Colour Mixed(const Platform::Colour& a, const Platform::Colour& b, float u) {
        return Platform::Mix(a, b, u);
    }
};
using FxCurve = EffectCurve<float>;
using FxColorCurve = EffectCurve<Platform::Colour>;

}  // namespace Velmora::World
