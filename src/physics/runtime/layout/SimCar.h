// The player's car as the PC program stores it: a rigid body with the driver's inputs, engine, contacts,
// skill moves and parameters. Times are in seconds, speeds in metres per second and angles in radians, unless
// a comment says otherwise.
#pragma once

#include "physics/runtime/layout/SimBody.h"
#include "physics/runtime/layout/SimWheel.h"

namespace Velmora::Exact::X86 {

// An entry of 12 bytes, in which the car stores most of its values. Among the fields below, those of the
// types FloatParam and IntParam are arrays of entries. For single entries, the field is the Value in the
// entry.
template <class T> struct Param {
    u32 VtablePointer, Unused;
    T Value;

    static constexpr Field<Param, T> ValueField{8};
};
using FloatParam = Param<F32>;
using IntParam = Param<i32>;

template <class T> constexpr Ptr<T> ValueAt(Ptr<Param<T>> array, i32 i) {
    return (array + static_cast<u32>(i))->*Param<T>::ValueField;
}

// What the car touched. For terrain and traffic, First is the material class (0 for traffic) and Second is 0.
// For other bodies, they are the body's FirstTag and SecondTag.
struct ContactKey {
    u32 Words[4];

    static constexpr Field<ContactKey, u32> First{8};
    static constexpr Field<ContactKey, u32> Second{12};
};

struct SimCar : SimBody {
    static constexpr u32 Vtable = 0x10E8674;
    static constexpr u32 MaxContacts = 256;

    // The driver's inputs.
    static constexpr Field<SimCar, F32> Steer{624};     // from -1 (right) to 1 (left)
    static constexpr Field<SimCar, F32> Throttle{636};  // from 0 to 1
    static constexpr Field<SimCar, F32> Brake{648};  // from 0 to 1; in a reverse gear this is the accelerator
    // 1 to cut the engine's force and to brake fully. On a slope, the car still rolls while a pedal is
    // pressed.
    static constexpr Field<SimCar, u8> DriveCut{652};
    // 1 to halve the engine's force, and to exclude the outermost gears, except for 1 and -1.
    static constexpr Field<SimCar, u8> Restricted{653};

    // The state of engine, steering and wheels, which continues from step to step.
    static constexpr Field<SimCar, Ptr<SimWheel>> Wheels{656};  // 4 wheels, those in front first
    // 1 if all wheels carried the car in the last step.
    static constexpr Field<SimCar, u8> AllWheelsDown{672};
    static constexpr Field<SimCar, u8> OnGround{673};  // 1 if a wheel carried the car in the last step
    static constexpr Field<SimCar, i32> EngineRpm{684};
    // Time left in which the engine's rpm adapts to a new gear.
    static constexpr Field<SimCar, F32> RevBlendTimer{696};
    static constexpr Field<SimCar, F32> BrakeFiltered{708};  // the brake input after its lag
    // How long the car has been held at rest with the brake.
    static constexpr Field<SimCar, F32> RestTimer{720};
    // The angle of the front wheels that turns the car. It follows WantedSteerAngle with a lag.
    static constexpr Field<SimCar, F32> SteerAngle{732};
    static constexpr Field<SimCar, F32> WantedSteerAngle{744};
    // From MinGear to MaxGear; negative gears are reverse, 0 is neutral.
    static constexpr Field<SimCar, i32> Gear{756};
    // Time left of a gear change, during which the engine gives no force.
    static constexpr Field<SimCar, F32> ShiftTimer{768};
    static constexpr Field<SimCar, u8> Boosting{772};
    static constexpr Field<SimCar, F32> BoostTimer{784};
    // For each of 4 wheels: the index of the constraint row of its spring, or -1.
    static constexpr Field<SimCar, IntParam> WheelContactId{788};
    // For each of 4 wheels: the force of its spring.
    static constexpr Field<SimCar, FloatParam> WheelLoad{836};
    // For each of 4 wheels: its loads in the last 4 steps, the oldest first.
    static constexpr Field<SimCar, FloatParam> WheelLoadHistory{884};
    // For each of 4 wheels: sideways speed over forward speed.
    static constexpr Field<SimCar, FloatParam> WheelSlip{1076};
    static constexpr Field<SimCar, F32> GripFactor{1132};  // factor of the lateral grip

