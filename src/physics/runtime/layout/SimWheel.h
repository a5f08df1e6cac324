// A wheel of a car: a rigid body of its own.
#pragma once

#include "physics/runtime/layout/SimBody.h"

namespace Velmora::Exact::X86 {

struct SimCar;

struct SimWheel : SimBody {
    static constexpr u32 Size = 648;
    static constexpr u32 Vtable = 0x10E85BC;

    static constexpr Field<SimWheel, Ptr<SimCar>> Car{616};
    static constexpr Field<SimWheel, u8> OnGround{620};
    static constexpr Field<SimWheel, F32> Radius{624};
    static constexpr Field<SimWheel, F32> HalfWidth{628};
    static constexpr Field<SimWheel, Vec3> Mount{632};  // in the car's axes
};

}  // namespace Velmora::Exact::X86
