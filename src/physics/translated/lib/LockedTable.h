// A table of words with a lock of its own.
#pragma once

#include "physics/translated/lib/Locks.h"
#include "physics/translated/lib/RuntimeSupport.h"

namespace Velmora::Exact::X86 {

struct LockedTable {
    static constexpr Field<LockedTable, u32> WordAtEnd{8};
    static constexpr Field<LockedTable, CriticalSection> Lock{24};
    static constexpr Field<LockedTable, CheckedArray> Words{48};
};

// Reads a word while holding the table's lock. Returns WordAtEnd for the index after the last word, and 0 for
// any other index outside the table.
u32 ReadUnderLock(Cpu& cpu, Ptr<LockedTable> table, i32 index);

}  // namespace Velmora::Exact::X86
