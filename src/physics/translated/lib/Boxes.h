// Axis-aligned boxes. Two values of the lower x mark boxes that have no corners of their own.
#pragma once

#include "physics/runtime/cpu/VectorMath.h"

namespace Velmora::Exact::X86 {

enum BoxMarker : u32 { BoundlessBox = 0x006CE3EE, EmptyBox = 0x7E967699 };

inline u32 MarkerOf(const Box& box) { return std::bit_cast<u32>(box.low.x); }

// A coordinate that is no number changes nothing; each axis moves one of its bounds.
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
