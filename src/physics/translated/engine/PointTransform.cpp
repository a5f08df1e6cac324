// Transforms arrays of points. LoadPose loads a matrix into registers of the emulated processor, and
// TransformPoints, which is called next, multiplies the points by it.
#include "physics/translated/engine/Matrices.h"

namespace Velmora::Exact::X86 {

namespace {

constexpr int FirstColumn = 4;  // registers xmm4 to xmm7 hold the columns of the matrix

// Static variables of TransformPoints: a copy of the last point and of its result, and the addresses of these
// copies. The first call sets the addresses.
constexpr Ptr<u32> SetUpFlags{0x11A98F4};
constexpr Ptr<Ptr<Vec4>> InputAddress{0x11A98F0}, OutputAddress{0x11A98D0};
constexpr Ptr<Vec4> Input{0x11A98E0}, Output{0x11A98C0};

void SetAddressesOnce(Cpu& cpu) {
    constexpr u32 inputIsSet = 2, outputIsSet = 8, all = 15;
    const u32 flags = cpu.Get(SetUpFlags);
    if (flags == all) return;
    if (!(flags & inputIsSet)) cpu.Put(InputAddress, Input);
    if (!(flags & outputIsSet)) cpu.Put(OutputAddress, Output);
    cpu.Put(SetUpFlags, flags | all);
}

}  // namespace

static void LoadPose(Cpu& cpu, Ptr<Pose> pose) {
    StackFrame frame(cpu, From{0xD6DA5E});
    const auto columns = frame.Local<Mat4>();
    TransposePose(cpu, pose, columns);
    for (int i = 0; i < 4; ++i) cpu.LoadXmm(FirstColumn + i, columns.Address + 16 * static_cast<u32>(i));
    frame.Leave();
}
ROUTINE(00D6DA5E, Cdecl, LoadPose)

static void TransformPoints(Cpu& cpu, Ptr<Vec4> out, Ptr<Vec3> points, u32 count) {
    SetAddressesOnce(cpu);
    if (count == 0) return;
    StackFrame frame(cpu, From{0xD6DC53});
    const auto block = frame.Local<Mat4>();
    for (int i = 0; i < 4; ++i) cpu.StoreXmm(FirstColumn + i, block.Address + 16 * static_cast<u32>(i));
    const auto [c] = cpu.Get(block);

    const auto output = cpu.Get(OutputAddress);
    Vec3 p;
    F32 r[4], rest[4];
    for (u32 i = 0; i < count; ++i) {
        p = cpu.Get(points + i);
        for (int lane = 0; lane < 4; ++lane) {
            rest[lane] = F32(F32(p.z * c[2][lane]) + c[3][lane]);
            r[lane] = F32(F32(F32(p.y * c[1][lane]) + F32(p.x * c[0][lane])) + rest[lane]);
        }
        cpu.Put(out + i, {r[0], r[1], r[2], r[3]});
    }
    cpu.Put(Input.As<Vec3>(), p);
    cpu.Put(output, {r[0], r[1], r[2], r[3]});

    // Set registers xmm0 to xmm2 to the intermediate results of the last point, as the PC routine leaves
    // them.
    auto load = [&](int xmm, const F32(&lanes)[4]) {
        cpu.Put(block.As<Vec4>(), {lanes[0], lanes[1], lanes[2], lanes[3]});
        cpu.LoadXmm(xmm, block.Address);
    };
    F32 first[4];
    for (int lane = 0; lane < 4; ++lane) first[lane] = F32(p.x * c[0][lane]);
    load(0, first);
    load(1, r);
    load(2, rest);
    frame.Leave();
}
ROUTINE(00D6DC53, Cdecl, TransformPoints)

}  // namespace Velmora::Exact::X86
