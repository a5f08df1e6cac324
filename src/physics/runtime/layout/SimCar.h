// The player's car as the emulated program lays it out: a rigid body with its inputs, drive state, contacts,
// skill moves and tuning. Times are in seconds, speeds in metres a second, angles in radians.
#pragma once

#include "physics/runtime/layout/SimBody.h"
#include "physics/runtime/layout/SimWheel.h"

namespace Velmora::Exact::X86 {

// A value of the car stands in an entry of 12 bytes. Arrays hold whole entries; for a single one the field
// below is the value itself, 8 bytes into the entry.
template <class T> struct Param {
    u32 VtablePointer, Unused;
    T Value;

    static constexpr Field<Param, T> ValueField{8};
};
using FloatParam = Param<F32>;
using IntParam = Param<i32>;

// The value in an entry of an array.
template <class T> constexpr Ptr<T> ValueAt(Ptr<Param<T>> array, i32 i) {
    return (array + static_cast<u32>(i))->*Param<T>::ValueField;
}

// What a contact was with: the material's class and 0, or the tags of the other body.
struct ContactKey {
    u32 Words[4];

    static constexpr Field<ContactKey, u32> First{8};
    static constexpr Field<ContactKey, u32> Second{12};
};

struct SimCar : SimBody {
    static constexpr u32 Vtable = 0x10E8674;
    static constexpr u32 MaxContacts = 256;

    // Inputs of the driver.
    static constexpr Field<SimCar, F32> Steer{624};      // -1 to 1
    static constexpr Field<SimCar, F32> Throttle{636};   // 0 to 1
    static constexpr Field<SimCar, F32> Brake{648};      // 0 to 1; the accelerator in a reverse gear
    static constexpr Field<SimCar, u8> DriveCut{652};    // no drive, full brakes
    static constexpr Field<SimCar, u8> Restricted{653};  // slower throttle, without the outermost gears

    // Drive state, kept from step to step.
    static constexpr Field<SimCar, Ptr<SimWheel>> Wheels{656};  // 4; 0 and 1 in front
    static constexpr Field<SimCar, u8> AllWheelsDown{672};      // in the last step
    static constexpr Field<SimCar, u8> OnGround{673};           // some wheel, in the last step
    static constexpr Field<SimCar, i32> EngineRpm{684};
    static constexpr Field<SimCar, F32> RevBlendTimer{696};     // the engine still nears the wheels' speed
    static constexpr Field<SimCar, F32> BrakeFiltered{708};     // the brake input after its lag
    static constexpr Field<SimCar, F32> RestTimer{720};         // for how long the car has been held at rest
    static constexpr Field<SimCar, F32> SteerAngle{732};        // after its lag; gives the steering force
    static constexpr Field<SimCar, F32> WantedSteerAngle{744};  // does not grow under throttle
    static constexpr Field<SimCar, i32> Gear{756};              // MinGear to MaxGear; 0 is neutral
    static constexpr Field<SimCar, F32> ShiftTimer{768};        // no drive until it has run out
    static constexpr Field<SimCar, u8> Boosting{772};
    static constexpr Field<SimCar, F32> BoostTimer{784};
    static constexpr Field<SimCar, IntParam> WheelContactId{788};      // 4; row of the wheel's spring, or -1
    static constexpr Field<SimCar, FloatParam> WheelLoad{836};         // 4; force of that row
    static constexpr Field<SimCar, FloatParam> WheelLoadHistory{884};  // 4 by 4, the oldest first
    static constexpr Field<SimCar, FloatParam> WheelSlip{1076};        // 4; sideways over forward speed
    static constexpr Field<SimCar, F32> GripFactor{1132};

    // The contacts since they were last cleared; one element each.
    static constexpr Field<SimCar, i32> ContactCount{1144};
    static constexpr Field<SimCar, ContactKey> ContactKeys{1152};
    static constexpr Field<SimCar, Vec3> ContactPoint{5248};
    static constexpr Field<SimCar, Vec3> ContactNormal{8320};
    static constexpr Field<SimCar, FloatParam> ContactSpeed{11392};  // wanted along the normal
    static constexpr Field<SimCar, IntParam> ContactOther{14464};    // what the other body calls itself, or 0
    static constexpr Field<SimCar, u8> ContactFlag{17536};           // between bodies: one is of kind 4

    // Jump.
    static constexpr Field<SimCar, u8> Jumping{17792};
    static constexpr Field<SimCar, F32> JumpTimer{17796};
    static constexpr Field<SimCar, F32> JumpStrength{17800};  // upward speed, and scale of the pitch kicks
    static constexpr Field<SimCar, u8> JumpLatch{17804};      // until the car is down again

