// Constants that the memory images hold and several routines read, by the value that the formulas give them.
// They are read afresh at every use. A constant that one file alone uses is named at the top of that file, by
// its role.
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
inline constexpr Ptr<F32> WeightPerMass{0x10E8724};
inline constexpr Ptr<F32> MetresPerKilometre{0x1084268};
inline constexpr Ptr<F32> SecondsPerHour{0x1084830};
inline constexpr Ptr<u32> NextAxis{0x116CC70};  // 1, 2, 0
inline constexpr Ptr<Vec3> ZeroVector{0x11A9218};
inline constexpr Ptr<Vec3> Up{0x11A923C};
inline constexpr Ptr<Vec3> Ones{0x11A9248};
inline constexpr Ptr<Mat3> ZeroMatrix{0x12A9940};
inline constexpr Ptr<Mat3> Identity{0x12A9964};
inline constexpr Ptr<Box> EmptyBox{0x12A9A68};

}  // namespace Velmora::Exact::X86::Constant
