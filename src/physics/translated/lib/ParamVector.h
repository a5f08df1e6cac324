// A vector that the PC program stores as three parameter objects of 12 bytes, one for each component.
#pragma once

#include "physics/runtime/cpu/Cpu.h"

namespace Velmora::Exact::X86 {

struct ParamVector {
    static constexpr u32 EntrySize = 12, ValueOffset = 8;

    static constexpr Ptr<void> Entry(Ptr<ParamVector> v, u32 i) {
        return Ptr<void>(v.Address + EntrySize * i);
    }
    static constexpr Ptr<F32> Value(Ptr<ParamVector> v, u32 i) {
        return Ptr<F32>(v.Address + EntrySize * i + ValueOffset);
    }

    static Vec3 Get(Cpu& cpu, Ptr<ParamVector> v) {
        return {cpu.Get(Value(v, 0)), cpu.Get(Value(v, 1)), cpu.Get(Value(v, 2))};
    }
    static void Set(Cpu& cpu, Ptr<ParamVector> v, const Vec3& value) {
        cpu.Put(Value(v, 0), value.x);
        cpu.Put(Value(v, 1), value.y);
        cpu.Put(Value(v, 2), value.z);
    }
};

}  // namespace Velmora::Exact::X86