    // The first contacts since the last ClearTouched, which CarPhysics::Tick does not call: ContactCount
    // elements in each of these arrays.
    static constexpr Field<SimCar, i32> ContactCount{1144};
    static constexpr Field<SimCar, ContactKey> ContactKeys{1152};
    static constexpr Field<SimCar, Vec3> ContactPoint{5248};
    static constexpr Field<SimCar, Vec3> ContactNormal{8320};
    // Speed at which the contact should push the car away. If the car itself found the contact (Collide) with
    // a body that is not traffic, this is a value of earlier contacts, as in the PC program.
    static constexpr Field<SimCar, FloatParam> ContactSpeed{11392};
    // Result of the other body's Identify; 0 for terrain and traffic.
    static constexpr Field<SimCar, IntParam> ContactOther{14464};
    // For contacts with other bodies: 1 if one of the two is a sensor.
    static constexpr Field<SimCar, u8> ContactFlag{17536};

    // Jump.
    static constexpr Field<SimCar, u8> Jumping{17792};
    static constexpr Field<SimCar, F32> JumpTimer{17796};
    // Upward speed; the jump's pitch rates are proportional to it.
    static constexpr Field<SimCar, F32> JumpStrength{17800};
    // 1 from the start of a jump until the car has landed.
    static constexpr Field<SimCar, u8> JumpLatch{17804};

    // Drift. At first, the car turns but keeps its direction of travel; then this turns, too. When the drift
    // ends, the grip returns gradually.
    static constexpr Field<SimCar, u8> Drifting{17808};
    static constexpr Field<SimCar, F32> DriftTurnTimer{17812};  // time left until the direction turns
    // Factor of the turning rate, smaller for a faster car.
    static constexpr Field<SimCar, F32> DriftRateFactor{17816};
    static constexpr Field<SimCar, u8> DriftEnding{17820};
    static constexpr Field<SimCar, F32> DriftEndTimer{17824};
    static constexpr Field<SimCar, F32> DriftTurnTime{17828};   // initial value of DriftTurnTimer
    static constexpr Field<SimCar, F32> DriftFactorMin{17832};  // lower bound of DriftRateFactor
    static constexpr Field<SimCar, F32> DriftFactorMax{17836};  // DriftRateFactor of a car that stands still
    // Speed at which DriftRateFactor is 1 less than DriftFactorMax.
    static constexpr Field<SimCar, F32> DriftSpeedScale{17840};
    // Strength of the drift: factor of its turning rate, force and torque.
    static constexpr Field<SimCar, F32> DriftRate{17844};
    static constexpr Field<SimCar, F32> DriftEndTime{17848};  // time in which the grip returns
    static constexpr Field<SimCar, u8> DriftLeft{17852};

    // Super start: a push forwards, at the pitch that the car has at the start. Super stop: strong brakes.
    static constexpr Field<SimCar, u8> SuperStarting{17856};
    static constexpr Field<SimCar, F32> SuperStartTimer{17860};
    static constexpr Field<SimCar, F32> SuperStartPitch{17864};  // z of the forward axis at the start
    static constexpr Field<SimCar, F32> SuperStartForce{17868};  // force of the push, in weights of the car
    // Growing force that lifts the nose, in weights of the car.
    static constexpr Field<SimCar, F32> SuperStartRampForce{17872};
    static constexpr Field<SimCar, F32> SuperStartLift{17876};  // upward speed at the start
    static constexpr Field<SimCar, F32> SuperStartTime{17880};
    static constexpr Field<SimCar, u8> SuperStopping{17884};
    static constexpr Field<SimCar, F32> SuperStopTimer{17888};
    static constexpr Field<SimCar, F32> SuperStopForce{17892};

