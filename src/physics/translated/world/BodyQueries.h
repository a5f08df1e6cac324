// What a body answers, and how it is moved, through its class table. Nearly every class has the plain
// accessors, which are done in place here; any other is called.
#pragma once

#include "physics/runtime/cpu/Routine.h"
#include "physics/runtime/layout/SimBody.h"
#include "physics/translated/lib/VectorMath.h"

namespace Velmora::Exact::X86 {

namespace Detail {

inline bool HasPlain(Cpu& cpu, Ptr<SimBody> body, SimBody::Slot slot, u32 plain) {
    return cpu.R32(cpu.Get(body->*SimBody::Class) + 4 * slot) == plain;
}

// Calls an accessor that writes its answer through its first argument; points go by address.
template <class... A>
Vec3 AskForVector(Cpu& cpu, Ptr<SimBody> body, SimBody::Slot slot, const A&... arguments) {
    Frame frame(cpu, From{0});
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
    Frame frame(cpu, From{0});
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
    if (Detail::HasPlain(cpu, body, SimBody::GetPosition, 0xE64606)) return cpu.Get(body->*SimBody::Position);
    return Detail::AskForVector(cpu, body, SimBody::GetPosition);
}

// The same from another place of the class table.
inline Vec3 CopyOfPosition(Cpu& cpu, Ptr<SimBody> body) {
    if (Detail::HasPlain(cpu, body, SimBody::CopyPosition, 0xE646BA))
        return cpu.Get(body->*SimBody::Position);
    return Detail::AskForVector(cpu, body, SimBody::CopyPosition);
}

inline Vec3 LinearVelocityOf(Cpu& cpu, Ptr<SimBody> body) {
    if (Detail::HasPlain(cpu, body, SimBody::GetLinearVelocity, 0xE6467E))
        return cpu.Get(body->*SimBody::LinearVelocity);
    return Detail::AskForVector(cpu, body, SimBody::GetLinearVelocity);
}

inline Vec3 LinearVelocityTimes(Cpu& cpu, Ptr<SimBody> body, F32 factor) {
    if (Detail::HasPlain(cpu, body, SimBody::VelocityTimes, 0xE64A11))
        return cpu.Get(body->*SimBody::LinearVelocity) * factor;
    return Detail::AskForVector(cpu, body, SimBody::VelocityTimes, factor);
}

// Times speed and factor.
inline Vec3 LinearVelocityTimesSpeed(Cpu& cpu, Ptr<SimBody> body, F32 factor) {
    if (!Detail::HasPlain(cpu, body, SimBody::VelocityTimesSpeed, 0xE64A69))
        return Detail::AskForVector(cpu, body, SimBody::VelocityTimesSpeed, factor);
    const Vec3 velocity = cpu.Get(body->*SimBody::LinearVelocity);
    return velocity * F32(Length(velocity) * factor);
}

inline Vec3 PositionPlus(Cpu& cpu, Ptr<SimBody> body, const Vec3& offset) {
    if (Detail::HasPlain(cpu, body, SimBody::PositionPlus, 0xE64794))
        return cpu.Get(body->*SimBody::Position) + offset;
    return Detail::AskForVector(cpu, body, SimBody::PositionPlus, offset);
}

inline Vec3 PositionMinus(Cpu& cpu, Ptr<SimBody> body, const Vec3& point) {
    if (Detail::HasPlain(cpu, body, SimBody::PositionMinus, 0xE64840))
        return cpu.Get(body->*SimBody::Position) - point;
    return Detail::AskForVector(cpu, body, SimBody::PositionMinus, point);
}

// From the body's position to the point.
inline Vec3 LeverArm(Cpu& cpu, Ptr<SimBody> body, const Vec3& point) {
    if (Detail::HasPlain(cpu, body, SimBody::MinusPosition, 0xE648A2))
        return point - cpu.Get(body->*SimBody::Position);
    return Detail::AskForVector(cpu, body, SimBody::MinusPosition, point);
}

// The linear velocity along the direction, not rounded.
inline double SpeedAlong(Cpu& cpu, Ptr<SimBody> body, const Vec3& direction) {
    if (Detail::HasPlain(cpu, body, SimBody::SpeedAlong, 0xE649D4))
        return Dot(direction, cpu.Get(body->*SimBody::LinearVelocity));
    return Detail::Tell<double>(cpu, body, SimBody::SpeedAlong, direction);
}

// The linear velocity from another place of the class table.
inline Vec3 CopyOfLinearVelocity(Cpu& cpu, Ptr<SimBody> body) {
    if (Detail::HasPlain(cpu, body, SimBody::CopyLinearVelocity, 0xE646F6))
        return cpu.Get(body->*SimBody::LinearVelocity);
    return Detail::AskForVector(cpu, body, SimBody::CopyLinearVelocity);
}

inline F32 SpeedOf(Cpu& cpu, Ptr<SimBody> body) {
    if (Detail::HasPlain(cpu, body, SimBody::Speed, 0xE649A5))
        return Length(cpu.Get(body->*SimBody::LinearVelocity));
    return CallSlot<F32>(cpu, From{0}, body, SimBody::Speed);
}

// Not rounded.
inline double SquaredSpeedOf(Cpu& cpu, Ptr<SimBody> body) {
    if (Detail::HasPlain(cpu, body, SimBody::SquaredSpeed, 0xE649BD))
        return SquaredLength(cpu.Get(body->*SimBody::LinearVelocity));
    return CallSlot<double>(cpu, From{0}, body, SimBody::SquaredSpeed);
}

inline Vec3 GravityOf(Cpu& cpu, Ptr<SimBody> body) {
    if (Detail::HasPlain(cpu, body, SimBody::GetGravity, 0x622E90)) return cpu.Get(body->*SimBody::Gravity);
    return Detail::AskForVector(cpu, body, SimBody::GetGravity);
}

inline void MoveBody(Cpu& cpu, Ptr<SimBody> body, const Vec3& displacement) {
    if (Detail::HasPlain(cpu, body, SimBody::Move, 0xE647F6))
        Detail::AddTo(cpu, body->*SimBody::Position, displacement);
    else
        Detail::Tell(cpu, body, SimBody::Move, displacement);
}

inline void AddVelocity(Cpu& cpu, Ptr<SimBody> body, const Vec3& velocity) {
    if (Detail::HasPlain(cpu, body, SimBody::AddVelocity, 0xE64B0C))
        Detail::AddTo(cpu, body->*SimBody::LinearVelocity, velocity);
    else
        Detail::Tell(cpu, body, SimBody::AddVelocity, velocity);
}

}  // namespace Velmora::Exact::X86
