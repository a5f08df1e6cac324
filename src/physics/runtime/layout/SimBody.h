// A rigid body of the emulated program: the base of the car, its wheels, traffic and resting bodies.
#pragma once

#include "physics/runtime/layout/SimShape.h"
#include "physics/runtime/layout/VectorOf.h"

namespace Velmora::Exact::X86 {

struct SimWorld;

struct SimBody {
    enum BodyKind : i32 {
        Resting = 1,
        Dynamic = 2,
        Traffic = 3,
        Sensor = 4
    };  // 5 is traffic, too; a sensor pushes nobody

    static constexpr u32 Vtable = 0x10E83AC;

    static constexpr Field<SimBody, u32> VtablePointer{0};
    static constexpr Field<SimBody, u32> RefCount{4};
    static constexpr Field<SimBody, VectorOf<Ptr<SimBody>>> Pairs{8};  // bodies to test against
    static constexpr Field<SimBody, u8> Paired{20};
    static constexpr Field<SimBody, Ptr<SimWorld>> World{24};
    static constexpr Field<SimBody, u32> FirstTag{32};  // both noted with the car's contacts
    static constexpr Field<SimBody, u32> SecondTag{36};
    static constexpr Field<SimBody, u32> Island{40};
    static constexpr Field<SimBody, F32> Mass{44};
    static constexpr Field<SimBody, Mat3> Inertia{48};   // body axes
    static constexpr Field<SimBody, Mat3> Rotation{84};  // columns: side, backward, up
    static constexpr Field<SimBody, Vec3> AngularVelocity{120};
    static constexpr Field<SimBody, Vec3> ForceAccum{132};
    static constexpr Field<SimBody, Vec3> TorqueAccum{144};
    static constexpr Field<SimBody, F32> MaxSpeed{156};
    static constexpr Field<SimBody, F32> MaxAngularSpeed{160};
    static constexpr Field<SimBody, Mat3> SavedRotation{164};
    static constexpr Field<SimBody, Mat4> Pose{200};  // lags one tick behind Position and Rotation
    static constexpr Field<SimBody, Vec3> ConstraintForce{264};
    static constexpr Field<SimBody, Vec3> ConstraintTorque{276};
    static constexpr Field<SimBody, Vec3> LinearFactors{288};
    static constexpr Field<SimBody, Vec3> AngularFactors{300};
    static constexpr Field<SimBody, F32> ForceScale{312};
    static constexpr Field<SimBody, F32> InvMass{316};
    static constexpr Field<SimBody, Mat3> InvInertia{320};  // body axes
    static constexpr Field<SimBody, Mat3> WorldInvInertia{356};
    static constexpr Field<SimBody, Mat3> LinearInvMass{392};            // with the linear factors
    static constexpr Field<SimBody, Mat3> FactoredWorldInvInertia{428};  // with the angular factors
    static constexpr Field<SimBody, F32> CorrectionSpeedMax{464};
    static constexpr Field<SimBody, F32> CorrectionRate{468};
    static constexpr Field<SimBody, F32> ContactSoftness{472};
    static constexpr Field<SimBody, i32> Kind{476};
    static constexpr Field<SimBody, u8> NoResponse{480};
    static constexpr Field<SimBody, u8> RespondsAlone{481};
    static constexpr Field<SimBody, u8> HasJoints{482};
    static constexpr Field<SimBody, u8> Bounces{483};       // bounces
    static constexpr Field<SimBody, F32> Restitution{484};  // restitution
    static constexpr Field<SimBody, u8> BouncesOffBodies{488};
    static constexpr Field<SimBody, F32> BounceSpeedMin{492};
    static constexpr Field<SimBody, u8> HasFriction{496};
    static constexpr Field<SimBody, F32> Friction{500};
    static constexpr Field<SimBody, u8> HasFrictionDirection{504};
    static constexpr Field<SimBody, Vec3> FrictionDirection{508};
    static constexpr Field<SimBody, u8> HasSecondFriction{520};
    static constexpr Field<SimBody, F32> SecondFriction{524};
    static constexpr Field<SimBody, VectorOf<Ptr<SimShape>>> Shapes{528};
    static constexpr Field<SimBody, Box> Bounds{540};         // body axes
    static constexpr Field<SimBody, u8> TouchedTerrain{564};  // terrain
    static constexpr Field<SimBody, u8> TouchedBody{565};
    static constexpr Field<SimBody, u8> Active{566};
    static constexpr Field<SimBody, Vec3> Position{568};
    static constexpr Field<SimBody, Vec3> PrevPosition{580};
    static constexpr Field<SimBody, Vec3> LinearVelocity{592};
    static constexpr Field<SimBody, Vec3> Gravity{604};  // added to the velocity in each step without contact

    // Places in the class table. Vectors come back through an out address that the call also answers.
    enum Slot : u32 {
        DeleteSelf = 0,
        Identify = 1,
        ClearTouched = 2,
        EnterWorld = 3,
        LeaveWorld = 4,
        // The first call of a tick, which moves nothing yet: a car gathers its forces, the hull of a traffic
        // body goes where its owner has put it. Integrate moves the body, after the solve.
        BeginStep = 5,
        UpdateDerived = 6,
        Integrate = 7,
        FindContacts = 8,
        RespondToTerrain = 9,
        Collide = 10,        // (other)
        RespondToBody = 11,  // (other, flag)
        AfterResponse = 12,  // (first, flag)
        AddJoints = 13,
        SetUp = 14,         // (description)
        Place = 15,         // (position, rotation)
        CopyPosition = 16,  // (out); answers nothing
        GetPosition = 17,   // (out)
        CopyPrevPosition = 18,
        GetPrevPosition = 19,
        CopyLinearVelocity = 20,
        GetLinearVelocity = 21,
        SetPosition = 22,  // (vector)
        SetPrevPosition = 23,
        RestorePosition = 24,
        SavePosition = 25,
        Move = 26,          // (displacement)
        PositionPlus = 27,  // (out, vector)
        PositionMinus = 28,
        MinusPosition = 29,
        Advance = 30,  // (time)
        SetLinearVelocity = 31,
        Speed = 32,               // FRet
        SquaredSpeed = 33,        // FRet
        SpeedAlong = 34,          // (direction); FRet
        VelocityTimes = 35,       // (out, factor)
        VelocityTimesSpeed = 36,  // (out, factor)
        TurnVelocity = 37,        // (matrix)
        AddVelocity = 38,         // (vector)
        LimitRise = 39,           // (speed)
        SetSpeed = 40,            // (speed)
        GetGravity = 42,          // (out)
    };
};

// What a body is set up from.
struct BodyDescription {
    static constexpr u32 Size = 28;
    static constexpr u32 Vtable = 0x108A928;

    static constexpr Field<BodyDescription, u32> VtablePointer{0};
    static constexpr Field<BodyDescription, u32> RefCount{4};
    static constexpr Field<BodyDescription, F32> Mass{12};
    static constexpr Field<BodyDescription, VectorOf<Ptr<SimShape>>> Shapes{16};
};

}  // namespace Velmora::Exact::X86
