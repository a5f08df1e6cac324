// Translated routines that are too small for a file of their own.
#include "physics/runtime/cpu/VectorMath.h"
#include "physics/translated/lib/Handles.h"

namespace Velmora::Exact::X86 {

// Constructs an object that holds a pair of words, such as the key of a contact, and sets both words to 0.
static Ptr<void> ConstructPair(Cpu& cpu, Ptr<void> pair) {
    constexpr u32 constructBase = 0xD6C72C, setPair = 0x5B8620;
    CallAddress(cpu, From{0x4B5C5A}, constructBase, pair);
    CallAddress(cpu, From{0x4B5C5A}, setPair, pair, u32{0}, u32{0});
    return pair;
}
ROUTINE(004B5C5A, Thiscall, ConstructPair)

template <int C> static Ptr<Vec3> NegatedColumn(Cpu& cpu, Ptr<Pose> pose, Ptr<Vec3> out) {
    const Pose p = cpu.Get(pose);
    cpu.Put(out, -Vec3{p.m[0][C], p.m[1][C], p.m[2][C]});
    return out;
}
ROUTINE(005C2103, Cdecl, NegatedColumn<1>)
ROUTINE(005C215A, Cdecl, NegatedColumn<0>)

static Ptr<Mat4> Transpose(Cpu& cpu, Ptr<Mat4> out, Ptr<Mat4> m) {
    const Mat4 from = cpu.Get(m);
    Mat4 to;
    for (int r = 0; r < 4; ++r)
        for (int c = 0; c < 4; ++c) to.m[r][c] = from.m[c][r];
    cpu.Put(out, to);
    return out;
}
ROUTINE(0099B1F5, Cdecl, Transpose)

static Ptr<u32> StoreSecondArgument(Cpu& cpu, Ptr<u32> word, u32, u32 value) {
    cpu.Put(word, value);
    return word;
}
ROUTINE(00C14F8C, Thiscall, StoreSecondArgument)

}  // namespace Velmora::Exact::X86
