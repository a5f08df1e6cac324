// Body orientations between their matrix and quaternion forms.
#pragma once

#include "physics/runtime/cpu/Routine.h"

namespace Velmora::Exact::X86 {

// The quaternion of a rotation, with the images' constants.
Quat QuatOf(Cpu& cpu, const Mat3& rotation);

// The rotation that turning at a rate from there reaches after a time.
Mat3 RotationAfter(Cpu& cpu, const Quat& from, const Vec3& rate, F32 time);

}  // namespace Velmora::Exact::X86
