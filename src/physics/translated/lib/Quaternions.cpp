/*
 * Converts rotations between matrices and quaternions and advances a rotation by an angular
 * velocity. The Store functions at the end load their operands from emulated memory, call the
 * plain math functions and write the result to `out`.
 */
#include "physics/translated/lib/Quaternions.h"

#include "physics/runtime/cpu/VectorMath.h"
#include "physics/runtime/layout/Constants.h"

namespace Velmora::Exact::X86 {

// First computes a component that is not close to 0, because the others are divided by it: w if the trace is
// positive, otherwise the component of the largest diagonal element.
Quat QuatOf(Cpu& cpu, const Mat3& rotation) {
    const auto& m = rotation.m;
    const F32 one = cpu.Get(Constant::One), half = cpu.Get(Constant::Half);
    const F32 trace = F32((m[0][0] + m[1][1]) + m[2][2]);
    if (trace > 0) {
        // For the identity matrix the trace is 3, so s = 2 and r = 0.25, which gives w = 1 and
        // zeros for the rest.
        const F32 s = F32(std::sqrt(trace + one));
        const F32 r = F32(half / s);
        return {F32(s * half), F32((m[2][1] - m[1][2]) * r), F32((m[0][2] - m[2][0]) * r),
                F32((m[1][0] - m[0][1]) * r)};
    }
    // Ties keep the lower index. A half turn about x has the diagonal 1, -1, -1, so i = 0, s = 2,
    // x = 1 and w = 0.
    u32 i = m[0][0] < m[1][1] ? 1 : 0;
    if (m[i][i] < m[2][2]) i = 2;
    const u32 j = cpu.Get(Constant::NextAxis + i) % 3;
    const u32 k = cpu.Get(Constant::NextAxis + j) % 3;
    const F32 s = SquareRoot(F32(((m[i][i] - m[j][j]) - m[k][k]) + one));
    const F32 r = F32(half / s);
    F32 axes[3];
    axes[i] = F32(s * half);
    axes[j] = F32((m[j][i] + m[i][j]) * r);
    axes[k] = F32((m[k][i] + m[i][k]) * r);
    return {F32((m[k][j] - m[j][k]) * r), axes[0], axes[1], axes[2]};
}

Mat3 RotationAfter(Cpu& cpu, const Quat& start, const Vec3& angularVelocity, F32 time) {
    const Quat turn{F32(), angularVelocity.x, angularVelocity.y, angularVelocity.z};
    // Quaternion products depend on their order, so `turn` must stay on the left.
    const Quat change = Product(turn, start) * cpu.Get(Constant::Half) * time;
    // The step lengthens a unit quaternion: 2 radians per second over 0.1 seconds gives a length
    // of about 1.005, hence the normalisation.
    return RotationOf(Normalised(start + change), cpu.Get(Constant::Two));
}

namespace {

void StoreQuatOf(Cpu& cpu, Ptr<Quat> out, Ptr<Mat3> rotation) {
    cpu.Put(out, QuatOf(cpu, cpu.Get(rotation)));
}

Ptr<Quat> StoreProduct(Cpu& cpu, Ptr<Quat> out, Ptr<Quat> a, Ptr<Quat> b) {
    cpu.Put(out, Product(cpu.Get(a), cpu.Get(b)));
    return out;
}

Ptr<Mat3> StoreRotationAbout(Cpu& cpu, Ptr<Mat3> out, F32 angle, Ptr<Vec3> axis) {
    cpu.Put(out, RotationAbout(angle, cpu.Get(axis)));
    return out;
}

}  // namespace

ROUTINE(00D69899, Thiscall, StoreQuatOf)
ROUTINE(00D69C18, Cdecl, StoreProduct)
ROUTINE(00D7096F, Thiscall, StoreRotationAbout)

}  // namespace Velmora::Exact::X86
