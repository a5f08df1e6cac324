// Memory for the PC program's containers. Blocks come from the emulated heap, filled with zeros, and are
// never freed. The translated containers therefore skip the steps that free memory.
#pragma once

#include "physics/runtime/cpu/Routine.h"

namespace Velmora::Exact::X86 {

// If `count` exceeds the largest possible one, prints the PC program's out-of-memory message and calls its
// exit().
void CheckCount(Cpu& cpu, u32 count, u32 largest);

// Returns the address of a block for `count` elements, or 0 if the count is 0. The allocator object is not
// read.
template <u32 Size> u32 AllocateElements(Cpu& cpu, Ptr<void> /*allocator*/, u32 count) {
    CheckCount(cpu, count, 0xFFFFFFFF / Size);
    return count ? cpu.Alloc(Cpu::NodeSize(count * Size)) : 0;
}

// A block for elements. The allocator rounds sizes up, so the block may hold more elements than were asked
// for: End is the end of the last one that fits.
struct Storage {
    u32 Begin, End;
};
template <u32 Size> Storage AllocateStorage(Cpu& cpu, u32 count) {
    const u32 block = AllocateElements<Size>(cpu, Ptr<void>(), count);
    return {block, block + Cpu::NodeSize(count * Size) / Size * Size};
}

}  // namespace Velmora::Exact::X86
