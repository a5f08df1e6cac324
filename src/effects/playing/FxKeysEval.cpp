#include "effects/playing/FxKeysEval.h"

#include <fmt/format.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <utility>

#include "base/Log.h"

namespace Velmora::World::FxPcSys {

using Platform::Vec3;

namespace {

std::uint32_t Rounded(double v) { return static_cast<std::uint32_t>(FxMath::Ftol(v)); }

// The way from one key to the next.
struct Segment {
    std::size_t From, To;  // the same where there is only one key to go by
    float E;
};

Segment Find(std::uint32_t t, const FxTrack& track, std::uint32_t& cursor) {
    const std::vector<std::uint32_t>& times = track.T;
    const std::size_t last = times.size() - 1;
    if (last == 0 || t < times[0]) return {0, 0, 0};
    if (cursor > last || times[cursor] > t) cursor = 0;
    while (cursor < last && times[cursor + 1] < t) ++cursor;
    if (cursor == last) return {last, last, 0};
    return {cursor, cursor + 1, FxKeysEval::Frac(t, times[cursor], times[cursor + 1])};
}

enum : std::uint32_t { Hermite = 0, Linear = 1, Step = 3, Bezier = 6 };

}  // namespace

// ---- A controller's own time

void FxCtlTime::StartD84A24(std::uint32_t now) {
    T2C = now;
    B3D = 1;
}

void FxCtlTime::D84A66(const FxCtlDef& def, std::uint32_t now) {
    if (T2C == 0) T2C = now;
    T24 = !B3D && Cycle10 == 2 ? 0 : D84AD4(def, now);
}

std::uint32_t FxCtlTime::Span(const FxCtlDef& def, double f) {
    return Rounded((def.End20 - def.Begin1C) * f);
}

std::uint32_t FxCtlTime::D84AD4(const FxCtlDef& def, std::uint32_t now) {
    std::uint32_t a = def.Phase18 + (now - T2C);
    if (def.Freq14 != 1) a = Rounded(a * static_cast<double>(def.Freq14));
    const std::uint32_t span = Span(def, def.Freq14);
    if (span == 0) return def.Begin1C;
    const std::uint32_t rest = a % span, cycles = a / span;
    // Once, however many have passed, as on the PC.
    const bool turns = std::exchange(T38, cycles) != cycles;
    switch (Cycle10) {
        case 0: return rest;
        case 1: B3C ^= turns; return B3C ? span - rest : rest;
        case 2: return a < def.Begin1C ? def.Begin1C : std::min(a, def.End20);
        default: return def.Begin1C;
    }
}

// ---- Tracks

float FxKeysEval::Frac(std::uint32_t t, std::uint32_t t0, std::uint32_t t1) {
    if (t0 == t1) return 1;
    return static_cast<float>(static_cast<double>(t - t0) / static_cast<double>(t1 - t0));
}

float FxKeysEval::D7E369(std::uint32_t t, const FxTrack& track, std::uint32_t& cursor) {
    if (track.T.empty()) return 0;
    const auto [i, j, e] = Find(t, track, cursor);
    const float y0 = track.V[i], y1 = track.V[j];
    if (i == j) return y0;
    switch (track.Type) {
        case Hermite: {
            const float d = y1 - y0, b0 = track.B[i], a1 = track.A[j];
            return y0 + e * (b0 + e * ((3 * d - (2 * b0 + a1)) + e * ((b0 + a1) - 2 * d)));
        }
        case Step: return y0;
        case Bezier: return D7EA60(e, track, i, j);
        default: {
            // What lies between such keys is not known.
            static bool isReported = false;
            if (!isReported) Log::Warning(fmt::format("float key type {}", track.Type));
            isReported = true;
            [[fallthrough]];
        }
        case Linear: return y1 * e + (1 - e) * y0;
    }
}

Vec3 FxKeysEval::D80F94(std::uint32_t t, const FxTrack& track, Cursors& cursors, const Vec3& otherwise) {
    const auto along = [&](std::size_t axis, float value) {
        return track.Axes[axis].T.empty() ? value : D7E369(t, track.Axes[axis], cursors[axis]);
    };
    if (!track.Axes.empty()) return {along(0, otherwise.X), along(1, otherwise.Y), along(2, otherwise.Z)};
    const auto [i, j, e] = Find(t, track, cursors[0]);
    const auto value = [&](std::size_t key) {
        const float* v = &track.V[3 * key];
        return Vec3{v[0], v[1], v[2]};
    };
    return i == j || track.Type == Step ? value(i) : value(j) * e + value(i) * (1 - e);
}

Mat33 FxKeysEval::D80994(std::uint32_t t, const FxTrack& track, Cursors& cursors) {
    const Vec3 half = D80F94(t, track, cursors, {}) * 0.5f;
    const float cx = std::cos(half.X), sx = std::sin(half.X), cy = std::cos(half.Y), sy = std::sin(half.Y),
                cz = std::cos(half.Z), sz = std::sin(half.Z);
    return FxMath::F44A8A4(cx * cy * cz + sx * sy * sz, sx * cy * cz - cx * sy * sz,
                           cx * sy * cz + sx * cy * sz, cx * cy * sz - sx * sy * cz);
}

float FxKeysEval::D7EA05(float slope, float length, float dt) {
    const float angle = std::atan(200 * slope);
    return dt / 1.25f * length * std::sin(angle) / std::cos(angle);
}

float FxKeysEval::D7EA60(float p, const FxTrack& track, std::size_t a, std::size_t b) {
    const float t0 = static_cast<float>(track.T[a]) * 0.001f, t1 = static_cast<float>(track.T[b]) * 0.001f;
    const float dt = t1 - t0;
    const float h1 = 3 * (t0 + dt * track.D[a]), h2 = 3 * (t1 + (t0 - t1) * track.C[b]);
    const float target = t0 + dt * p;
    // The point of the curve at that time, by halves.
    float m = 0.5f, step = 0.25f;
    for (int i = 0; i < 8; ++i, step /= 2) {
        const float o = 1 - m;
        const float time = ((t1 * (m * m * m) + h2 * (m * m) * o) + h1 * m * (o * o)) + t0 * (o * o * o);
        m += time > target ? -step : step;
    }
    const float w1 = track.V[a] + D7EA05(track.B[a], track.D[a], dt);
    const float w2 = track.V[b] + D7EA05(track.A[b], track.C[b], dt);
    const float o = 1 - m;
    return track.V[a] * (o * o * o) + 3 * w1 * m * (o * o) + 3 * w2 * (m * m) * o + track.V[b] * (m * m * m);
}

// ---- Key lists

int FxKeysEval::DEFCCA(const FxKeys8& list, std::uint32_t t) {
    if (list.T.empty()) return None;
    if (t <= list.T[0]) return 0;
    return static_cast<int>(std::ranges::upper_bound(list.T, t) - list.T.begin()) - 1;
}

// A key's value, or what use(value, next, e) makes of it and the next one.
template <class F> static std::uint32_t Sample(const FxKeys8& list, std::uint32_t t, F use) {
    const auto k = static_cast<std::size_t>(FxKeysEval::DEFCCA(list, t));
    if (k + 1 == list.N() || t <= list.T[k]) return list.V[k];
    return use(list.V[k], list.V[k + 1], FxKeysEval::Frac(t, list.T[k], list.T[k + 1]));
}

float FxKeysEval::DE0B6B(const FxKeys8& list, std::uint32_t t) {
    if (list.T.empty()) return 0;
    return std::bit_cast<float>(Sample(list, t, [](std::uint32_t v0, std::uint32_t v1, float e) {
        const auto x0 = std::bit_cast<float>(v0), x1 = std::bit_cast<float>(v1);
        return std::bit_cast<std::uint32_t>(x0 + (x1 - x0) * e);
    }));
}

std::uint32_t FxKeysEval::DE0AA0(const FxKeys8& list, std::uint32_t t, std::uint32_t fallback) {
    return list.T.empty() ? fallback : Sample(list, t, E16893);
}

std::uint32_t FxKeysEval::E16893(std::uint32_t c0, std::uint32_t c1, float s) {
    std::uint32_t mixed = 0;
    for (int shift = 0; shift < 32; shift += 8) {
        const auto b0 = static_cast<float>(c0 >> shift & 255), b1 = static_cast<float>(c1 >> shift & 255);
        mixed |= (Rounded((b1 - b0) * s + b0) & 255) << shift;
    }
    return mixed;
}

}  // namespace Velmora::World::FxPcSys
