// How a body answers for its position and linear velocity, wherever its class keeps them.
//
// `S` says what the object is and how each of its vectors is read and written:
//     using Object = ...;
//     enum Vector { Position, PrevPosition, Velocity };
//     static Vec3 Get(Cpu&, Ptr<Object>, Vector);
//     static void Set(Cpu&, Ptr<Object>, Vector, const Vec3&);
#pragma once

#include "physics/runtime/cpu/Routine.h"
#include "physics/runtime/cpu/VectorMath.h"

namespace Velmora::Exact::X86 {

template <class S> struct BodyMotion {
    using Body = Ptr<typename S::Object>;
    using Vector = typename S::Vector;

    // As the class table has them: the first kind answers the out address, the second nothing.
    template <Vector V> static Ptr<Vec3> Get(Cpu& cpu, Body body, Ptr<Vec3> out) {
        cpu.Put(out, S::Get(cpu, body, V));
        return out;
    }
    template <Vector V> static void Copy(Cpu& cpu, Body body, Ptr<Vec3> out) { Get<V>(cpu, body, out); }
    template <Vector V> static void Set(Cpu& cpu, Body body, Ptr<Vec3> value) {
        S::Set(cpu, body, V, cpu.Get(value));
    }
    template <Vector To, Vector From> static void Assign(Cpu& cpu, Body body) {
        S::Set(cpu, body, To, S::Get(cpu, body, From));
    }
    template <Vector V> static void Add(Cpu& cpu, Body body, Ptr<Vec3> value) {
        S::Set(cpu, body, V, S::Get(cpu, body, V) + cpu.Get(value));
    }

    static void PositionPlus(Cpu& cpu, Body body, Ptr<Vec3> out, Ptr<Vec3> v) {
        cpu.Put(out, S::Get(cpu, body, S::Position) + cpu.Get(v));
    }
    static void PositionMinus(Cpu& cpu, Body body, Ptr<Vec3> out, Ptr<Vec3> v) {
        cpu.Put(out, S::Get(cpu, body, S::Position) - cpu.Get(v));
    }
    static void MinusPosition(Cpu& cpu, Body body, Ptr<Vec3> out, Ptr<Vec3> v) {
        cpu.Put(out, cpu.Get(v) - S::Get(cpu, body, S::Position));
    }
    static void Advance(Cpu& cpu, Body body, F32 time) {
        S::Set(cpu, body, S::Position,
               S::Get(cpu, body, S::Velocity) * time + S::Get(cpu, body, S::Position));
    }

    static F32 Speed(Cpu& cpu, Body body) { return Length(S::Get(cpu, body, S::Velocity)); }
    static double SquaredSpeed(Cpu& cpu, Body body) { return SquaredLength(S::Get(cpu, body, S::Velocity)); }
    static double SpeedAlong(Cpu& cpu, Body body, Ptr<Vec3> direction) {
        return Dot(cpu.Get(direction), S::Get(cpu, body, S::Velocity));
    }
    static Ptr<Vec3> VelocityTimes(Cpu& cpu, Body body, Ptr<Vec3> out, F32 factor) {
        cpu.Put(out, S::Get(cpu, body, S::Velocity) * factor);
        return out;
    }
    static void TurnVelocity(Cpu& cpu, Body body, Ptr<Mat3> rotation) {
        S::Set(cpu, body, S::Velocity, Rotate(cpu.Get(rotation), S::Get(cpu, body, S::Velocity)));
    }
    static void LimitRise(Cpu& cpu, Body body, F32 speed) {
        Vec3 velocity = S::Get(cpu, body, S::Velocity);
        if (!(speed < velocity.z)) return;
        velocity.z = speed;
        S::Set(cpu, body, S::Velocity, velocity);
    }
};

}  // namespace Velmora::Exact::X86
