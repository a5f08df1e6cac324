// Points that are moved by a pose in registers of the emulated processor.
#include <gtest/gtest.h>

#include "physics/runtime/cpu/VectorMath.h"
#include "tests/support/PcLibraries.h"

namespace Velmora::Exact::X86 {
namespace {

TEST(PointTransform, MovesAllPointsByThePoseThatWasLoadedLast) {
    constexpr u32 load = 0xD6DA5E, transform = 0xD6DC53;
    Cpu cpu;
    const PcLibraries libraries(cpu);
    const Ptr<Pose> pose(cpu.Alloc(sizeof(Pose)));
    for (u32 i = 0; i < 12; ++i) cpu.Put(pose.As<F32>() + i, F32(i * i + 0.5));
    const Ptr<Vec3> points(cpu.Alloc(3 * sizeof(Vec3)));
    for (u32 i = 0; i < 9; ++i) cpu.Put(points.As<F32>() + i, F32(3.0 * i - 10));
    const Ptr<Vec4> out(cpu.Alloc(3 * sizeof(Vec4)));

    cpu.Invoke(load, 0, {pose.Address});
    cpu.Invoke(transform, 0, {out.Address, points.Address, 2});
    for (u32 i = 0; i < 2; ++i) {
        const Vec3 wanted = Transform(cpu.Get(pose), cpu.Get(points + i));
        const Vec4 moved = cpu.Get(out + i);
        EXPECT_EQ(moved.x, wanted.x);
        EXPECT_EQ(moved.y, wanted.y);
        EXPECT_EQ(moved.z, wanted.z);
        EXPECT_EQ(moved.w, 1);
    }
    EXPECT_EQ(cpu.Get(out + 2).w, 0);

    // The PC routine leaves these parts of the last result in the first registers.
    const Vec3 last = cpu.Get(points + 1);
    for (const auto& [xmm, wanted] :
         {std::pair{0, last.x * 0.5}, {1, double{cpu.Get(out + 1).x}}, {2, last.z * 4.5 + 9.5}}) {
        cpu.StoreXmm(xmm, out.Address);
        EXPECT_EQ(cpu.Get(out).x, wanted) << xmm;
    }
}

}  // namespace
}  // namespace Velmora::Exact::X86
