// Textured, coloured quads that the engine draws in batches.
#pragma once

#include "physics/runtime/cpu/Routine.h"

namespace Velmora::Exact::X86 {

struct QuadVertex {
    Vec3 Position;
    u8 Colour[4];  // alpha last
    F32 U, V;
};

// Low byte of a number cut to an integer, as the PC code stores colour channels.
inline u8 ColourByte(double channel) { return static_cast<u8>(Truncated(channel)); }

// Vertices and indices by group; a group that is full takes no more quads.
struct QuadBatch {
    static constexpr u32 MaxVertices = 4096, MaxIndices = 8192;

    static constexpr Field<QuadBatch, u16> VertexCounts{16};
    static constexpr Field<QuadBatch, Ptr<QuadVertex>> Vertices{24};
    static constexpr Field<QuadBatch, u16> IndexCounts{36};
    static constexpr Field<QuadBatch, Ptr<u16>> Indices{44};
};

void AppendQuad(Cpu& cpu, Ptr<QuadBatch> batch, u32 group, Ptr<Vec3> p0, Ptr<Vec3> p1, Ptr<Vec3> p2,
                Ptr<Vec3> p3, F32 alpha);

}  // namespace Velmora::Exact::X86
