// What a body answers, and how it is moved, through its class table. Nearly every class has the plain
// accessors, which are done in place here; any other is called.
#pragma once

#include "physics/runtime/cpu/Routine.h"
#include "physics/runtime/cpu/VectorMath.h"
#include "physics/runtime/layout/Routines.h"
#include "physics/runtime/layout/SimBody.h"

namespace Velmora::Exact::X86 {

namespace Detail {

inline bool HasPlain(Cpu& cpu, Ptr<SimBody> body, SimBody::Slot slot, u32 plain) {
    return cpu.R32(cpu.Get(body->*SimBody::VtablePointer) + 4 * slot) == plain;
}

// Calls an accessor that writes its answer through its first argument; points go by address.
template <class... A>
Vec3 AskForVector(Cpu& cpu, Ptr<SimBody> body, SimBody::Slot slot, const A&... arguments) {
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
    const Vec3 answer = cpu.Get(out);
    frame.Leave();
    return answer;
}

// Calls one that takes the address of a vector or matrix.
template <class R = void, class T>
R Tell(Cpu& cpu, Ptr<SimBody> body, SimBody::Slot slot, const T& argument) {
    StackFrame frame(cpu, From{0});
    const Ptr<T> copy = frame.Local<T>();
    cpu.Put(copy, argument);
    if constexpr (std::is_void_v<R>) {
        CallSlot(cpu, From{0}, body, slot, copy);
        frame.Leave();
    } else {
        const R answer = CallSlot<R>(cpu, From{0}, body, slot, copy);
        frame.Leave();
        return answer;
    }
}

inline void AddTo(Cpu& cpu, Ptr<Vec3> vector, const Vec3& more) { cpu.Put(vector, cpu.Get(vector) + more); }

}  // namespace Detail

// The body's reference point.
inline Vec3 PositionOf(Cpu& cpu, Ptr<SimBody> body) {
    if (Detail::HasPlain(cpu, body, SimBody::GetPosition, Routines::GetPosition))
        return cpu.Get(body->*SimBody::Position);
    return Detail::AskForVector(cpu, body, SimBody::GetPosition);
}

// The same from another place of the class table.
inline Vec3 CopyOfPosition(Cpu& cpu, Ptr<SimBody> body) {
    if (Detail::HasPlain(cpu, body, SimBody::CopyPosition, Routines::CopyPosition))
        return cpu.Get(body->*SimBody::Position);
    return Detail::AskForVector(cpu, body, SimBody::CopyPosition);
}

inline Vec3 LinearVelocityOf(Cpu& cpu, Ptr<SimBody> body) {
    if (Detail::HasPlain(cpu, body, SimBody::GetLinearVelocity, Routines::GetLinearVelocity))
        return cpu.Get(body->*SimBody::LinearVelocity);
    return Detail::AskForVector(cpu, body, SimBody::GetLinearVelocity);
}

inline Vec3 LinearVelocityTimes(Cpu& cpu, Ptr<SimBody> body, F32 factor) {
    if (Detail::HasPlain(cpu, body, SimBody::VelocityTimes, Routines::VelocityTimes))
        return cpu.Get(body->*SimBody::LinearVelocity) * factor;
    return Detail::AskForVector(cpu, body, SimBody::VelocityTimes, factor);
}

// Times speed and factor.
inline Vec3 LinearVelocityTimesSpeed(Cpu& cpu, Ptr<SimBody> body, F32 factor) {
    if (Detail::HasPlain(cpu, body, SimBody::VelocityTimesSpeed, Routines::VelocityTimesSpeed))
        return ScaledByLength(cpu.Get(body->*SimBody::LinearVelocity), factor);
    return Detail::AskForVector(cpu, body, SimBody::VelocityTimesSpeed, factor);
}

inline Vec3 PositionPlus(Cpu& cpu, Ptr<SimBody> body, const Vec3& offset) {
    if (Detail::HasPlain(cpu, body, SimBody::PositionPlus, Routines::PositionPlus))
        return cpu.Get(body->*SimBody::Position) + offset;
    return Detail::AskForVector(cpu, body, SimBody::PositionPlus, offset);
}

inline Vec3 PositionMinus(Cpu& cpu, Ptr<SimBody> body, const Vec3& point) {
    if (Detail::HasPlain(cpu, body, SimBody::PositionMinus, Routines::PositionMinus))
        return cpu.Get(body->*SimBody::Position) - point;
    return Detail::AskForVector(cpu, body, SimBody::PositionMinus, point);
}

// From the body's position to the point.
inline Vec3 LeverArm(Cpu& cpu, Ptr<SimBody> body, const Vec3& point) {
    if (Detail::HasPlain(cpu, body, SimBody::MinusPosition, Routines::MinusPosition))
        return point - cpu.Get(body->*SimBody::Position);
    return Detail::AskForVector(cpu, body, SimBody::MinusPosition, point);
}

// The linear velocity along the direction, not rounded.
inline double SpeedAlong(Cpu& cpu, Ptr<SimBody> body, const Vec3& direction) {
    if (Detail::HasPlain(cpu, body, SimBody::SpeedAlong, Routines::SpeedAlong))
        return Dot(direction, cpu.Get(body->*SimBody::LinearVelocity));
    return Detail::Tell<double>(cpu, body, SimBody::SpeedAlong, direction);
}

// The linear velocity from another place of the class table.
inline Vec3 CopyOfLinearVelocity(Cpu& cpu, Ptr<SimBody> body) {
    if (Detail::HasPlain(cpu, body, SimBody::CopyLinearVelocity, Routines::CopyLinearVelocity))
        return cpu.Get(body->*SimBody::LinearVelocity);
    return Detail::AskForVector(cpu, body, SimBody::CopyLinearVelocity);
}

inline F32 SpeedOf(Cpu& cpu, Ptr<SimBody> body) {
    if (Detail::HasPlain(cpu, body, SimBody::Speed, Routines::Speed))
        return Length(cpu.Get(body->*SimBody::LinearVelocity));
    return CallSlot<F32>(cpu, From{0}, body, SimBody::Speed);
}

// Not rounded.
inline double SquaredSpeedOf(Cpu& cpu, Ptr<SimBody> body) {
    if (Detail::HasPlain(cpu, body, SimBody::SquaredSpeed, Routines::SquaredSpeed))
        return SquaredLength(cpu.Get(body->*SimBody::LinearVelocity));
    return CallSlot<double>(cpu, From{0}, body, SimBody::SquaredSpeed);
}

inline Vec3 GravityOf(Cpu& cpu, Ptr<SimBody> body) {
    if (Detail::HasPlain(cpu, body, SimBody::GetGravity, Routines::GetGravity))
        return cpu.Get(body->*SimBody::Gravity);
    return Detail::AskForVector(cpu, body, SimBody::GetGravity);
}

inline void MoveBody(Cpu& cpu, Ptr<SimBody> body, const Vec3& displacement) {
    if (Detail::HasPlain(cpu, body, SimBody::Move, Routines::Move))
        Detail::AddTo(cpu, body->*SimBody::Position, displacement);
    else
        Detail::Tell(cpu, body, SimBody::Move, displacement);
}

inline void AddVelocity(Cpu& cpu, Ptr<SimBody> body, const Vec3& velocity) {
    if (Detail::HasPlain(cpu, body, SimBody::AddVelocity, Routines::AddVelocity))
        Detail::AddTo(cpu, body->*SimBody::LinearVelocity, velocity);
    else
        Detail::Tell(cpu, body, SimBody::AddVelocity, velocity);
}

}  // namespace Velmora::Exact::X86
