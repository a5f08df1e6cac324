// Initial values that a constructor writes, as a table.
#pragma once

#include <initializer_list>

#include "physics/runtime/cpu/Cpu.h"

namespace Velmora::Exact::X86 {

struct Stores {
    // Offsets of words, half-words or bytes that get one value.
    static void Words(Cpu& cpu, Ptr<void> object, std::initializer_list<u32> offsets, u32 value) {
        for (const u32 offset : offsets) cpu.W32(object.Address + offset, value);
    }
    static void Bytes(Cpu& cpu, Ptr<void> object, std::initializer_list<u32> offsets, u8 value) {
        for (const u32 offset : offsets) cpu.W8(object.Address + offset, value);
    }
    // Words from a place in the images.
    static void Copy(Cpu& cpu, Ptr<void> object, u32 offset, u32 from, u32 words) {
        for (u32 i = 0; i < words; ++i) cpu.W32(object.Address + offset + 4 * i, cpu.R32(from + 4 * i));
    }
};

}  // namespace Velmora::Exact::X86