    // Slides to one side, on the ground and in the air. At first, the wheels have no lateral grip.
    static constexpr Field<SimCar, u8> Sliding{17896};
    static constexpr Field<SimCar, F32> SlidePhaseTimer{17900};  // time left without lateral grip
    static constexpr Field<SimCar, F32> SlideTimer{17904};
    static constexpr Field<SimCar, u8> SlideLeft{17908};
    static constexpr Field<SimCar, Vec3> SlidePush{17912};  // the velocity that the last slide has added
    static constexpr Field<SimCar, u8> AirSliding{17924};
    static constexpr Field<SimCar, F32> AirSlidePhaseTimer{17928};  // time left without lateral grip
    static constexpr Field<SimCar, F32> AirSlideTimer{17932};
    static constexpr Field<SimCar, u8> AirSlideLeft{17936};
    static constexpr Field<SimCar, F32> AirSlidePhaseTime{17940};  // initial value of AirSlidePhaseTimer
    static constexpr Field<SimCar, F32> AirSlideTime{17944};
    static constexpr Field<SimCar, F32> AirSlidePush{17948};  // sideways speed that an air slide adds
    static constexpr Field<SimCar, F32> AirSlideRoll{17952};  // roll rate during an air slide
    // 1 from the start of an air slide until the car has landed.
    static constexpr Field<SimCar, u8> AirSlideLatch{17956};

    // Effects of the PC game on a car: a push that rolls it over, a push that turns it round, and a U-turn.
    static constexpr Field<SimCar, u8> RollPushing{17960};
    static constexpr Field<SimCar, F32> RollPushTimer{17964};
    // The point that is pushed upwards, in body axes.
    static constexpr Field<SimCar, Vec3> RollPushArm{17968};
    static constexpr Field<SimCar, u8> TurnPushing{17980};
    static constexpr Field<SimCar, F32> TurnPushTimer{17984};
    static constexpr Field<SimCar, Vec3> TurnPushAxis{17988};  // the backward axis at the start
    static constexpr Field<SimCar, u8> UTurning{18000};
    static constexpr Field<SimCar, u8> UTurnLeft{18001};
    static constexpr Field<SimCar, Vec3> UTurnStartForward{18004};  // the forward axis at the start
    static constexpr Field<SimCar, F32> UTurnDuration{18016};
    static constexpr Field<SimCar, F32> UTurnTimer{18020};
    static constexpr Field<SimCar, F32> UTurnAlignment{18024};  // cosine of the angle turned so far

    // Mass and size, which the set-up takes from the body.
    static constexpr Field<SimCar, F32> SetupMass{18036};
    // How far the middle of the bounding box is behind the car's origin, divided by half the car's width.
    static constexpr Field<SimCar, F32> BoundsOffsetRatio{18048};
    static constexpr Field<SimCar, F32> BoundsSizeX{18060};
    static constexpr Field<SimCar, F32> BoundsSizeY{18072};
    static constexpr Field<SimCar, F32> BoundsSizeZ{18084};

    // The parameters of the engine and the gears.
    static constexpr Field<SimCar, i32> Traction{18096};        // driven wheels: 0 front, 1 rear, 2 all
    static constexpr Field<SimCar, F32> TractionRadius{18108};  // radius of the driven wheels
    static constexpr Field<SimCar, i32> IdleRpm{18120};
    static constexpr Field<SimCar, i32> BaseRpm{18132};
    static constexpr Field<SimCar, i32> RedRpm{18144};  // rev limit without boost
    static constexpr Field<SimCar, i32> MaxRpm{18156};
    static constexpr Field<SimCar, FloatParam> Torque{18160};  // torque curve: 200 values, one per 100 rpm
    static constexpr Field<SimCar, F32> Drag{20568};           // air drag, which only acts without throttle
    static constexpr Field<SimCar, i32> MinGear{20580};        // negative if there are reverse gears
    static constexpr Field<SimCar, i32> MaxGear{20592};
    // Percentages of RedRpm: above UpRpmRate the car shifts up, and below DownRpmRate it shifts down if the
    // throttle is released.
    static constexpr Field<SimCar, i32> UpRpmRate{20604};
    static constexpr Field<SimCar, i32> DownRpmRate{20616};
    // 32 values. Under throttle, the car shifts from gear n + 1 down to n below the rpm of entry n.
    static constexpr Field<SimCar, IntParam> DownShiftRpm{20620};
    static constexpr Field<SimCar, F32> LagTime{21012};        // length of a gear change
    static constexpr Field<SimCar, F32> DriveRatio{21024};     // ratio of the final drive
    static constexpr Field<SimCar, FloatParam> Ratios{21028};  // 32 gear ratios, the first for MinGear

