// Body orientations between their matrix and quaternion forms.
#pragma once

#include "physics/runtime/cpu/Routine.h"

namespace Velmora::Exact::X86 {

// The quaternion of a rotation, with the images' constants.
Quat QuatOf(Cpu& cpu, const Mat3& rotation);

}  // namespace Velmora::Exact::X86
