// Addresses in the PC program of the routines that are called by address: through vtables, by the classes in
// physics/car/, by tests and by the stand-in memory images. To find the C++ function of 0xE76867, search
// physics/translated/ for 00E76867.
#pragma once

#include "physics/runtime/cpu/Values.h"

namespace Velmora::Exact::X86::Routines {

inline constexpr u32 CrossProduct = 0x559638;

// Rigid-body world.
inline constexpr u32 ConstructWorld = 0xE652C9, AddBody = 0xE65B33, RemoveBody = 0xE65B7E,
                     UpdateWorld = 0xE65C62, SolveWorld = 0xE660B9, FinishHull = 0xE64BEC;

// Terrain queries. CarTerrain.cpp replaces them; the first two never find anything.
inline constexpr u32 FirstQuery = 0x603D80, SecondQuery = 0x603E0B, TriangleQuery = 0x602CEA,
                     SphereQuery = 0x603210;

// Rigid body. CarTerrain.cpp replaces Identify and ClearTouched.
inline constexpr u32 ConstructBody = 0xE5FC6D, DeleteBody = 0xE64E14, Identify = 0x622750,
                     ClearTouched = 0x622E55, EnterWorld = 0xE5FEC4, LeaveWorld = 0xE5FED8,
                     UpdateDerivedState = 0xE621F1, IntegrateBody = 0xE627DE, FindTerrainContacts = 0xE62F58,
                     RespondToTerrain = 0xE62FF3, FindBodyContacts = 0xE63AC4, RespondToBody = 0xE63DE6,
                     SetUpBody = 0xE64293, PlaceBody = 0xE64439, DoNothing = 0xE6428A,
                     DoNothingWithTwo = 0xE6427F;

// Position and velocity of a body.
inline constexpr u32 CopyPosition = 0xE646BA, GetPosition = 0xE64606, CopyPrevPosition = 0xE646D8,
                     GetPrevPosition = 0xE64642, CopyLinearVelocity = 0xE646F6, GetLinearVelocity = 0xE6467E,
                     SetPosition = 0xE64714, SetPrevPosition = 0xE64732, RestorePosition = 0xE64750,
                     SavePosition = 0xE64772, Move = 0xE647F6, PositionPlus = 0xE64794,
                     PositionMinus = 0xE64840, MinusPosition = 0xE648A2, Advance = 0xE64904,
                     SetLinearVelocity = 0xE64987, Speed = 0xE649A5, SquaredSpeed = 0xE649BD,
                     SpeedAlong = 0xE649D4, VelocityTimes = 0xE64A11, VelocityTimesSpeed = 0xE64A69,
                     TurnVelocity = 0xE64AD5, AddVelocity = 0xE64B0C, LimitRise = 0xE64B56,
                     SetSpeed = 0xE64B80, GetGravity = 0x622E90;

// Body that rests until something touches it.
inline constexpr u32 Sleep = 0xE72F49, SetForces = 0xE72DB4, MoveWhenAwake = 0xE72FDF,
                     RespondAndWake = 0xE72EA5, WakeAfterResponse = 0xE72EF7;

// Car.
inline constexpr u32 ConstructCar = 0xE738ED, DeleteCar = 0xE7EFDF, ClearTouches = 0xE74E2E,
                     EnterWorldWithWheels = 0xE74E61, LeaveWorldWithWheels = 0xE74F6D, StepVehicle = 0xE76867,
                     MoveCar = 0xE7BCF9, FindCarContacts = 0xE7CDE4, RespondCarToTerrain = 0xE7CDF5,
                     RespondCarToBody = 0xE7D1D7, RecordBodyContacts = 0xE7D87A, AddSuspension = 0xE7DA1C,
                     SetUpCar = 0xE75079, PlaceCar = 0xE767A0, TakeOverState = 0xE76037,
                     LiftRightSide = 0xE7E8A0, LiftLeftSide = 0xE7E8EA, StartTurnPush = 0xE7E930,
                     StartUTurnLeft = 0xE7E973, StartUTurnRight = 0xE7E9E9;

// Wheel.
inline constexpr u32 DeleteWheel = 0xE7EFB8, MoveWheel = 0xE73099, FindWheelContacts = 0xE730E7,
                     CollideWheel = 0xE738E2;

// Geometry, and parts of the constraint solver.
inline constexpr u32 CollideBoxWithTriangle = 0xE6DC90, TestBoxPair = 0xE6BFE0, FlatDistance = 0xE68337,
                     DistanceInSpace = 0xE6894F, SegmentPairDistance = 0xE68620, PolylineDistance = 0xE68510,
                     Factorise = 0xE8B95C, RemoveFactorRow = 0xE8C936, SolveFactorised = 0xE8C49F;

inline constexpr u32 RunTickPass = 0xE69768;  // ObjectRegistry: updates the objects in each tick

}  // namespace Velmora::Exact::X86::Routines
