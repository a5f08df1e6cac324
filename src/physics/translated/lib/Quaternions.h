// Converts rotations between matrices and quaternions, and turns them over time.
#pragma once

#include "physics/runtime/cpu/Routine.h"

namespace Velmora::Exact::X86 {

// Converts a rotation matrix to a quaternion, with constants from the memory images.
Quat QuatOf(Cpu& cpu, const Mat3& rotation);

// The rotation of a body `time` seconds after `start`, with this angular velocity in radians per second. It
// is computed in one Euler step, so it is only accurate for small turns.
Mat3 RotationAfter(Cpu& cpu, const Quat& start, const Vec3& angularVelocity, F32 time);

}  // namespace Velmora::Exact::X86