    // Drift: the car turns, first without its velocity, then with it; in the end the grip comes back.
    static constexpr Field<SimCar, u8> Drifting{17808};
    static constexpr Field<SimCar, F32> DriftTurnTimer{17812};   // of the first phase
    static constexpr Field<SimCar, F32> DriftRateFactor{17816};  // smaller for a faster car
    static constexpr Field<SimCar, u8> DriftEnding{17820};
    static constexpr Field<SimCar, F32> DriftEndTimer{17824};
    static constexpr Field<SimCar, F32> DriftTurnTime{17828};
    static constexpr Field<SimCar, F32> DriftFactorMin{17832};
    static constexpr Field<SimCar, F32> DriftFactorMax{17836};
    static constexpr Field<SimCar, F32> DriftSpeedScale{17840};  // speed that takes 1 off the factor
    static constexpr Field<SimCar, F32> DriftRate{17844};        // scale of turning and force
    static constexpr Field<SimCar, F32> DriftEndTime{17848};
    static constexpr Field<SimCar, u8> DriftLeft{17852};

    // Super start and super stop.
    static constexpr Field<SimCar, u8> SuperStarting{17856};
    static constexpr Field<SimCar, F32> SuperStartTimer{17860};
    static constexpr Field<SimCar, F32> SuperStartPitch{17864};      // z of the forward axis at the start
    static constexpr Field<SimCar, F32> SuperStartForce{17868};      // in weights of the car
    static constexpr Field<SimCar, F32> SuperStartRampForce{17872};  // lifts the nose, more and more
    static constexpr Field<SimCar, F32> SuperStartLift{17876};       // upward speed at the start
    static constexpr Field<SimCar, F32> SuperStartTime{17880};
    static constexpr Field<SimCar, u8> SuperStopping{17884};
    static constexpr Field<SimCar, F32> SuperStopTimer{17888};
    static constexpr Field<SimCar, F32> SuperStopForce{17892};

    // Slides to one side, on the ground and in the air. No grip during the first phase.
    static constexpr Field<SimCar, u8> Sliding{17896};
    static constexpr Field<SimCar, F32> SlidePhaseTimer{17900};
    static constexpr Field<SimCar, F32> SlideTimer{17904};
    static constexpr Field<SimCar, u8> SlideLeft{17908};
    static constexpr Field<SimCar, Vec3> SlidePush{17912};  // change of velocity by the last slide
    static constexpr Field<SimCar, u8> AirSliding{17924};
    static constexpr Field<SimCar, F32> AirSlidePhaseTimer{17928};
    static constexpr Field<SimCar, F32> AirSlideTimer{17932};
    static constexpr Field<SimCar, u8> AirSlideLeft{17936};
    static constexpr Field<SimCar, F32> AirSlidePhaseTime{17940};
    static constexpr Field<SimCar, F32> AirSlideTime{17944};
    static constexpr Field<SimCar, F32> AirSlidePush{17948};  // sideways speed
    static constexpr Field<SimCar, F32> AirSlideRoll{17952};  // rate about the long axis
    static constexpr Field<SimCar, u8> AirSlideLatch{17956};  // until the car is down again

    // Effects that the game gives to a car: pushes that roll or turn it, and a U-turn.
    static constexpr Field<SimCar, u8> RollPushing{17960};
    static constexpr Field<SimCar, F32> RollPushTimer{17964};
    static constexpr Field<SimCar, Vec3> RollPushArm{17968};  // where the push acts, in body axes
    static constexpr Field<SimCar, u8> TurnPushing{17980};
    static constexpr Field<SimCar, F32> TurnPushTimer{17984};
    static constexpr Field<SimCar, Vec3> TurnPushAxis{17988};  // backward axis at the start
    static constexpr Field<SimCar, u8> UTurning{18000};
    static constexpr Field<SimCar, u8> UTurnLeft{18001};            // 1 turns by negative angles
    static constexpr Field<SimCar, Vec3> UTurnStartForward{18004};  // forward axis at the start
    static constexpr Field<SimCar, F32> UTurnDuration{18016};
    static constexpr Field<SimCar, F32> UTurnTimer{18020};
    static constexpr Field<SimCar, F32> UTurnAlignment{18024};  // with the start, in the last step

    // What the set-up takes from mass and shapes.
    static constexpr Field<SimCar, F32> SetupMass{18036};
    static constexpr Field<SimCar, F32> BoundsOffsetRatio{18048};  // lengthwise centre over half the width
    static constexpr Field<SimCar, F32> BoundsSizeX{18060};
    static constexpr Field<SimCar, F32> BoundsSizeY{18072};
    static constexpr Field<SimCar, F32> BoundsSizeZ{18084};

