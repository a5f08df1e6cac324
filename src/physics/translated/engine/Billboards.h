// Sets of quads that face the viewer.
#pragma once

#include "physics/translated/engine/Quads.h"

namespace Velmora::Exact::X86 {

// A vertex array to copy, and the quads at its start by place and size.
struct BillboardSet {
    static constexpr Field<BillboardSet, u32> VertexCount{12};
    static constexpr Field<BillboardSet, Ptr<QuadVertex>> Template{16};
    static constexpr Field<BillboardSet, u32> ItemCount{20};
    static constexpr Field<BillboardSet, u32> Items{24};
};

// The sides of all quads, for the viewer's place.
void ComputeBillboardAxes(Cpu& cpu);
// Writes the set's vertices, moved by the offset; `halvings` makes the texture finer.
void BuildBillboards(Cpu& cpu, Ptr<BillboardSet> set, Vec3 offset, u32 halvings, F32 brightness,
                     Ptr<QuadVertex> out);

}  // namespace Velmora::Exact::X86
