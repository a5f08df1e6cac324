// A rigid body as the PC program stores it: the base of the car, its wheels, traffic and resting objects.
#pragma once

#include "physics/runtime/layout/SimShape.h"
#include "physics/runtime/layout/VectorOf.h"

namespace Velmora::Exact::X86 {

struct SimWorld;

struct SimBody {
    enum BodyKind : i32 {
        Resting = 1,
        Dynamic = 2,
        Traffic = 3,        // moved by its owner; other bodies collide with it as with terrain
        Sensor = 4,         // only reports its contacts: neither body is pushed
        PushingTraffic = 5  // moved by its owner; other bodies collide with it as with a dynamic body
    };

    static constexpr u32 Vtable = 0x10E83AC;

    static constexpr Field<SimBody, u32> VtablePointer{0};
    static constexpr Field<SimBody, u32> RefCount{4};
    // The bodies that may collide with this one.
    static constexpr Field<SimBody, VectorOf<Ptr<SimBody>>> Pairs{8};
    static constexpr Field<SimBody, u8> Paired{20};  // 1 if the body was added to another one's Pairs
    static constexpr Field<SimBody, Ptr<SimWorld>> World{24};
    // The tags identify the body in a car's list of contacts.
    static constexpr Field<SimBody, u32> FirstTag{32};
    static constexpr Field<SimBody, u32> SecondTag{36};
    static constexpr Field<SimBody, u32> Island{40};  // number of the group of connected bodies, see SimWorld
    static constexpr Field<SimBody, F32> Mass{44};
    static constexpr Field<SimBody, Mat3> Inertia{48};  // in body axes
    // The columns are the body's left, backward and up axes.
    static constexpr Field<SimBody, Mat3> Rotation{84};
    static constexpr Field<SimBody, Vec3> AngularVelocity{120};
    // Sum of the forces in this step, without constraints.
    static constexpr Field<SimBody, Vec3> ForceAccum{132};
    // Sum of the torques in this step, without constraints.
    static constexpr Field<SimBody, Vec3> TorqueAccum{144};
    static constexpr Field<SimBody, F32> MaxSpeed{156};
    static constexpr Field<SimBody, F32> MaxAngularSpeed{160};
    static constexpr Field<SimBody, Mat3> SavedRotation{164};  // the rotation that belongs to PrevPosition
    // Rotation and position before the movement of the last step. Not updated for traffic.
    static constexpr Field<SimBody, Mat4> Pose{200};
    static constexpr Field<SimBody, Vec3> ConstraintForce{264};
    static constexpr Field<SimBody, Vec3> ConstraintTorque{276};
    // Factors of the constraint forces along the x, y and z axes of the world.
    static constexpr Field<SimBody, Vec3> LinearFactors{288};
    // Factors of the angular acceleration that constraints cause, about the body's own axes.
    static constexpr Field<SimBody, Vec3> AngularFactors{300};
    // Factor of the forces that contacts with other bodies have on this one.
    static constexpr Field<SimBody, F32> ForceScale{312};
    static constexpr Field<SimBody, F32> InvMass{316};
    static constexpr Field<SimBody, Mat3> InvInertia{320};  // in body axes
    static constexpr Field<SimBody, Mat3> WorldInvInertia{356};
    static constexpr Field<SimBody, Mat3> LinearInvMass{392};  // InvMass times LinearFactors
    // WorldInvInertia, multiplied by AngularFactors.
    static constexpr Field<SimBody, Mat3> FactoredWorldInvInertia{428};
    // Highest speed at which a contact pushes the body out of the terrain.
    static constexpr Field<SimBody, F32> CorrectionSpeedMax{464};
    // Share of the body's depth in the terrain that a contact corrects in one step.
    static constexpr Field<SimBody, F32> CorrectionRate{468};
    // Softness of contacts with terrain; 0 is rigid.
    static constexpr Field<SimBody, F32> ContactSoftness{472};
    static constexpr Field<SimBody, i32> Kind{476};
    static constexpr Field<SimBody, u8> NoResponse{480};     // 1 to ignore contacts with other bodies
    static constexpr Field<SimBody, u8> RespondsAlone{481};  // 1 if its contacts do not push the other body
    static constexpr Field<SimBody, u8> HasJoints{482};      // 1 to call AddJoints in each step
    static constexpr Field<SimBody, u8> Bounces{483};
    static constexpr Field<SimBody, F32> Restitution{484};
    static constexpr Field<SimBody, u8> BouncesOffBodies{488};  // only counts if Bounces is set, too
    // Bodies that approach each other more slowly, or separate, bounce as if they approached at this speed.
    // Contacts with terrain and traffic ignore it.
    static constexpr Field<SimBody, F32> BounceSpeedMin{492};
    static constexpr Field<SimBody, u8> HasFriction{496};
    static constexpr Field<SimBody, F32> Friction{500};
    // 1 if friction acts along FrictionDirection, 0 if it acts in all directions.
    static constexpr Field<SimBody, u8> HasFrictionDirection{504};
    static constexpr Field<SimBody, Vec3> FrictionDirection{508};
    // 1 if friction also acts at right angles to FrictionDirection.
    static constexpr Field<SimBody, u8> HasSecondFriction{520};
    static constexpr Field<SimBody, F32> SecondFriction{524};
    static constexpr Field<SimBody, VectorOf<Ptr<SimShape>>> Shapes{528};
    static constexpr Field<SimBody, Box> Bounds{540};  // of all shapes, in body axes
    // 1 if the body has touched the terrain or another body since the last ClearTouched.
    static constexpr Field<SimBody, u8> TouchedTerrain{564};
    static constexpr Field<SimBody, u8> TouchedBody{565};
    // 0 for one step after an invalid position or rotation was reset, for example because the body had fallen
    // out of the world. The body has no contacts in this step.
    static constexpr Field<SimBody, u8> Active{566};
    static constexpr Field<SimBody, Vec3> Position{568};
    static constexpr Field<SimBody, Vec3> PrevPosition{580};
    static constexpr Field<SimBody, Vec3> LinearVelocity{592};
    // Change of velocity in each step in which TouchedTerrain is 0.
    static constexpr Field<SimBody, Vec3> Gravity{604};

