// The block of parameters from which the PC program sets up a car.
#pragma once

#include "physics/runtime/layout/SimCar.h"

namespace Velmora::Exact::X86 {

// After the body's mass and shapes, the block consists of entries like those of a car (Param). The id of a
// parameter is the offset of its entry in the block.
struct CarParamBlock : BodyDescription {
    static constexpr u32 Size = 3328;

    static constexpr Field<CarParamBlock, FloatParam> Torque{76};    // 200 entries
    static constexpr Field<CarParamBlock, FloatParam> Ratios{2560};  // 32 entries
    static constexpr Field<CarParamBlock, Vec3> WheelMounts{2944};   // 4 positions, in the car's body axes
    static constexpr Field<CarParamBlock, FloatParam> WheelRadii{2992};       // 4 entries
    static constexpr Field<CarParamBlock, FloatParam> WheelHalfWidths{3040};  // 4 entries
};

struct CarParameter {
    u32 Id;        // offset of the parameter's entry in the block
    u32 CarEntry;  // offset of the parameter's entry in the car

    template <class T>
    constexpr CarParameter(u32 id, Field<SimCar, T> value)
        : Id(id), CarEntry(value.Offset - Param<T>::ValueField.Offset) {}
};

// The parameters that are integers.
inline constexpr CarParameter CarInts[] = {
    {28, SimCar::IdleRpm},     {40, SimCar::BaseRpm},       {52, SimCar::RedRpm},
    {64, SimCar::MaxRpm},      {2488, SimCar::MinGear},     {2500, SimCar::MaxGear},
    {2512, SimCar::UpRpmRate}, {2524, SimCar::DownRpmRate}, {3088, SimCar::Traction},
};

// The parameters that are floats. SteerPower is in km/h in the block, and in m/s in the car.
inline constexpr CarParameter CarFloats[] = {
    {2476, SimCar::Drag},           {2536, SimCar::LagTime},    {2548, SimCar::DriveRatio},
    {3100, SimCar::TractionRadius}, {3112, SimCar::TireMu},     {3124, SimCar::TireMu2},
    {3136, SimCar::TireOveract},    {3148, SimCar::TireMuBase}, {3160, SimCar::SteerMaxAngle},
    {3172, SimCar::SteerStiff},     {3184, SimCar::SteerPower}, {3196, SimCar::SteerLag},
    {3208, SimCar::BrakeLag},       {3220, SimCar::BrakeMu},    {3232, SimCar::SpringStiffness},
    {3244, SimCar::SpringDamping},  {3256, SimCar::SuStable},   {3268, SimCar::SuHeight},
    {3280, SimCar::BoostPower},     {3292, SimCar::BoostOver},  {3304, SimCar::BoostDuration},
};

}  // namespace Velmora::Exact::X86