    // The parameters of tyres, steering, brakes and suspension.
    static constexpr Field<SimCar, F32> TireMu{21420};   // lateral grip
    static constexpr Field<SimCar, F32> TireMu2{21432};  // longitudinal grip
    // How far contacts of the wheels with walls are moved to the height of the wheel's centre; 1 is all the
    // way, if the car is fast.
    static constexpr Field<SimCar, F32> TireOveract{21444};
    static constexpr Field<SimCar, F32> SteerMaxAngle{21456};  // in degrees
    // Speed at which the steering angle has fallen to 1/e.
    static constexpr Field<SimCar, F32> SteerStiff{21468};
    // Speed above which the steering angle falls no further.
    static constexpr Field<SimCar, F32> SteerPower{21480};
    static constexpr Field<SimCar, F32> SteerLag{21492};  // time constant with which SteerAngle follows
    // Factor of the force by which steering turns the car.
    static constexpr Field<SimCar, F32> TireMuBase{21504};
    static constexpr Field<SimCar, F32> BrakeLag{21516};  // time constant with which the brakes engage
    static constexpr Field<SimCar, F32> BrakeMu{21528};   // factor of the brake force
    static constexpr Field<SimCar, F32> SpringStiffness{21540};
    static constexpr Field<SimCar, F32> SpringDamping{21552};
    // Where the lateral force of a tyre acts: 0 is the height of the car's origin, 1 that of the wheel's
    // centre.
    static constexpr Field<SimCar, F32> SuStable{21564};
    // How much lower than specified the wheels are mounted.
    static constexpr Field<SimCar, F32> SuHeight{21576};
    // SuHeight with a correction for a hull whose middle is in front of or behind the car's origin.
    static constexpr Field<SimCar, F32> SuHeightFront{21588};
    static constexpr Field<SimCar, F32> SuHeightRear{21600};

    // The parameters of a boost, and the values of the running boost.
    static constexpr Field<SimCar, F32> BoostPower{21612};  // factor of the engine's force
    // Raises the rev limit: from RedRpm at 0 to MaxRpm at 1, and above.
    static constexpr Field<SimCar, F32> BoostOver{21624};
    static constexpr Field<SimCar, F32> BoostDuration{21636};
    static constexpr Field<SimCar, F32> BoostPowerActive{21648};
    static constexpr Field<SimCar, F32> BoostOverActive{21660};

    // Bonuses that are added to the parameters above. RpmBonus is added to the rev limit.
    static constexpr Field<SimCar, i32> RpmBonus{21672};
    static constexpr Field<SimCar, F32> BoostOverBonus{21684};
    static constexpr Field<SimCar, F32> BoostPowerBonus{21696};
    static constexpr Field<SimCar, i32> RedRpmBonus{21708};
    static constexpr Field<SimCar, i32> MaxRpmBonus{21720};
    static constexpr Field<SimCar, F32> TorqueBonus{21732};
    static constexpr Field<SimCar, F32> BoostDurationBonus{21744};
    static constexpr Field<SimCar, F32> BoostOverBonus2{21756};
    static constexpr Field<SimCar, F32> BoostPowerBonus2{21768};
    static constexpr Field<SimCar, F32> TireMuBonus{21780};
    static constexpr Field<SimCar, F32> SteerPowerBonus{21792};  // in km/h, unlike SteerPower
    static constexpr Field<SimCar, F32> BrakeMuBonus{21804};

    // 1 to shift down only without throttle.
    static constexpr Field<SimCar, u8> KeepsGearUnderThrottle{21808};
    static constexpr Field<SimCar, F32> RpmScale{21820};  // factor of the rev limits; only used below 1
};

}  // namespace Velmora::Exact::X86
