// Routines of the PC program's engine that work on matrices.
#pragma once

#include "physics/runtime/cpu/Routine.h"

namespace Velmora::Exact::X86 {

// Stores the transpose of a pose as a 4 x 4 matrix, in which the last row is the translation.
Ptr<Mat4> TransposePose(Cpu& cpu, Ptr<Pose> pose, Ptr<Mat4> out);

}  // namespace Velmora::Exact::X86
