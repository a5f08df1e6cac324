// Addresses of constants in the PC program's memory that several files use. Routines read a constant again
// each time, as the PC program does, because the memory images could contain other values than the names say.
// Other constants are defined in the files that use them, and named after their purpose there. So an address
// can have several names.
#pragma once

#include "physics/runtime/cpu/Ptr.h"

namespace Velmora::Exact::X86::Constant {

inline constexpr Ptr<F32> Zero{0x106E1AC};
inline constexpr Ptr<F32> Two{0x1072ECC};
inline constexpr Ptr<F32> Half{0x1077B88};
inline constexpr Ptr<F32> Quarter{0x1077B9C};
inline constexpr Ptr<F32> Three{0x1086848};
inline constexpr Ptr<F32> MinusOne{0x1088564};
inline constexpr Ptr<F32> One{0x10910F8};
inline constexpr Ptr<F32> NoUpperBound{0x1084444};
inline constexpr Ptr<F32> NoLowerBound{0x10E846C};
inline constexpr Ptr<F32> RootOfHalf{0x10E8470};
inline constexpr Ptr<F32> WeightPerMass{0x10E8724};  // acceleration of gravity, positive
inline constexpr Ptr<F32> MetresPerKilometre{0x1084268};
inline constexpr Ptr<F32> SecondsPerHour{0x1084830};
inline constexpr Ptr<u32> NextAxis{0x116CC70};  // for the axes 0, 1 and 2: 1, 2 and 0
inline constexpr Ptr<Vec3> ZeroVector{0x11A9218};
inline constexpr Ptr<Vec3> Up{0x11A923C};
inline constexpr Ptr<Vec3> Ones{0x11A9248};
inline constexpr Ptr<Mat3> ZeroMatrix{0x12A9940};
inline constexpr Ptr<Mat3> Identity{0x12A9964};
inline constexpr Ptr<Box> EmptyBox{0x12A9A68};

}  // namespace Velmora::Exact::X86::Constant
