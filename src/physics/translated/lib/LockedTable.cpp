/*
 * Reads one word of a table inside a critical section, with a LockHolder on the emulated stack
 * that records what must be left again.
 */
#include "physics/translated/lib/LockedTable.h"

namespace Velmora::Exact::X86 {

u32 ReadUnderLock(Cpu& cpu, Ptr<LockedTable> table, i32 index) {
    constexpr u32 enter = 0x1062228;
    StackFrame frame(cpu, From{0xD46E2B});
    const auto holder = frame.Local<u32>(2).As<LockHolder>();
    const Ptr<CriticalSection> lock = table->*LockedTable::Lock;
    cpu.Put(holder->*LockHolder::Section, lock);
    CallImport(cpu, From{0xD46E2B}, enter, Ptr<void>(), lock);
    // Set only once the section is entered, because ReleaseHolder leaves the section only if this
    // is set.
    cpu.Put(holder->*LockHolder::Held, 1);

    const Ptr<CheckedArray> words = table->*LockedTable::Words;
    const i32 count = cpu.Get(words->*CheckedArray::Count);
    u32 word = 0;
    if (index == count)
        word = cpu.Get(table->*LockedTable::WordAtEnd);
    else if (index >= 0 && index < count)
        word = cpu.Get(ElementAt(cpu, words, index));
    // The word is already in a local variable, so nothing is read from the table after the lock is
    // released.
    ReleaseHolder(cpu, holder);
    frame.Leave();
    return word;
}
ROUTINE(00D46E2B, Thiscall, ReadUnderLock)

}  // namespace Velmora::Exact::X86
