// Reads and changes a body's position and velocity through its vtable. Nearly all bodies have the PC
// program's plain accessors there; their work is done directly here. If the vtable holds another routine,
// that routine is called.
#pragma once

#include "physics/runtime/cpu/Routine.h"
#include "physics/runtime/cpu/VectorMath.h"
#include "physics/runtime/layout/Routines.h"
#include "physics/runtime/layout/SimBody.h"

namespace Velmora::Exact::X86 {

namespace Detail {

// Whether the slot of the body's vtable holds the plain accessor with this address.
inline bool HasPlain(Cpu& cpu, Ptr<SimBody> body, SimBody::Slot slot, u32 accessor) {
    return cpu.R32(cpu.Get(body->*SimBody::VtablePointer) + 4 * slot) == accessor;
}

// Calls an accessor that stores its result at the address in its first argument. Passes vectors by address,
// and other arguments by value.
template <class... A>
Vec3 CallForVector(Cpu& cpu, Ptr<SimBody> body, SimBody::Slot slot, const A&... arguments) {
    StackFrame frame(cpu, From{0});
    const Ptr<Vec3> out = frame.Local<Vec3>();
    [[maybe_unused]] auto pass = [&]<class T>(const T& argument) {
        if constexpr (std::is_same_v<T, Vec3>) {
            const Ptr<Vec3> copy = frame.Local<Vec3>();
            cpu.Put(copy, argument);
            return copy;
        } else {
            return argument;
        }
    };
    const std::tuple passed{pass(arguments)...};
    std::apply([&](auto... a) { CallSlot(cpu, From{0}, body, slot, out, a...); }, passed);
    const Vec3 result = cpu.Get(out);
    frame.Leave();
    return result;
}

// Calls an accessor whose only argument is the address of a vector or matrix.
template <class R = void, class T>
R CallWithAddress(Cpu& cpu, Ptr<SimBody> body, SimBody::Slot slot, const T& argument) {
    StackFrame frame(cpu, From{0});
    const Ptr<T> copy = frame.Local<T>();
    cpu.Put(copy, argument);
    if constexpr (std::is_void_v<R>) {
        CallSlot(cpu, From{0}, body, slot, copy);
        frame.Leave();
    } else {
        const R result = CallSlot<R>(cpu, From{0}, body, slot, copy);
        frame.Leave();
        return result;
    }
}

inline void AddTo(Cpu& cpu, Ptr<Vec3> sum, const Vec3& summand) { cpu.Put(sum, cpu.Get(sum) + summand); }

}  // namespace Detail

// The origin of the body's axes, in physics space.
inline Vec3 PositionOf(Cpu& cpu, Ptr<SimBody> body) {
    if (Detail::HasPlain(cpu, body, SimBody::GetPosition, Routines::GetPosition))
        return cpu.Get(body->*SimBody::Position);
    return Detail::CallForVector(cpu, body, SimBody::GetPosition);
}

// The position that the body had when it was saved: by PlaceBody, or by AdvanceWorld after its last step.
inline Vec3 PrevPositionOf(Cpu& cpu, Ptr<SimBody> body) {
    if (Detail::HasPlain(cpu, body, SimBody::GetPrevPosition, Routines::GetPrevPosition))
        return cpu.Get(body->*SimBody::PrevPosition);
    return Detail::CallForVector(cpu, body, SimBody::GetPrevPosition);
}

// Returns the same as PositionOf, but through the slot CopyPosition, as some PC routines do.
inline Vec3 CopyOfPosition(Cpu& cpu, Ptr<SimBody> body) {
    if (Detail::HasPlain(cpu, body, SimBody::CopyPosition, Routines::CopyPosition))
        return cpu.Get(body->*SimBody::Position);
    return Detail::CallForVector(cpu, body, SimBody::CopyPosition);
}

inline Vec3 LinearVelocityOf(Cpu& cpu, Ptr<SimBody> body) {
    if (Detail::HasPlain(cpu, body, SimBody::GetLinearVelocity, Routines::GetLinearVelocity))
        return cpu.Get(body->*SimBody::LinearVelocity);
    return Detail::CallForVector(cpu, body, SimBody::GetLinearVelocity);
}

inline Vec3 LinearVelocityTimes(Cpu& cpu, Ptr<SimBody> body, F32 factor) {
    if (Detail::HasPlain(cpu, body, SimBody::VelocityTimes, Routines::VelocityTimes))
        return cpu.Get(body->*SimBody::LinearVelocity) * factor;
    return Detail::CallForVector(cpu, body, SimBody::VelocityTimes, factor);
}

// The linear velocity times its own length and times a factor.
inline Vec3 LinearVelocityTimesSpeed(Cpu& cpu, Ptr<SimBody> body, F32 factor) {
    if (Detail::HasPlain(cpu, body, SimBody::VelocityTimesSpeed, Routines::VelocityTimesSpeed))
        return ScaledByLength(cpu.Get(body->*SimBody::LinearVelocity), factor);
    return Detail::CallForVector(cpu, body, SimBody::VelocityTimesSpeed, factor);
}

inline Vec3 PositionPlus(Cpu& cpu, Ptr<SimBody> body, const Vec3& offset) {
    if (Detail::HasPlain(cpu, body, SimBody::PositionPlus, Routines::PositionPlus))
        return cpu.Get(body->*SimBody::Position) + offset;
    return Detail::CallForVector(cpu, body, SimBody::PositionPlus, offset);
}

inline Vec3 PositionMinus(Cpu& cpu, Ptr<SimBody> body, const Vec3& point) {
    if (Detail::HasPlain(cpu, body, SimBody::PositionMinus, Routines::PositionMinus))
        return cpu.Get(body->*SimBody::Position) - point;
    return Detail::CallForVector(cpu, body, SimBody::PositionMinus, point);
}

// The vector from the body's position to a point.
inline Vec3 LeverArm(Cpu& cpu, Ptr<SimBody> body, const Vec3& point) {
    if (Detail::HasPlain(cpu, body, SimBody::MinusPosition, Routines::MinusPosition))
        return point - cpu.Get(body->*SimBody::Position);
    return Detail::CallForVector(cpu, body, SimBody::MinusPosition, point);
}

// The scalar product of a direction and the linear velocity, as an unrounded double.
inline double SpeedAlong(Cpu& cpu, Ptr<SimBody> body, const Vec3& direction) {
    if (Detail::HasPlain(cpu, body, SimBody::SpeedAlong, Routines::SpeedAlong))
        return Dot(direction, cpu.Get(body->*SimBody::LinearVelocity));
    return Detail::CallWithAddress<double>(cpu, body, SimBody::SpeedAlong, direction);
}

// Returns the same as LinearVelocityOf, but through the slot CopyLinearVelocity, as some PC routines do.
inline Vec3 CopyOfLinearVelocity(Cpu& cpu, Ptr<SimBody> body) {
    if (Detail::HasPlain(cpu, body, SimBody::CopyLinearVelocity, Routines::CopyLinearVelocity))
        return cpu.Get(body->*SimBody::LinearVelocity);
    return Detail::CallForVector(cpu, body, SimBody::CopyLinearVelocity);
}

inline F32 SpeedOf(Cpu& cpu, Ptr<SimBody> body) {
    if (Detail::HasPlain(cpu, body, SimBody::Speed, Routines::Speed))
        return Length(cpu.Get(body->*SimBody::LinearVelocity));
    return CallSlot<F32>(cpu, From{0}, body, SimBody::Speed);
}

// The square of the body's speed, as an unrounded double.
inline double SquaredSpeedOf(Cpu& cpu, Ptr<SimBody> body) {
    if (Detail::HasPlain(cpu, body, SimBody::SquaredSpeed, Routines::SquaredSpeed))
        return SquaredLength(cpu.Get(body->*SimBody::LinearVelocity));
    return CallSlot<double>(cpu, From{0}, body, SimBody::SquaredSpeed);
}

// The change of velocity that gravity causes in one step.
inline Vec3 GravityOf(Cpu& cpu, Ptr<SimBody> body) {
    if (Detail::HasPlain(cpu, body, SimBody::GetGravity, Routines::GetGravity))
        return cpu.Get(body->*SimBody::Gravity);
    return Detail::CallForVector(cpu, body, SimBody::GetGravity);
}

// Adds a displacement to the body's position.
inline void MoveBody(Cpu& cpu, Ptr<SimBody> body, const Vec3& displacement) {
    if (Detail::HasPlain(cpu, body, SimBody::Move, Routines::Move))
        Detail::AddTo(cpu, body->*SimBody::Position, displacement);
    else
        Detail::CallWithAddress(cpu, body, SimBody::Move, displacement);
}

// Rotates the body's linear velocity.
inline void RotateVelocity(Cpu& cpu, Ptr<SimBody> body, const Mat3& rotation) {
    Detail::CallWithAddress(cpu, body, SimBody::TurnVelocity, rotation);
}

// Adds a change to the body's linear velocity.
inline void AddVelocity(Cpu& cpu, Ptr<SimBody> body, const Vec3& velocity) {
    if (Detail::HasPlain(cpu, body, SimBody::AddVelocity, Routines::AddVelocity))
        Detail::AddTo(cpu, body->*SimBody::LinearVelocity, velocity);
    else
        Detail::CallWithAddress(cpu, body, SimBody::AddVelocity, velocity);
}

}  // namespace Velmora::Exact::X86
