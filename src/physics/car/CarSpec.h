// The parameters of a car: engine, gears, tyres, steering, brakes, suspension and boost. The game server
// sends them in their byte form.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>

#include "base/Bytes.h"

namespace Velmora::Exact {

struct CarSpec;

// A field that is a parameter of the PC program.
template <class T> struct SpecParameter {
    const char* Name;
    std::uint32_t Id;        // its number there
    std::uint32_t CarEntry;  // where the emulated car keeps it
    T CarSpec::*Value;
};

struct CarSpec {
    float Mass = 1300;  // kg
    std::int32_t IdleRpm = 500;
    std::int32_t BaseRpm = 700;
    std::int32_t RedRpm = 6908;
    std::int32_t MaxRpm = 7978;
    std::array<float, 200> Torque{};  // one every 100 rpm
    float Drag = 0.4f;
    std::int32_t MinGear = -1;  // negative: reverse
    std::int32_t MaxGear = 7;
    std::int32_t UpRpmRate = 90;
    std::int32_t DownRpmRate = 30;
    float LagTime = 0.2f;
    float DriveRatio = 4.38f;
    std::array<float, 32> Ratios{};  // from MinGear on
    std::int32_t Traction = 1;
    float TractionRadius = 0.27f;
    float TireMu = 7.875f;
    float TireMu2 = 19.6875f;
    float TireOveract = 0;
    float TireMuBase = 7.875f;
    float SteerMaxAngle = 25;
    float SteerStiff = 31;
    float SteerPower = 132;  // km/h
    float C7C = 0;
    float C88 = 0.5f;
    float BrakeMu = 0.102f;
    float CA0 = 600;
    float CAC = 30;
    float SuStable = 0;
    float SuHeight = 0.12f;
    float BoostPower = 3.01f;
    float BoostOver = 2.3f;
    float BoostDuration = 3.6f;
    std::int32_t BoostNeedSp = 50;
    std::int32_t BoostSpentSp = 30;
    std::int32_t SpMaxBonus = 0;
    std::int32_t SpMax = 0;

    // In the order of the byte form.
    static std::span<const SpecParameter<std::int32_t>> Ints();
    static std::span<const SpecParameter<float>> Floats();

    ByteBuffer ToBytes() const;
    static CarSpec FromBytes(std::span<const std::uint8_t> data);

    // A curve that falls from the full torque at idle speed to 0.7 of it at the highest.
    void SetTorque(float torque);
    // The first ratio serves the reverse gears, too, the last one all gears above.
    void SetRatios(std::span<const float> forward);

    std::string ToString() const;
};

}  // namespace Velmora::Exact
