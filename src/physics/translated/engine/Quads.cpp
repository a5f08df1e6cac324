/*
 * Appends one textured quad to the vertex and index arrays of a group. The quad is enlarged about
 * its centre and lifted, and the group's two counts, which are read first and written last, say
 * where the next quad goes.
 */
#include "physics/translated/engine/Quads.h"

#include "physics/runtime/cpu/VectorMath.h"
#include "physics/runtime/layout/Constants.h"

namespace Velmora::Exact::X86 {

namespace {

constexpr Ptr<F32> Lift{0x107A5AC}, ChannelScale{0x1077B90};

}  // namespace

void AppendQuad(Cpu& cpu, Ptr<QuadBatch> batch, u32 group, Ptr<Vec3> p0, Ptr<Vec3> p1, Ptr<Vec3> p2,
                Ptr<Vec3> p3, F32 alpha) {
    group &= 0xFFFF;
    const Ptr<u16> vertexCount = (batch->*QuadBatch::VertexCounts) + group;
    const Ptr<u16> indexCount = (batch->*QuadBatch::IndexCounts) + group;
    const u32 vertices = cpu.Get(vertexCount);
    const u32 indices = cpu.Get(indexCount);
    // Refuses the quad before anything is written: 4092 vertices still leave room, 4093 do not.
    if (vertices + 4 > QuadBatch::MaxVertices || indices + 6 > QuadBatch::MaxIndices) return;

    const Vec3 points[4] = {cpu.Get(p0), cpu.Get(p1), cpu.Get(p2), cpu.Get(p3)};
    const Vec3 centre = (((points[0] + points[1]) + points[2]) + points[3]) * cpu.Get(Constant::Quarter);
    const Ptr<QuadVertex> vertex = cpu.Get((batch->*QuadBatch::Vertices) + group) + vertices;
    const u8 white = ColourByte(cpu.Get(ChannelScale) * cpu.Get(Constant::One));
    const u8 opacity = ColourByte(cpu.Get(ChannelScale) * alpha);
    for (u32 i = 0; i < 4; ++i) {
        // Doubles the corner's distance from the centre: with the centre at 1, a corner at 3 moves
        // to 5.
        Vec3 corner = points[i] + (points[i] - centre);
        corner.z = F32(corner.z + cpu.Get(Lift));
        // Corners 0 to 3 get the texture coordinates (0,0), (1,0), (1,1) and (0,1).
        const F32 u = F32(i == 1 || i == 2);
        const F32 v = F32(i >= 2);
        cpu.Put(vertex + i, {corner, {white, white, white, opacity}, u, v});
    }

    const Ptr<u16> index = cpu.Get((batch->*QuadBatch::Indices) + group) + indices;
    u32 written = 0;
    // Two triangles share the diagonal from corner 0 to corner 2. With 8 vertices already present,
    // the indices are 8, 9, 10, 8, 10, 11.
    for (u32 corner : {0, 1, 2, 0, 2, 3}) cpu.Put(index + written++, static_cast<u16>(vertices + corner));
    cpu.Put(vertexCount, static_cast<u16>(vertices + 4));
    cpu.Put(indexCount, static_cast<u16>(indices + 6));
}
ROUTINE(00DE51FC, Thiscall, AppendQuad)

}  // namespace Velmora::Exact::X86
