// The player's car as the emulated program lays it out: a rigid body with its inputs, drive state, contacts,
// skill moves and tuning.
#pragma once

#include "physics/runtime/layout/SimBody.h"
#include "physics/runtime/layout/SimWheel.h"

namespace Velmora::Exact::X86 {

// A tunable of the car stands in an entry of 12 bytes. Arrays hold whole entries; for a single one the field
// below is the value itself, 8 bytes into the entry.
template <class T> struct Param {
    u32 Class, Unused;
    T Value;

    static constexpr Field<Param, T> ValueField{8};
};
using FloatParam = Param<F32>;
using IntParam = Param<i32>;

struct ContactKeyEntry {
    u32 Class, Unused;
    u32 First, Second;
};

struct SimCar : SimBody {
    static constexpr u32 ClassTable = 0x10E8674;

    static constexpr Field<SimCar, F32> Steer{624};     // steering input
    static constexpr Field<SimCar, F32> Throttle{636};  // throttle input
    static constexpr Field<SimCar, F32> Brake{648};     // brake input
    static constexpr Field<SimCar, u8> DriveCut{652};   // while set both drive forces are zero
    static constexpr Field<SimCar, u8> Restricted{653};
    static constexpr Field<SimCar, Ptr<SimWheel>> Wheels{656};  // four; 0 and 1 in front
    static constexpr Field<SimCar, u8> AllWheelsDown{672};  // all four wheels touched ground in the last step
    static constexpr Field<SimCar, u8> OnGround{673};       // some wheel touched ground in the last step
    static constexpr Field<SimCar, i32> EngineRpm{684};     // engine speed
    static constexpr Field<SimCar, F32> RevBlendTimer{696};    // rpm blend time left after a gear change
    static constexpr Field<SimCar, F32> BrakeFiltered{708};    // brake after the brake lag
    static constexpr Field<SimCar, F32> RestTimer{720};        // time held at rest
    static constexpr Field<SimCar, F32> SteerAngleLeft{732};   // front steer angle of side 0
    static constexpr Field<SimCar, F32> SteerAngleRight{744};  // front steer angle of side 1
    static constexpr Field<SimCar, i32> Gear{756};             // current gear, MinGear to MaxGear
    static constexpr Field<SimCar, F32> ShiftTimer{768};       // gear-change lag left
    static constexpr Field<SimCar, u8> Boosting{772};          // a boost is running
    static constexpr Field<SimCar, F32> BoostTimer{784};       // boost time left
    static constexpr Field<SimCar, IntParam> WheelContactId{788};
    static constexpr Field<SimCar, FloatParam> WheelLoad{836};  // 4; solved load of wheel i
    static constexpr Field<SimCar, FloatParam> WheelLoadHistory{884};
    static constexpr Field<SimCar, FloatParam> WheelSlip{1076};        // 4; per-wheel slip value
    static constexpr Field<SimCar, F32> GripFactor{1132};              // factor of a grip term
    static constexpr Field<SimCar, i32> ContactCount{1144};            // contacts held in the contact store
    static constexpr Field<SimCar, ContactKeyEntry> ContactKey{1152};  // 256
    static constexpr Field<SimCar, Vec3> ContactPoint{5248};           // 256
    static constexpr Field<SimCar, Vec3> ContactNormal{8320};          // 256
    static constexpr Field<SimCar, FloatParam> ContactSpeed{11392};    // 256
    static constexpr Field<SimCar, IntParam> ContactOther{14464};      // 256
    static constexpr Field<SimCar, u8> ContactFlag{17536};             // 256; body contacts only
    static constexpr Field<SimCar, u8> Jumping{17792};                 // jump in progress
    static constexpr Field<SimCar, F32> JumpTimer{17796};              // remaining jump time
    static constexpr Field<SimCar, F32> JumpStrength{17800};
    static constexpr Field<SimCar, u8> JumpLatch{17804};        // set by every jump
    static constexpr Field<SimCar, u8> Drifting{17808};         // drift in progress
    static constexpr Field<SimCar, F32> DriftTurnTimer{17812};  // time left of the drift's first phase
    static constexpr Field<SimCar, F32> DriftRateFactor{17816};
    static constexpr Field<SimCar, u8> DriftEnding{17820};       // drift ending in progress
    static constexpr Field<SimCar, F32> DriftEndTimer{17824};    // time left of the drift ending
    static constexpr Field<SimCar, F32> DriftTurnTime{17828};    // length of the first phase
    static constexpr Field<SimCar, F32> DriftFactorMin{17832};   // lower bound of DriftRateFactor
    static constexpr Field<SimCar, F32> DriftFactorMax{17836};   // upper bound and base of DriftRateFactor
    static constexpr Field<SimCar, F32> DriftSpeedScale{17840};  // forward speed per unit of factor
    static constexpr Field<SimCar, F32> DriftRate{17844};        // drift yaw rate
    static constexpr Field<SimCar, F32> DriftEndTime{17848};     // length of the drift ending
    static constexpr Field<SimCar, u8> DriftLeft{17852};         // drift side
    static constexpr Field<SimCar, u8> SuperStarting{17856};     // super start in progress
    static constexpr Field<SimCar, F32> SuperStartTimer{17860};  // time left
    static constexpr Field<SimCar, F32> SuperStartPitch{17864};  // z of the forward axis at the start
    static constexpr Field<SimCar, F32> SuperStartForce{17868};  // force factor
    static constexpr Field<SimCar, F32> SuperStartRampForce{17872};
    static constexpr Field<SimCar, F32> SuperStartLift{17876};   // vertical speed added at the start
    static constexpr Field<SimCar, F32> SuperStartTime{17880};   // length of the super start
    static constexpr Field<SimCar, u8> SuperStopping{17884};     // super stop in progress
    static constexpr Field<SimCar, F32> SuperStopTimer{17888};   // time left
    static constexpr Field<SimCar, F32> SuperStopForce{17892};   // stopping factor
    static constexpr Field<SimCar, u8> Sliding{17896};           // ground slide in progress
    static constexpr Field<SimCar, F32> SlidePhaseTimer{17900};  // time left of the slide's first phase
    static constexpr Field<SimCar, F32> SlideTimer{17904};       // time left of the slide
    static constexpr Field<SimCar, u8> SlideLeft{17908};         // side of the running slide
    static constexpr Field<SimCar, Vec3> SlidePush{17912};  // linear-velocity change of the last ground slide
    static constexpr Field<SimCar, u8> AirSliding{17924};   // air slide in progress
    static constexpr Field<SimCar, F32> AirSlidePhaseTimer{17928};  // time left of the first phase
    static constexpr Field<SimCar, F32> AirSlideTimer{17932};       // time left of the air slide
    static constexpr Field<SimCar, u8> AirSlideLeft{17936};         // side of the running air slide
    static constexpr Field<SimCar, F32> AirSlidePhaseTime{17940};   // length of the first phase
    static constexpr Field<SimCar, F32> AirSlideTime{17944};        // length of the air slide
    static constexpr Field<SimCar, F32> AirSlidePush{17948};        // sideways speed added
    static constexpr Field<SimCar, F32> AirSlideRoll{17952};        // roll rate set
    static constexpr Field<SimCar, u8> AirSlideLatch{17956};        // set by every air slide
    static constexpr Field<SimCar, u8> RollPushing{17960};          // roll push in progress
    static constexpr Field<SimCar, F32> RollPushTimer{17964};       // time left
    static constexpr Field<SimCar, Vec3> RollPushArm{17968};        // body-frame lever arm of the push
    static constexpr Field<SimCar, u8> TurnPushing{17980};          // turn push in progress
    static constexpr Field<SimCar, F32> TurnPushTimer{17984};       // time left
    static constexpr Field<SimCar, Vec3> TurnPushAxis{17988};       // column 1 of the rotation at the start
    static constexpr Field<SimCar, u8> UTurning{18000};             // U-turn in progress
    static constexpr Field<SimCar, u8> UTurnSide{18001};  // 1 turns by negative angles, 0 by positive ones
    static constexpr Field<SimCar, Vec3> UTurnStartForward{18004};  // forward axis at the start
    static constexpr Field<SimCar, F32> UTurnDuration{18016};       // length of the U-turn
    static constexpr Field<SimCar, F32> UTurnTimer{18020};          // time left
    static constexpr Field<SimCar, F32> UTurnAlignment{18024};
    static constexpr Field<SimCar, F32> SetupMass{18036};  // copy of the mass
    static constexpr Field<SimCar, F32> BoundsOffsetRatio{18048};
    static constexpr Field<SimCar, F32> BoundsSizeX{18060};     // sizes of the bounding box
    static constexpr Field<SimCar, F32> BoundsSizeY{18072};     // sizes of the bounding box
    static constexpr Field<SimCar, F32> BoundsSizeZ{18084};     // sizes of the bounding box
    static constexpr Field<SimCar, i32> Traction{18096};        // drive layout: 0 front, 1 rear, 2 both
    static constexpr Field<SimCar, F32> TractionRadius{18108};  // wheel radius used for the drive
    static constexpr Field<SimCar, i32> IdleRpm{18120};
    static constexpr Field<SimCar, i32> BaseRpm{18132};
    static constexpr Field<SimCar, i32> RedRpm{18144};
    static constexpr Field<SimCar, i32> MaxRpm{18156};
    static constexpr Field<SimCar, FloatParam> Torque{18160};  // 200; torque at k x 100 rpm
    static constexpr Field<SimCar, F32> Drag{20568};
    static constexpr Field<SimCar, i32> MinGear{20580};  // lowest gear (negative: reverse)
    static constexpr Field<SimCar, i32> MaxGear{20592};
    static constexpr Field<SimCar, i32> UpRpmRate{20604};  // up-shift rpm in percent of RedRpm
    static constexpr Field<SimCar, i32> DownRpmRate{20616};
    static constexpr Field<SimCar, IntParam> DownShiftRpm{20620};  // 32; down-shift rpm table by gear
    static constexpr Field<SimCar, F32> LagTime{21012};            // gear-change lag
    static constexpr Field<SimCar, F32> DriveRatio{21024};         // final drive ratio
    static constexpr Field<SimCar, FloatParam> Ratios{21028};      // 32; ratio of gear MinGear + k
    static constexpr Field<SimCar, F32> TireMu{21420};
    static constexpr Field<SimCar, F32> TireMu2{21432};
    static constexpr Field<SimCar, F32> TireOveract{21444};
    static constexpr Field<SimCar, F32> SteerMaxAngle{21456};
    static constexpr Field<SimCar, F32> SteerStiff{21468};
    static constexpr Field<SimCar, F32> SteerPower{21480};
    static constexpr Field<SimCar, F32> C7C{21492};
    static constexpr Field<SimCar, F32> TireMuBase{21504};
    static constexpr Field<SimCar, F32> C88{21516};
    static constexpr Field<SimCar, F32> BrakeMu{21528};
    static constexpr Field<SimCar, F32> CA0{21540};
    static constexpr Field<SimCar, F32> CAC{21552};
    static constexpr Field<SimCar, F32> SuStable{21564};
    static constexpr Field<SimCar, F32> SuHeight{21576};
    static constexpr Field<SimCar, F32> SuHeightFront{21588};  // mount lowering of wheels 0 and 1
    static constexpr Field<SimCar, F32> SuHeightRear{21600};   // mount lowering of wheels 2 and 3
    static constexpr Field<SimCar, F32> BoostPower{21612};
    static constexpr Field<SimCar, F32> BoostOver{21624};
    static constexpr Field<SimCar, F32> BoostDuration{21636};
    static constexpr Field<SimCar, F32> BoostPowerActive{21648};    // boost power of the running boost
    static constexpr Field<SimCar, F32> BoostOverActive{21660};     // over-rev factor of the running boost
    static constexpr Field<SimCar, i32> RpmBonus{21672};            // added to the target rpm
    static constexpr Field<SimCar, F32> BoostOverBonus{21684};      // added to BoostOverActive
    static constexpr Field<SimCar, F32> BoostPowerBonus{21696};     // added to BoostPowerActive
    static constexpr Field<SimCar, i32> RedRpmBonus{21708};         // added to RedRpm
    static constexpr Field<SimCar, i32> MaxRpmBonus{21720};         // added to MaxRpm
    static constexpr Field<SimCar, F32> TorqueBonus{21732};         // added to the torque-table value
    static constexpr Field<SimCar, F32> BoostDurationBonus{21744};  // added to BoostDuration
    static constexpr Field<SimCar, F32> BoostOverBonus2{21756};     // second addend of the over-rev factor
    static constexpr Field<SimCar, F32> BoostPowerBonus2{21768};    // second addend of the boost power
    static constexpr Field<SimCar, F32> TireMuBonus{21780};         // added to the tyre grip values
    static constexpr Field<SimCar, F32> SteerPowerBonus{21792};
    static constexpr Field<SimCar, F32> BrakeMuBonus{21804};  // added to BrakeMu
    static constexpr Field<SimCar, u8> ShiftFlag{21808};      // tested by the gear-change decision
    static constexpr Field<SimCar, F32> RpmScale{21820};      // scale of the rpm limits
};

}  // namespace Velmora::Exact::X86
