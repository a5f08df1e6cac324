// The vertices of a set of billboards.
#include "physics/translated/engine/Billboards.h"

#include <gtest/gtest.h>

#include "physics/runtime/layout/Constants.h"

namespace Velmora::Exact::X86 {
namespace {

TEST(Billboards, EachItemBecomesAQuadAndOtherVerticesOnlyMove) {
    Cpu cpu;
    cpu.esp = 0x0FF00000;
    cpu.Put(Constant::Half, F32(0.5));
    cpu.Put(Ptr<F32>(0x1089E98), F32(-2));  // from a corner to the opposite one, in half sizes
    cpu.Put(Ptr<Vec3>(0x14AF600), {F32(1), F32(), F32()});  // the direction of the width
    cpu.Put(Ptr<Vec3>(0x14AF60C), {F32(), F32(), F32(1)});  // the direction of the height

    const Ptr<BillboardSet> set(cpu.Alloc(32));
    const Ptr<QuadVertex> source(cpu.Alloc(7 * sizeof(QuadVertex))), out(cpu.Alloc(7 * sizeof(QuadVertex)));
    const u32 item = cpu.Alloc(56);
    cpu.Put(Ptr<Vec3>(item), {F32(10), F32(20), F32(30)});
    cpu.Put(Ptr<Vec2>(item + 12), {F32(1), F32(2)});
    for (u32 i = 0; i < 7; ++i) cpu.Put(source + i, {{}, {200, 100, 50, 9}, F32(1), F32(0.5)});
    cpu.Put(set->*BillboardSet::VertexCount, 7);
    cpu.Put(set->*BillboardSet::Template, source);
    cpu.Put(set->*BillboardSet::ItemCount, 1);
    cpu.Put(set->*BillboardSet::Items, item);
    BuildBillboards(cpu, set, {F32(1), F32(), F32()}, 0x30001, F32(0.5), out);

    const double corners[6][2] = {{-1, 2}, {1, 2}, {1, -2}, {-1, 2}, {1, -2}, {-1, -2}};
    for (u32 i = 0; i < 6; ++i) {
        const QuadVertex vertex = cpu.Get(out + i);
        EXPECT_EQ(vertex.Position.x, 11 + corners[i][0]) << i;
        EXPECT_EQ(vertex.Position.y, 20) << i;
        EXPECT_EQ(vertex.Position.z, 30 + corners[i][1]) << i;
        EXPECT_EQ(vertex.U, 0.5);  // halved once: only the lower 16 bits of 0x30001 count
        EXPECT_EQ(vertex.Colour[0], 100);
        EXPECT_EQ(vertex.Colour[3], 9);
    }
    EXPECT_EQ(cpu.Get(out + 6).Position.x, 1);
    EXPECT_EQ(cpu.Get(out + 6).U, 1);

    // With a tint, whose third channel is a half here, the brightness of 0.5 has half its effect.
    cpu.W8(0x118881C, 1);
    cpu.W32(0x1188820, 0x200040);
    cpu.Put(Ptr<F32>(0x10E47A0), F32(1 / 64.0));
    cpu.Put(source, {{}, {200, 80, 64, 9}, F32(1), F32(0.5)});
    BuildBillboards(cpu, set, {F32(1), F32(), F32()}, 0, F32(0.5), out);
    EXPECT_EQ(cpu.R32(out.Address + 12), 0x09241E96u);  // 200 * 0.75, 80 * 0.375, 64 * 0.5625
}

}  // namespace
}  // namespace Velmora::Exact::X86
