#include "physics/translated/lib/Deques.h"

namespace Velmora::Exact::X86 {

namespace {

// Another kind of elements for Queue<E>: three words. The functions used here never copy or destroy such an
// element.
struct QueuedTriple {
    static constexpr u32 Size = 12, PerBlock = 10;
};

using Handles = QueueRoutines<QueuedHandle>;

}  // namespace

ROUTINE(004C4CB5, Thiscall, Handles::StepForward)
ROUTINE(00E88D01, Thiscall, Handles::StepBack)
ROUTINE(0054026B, Thiscall, Handles::Distance)
ROUTINE(005402A9, Thiscall, Handles::Advance)
ROUTINE(00DE7982, Cdecl, Handles::CopyBackward)
ROUTINE(00DE77DB, Cdecl, Handles::CopyBackward)
ROUTINE(00DE7A1F, Cdecl, Handles::CopyForward)
ROUTINE(00DE7838, Cdecl, Handles::CopyForward)
ROUTINE(00DE73AB, Thiscall, Handles::Erase)
ROUTINE(00DE740B, Thiscall, Handles::EraseTagged)
ROUTINE(00AAB538, Thiscall, Queue<QueuedHandle>::Append)
ROUTINE(00AAB793, Thiscall, Queue<QueuedHandle>::AppendAndAddBlock)
ROUTINE(004C45D7, Thiscall, Queue<QueuedHandle>::DropFirst)
ROUTINE(00AAB5BA, Thiscall, Queue<QueuedHandle>::RemoveLast)
ROUTINE(00AAB84E, Thiscall, Queue<QueuedHandle>::LeaveLastBlock)
ROUTINE(006352BB, Thiscall, Queue<QueuedHandle>::ReserveAtBack)
ROUTINE(006352F2, Thiscall, Queue<QueuedHandle>::RebuildMap)
ROUTINE(00E6AD5D, Thiscall, Queue<QueuedId>::Append)
ROUTINE(00E6AF7C, Thiscall, Queue<QueuedId>::AppendAndAddBlock)
ROUTINE(00E8334C, Thiscall, Queue<QueuedId>::Prepend)
ROUTINE(00E836DF, Thiscall, Queue<QueuedId>::PrependIntoNewBlock)
ROUTINE(00E6B01C, Thiscall, Queue<QueuedId>::DropFirst)
ROUTINE(00E6AE8C, Thiscall, Queue<QueuedId>::Clear)
ROUTINE(00E6AE50, Thiscall, QueueRoutines<QueuedId>::Distance)
ROUTINE(00502021, Thiscall, Queue<QueuedTriple>::DropFirst)
ROUTINE(005020A6, Thiscall, Queue<QueuedTriple>::ReserveAtBack)
ROUTINE(00502135, Thiscall, Queue<QueuedTriple>::RebuildMap)

// Copies the memory range [first, last) to `result`, also if the two ranges overlap. Returns the end of the
// copy.
static u32 CopyRange(Cpu& cpu, u32 first, u32 last, u32 result, u32 /*tag*/) {
    if (last != first) cpu.Map(result, cpu.Read(first, static_cast<i32>(last - first)));
    return result + (last - first);
}
ROUTINE(00635513, Cdecl, CopyRange)

// Copies the memory range [first, last) so that the copy ends at `resultEnd`. Returns the start of the copy.
static u32 CopyRangeBefore(Cpu& cpu, u32 first, u32 last, u32 resultEnd, u32 /*tag*/) {
    const i32 bytes = static_cast<i32>(last - first);
    if (bytes <= 0) return resultEnd;
    return CopyRange(cpu, first, last, resultEnd - static_cast<u32>(bytes), 0) - static_cast<u32>(bytes);
}
ROUTINE(00F2B901, Cdecl, CopyRangeBefore)

}  // namespace Velmora::Exact::X86
