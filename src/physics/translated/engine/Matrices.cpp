#include "physics/translated/engine/Matrices.h"

namespace Velmora::Exact::X86 {

Ptr<Mat4> TransposePose(Cpu& cpu, Ptr<Pose> pose, Ptr<Mat4> out) {
    const Pose from = cpu.Get(pose);
    Mat4 to{};
    for (int r = 0; r < 3; ++r)
        for (int c = 0; c < 4; ++c) to.m[c][r] = from.m[r][c];
    to.m[3][3] = F32(1);
    cpu.Put(out, to);
    return out;
}
ROUTINE(00DB3EE7, Cdecl, TransposePose)

}  // namespace Velmora::Exact::X86
