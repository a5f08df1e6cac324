// Axis-aligned boxes that can also be empty or unbounded.
#pragma once

#include "physics/runtime/cpu/VectorMath.h"

namespace Velmora::Exact::X86 {

// Special bit patterns of low.x. They mark an unbounded or empty box, whose other coordinates mean nothing.
enum BoxMarker : u32 { BoundlessBox = 0x006CE3EE, EmptyBox = 0x7E967699 };

inline u32 MarkerOf(const Box& box) { return std::bit_cast<u32>(box.low.x); }

// Extends a box so that it contains p. An unbounded box stays as it is, and an empty one becomes the point p.
// In any other box, a coordinate of p that is NaN changes nothing.
inline void Grow(Box& box, const Vec3& p) {
    if (MarkerOf(box) == BoundlessBox) return;
    if (MarkerOf(box) == EmptyBox) {
        box = {p, p};
        return;
    }
    auto grow = [](F32& low, F32& high, F32 v) {
        if (v < low)
            low = v;
        else if (v > high)
            high = v;
    };
    grow(box.low.x, box.high.x, p.x);
    grow(box.low.y, box.high.y, p.y);
    grow(box.low.z, box.high.z, p.z);
}

}  // namespace Velmora::Exact::X86
