// Short functions to read and write the fields of an emulated car.
#pragma once

#include "physics/runtime/cpu/Routine.h"
#include "physics/runtime/cpu/VectorMath.h"
#include "physics/runtime/layout/SimCar.h"

namespace Velmora::Exact::X86 {

struct CarAccess {
    Cpu& Machine;
    const Ptr<SimCar> Car;

    template <class Owner, class T> T Get(Field<Owner, T> field) const { return Machine.Get(Car->*field); }
    // Reads from any other address, for example a constant of the PC program.
    template <class T> T Get(Ptr<T> from) const { return Machine.Get(from); }
    template <class Owner, class T>
    void Set(Field<Owner, T> field, const std::type_identity_t<T>& value) const {
        Machine.Put(Car->*field, value);
    }
    // Read and write the value of an entry in an array.
    template <class T> T Get(Field<SimCar, Param<T>> array, i32 i) const {
        return Machine.Get(ValueAt(Car->*array, i));
    }
    template <class T>
    void Set(Field<SimCar, Param<T>> array, i32 i, const std::type_identity_t<T>& value) const {
        Machine.Put(ValueAt(Car->*array, i), value);
    }
    template <class Owner> void Add(Field<Owner, Vec3> field, const Vec3& change) const {
        Set(field, Get(field) + change);
    }

    // Converts a field that is a percentage of RedRpm to rpm.
    i32 ShiftRpm(Field<SimCar, i32> rate) const {
        return static_cast<i32>(i64{Get(rate)} * Get(SimCar::RedRpm)) / 100;
    }

    Ptr<SimWheel> Wheel(i32 i) const { return Machine.Get(Car->*SimCar::Wheels + static_cast<u32>(i)); }

    // The car's axes in physics space.
    Vec3 LeftAxis() const { return Column(Get(SimBody::Rotation), 0); }
    Vec3 BackwardAxis() const { return Column(Get(SimBody::Rotation), 1); }
    Vec3 UpAxis() const { return Column(Get(SimBody::Rotation), 2); }
};

}  // namespace Velmora::Exact::X86
