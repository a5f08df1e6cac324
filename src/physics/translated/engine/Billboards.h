// Billboards are quads that face the viewer. They are built and drawn in sets.
#pragma once

#include "physics/translated/engine/Quads.h"

namespace Velmora::Exact::X86 {

// A vertex array, and the positions and sizes of the billboards in it. The vertices of the billboards come
// first, six for each. Others may follow: BuildBillboards moves and colours them, too, but does not turn them
// to the viewer.
struct BillboardSet {
    static constexpr Field<BillboardSet, u32> VertexCount{12};
    static constexpr Field<BillboardSet, Ptr<QuadVertex>> Template{16};
    static constexpr Field<BillboardSet, u32> ItemCount{20};
    static constexpr Field<BillboardSet, u32> Items{24};
};

// Computes the directions in which billboards have their width and height, from the current pose of the
// camera. Call this before BuildBillboards.
void ComputeBillboardAxes(Cpu& cpu);
// Writes the set's vertices to `out`, moved by `offset`. The texture coordinates of the billboards are halved
// `halvings` times; only the lower 16 bits of this number count.
void BuildBillboards(Cpu& cpu, Ptr<BillboardSet> set, Vec3 offset, u32 halvings, F32 brightness,
                     Ptr<QuadVertex> out);

}  // namespace Velmora::Exact::X86
