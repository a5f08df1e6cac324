// The PC program's locks: critical sections of the operating system, which the model leaves to the caller's
// hook.
#pragma once

#include "physics/runtime/cpu/Routine.h"

namespace Velmora::Exact::X86 {

struct CriticalSection {
    static constexpr u32 Size = 24;
    static constexpr Field<CriticalSection, u32> DebugInfo{0};  // set while initialised
};

// Holds a section until released.
struct LockHolder {
    static constexpr Field<LockHolder, Ptr<CriticalSection>> Section{0};
    static constexpr Field<LockHolder, u8> Held{4};
};

Ptr<CriticalSection> InitializeSection(Cpu& cpu, Ptr<CriticalSection> section, u32 spinCount);
void DeleteSection(Cpu& cpu, Ptr<CriticalSection> section);
void EnterSection(Cpu& cpu, Ptr<CriticalSection> section);
void LeaveSection(Cpu& cpu, Ptr<CriticalSection> section);

// A word that is 1 while somebody holds it.
void AcquireSpinLock(Cpu& cpu, From from, Ptr<u32> lock);
void ReleaseSpinLock(Cpu& cpu, From from, Ptr<u32> lock);

void ReleaseHolder(Cpu& cpu, Ptr<LockHolder> holder);

}  // namespace Velmora::Exact::X86