    // The slots of the vtable. Functions with the argument `out` write their result, a vector, to that
    // address.
    enum Slot : u32 {
        DeleteSelf = 0,
        Identify = 1,  // returns a number for the class, which a car stores with its contacts
        ClearTouched = 2,
        EnterWorld = 3,  // argument: world
        LeaveWorld = 4,  // argument: world
        // The first call of a step. A car adds up its forces, and the hull of a traffic body moves to where
        // its owner has put the body. Nothing else moves before Integrate, which follows after the
        // constraints are solved.
        BeginStep = 5,
        UpdateDerived = 6,  // updates the values that depend on the pose
        Integrate = 7,
        FindContacts = 8,  // finds the contacts with terrain
        RespondToTerrain = 9,
        Collide = 10,        // finds the contacts with another body; argument: other
        RespondToBody = 11,  // arguments: other, isSensor (one of the two is a sensor)
        AfterResponse = 12,  // called on the other body after RespondToBody; arguments: other, isSensor
        AddJoints = 13,
        SetUp = 14,         // argument: description
        Place = 15,         // arguments: position, rotation
        CopyPosition = 16,  // returns nothing; argument: out
        GetPosition = 17,   // argument: out
        CopyPrevPosition = 18,
        GetPrevPosition = 19,
        CopyLinearVelocity = 20,
        GetLinearVelocity = 21,
        SetPosition = 22,      // argument: vector
        SetPrevPosition = 23,  // argument: vector
        RestorePosition = 24,  // copies PrevPosition to Position
        SavePosition = 25,     // copies Position to PrevPosition
        Move = 26,             // argument: displacement
        PositionPlus = 27,     // arguments: out, vector
        PositionMinus = 28,    // arguments: out, vector
        MinusPosition = 29,    // the vector minus the position; arguments: out, vector
        Advance = 30,          // moves the body by its velocity; argument: time
        SetLinearVelocity = 31,
        Speed = 32,
        SquaredSpeed = 33,
        SpeedAlong = 34,          // argument: direction
        VelocityTimes = 35,       // arguments: out, factor
        VelocityTimesSpeed = 36,  // the velocity times its length and the factor; arguments: out, factor
        TurnVelocity = 37,        // argument: matrix
        AddVelocity = 38,         // argument: vector
        LimitRise = 39,           // limits the upward speed; argument: speed
        SetSpeed = 40,            // keeps the direction; argument: speed
        GetGravity = 42,          // argument: out
    };
};

// The mass and shapes that a body is set up from.
struct BodyDescription {
    static constexpr u32 Size = 28;
    static constexpr u32 Vtable = 0x108A928;

    static constexpr Field<BodyDescription, u32> VtablePointer{0};
    static constexpr Field<BodyDescription, u32> RefCount{4};
    static constexpr Field<BodyDescription, F32> Mass{12};
    static constexpr Field<BodyDescription, VectorOf<Ptr<SimShape>>> Shapes{16};
};

}  // namespace Velmora::Exact::X86
