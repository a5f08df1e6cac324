// The terrain triangles near a body and the contacts with them, which the PC program stores at fixed
// addresses.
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
    static constexpr Field<TerrainTriangle, Ptr<u32>> Material{60};  // address of the material's flags
};

// The PC program's interface to the terrain. Queries add the triangles that they find to TerrainList.
struct CollisionWorld {
    enum Slot : u32 {
        FindNearTriangle = 3,  // arguments: the three corners, and an unused one
        FindNearSphere = 4,    // arguments: centre, radius, and an unused one
    };
};
inline constexpr Ptr<Ptr<CollisionWorld>> TheCollisionWorld{0x1197D00};  // null if there is no terrain

// The triangles found by all queries since Count was last set to 0.
namespace TerrainList {
inline constexpr Ptr<u16> Count{0x14B2908};
inline constexpr Ptr<Ptr<TerrainTriangle>> Triangles{0x14AFA28};
}  // namespace TerrainList

// The contacts that were found last: those of one body with the terrain, or of two bodies with each other.
// After 255, Count continues with 0.
namespace ContactBuffer {
inline constexpr Ptr<F32> TargetSpeed{0x14B2950};  // speed at which the contact should separate
inline constexpr Ptr<u8> Material{0x14B2D50};      // material class: 2 ground, 1 fixed friction, 0 others
inline constexpr Ptr<F32> Depth{0x14B2E50};
inline constexpr Ptr<u8> Count{0x14B3250};
inline constexpr Ptr<Vec3> Point{0x14B3258};
inline constexpr Ptr<Vec3> Normal{0x14B3E58};
}  // namespace ContactBuffer

}  // namespace Velmora::Exact::X86
