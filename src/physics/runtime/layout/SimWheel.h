// A wheel of a car as the PC program stores it: a rigid body of its own, which springs connect to the car.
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
    static constexpr Field<SimWheel, Vec3> Mount{632};  // position on the car, in its body axes
};

}  // namespace Velmora::Exact::X86
