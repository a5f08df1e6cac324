// The terrain triangles and contacts that the emulated program keeps at fixed addresses.
#pragma once

#include "physics/runtime/cpu/Ptr.h"

namespace Velmora::Exact::X86 {

struct TerrainTriangle {
    static constexpr u32 Size = 64;

    static constexpr Field<TerrainTriangle, Vec3> A{0};
    static constexpr Field<TerrainTriangle, Vec3> B{12};
    static constexpr Field<TerrainTriangle, Vec3> C{24};
    static constexpr Field<TerrainTriangle, Vec3> Normal{36};
    static constexpr Field<TerrainTriangle, F32> LowestZ{48};
    static constexpr Field<TerrainTriangle, F32> HighestZ{52};
    static constexpr Field<TerrainTriangle, u8> Flag{56};
    static constexpr Field<TerrainTriangle, Ptr<u32>> Material{60};
};

// Answers queries by adding the triangles that it finds to the list below. Null when there is no terrain.
struct CollisionWorld {
    enum Slot : u32 {
        FindNearTriangle = 3,  // (corner, corner, corner, unused)
        FindNearSphere = 4,    // (centre, radius, unused)
    };
};
inline constexpr Ptr<Ptr<CollisionWorld>> TheCollisionWorld{0x1197D00};

// The triangles that the last query found.
namespace TerrainList {
inline constexpr Ptr<u16> Count{0x14B2908};
inline constexpr Ptr<Ptr<TerrainTriangle>> Triangles{0x14AFA28};
}  // namespace TerrainList

// The contacts of the pass that ran last: of one body against the terrain, or of one pair. The count wraps at
// 256.
namespace ContactBuffer {
inline constexpr Ptr<F32> TargetSpeed{0x14B2950};
inline constexpr Ptr<u8> Material{0x14B2D50};
inline constexpr Ptr<F32> Depth{0x14B2E50};
inline constexpr Ptr<u8> Count{0x14B3250};
inline constexpr Ptr<Vec3> Point{0x14B3258};
inline constexpr Ptr<Vec3> Normal{0x14B3E58};
}  // namespace ContactBuffer

}  // namespace Velmora::Exact::X86
