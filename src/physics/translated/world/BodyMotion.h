// The PC program's routines for the position and the linear velocity of a body, as templates: ExtendedCar
// stores these vectors in a different way than all other bodies, and has its own copy of the routines in its
// vtable.
//
// `Storage` describes one class: the type of its objects, and how to read and write their vectors.
//     using Object = ...;
//     enum Vector { Position, PrevPosition, Velocity };
//     static Vec3 Get(Cpu&, Ptr<Object>, Vector);
//     static void Set(Cpu&, Ptr<Object>, Vector, const Vec3&);
#pragma once

#include "physics/runtime/cpu/Routine.h"
#include "physics/runtime/cpu/VectorMath.h"

namespace Velmora::Exact::X86 {

template <class Storage> struct BodyMotion {
    using Body = Ptr<typename Storage::Object>;
    using Vector = typename Storage::Vector;

    // Stores one of the body's vectors at the address `out`, and returns that address.
    template <Vector V> static Ptr<Vec3> Get(Cpu& cpu, Body body, Ptr<Vec3> out) {
        cpu.Put(out, Storage::Get(cpu, body, V));
        return out;
    }

    // Stores one of the body's vectors at the address `out`, and returns nothing.
    template <Vector V> static void Copy(Cpu& cpu, Body body, Ptr<Vec3> out) { Get<V>(cpu, body, out); }
    template <Vector V> static void Set(Cpu& cpu, Body body, Ptr<Vec3> value) {
        Storage::Set(cpu, body, V, cpu.Get(value));
    }
    template <Vector To, Vector From> static void Assign(Cpu& cpu, Body body) {
        Storage::Set(cpu, body, To, Storage::Get(cpu, body, From));
    }
    template <Vector V> static void Add(Cpu& cpu, Body body, Ptr<Vec3> value) {
        Storage::Set(cpu, body, V, Storage::Get(cpu, body, V) + cpu.Get(value));
    }

    // Stores position + v.
    static void PositionPlus(Cpu& cpu, Body body, Ptr<Vec3> out, Ptr<Vec3> v) {
        cpu.Put(out, Storage::Get(cpu, body, Storage::Position) + cpu.Get(v));
    }
    // Stores position - v.
    static void PositionMinus(Cpu& cpu, Body body, Ptr<Vec3> out, Ptr<Vec3> v) {
        cpu.Put(out, Storage::Get(cpu, body, Storage::Position) - cpu.Get(v));
    }
    // Stores v - position.
    static void MinusPosition(Cpu& cpu, Body body, Ptr<Vec3> out, Ptr<Vec3> v) {
        cpu.Put(out, cpu.Get(v) - Storage::Get(cpu, body, Storage::Position));
    }
    // Moves the body along its linear velocity for a time in seconds.
    static void Advance(Cpu& cpu, Body body, F32 time) {
        Storage::Set(
            cpu, body, Storage::Position,
            Storage::Get(cpu, body, Storage::Velocity) * time + Storage::Get(cpu, body, Storage::Position));
    }

    static F32 Speed(Cpu& cpu, Body body) { return Length(Storage::Get(cpu, body, Storage::Velocity)); }
    static double SquaredSpeed(Cpu& cpu, Body body) {
        return SquaredLength(Storage::Get(cpu, body, Storage::Velocity));
    }
    static double SpeedAlong(Cpu& cpu, Body body, Ptr<Vec3> direction) {
        return Dot(cpu.Get(direction), Storage::Get(cpu, body, Storage::Velocity));
    }
    static Ptr<Vec3> VelocityTimes(Cpu& cpu, Body body, Ptr<Vec3> out, F32 factor) {
        cpu.Put(out, Storage::Get(cpu, body, Storage::Velocity) * factor);
        return out;
    }
    static void TurnVelocity(Cpu& cpu, Body body, Ptr<Mat3> rotation) {
        Storage::Set(cpu, body, Storage::Velocity,
                     Rotate(cpu.Get(rotation), Storage::Get(cpu, body, Storage::Velocity)));
    }
    // Reduces the upward part of the linear velocity to `speed` if it is greater.
    static void LimitRise(Cpu& cpu, Body body, F32 speed) {
        Vec3 velocity = Storage::Get(cpu, body, Storage::Velocity);
        if (!(speed < velocity.z)) return;
        velocity.z = speed;
        Storage::Set(cpu, body, Storage::Velocity, velocity);
    }
};

}  // namespace Velmora::Exact::X86
