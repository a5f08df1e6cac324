/*
 * Performs matrix and box arithmetic on operands read through the Cpu, and stores each result at
 * `out`. The routines do not depend on each other and share no state. Each one copies its operands
 * before it writes, so `out` may be the same address as an input.
 */
#include "physics/translated/engine/Matrices.h"

#include "physics/runtime/layout/Constants.h"
#include "physics/translated/lib/Boxes.h"

namespace Velmora::Exact::X86 {

Ptr<Mat4> TransposePose(Cpu& cpu, Ptr<Pose> pose, Ptr<Mat4> out) {
    const Pose from = cpu.Get(pose);
    Mat4 to{};
    // Element [0][3] of the pose, the x of its translation, goes to [3][0]. The last column stays
    // 0 from the initialisation, except for the 1 set below.
    for (int r = 0; r < 3; ++r)
        for (int c = 0; c < 4; ++c) to.m[c][r] = from.m[r][c];
    to.m[3][3] = F32(1);
    cpu.Put(out, to);
    return out;
}
ROUTINE(00DB3EE7, Cdecl, TransposePose)

template <class M> static Ptr<M> Invert(Cpu& cpu, Ptr<M> out, Ptr<M> m) {
    cpu.Put(out, Inverse(cpu.Get(m)));
    return out;
}
ROUTINE(00D70FCF, Cdecl, Invert<Mat3>)
ROUTINE(00D73284, Cdecl, Invert<Mat4>)

static double DeterminantOf(Cpu& cpu, Ptr<Mat4> m) { return Determinant(cpu.Get(m)); }
ROUTINE(00D730D2, Cdecl, DeterminantOf)

static Ptr<Mat4> DivideMatrix(Cpu& cpu, Ptr<Mat4> out, Ptr<Mat4> m, F32 divisor) {
    Mat4 quotient = cpu.Get(m);
    // Each element is divided by itself; multiplying by a reciprocal could round differently.
    for (auto& row : quotient.m)
        for (F32& element : row) element = F32(element / divisor);
    cpu.Put(out, quotient);
    return out;
}
ROUTINE(00D7393A, Cdecl, DivideMatrix)

// Stores the axis-aligned box that encloses another box after a pose was applied to it. An empty or a
// boundless box stays so.
static Ptr<Box> TransformBox(Cpu& cpu, Ptr<Box> out, Ptr<Pose> pose, Ptr<Box> box) {
    constexpr Ptr<Box> boundless{0x12A9AB0};
    const Box from = cpu.Get(box);
    const u32 marker = MarkerOf(from);
    // The markers have to be tested before any corner is computed, because a marked box has no
    // real corners to transform.
    if (marker == BoundlessBox || marker == EmptyBox) {
        cpu.Put(out, cpu.Get(marker == EmptyBox ? Constant::EmptyBox : boundless));
        return out;
    }
    const Pose p = cpu.Get(pose);
    auto corner = [&](int k) {
        // The bits of k choose the corner: k = 5 is binary 101 and gives high x, low y and high z.
        return Transform(p, {k & 4 ? from.high.x : from.low.x, k & 2 ? from.high.y : from.low.y,
                             k & 1 ? from.high.z : from.low.z});
    };
    // Starting from a real corner needs no artificial limits, and the loop can begin at 1.
    Box extent{corner(0), corner(0)};
    auto extend = [](F32& low, F32& high, F32 v) {
        if (v < low) low = v;
        if (v > high) high = v;
    };
    for (int k = 1; k < 8; ++k) {
        const Vec3 v = corner(k);
        extend(extent.low.x, extent.high.x, v.x);
        extend(extent.low.y, extent.high.y, v.y);
        extend(extent.low.z, extent.high.z, v.z);
    }
    cpu.Put(out, extent);
    return out;
}
ROUTINE(00D78014, Cdecl, TransformBox)

}  // namespace Velmora::Exact::X86