    // Engine and gears.
    static constexpr Field<SimCar, i32> Traction{18096};        // driven axle: 0 front, 1 rear, 2 both
    static constexpr Field<SimCar, F32> TractionRadius{18108};  // of the driven wheels
    static constexpr Field<SimCar, i32> IdleRpm{18120};
    static constexpr Field<SimCar, i32> BaseRpm{18132};
    static constexpr Field<SimCar, i32> RedRpm{18144};
    static constexpr Field<SimCar, i32> MaxRpm{18156};
    static constexpr Field<SimCar, FloatParam> Torque{18160};  // 200; one every 100 rpm
    static constexpr Field<SimCar, F32> Drag{20568};           // without throttle
    static constexpr Field<SimCar, i32> MinGear{20580};        // negative: reverse gears
    static constexpr Field<SimCar, i32> MaxGear{20592};
    static constexpr Field<SimCar, i32> UpRpmRate{20604};          // shifts up there, in percent of RedRpm
    static constexpr Field<SimCar, i32> DownRpmRate{20616};        // and down there, without throttle
    static constexpr Field<SimCar, IntParam> DownShiftRpm{20620};  // 32; under throttle, from the next gear
    static constexpr Field<SimCar, F32> LagTime{21012};            // of a gear change
    static constexpr Field<SimCar, F32> DriveRatio{21024};         // final drive
    static constexpr Field<SimCar, FloatParam> Ratios{21028};      // 32; from MinGear on

    // Tyres, steering, brakes and suspension.
    static constexpr Field<SimCar, F32> TireMu{21420};         // lateral grip
    static constexpr Field<SimCar, F32> TireMu2{21432};        // longitudinal grip
    static constexpr Field<SimCar, F32> TireOveract{21444};    // lifts contacts with walls
    static constexpr Field<SimCar, F32> SteerMaxAngle{21456};  // degrees
    static constexpr Field<SimCar, F32> SteerStiff{21468};     // speed by which the angle falls to 1 / e
    static constexpr Field<SimCar, F32> SteerPower{21480};     // speed at which it falls no further
    static constexpr Field<SimCar, F32> SteerLag{21492};       // steering lag
    static constexpr Field<SimCar, F32> TireMuBase{21504};     // scale of the steering force
    static constexpr Field<SimCar, F32> BrakeLag{21516};       // brake lag
    static constexpr Field<SimCar, F32> BrakeMu{21528};
    static constexpr Field<SimCar, F32> SpringStiffness{21540};  // stiffness of the springs
    static constexpr Field<SimCar, F32> SpringDamping{21552};    // damping of the springs
    static constexpr Field<SimCar, F32> SuStable{
        21564};  // share of a wheel's depth where its side force acts
    static constexpr Field<SimCar, F32> SuHeight{21576};  // by which the set-up lowers the mounts
    static constexpr Field<SimCar, F32> SuHeightFront{
        21588};  // the same for a centre that is not in the middle
    static constexpr Field<SimCar, F32> SuHeightRear{21600};

    // Boost: as tuned, and as the running one took it.
    static constexpr Field<SimCar, F32> BoostPower{21612};  // factor of the drive force
    static constexpr Field<SimCar, F32> BoostOver{21624};   // how far the engine may rev beyond RedRpm
    static constexpr Field<SimCar, F32> BoostDuration{21636};
    static constexpr Field<SimCar, F32> BoostPowerActive{21648};
    static constexpr Field<SimCar, F32> BoostOverActive{21660};

    // Added to the values of the same names.
    static constexpr Field<SimCar, i32> RpmBonus{21672};  // to the rev limit
    static constexpr Field<SimCar, F32> BoostOverBonus{21684};
    static constexpr Field<SimCar, F32> BoostPowerBonus{21696};
    static constexpr Field<SimCar, i32> RedRpmBonus{21708};
    static constexpr Field<SimCar, i32> MaxRpmBonus{21720};
    static constexpr Field<SimCar, F32> TorqueBonus{21732};
    static constexpr Field<SimCar, F32> BoostDurationBonus{21744};
    static constexpr Field<SimCar, F32> BoostOverBonus2{21756};
    static constexpr Field<SimCar, F32> BoostPowerBonus2{21768};
    static constexpr Field<SimCar, F32> TireMuBonus{21780};
    static constexpr Field<SimCar, F32> SteerPowerBonus{21792};  // in kilometres an hour
    static constexpr Field<SimCar, F32> BrakeMuBonus{21804};

    static constexpr Field<SimCar, u8> KeepsGearUnderThrottle{21808};  // no shifting down under throttle
    static constexpr Field<SimCar, F32> RpmScale{21820};               // of the rev limits, below 1
};

}  // namespace Velmora::Exact::X86
