// Matrix routines of the engine core.
#pragma once

#include "physics/runtime/cpu/Routine.h"

namespace Velmora::Exact::X86 {

// The 4x4 form with rows and columns exchanged: the translation stands in the last row.
Ptr<Mat4> TransposePose(Cpu& cpu, Ptr<Pose> pose, Ptr<Mat4> out);

}  // namespace Velmora::Exact::X86
