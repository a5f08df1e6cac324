// Tests the scene node that draws a square on the ground.
#include <gtest/gtest.h>

#include "physics/runtime/cpu/VectorMath.h"
#include "physics/runtime/layout/Constants.h"
#include "physics/runtime/layout/Terrain.h"
#include "physics/translated/engine/Quads.h"

namespace Velmora::Exact::X86 {
namespace {

TEST(GroundQuad, IsDrawnWhileTheCameraIsNear) {
    constexpr u32 update = 0xE72767, vtable = 0x10E849C, content = 0x100;
    constexpr u32 place = 264, lastFit = 448, corners = 468;
    constexpr Ptr<QuadBatch> batch{0x11A0FB0};
    Cpu cpu;
    cpu.esp = 0x0FF00000;
    cpu.Put(Constant::Half, F32(0.5));
    cpu.Put(Ptr<F32>(0x108F924), F32(0.25));  // the square of 0.5
    cpu.Put(Ptr<Pose>(0x1188FE4),
            {{{F32(1), F32(), F32(), F32()}, {F32(), F32(1), F32(), F32()}, {F32(), F32(), F32(1), F32()}}});
    cpu.Put(batch->*QuadBatch::Vertices + 2, Ptr<QuadVertex>(cpu.Alloc(4096 * sizeof(QuadVertex))));
    cpu.Put(batch->*QuadBatch::Indices + 2, Ptr<u16>(cpu.Alloc(8192 * 2)));
    // The collision world answers a cast with a corner that is 1 m higher than where the cast starts.
    constexpr u32 cast = 0x101, castVtable = 0x10000;
    const Ptr<CollisionWorld> ground(cpu.Alloc(4));
    cpu.Put(TheCollisionWorld, ground);
    cpu.W32(ground.Address, castVtable);
    cpu.W32(castVtable, cast);
    int updates = 0;
    cpu.W32(vtable + 4 * 18, content);
    cpu.OnMissingCall = [&](Cpu& c, u32 target) {
        if (target == cast) {
            cpu.Put(Ptr<Vec3>(c.Arg(0)), {F32(c.ArgF(1)), F32(c.ArgF(2)), F32(c.ArgF(3) + 1)});
            c.Ret(36);
            return true;
        }
        updates += target == content;
        c.eax = 0;
        c.Ret(0);
        return target == content;
    };
    const u32 quad = cpu.Alloc(520);
    cpu.W32(quad, vtable);
    cpu.W32(quad + lastFit, ~0u);

    // The square follows the node only if more than 200 units of time have passed since it last did, and the
    // node has moved by more than 0.5.
    const struct {
        u32 Time;
        float Distance, X;
        float QuadX;  // 0 if no square is drawn
        int Quads, Updates;
    } steps[] = {{1000, 501, 7, 0, 0, 0},   {1000, 500, 7, 0, 0, 1},   {1000, 99, 7, 6.5f, 1, 2},
                 {1150, 99, 9, 6.5f, 2, 3}, {1201, 99, 9, 8.5f, 3, 4}, {1402, 99, 9.4f, 8.5f, 4, 5}};
    for (const auto& step : steps) {
        SCOPED_TRACE(&step - steps);
        cpu.WF32(quad + place + 12, step.X);
        cpu.WF32(quad + place + 28, -step.Distance);
        cpu.Invoke(update, quad, {step.Time, 0});
        EXPECT_EQ(cpu.RF32(quad + corners), step.QuadX);
        EXPECT_EQ(cpu.Get(batch->*QuadBatch::VertexCounts + 2), 4 * step.Quads);
        EXPECT_EQ(updates, step.Updates);
    }
    const Vec3 wanted[] = {{F32(8.5), F32(-99.5), F32(1)},
                           {F32(9.5), F32(-99.5), F32(1)},
                           {F32(9.5), F32(-98.5), F32(1)},
                           {F32(8.5), F32(-98.5), F32(1)}};
    for (u32 i = 0; i < 4; ++i) EXPECT_EQ(Length(cpu.Get(Ptr<Vec3>(quad + corners) + i) - wanted[i]), 0) << i;
}

}  // namespace
}  // namespace Velmora::Exact::X86
