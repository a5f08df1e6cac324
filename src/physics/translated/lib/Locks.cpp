/*
 * Wraps the operating system's critical sections and builds a spin lock from its atomic exchange,
 * all through imported functions. A section is initialised, then entered and left in pairs, and
 * deleted last; a LockHolder keeps track of one such pair.
 */
#include "physics/translated/lib/Locks.h"

namespace Velmora::Exact::X86 {

namespace {

constexpr u32 InitializeWithSpinCount = 0x10621E0, DeleteImport = 0x106221C, EnterImport = 0x1062228,
              LeaveImport = 0x1062224, InterlockedExchange = 0x10621B0;

}  // namespace

void AcquireSpinLock(Cpu& cpu, From from, Ptr<u32> lock) {
    // The exchange stores 1 and returns the old word. An old 1 means that the lock was already
    // held, so the loop tries again until it gets 0.
    while (CallImport<u32>(cpu, from, InterlockedExchange, Ptr<void>(), lock, u32{1}) != 0) {
    }
}

void ReleaseSpinLock(Cpu& cpu, From from, Ptr<u32> lock) {
    CallImport(cpu, from, InterlockedExchange, Ptr<void>(), lock, u32{0});
}

static Ptr<CriticalSection> ClearSection(Cpu& cpu, Ptr<CriticalSection> section) {
    // This also sets DebugInfo to 0, so DeleteSection does nothing until the section is
    // initialised.
    cpu.Fill(section.Address, 0, CriticalSection::Size);
    return section;
}
ROUTINE(00D46C9A, Thiscall, ClearSection)

Ptr<CriticalSection> InitializeSection(Cpu& cpu, Ptr<CriticalSection> section, u32 spinCount) {
    CallImport(cpu, From{0xD65098}, InitializeWithSpinCount, Ptr<void>(), section, spinCount);
    return section;
}
ROUTINE(00D65085, Thiscall, InitializeSection)

void DeleteSection(Cpu& cpu, Ptr<CriticalSection> section) {
    if (cpu.Get(section->*CriticalSection::DebugInfo))
        CallImport(cpu, From{0xD650D1}, DeleteImport, Ptr<void>(), section);
}
ROUTINE(00D650B9, Thiscall, DeleteSection)

void EnterSection(Cpu& cpu, Ptr<CriticalSection> section) {
    CallImport(cpu, From{0xD650E3}, EnterImport, Ptr<void>(), section);
}
ROUTINE(00D650D3, Thiscall, EnterSection)

void LeaveSection(Cpu& cpu, Ptr<CriticalSection> section) {
    CallImport(cpu, From{0xD6510D}, LeaveImport, Ptr<void>(), section);
}
ROUTINE(00D650FD, Thiscall, LeaveSection)

void ReleaseHolder(Cpu& cpu, Ptr<LockHolder> holder) {
    // Held is cleared after leaving, so a second call returns here and does not leave the section
    // twice.
    if (!cpu.Get(holder->*LockHolder::Held)) return;
    CallImport(cpu, From{0xD46DF5}, LeaveImport, Ptr<void>(), cpu.Get(holder->*LockHolder::Section));
    cpu.Put(holder->*LockHolder::Held, 0);
}
ROUTINE(00D46DE4, Thiscall, ReleaseHolder)

}  // namespace Velmora::Exact::X86
