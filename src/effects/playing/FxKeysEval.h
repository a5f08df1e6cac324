// Time and value of the controllers: where a controller stands on its own clock, and what its keys say there.
#pragma once

#include <array>
#include <cstdint>

#include "effects/FxMath.h"
#include "formats/effects/FxDefs.h"

namespace Velmora::World::FxPcSys {

// All times are milliseconds and wrap. 0 on the effect clock means that something has not begun.
struct FxCtlTime {
    std::uint32_t T24 = 0;  // the controller's own time, by which its keys are read
    std::uint32_t T2C = 0;  // of its start
    std::uint32_t T38 = 0;  // cycles that had passed at the last update
    std::uint8_t B3C = 0;   // runs backwards
    std::uint8_t B3D = 0;   // started
    std::uint32_t Cycle10 = 0;

    void StartD84A24(std::uint32_t now);
    void D84A66(const FxCtlDef& def, std::uint32_t now);
    std::uint32_t D84AD4(const FxCtlDef& def, std::uint32_t now);
    static std::uint32_t Span(const FxCtlDef& def, double f);
};

// A cursor is the index of the key before the last time that was asked for; it is the caller's, starts at 0,
// and only makes the next search short. A time before the first key gives that key's value, a track without
// keys 0. An axis without keys keeps the value that is given for it.
class FxKeysEval {
  public:
    using Cursors = std::array<std::uint32_t, 3>;

    static float D7E369(std::uint32_t t, const FxTrack& track, std::uint32_t& cursor);
    static Platform::Vec3 D80F94(std::uint32_t t, const FxTrack& track, Cursors& cursors,
                                 const Platform::Vec3& otherwise);
    static Mat33 D80994(std::uint32_t t, const FxTrack& track, Cursors& cursors);

    // Between two keys with slopes and handles, at a part of the way.
    static float D7EA60(float p, const FxTrack& track, std::size_t a, std::size_t b);
    // How high a handle reaches.
    static float D7EA05(float slope, float length, float dt);
    static float Frac(std::uint32_t t, std::uint32_t t0, std::uint32_t t1);

    // ---- Key lists

    static constexpr int None = 0xFFFF;
    // The last key that is not after the time, or None for an empty list.
    static int DEFCCA(const FxKeys8& list, std::uint32_t t);
    static float DE0B6B(const FxKeys8& list, std::uint32_t t);
    static std::uint32_t DE0AA0(const FxKeys8& list, std::uint32_t t, std::uint32_t fallback);
    // Each of the four bytes by itself.
    static std::uint32_t E16893(std::uint32_t c0, std::uint32_t c1, float s);
};

}  // namespace Velmora::World::FxPcSys
