/*
 * Keeps the status of loading, together with a flag and a counter. The state starts as Idle, and
 * SetLoading and SetRefused change it through SetStatus, which holds the spin lock while it
 * writes.
 */
#include "physics/translated/engine/StreamState.h"

#include "physics/translated/lib/Locks.h"

namespace Velmora::Exact::X86 {

namespace {

// Writes all three fields under one lock, so another holder of the lock cannot see the new status
// with the old counter.
void SetStatus(Cpu& cpu, Ptr<StreamState> state, StreamState::Status status, From taking, From freeing) {
    const Ptr<u32> lock = state->*StreamState::SpinLock;
    AcquireSpinLock(cpu, taking, lock);
    cpu.Put(state->*StreamState::Flag, 0);
    cpu.Put(state->*StreamState::State, status);
    cpu.Put(state->*StreamState::Counter, 0);
    ReleaseSpinLock(cpu, freeing, lock);
}

}  // namespace

Ptr<StreamState> ConstructStreamState(Cpu& cpu, Ptr<StreamState> state) {
    cpu.Put(state->*StreamState::VtablePointer, StreamState::Vtable);
    cpu.Put(state->*StreamState::Flag, 0);
    cpu.Put(state->*StreamState::Counter, 0);
    cpu.Put(state->*StreamState::State, StreamState::Idle);
    cpu.Put(state->*StreamState::SpinLock, 0);
    return state;
}
ROUTINE(00D73A19, Thiscall, ConstructStreamState)

void DestroyStreamState(Cpu& cpu, Ptr<StreamState> state) {
    cpu.Put(state->*StreamState::VtablePointer, StreamState::Vtable);
}
ROUTINE(00D73A57, Thiscall, DestroyStreamState)

void SetLoading(Cpu& cpu, Ptr<StreamState> state) {
    SetStatus(cpu, state, StreamState::Loading, From{0xD73D57}, From{0xD73D93});
    // The lock is free again at this point, so StartLoading can take it without waiting forever.
    CallSlot(cpu, From{0xD73D9E}, state, StreamState::StartLoading);
}
ROUTINE(00D73D2E, Thiscall, SetLoading)

void SetRefused(Cpu& cpu, Ptr<StreamState> state) {
    SetStatus(cpu, state, StreamState::Refused, From{0xD73DC9}, From{0xD73E05});
}
ROUTINE(00D73DA0, Thiscall, SetRefused)

}  // namespace Velmora::Exact::X86
