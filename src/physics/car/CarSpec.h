// The parameters of a car: engine, gears, tyres, steering, brakes, suspension and boost. The game server
// sends them as bytes, which FromBytes reads.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>

#include "base/Bytes.h"

namespace Velmora::Exact {

struct CarSpec;

// A field of CarSpec that is also a parameter of the PC program.
template <class T> struct SpecParameter {
    const char* Name;
    std::uint32_t Id;        // offset of the parameter's entry in the PC program's CarParamBlock
    std::uint32_t CarEntry;  // offset of its entry in the emulated car (SimCar)
    T CarSpec::*Value;
};

// Most fields have the same names as those of SimCar, where they are explained
// (physics/runtime/layout/SimCar.h).
struct CarSpec {
    float Mass = 1300;  // kg
    std::int32_t IdleRpm = 500;
    std::int32_t BaseRpm = 700;
    std::int32_t RedRpm = 6908;
    std::int32_t MaxRpm = 7978;
    std::array<float, 200> Torque{};  // torque curve, one value per 100 rpm
    float Drag = 0.4f;
    std::int32_t MinGear = -1;  // negative gears are reverse gears
    std::int32_t MaxGear = 7;
    std::int32_t UpRpmRate = 90;
    std::int32_t DownRpmRate = 30;
    float LagTime = 0.2f;  // length of a gear change in seconds
    float DriveRatio = 4.38f;
    std::array<float, 32> Ratios{};  // the gear ratios, the first for MinGear
    std::int32_t Traction = 1;       // driven wheels: 0 front, 1 rear, 2 all
    float TractionRadius = 0.27f;
    float TireMu = 7.875f;     // lateral grip
    float TireMu2 = 19.6875f;  // longitudinal grip
    float TireOveract = 0;
    float TireMuBase = 7.875f;
    float SteerMaxAngle = 25;
    float SteerStiff = 31;
    float SteerPower = 132;  // in km/h
    float C7C = 0;           // lag of the steering in seconds
    float C88 = 0.5f;        // lag of the brakes in seconds
    float BrakeMu = 0.102f;
    float CA0 = 600;  // stiffness of the springs
    float CAC = 30;   // damping of the springs
    float SuStable = 0;
    float SuHeight = 0.12f;
    float BoostPower = 3.01f;
    float BoostOver = 2.3f;
    float BoostDuration = 3.6f;
    // Skill points (SP). The game logic passes them on to CarMoves.
    std::int32_t BoostNeedSp = 50;   // needed to start a boost
    std::int32_t BoostSpentSp = 30;  // spent by a boost
    std::int32_t SpMaxBonus = 0;
    // The greatest number of skill points, or 0 in older specs: then keep the SpMax of CarMoves.
    std::int32_t SpMax = 0;

    // The parameters of the PC program that are single numbers, except for Mass, in the order in which
    // ToBytes writes them.
    static std::span<const SpecParameter<std::int32_t>> Ints();
    static std::span<const SpecParameter<float>> Floats();

    ByteBuffer ToBytes() const;
    static CarSpec FromBytes(std::span<const std::uint8_t> data);

    // Sets Torque to a line that falls from almost the full torque at IdleRpm to 0.7 of it at MaxRpm.
    void SetTorque(float torque);
    // Sets Ratios from the ratios of the forward gears. Reverse gears get the negative first ratio. If there
    // are more gears than ratios, the highest gears get the last ratio.
    void SetRatios(std::span<const float> forward);

    std::string ToString() const;
};

}  // namespace Velmora::Exact
