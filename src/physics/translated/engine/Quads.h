// Quads (four-cornered surfaces) with a texture and colours, which the engine collects and draws together.
#pragma once

#include "physics/runtime/cpu/Routine.h"

namespace Velmora::Exact::X86 {

struct QuadVertex {
    Vec3 Position;
    u8 Colour[4];  // the last byte is alpha
    F32 U, V;
};

// Converts a colour channel to a byte like the PC program: the low byte of the number without its fraction.
inline u8 ColourByte(double channel) { return static_cast<u8>(Truncated(channel)); }

// The vertices and indices of the collected quads. Each field is an array with one element for each group of
// quads.
struct QuadBatch {
    static constexpr u32 MaxVertices = 4096, MaxIndices = 8192;

    static constexpr Field<QuadBatch, u16> VertexCounts{16};
    static constexpr Field<QuadBatch, Ptr<QuadVertex>> Vertices{24};
    static constexpr Field<QuadBatch, u16> IndexCounts{36};
    static constexpr Field<QuadBatch, Ptr<u16>> Indices{44};
};

// Adds a quad to a group: twice as large as the points say, slightly above them, white and with this opacity.
// Does nothing if the group is full.
void AppendQuad(Cpu& cpu, Ptr<QuadBatch> batch, u32 group, Ptr<Vec3> p0, Ptr<Vec3> p1, Ptr<Vec3> p2,
                Ptr<Vec3> p3, F32 alpha);

}  // namespace Velmora::Exact::X86
