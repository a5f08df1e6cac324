// How controllers change values over time: FxCtlTime computes the time of a controller from the effect clock,
// FxKeysEval the value that its keys give at a time.
#pragma once

#include <array>
#include <cstdint>

#include "effects/FxMath.h"
#include "formats/effects/FxDefs.h"

namespace Velmora::World::FxPcSys {

// The clock of a controller. All times are in milliseconds and wrap around. "(PC game: 24)" gives the offset
// of a field in the PC program's object.
struct FxCtlTime {
    std::uint32_t LocalTime = 0;  // the time at which to read the controller's keys (PC game: 24)
    std::uint32_t StartedAt = 0;  // when it started, on the effect clock; 0 if it has not (PC game: 2C)
    std::uint32_t Cycles = 0;     // completed runs through the time range at the last update (PC game: 38)
    bool IsReversed = false;      // whether the time runs backwards now (PC game: 3C)
    bool IsStarted = false;       // whether Start was called; Update does not set this (PC game: 3D)
    FxCycle Cycle = FxCycle::Repeat;  // what happens at the end of the time range (PC game: 10)

    // Starts the clock at a time on the effect clock (PC game: D84A24).
    void Start(std::uint32_t now);
    // Sets LocalTime for a time on the effect clock (PC game: D84A66).
    void Update(const FxCtlDef& def, std::uint32_t now);
    // Returns the length of the controller's time range, multiplied by a factor.
    static std::uint32_t Span(const FxCtlDef& def, double factor);

  private:
    // Converts a time on the effect clock to a time at which to read the controller's keys (PC game: D84AD4).
    std::uint32_t LocalTimeAt(const FxCtlDef& def, std::uint32_t now);
};

// Reads values from keys. Times before the first key yield the value of the first key.
class FxKeysEval {
  public:
    // ---- Tracks. A cursor is a variable of the caller, which starts at 0. It makes the next search shorter

    using Cursors = std::array<std::uint32_t, 3>;

    // Returns the value at a time, or 0 if the track has no keys (PC game: D7E369).
    static float SampleFloat(std::uint32_t time, const FxTrack& track, std::uint32_t& cursor);
    // Returns the vector at a time. Axes without keys have their value in `otherwise` (PC game: D80F94).
    static Platform::Vec3 SampleVector(std::uint32_t time, const FxTrack& track, Cursors& cursors,
                                       const Platform::Vec3& otherwise);
    // Returns the rotation at a time. The track must contain Euler angles in radians (PC game: D80994).
    static Mat33 SampleRotation(std::uint32_t time, const FxTrack& track, Cursors& cursors);

    // ---- Lists of keys over a particle's life. Times are thousandths of the life

    // Returns the number at a time, or 0 if the list is empty (PC game: DE0B6B).
    static float FloatAt(const FxKeyList& list, std::uint32_t time);
    // Returns the colour at a time, or `fallback` if the list is empty (PC game: DE0AA0).
    static std::uint32_t ColourAt(const FxKeyList& list, std::uint32_t time, std::uint32_t fallback);
    // Blends two colours byte by byte: `part` is 0 for the first one, 1 for the second (PC game: E16893).
    static std::uint32_t MixColours(std::uint32_t first, std::uint32_t second, float part);
};

}  // namespace Velmora::World::FxPcSys
