// Writes fields of PC objects that have no name here, by their offsets.
#pragma once

#include <initializer_list>

#include "physics/runtime/cpu/Cpu.h"

namespace Velmora::Exact::X86 {

// Stores one value in the 4-byte words at all these offsets of the object.
inline void SetWords(Cpu& cpu, Ptr<void> object, std::initializer_list<u32> offsets, u32 value) {
    for (const u32 offset : offsets) cpu.W32(object.Address + offset, value);
}

// Stores one value in the bytes at all these offsets of the object.
inline void SetBytes(Cpu& cpu, Ptr<void> object, std::initializer_list<u32> offsets, u8 value) {
    for (const u32 offset : offsets) cpu.W8(object.Address + offset, value);
}

// Copies `count` 4-byte words from the address `from` to the object's words from `offset` on.
inline void CopyWords(Cpu& cpu, Ptr<void> object, u32 offset, u32 from, u32 count) {
    for (u32 i = 0; i < count; ++i) cpu.W32(object.Address + offset + 4 * i, cpu.R32(from + 4 * i));
}

}  // namespace Velmora::Exact::X86
