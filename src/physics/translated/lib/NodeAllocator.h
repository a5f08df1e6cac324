// Storage for the PC program's containers. Blocks come zeroed from the emulated heap and are never given
// back, so the containers' own release steps are left out: the program's deallocator does nothing here.
#pragma once

#include "physics/runtime/cpu/Routine.h"

namespace Velmora::Exact::X86 {

// Ends the program with its own message when the block would not fit the address space.
void CheckCount(Cpu& cpu, u32 count, u32 largest);

// Room for so many elements of one size; 0 for none. The allocator object is not looked at.
template <u32 Size> u32 AllocateElements(Cpu& cpu, Ptr<void>, u32 count) {
    CheckCount(cpu, count, 0xFFFFFFFF / Size);
    return count ? cpu.Alloc(Cpu::NodeSize(count * Size)) : 0;
}

// A block that was asked for so many elements, and the end of those that its rounded size holds.
struct Storage {
    u32 Begin, End;
};
template <u32 Size> Storage AllocateStorage(Cpu& cpu, u32 count) {
    const u32 block = AllocateElements<Size>(cpu, Ptr<void>(), count);
    return {block, block + Cpu::NodeSize(count * Size) / Size * Size};
}

}  // namespace Velmora::Exact::X86
