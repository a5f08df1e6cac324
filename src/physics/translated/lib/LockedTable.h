// A table of words that is read under its own lock.
#pragma once

#include "physics/translated/lib/Locks.h"
#include "physics/translated/lib/RuntimeSupport.h"

namespace Velmora::Exact::X86 {

struct LockedTable {
    static constexpr Field<LockedTable, u32> WordAtEnd{8};  // stands for the index after the last
    static constexpr Field<LockedTable, CriticalSection> Lock{24};
    static constexpr Field<LockedTable, CheckedArray> Words{48};
};

// 0 outside the table.
u32 ReadLocked(Cpu& cpu, Ptr<LockedTable> table, i32 index);

}  // namespace Velmora::Exact::X86
