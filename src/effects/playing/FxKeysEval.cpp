#include "effects/playing/FxKeysEval.h"

#include <fmt/format.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <utility>

#include "base/Log.h"

namespace Velmora::World::FxPcSys {

using Platform::Vec3;

static std::uint32_t Rounded(double value) {
    return static_cast<std::uint32_t>(FxMath::RoundHalfToEven(value));
}

// ---- The clock of a controller

void FxCtlTime::Start(std::uint32_t now) {
    StartedAt = now;
    IsStarted = true;
}

void FxCtlTime::Update(const FxCtlDef& def, std::uint32_t now) {
    if (StartedAt == 0) StartedAt = now;
    LocalTime = !IsStarted && Cycle == FxCycle::Once ? 0 : LocalTimeAt(def, now);
}

std::uint32_t FxCtlTime::Span(const FxCtlDef& def, double factor) {
    return Rounded((def.End - def.Begin) * factor);
}

std::uint32_t FxCtlTime::LocalTimeAt(const FxCtlDef& def, std::uint32_t now) {
    std::uint32_t time = def.Phase + (now - StartedAt);
    if (def.Frequency != 1) time = Rounded(time * static_cast<double>(def.Frequency));
    const std::uint32_t span = Span(def, def.Frequency);
    if (span == 0) return def.Begin;
    const std::uint32_t rest = time % span;
    const std::uint32_t cycles = time / span;
    // Like the PC game, this changes the direction of PingPong only once, even if several cycles have passed
    // since the last update.
    const bool turns = std::exchange(Cycles, cycles) != cycles;
    switch (Cycle) {
        case FxCycle::Repeat: return rest;
        case FxCycle::PingPong: IsReversed = IsReversed != turns; return IsReversed ? span - rest : rest;
        case FxCycle::Once: return time < def.Begin ? def.Begin : std::min(time, def.End);
        default: return def.Begin;
    }
}

// ---- Tracks

namespace {

// How the values between two keys are computed (FxTrack::Type).
enum : std::uint32_t { Hermite = 0, Linear = 1, Step = 3, Bezier = 6 };

// Returns the position of a time between two others, 0 to 1.
float PartOfWay(std::uint32_t time, std::uint32_t from, std::uint32_t to) {
    if (from == to) return 1;
    return static_cast<float>(static_cast<double>(time - from) / static_cast<double>(to - from));
}

// The two keys around a time. Both are the same before the first key, after the last one, and if there is
// only one.
struct Segment {
    std::size_t From, To;
    float Part;  // the position between them, 0 to 1
};

Segment FindSegment(std::uint32_t time, const FxTrack& track, std::uint32_t& cursor) {
    const std::vector<std::uint32_t>& times = track.Times;
    const std::size_t last = times.size() - 1;
    if (last == 0 || time < times[0]) return {0, 0, 0};
    if (cursor > last || times[cursor] > time) cursor = 0;
    while (cursor < last && times[cursor + 1] < time) ++cursor;
    if (cursor == last) return {last, last, 0};
    return {cursor, cursor + 1, PartOfWay(time, times[cursor], times[cursor + 1])};
}

// Returns how far the control point of a key is above or below it (PC game: D7EA05).
float HandleHeight(float slope, float length, float seconds) {
    const float angle = std::atan(200 * slope);
    return seconds / 1.25f * length * std::sin(angle) / std::cos(angle);
}

// Returns the value of a Bezier curve between two keys (PC game: D7EA60).
float BezierValue(const FxTrack& track, const Segment& segment) {
    const auto [a, b, part] = segment;
    const float t0 = static_cast<float>(track.Times[a]) * 0.001f;
    const float t1 = static_cast<float>(track.Times[b]) * 0.001f;
    const float dt = t1 - t0;
    const float h1 = 3 * (t0 + dt * track.OutHandles[a]);
    const float h2 = 3 * (t1 + (t0 - t1) * track.InHandles[b]);
    const float target = t0 + dt * part;
    // The curve depends on a parameter m from 0 to 1. A bisection finds the m at which the curve reaches the
    // wanted time.
    float m = 0.5f, step = 0.25f;
    for (int i = 0; i < 8; ++i, step /= 2) {
        const float o = 1 - m;
        const float time = ((t1 * (m * m * m) + h2 * (m * m) * o) + h1 * m * (o * o)) + t0 * (o * o * o);
        m += time > target ? -step : step;
    }
    const float v0 = track.Values[a], v1 = track.Values[b];
    const float w1 = v0 + HandleHeight(track.OutSlopes[a], track.OutHandles[a], dt);
    const float w2 = v1 + HandleHeight(track.InSlopes[b], track.InHandles[b], dt);
    const float o = 1 - m;
    return v0 * (o * o * o) + 3 * w1 * m * (o * o) + 3 * w2 * (m * m) * o + v1 * (m * m * m);
}

}  // namespace

float FxKeysEval::SampleFloat(std::uint32_t time, const FxTrack& track, std::uint32_t& cursor) {
    if (track.Times.empty()) return 0;
    const Segment segment = FindSegment(time, track, cursor);
    const float y0 = track.Values[segment.From], y1 = track.Values[segment.To];
    const float e = segment.Part;
    if (segment.From == segment.To) return y0;
    switch (track.Type) {
        case Hermite: {
            const float d = y1 - y0;
            const float b0 = track.OutSlopes[segment.From], a1 = track.InSlopes[segment.To];
            return y0 + e * (b0 + e * ((3 * d - (2 * b0 + a1)) + e * ((b0 + a1) - 2 * d)));
        }
        case Step: return y0;
        case Bezier: return BezierValue(track, segment);
        default: {
            // The PC game's formula for other types is not known, so they are treated as linear.
            static bool isReported = false;
            if (!isReported) Log::Warning(fmt::format("float key type {}", track.Type));
            isReported = true;
            [[fallthrough]];
        }
        case Linear: return y1 * e + (1 - e) * y0;
    }
}

Vec3 FxKeysEval::SampleVector(std::uint32_t time, const FxTrack& track, Cursors& cursors,
                              const Vec3& otherwise) {
    const auto along = [&](std::size_t axis, float value) {
        return track.Axes[axis].Times.empty() ? value : SampleFloat(time, track.Axes[axis], cursors[axis]);
    };
    if (!track.Axes.empty()) return {along(0, otherwise.X), along(1, otherwise.Y), along(2, otherwise.Z)};
    const auto [from, to, part] = FindSegment(time, track, cursors[0]);
    const auto value = [&](std::size_t key) {
        const float* v = &track.Values[3 * key];
        return Vec3{v[0], v[1], v[2]};
    };
    return from == to || track.Type == Step ? value(from) : value(to) * part + value(from) * (1 - part);
}

Mat33 FxKeysEval::SampleRotation(std::uint32_t time, const FxTrack& track, Cursors& cursors) {
    const Vec3 half = SampleVector(time, track, cursors, {}) * 0.5f;
    const float cx = std::cos(half.X);
    const float sx = std::sin(half.X);
    const float cy = std::cos(half.Y);
    const float sy = std::sin(half.Y);
    const float cz = std::cos(half.Z);
    const float sz = std::sin(half.Z);
    return FxMath::RotationFromQuaternion(cx * cy * cz + sx * sy * sz, sx * cy * cz - cx * sy * sz,
                                          cx * sy * cz + sx * cy * sz, cx * cy * sz - sx * sy * cz);
}

// ---- Lists of keys over a particle's life

// Returns the index of the last key at or before a time, or 0 if there is none. The list must not be empty
// (PC game: DEFCCA).
static std::size_t KeyAt(const FxKeyList& list, std::uint32_t time) {
    if (time <= list.Times[0]) return 0;
    return static_cast<std::size_t>(std::ranges::upper_bound(list.Times, time) - list.Times.begin()) - 1;
}

// Returns mix(value, next value, part of the way between their keys), or a key's value if there is nothing to
// mix.
template <class F> static std::uint32_t Sample(const FxKeyList& list, std::uint32_t time, F mix) {
    const std::size_t key = KeyAt(list, time);
    if (key + 1 == list.Count() || time <= list.Times[key]) return list.Values[key];
    const float part = PartOfWay(time, list.Times[key], list.Times[key + 1]);
    return mix(list.Values[key], list.Values[key + 1], part);
}

float FxKeysEval::FloatAt(const FxKeyList& list, std::uint32_t time) {
    if (list.Times.empty()) return 0;
    return std::bit_cast<float>(Sample(list, time, [](std::uint32_t v0, std::uint32_t v1, float part) {
        const auto x0 = std::bit_cast<float>(v0);
        const auto x1 = std::bit_cast<float>(v1);
        return std::bit_cast<std::uint32_t>(x0 + (x1 - x0) * part);
    }));
}

std::uint32_t FxKeysEval::ColourAt(const FxKeyList& list, std::uint32_t time, std::uint32_t fallback) {
    return list.Times.empty() ? fallback : Sample(list, time, MixColours);
}

std::uint32_t FxKeysEval::MixColours(std::uint32_t first, std::uint32_t second, float part) {
    std::uint32_t mixed = 0;
    for (int shift = 0; shift < 32; shift += 8) {
        const auto b0 = static_cast<float>(first >> shift & 255);
        const auto b1 = static_cast<float>(second >> shift & 255);
        mixed |= (Rounded((b1 - b0) * part + b0) & 255) << shift;
    }
    return mixed;
}

}  // namespace Velmora::World::FxPcSys
