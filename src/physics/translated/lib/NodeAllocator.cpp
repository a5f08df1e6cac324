#include "physics/translated/lib/NodeAllocator.h"

namespace Velmora::Exact::X86 {

void CheckCount(Cpu& cpu, u32 count, u32 largest) {
    constexpr u32 puts = 0x10622AC, exit = 0x10622A8, outOfMemoryText = 0x106C8DC;
    if (count <= largest) return;
    CallImport(cpu, From{0xD7A313}, puts, Ptr<void>(), outOfMemoryText);
    CallImport(cpu, From{0xD7A31C}, exit, Ptr<void>(), u32{1});
}

// AllocateElements with one more argument, which the PC program ignores.
template <u32 Size> static u32 AllocateWithHint(Cpu& cpu, Ptr<void> allocator, u32 count, u32 /*hint*/) {
    return AllocateElements<Size>(cpu, allocator, count);
}

// Allocates a block for `count` elements. Unless the count is 0, stores at `capacity` how many elements fit
// into it.
template <u32 Size>
static u32 AllocateCounted(Cpu& cpu, Ptr<void> /*allocator*/, u32 count, Ptr<u32> capacity) {
    const Storage storage = AllocateStorage<Size>(cpu, count);
    if (count) cpu.Put(capacity, (storage.End - storage.Begin) / Size);
    return storage.Begin;
}

ROUTINE(0063D7A5, Thiscall, AllocateElements<2>)
ROUTINE(005020DD, Thiscall, AllocateElements<4>)
ROUTINE(005B62CE, Thiscall, AllocateElements<12>)
ROUTINE(00DA5866, Thiscall, AllocateElements<24>)
ROUTINE(00D5DFF8, Thiscall, AllocateWithHint<12>)
ROUTINE(00D7A2F6, Thiscall, AllocateWithHint<40>)
ROUTINE(00B6E3EA, Thiscall, AllocateCounted<4>)
ROUTINE(00E5EC8E, Thiscall, AllocateCounted<8>)
ROUTINE(00D2F99B, Thiscall, AllocateCounted<48>)

}  // namespace Velmora::Exact::X86
