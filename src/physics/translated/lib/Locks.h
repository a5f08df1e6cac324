// The PC program's locks. They call functions of the operating system that the emulated processor does not
// provide, so the owner of the Cpu must serve these calls in Cpu::OnMissingCall.
#pragma once

#include "physics/runtime/cpu/Routine.h"

namespace Velmora::Exact::X86 {

struct CriticalSection {
    static constexpr u32 Size = 24;
    static constexpr Field<CriticalSection, u32> DebugInfo{0};  // not 0 while the section is initialised
};

// Remembers which critical section a routine has entered, until ReleaseHolder leaves it.
struct LockHolder {
    static constexpr Field<LockHolder, Ptr<CriticalSection>> Section{0};
    static constexpr Field<LockHolder, u8> Held{4};
};

Ptr<CriticalSection> InitializeSection(Cpu& cpu, Ptr<CriticalSection> section, u32 spinCount);
void DeleteSection(Cpu& cpu, Ptr<CriticalSection> section);
void EnterSection(Cpu& cpu, Ptr<CriticalSection> section);
void LeaveSection(Cpu& cpu, Ptr<CriticalSection> section);
// Leaves the holder's section, unless it has been left already.
void ReleaseHolder(Cpu& cpu, Ptr<LockHolder> holder);

// A spin lock is a word that is 1 while the lock is held.
void AcquireSpinLock(Cpu& cpu, From from, Ptr<u32> lock);
void ReleaseSpinLock(Cpu& cpu, From from, Ptr<u32> lock);

}  // namespace Velmora::Exact::X86
