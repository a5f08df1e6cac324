// The state of loading a scene node or a texture. A spin lock protects it.
#pragma once

#include "physics/runtime/cpu/Routine.h"

namespace Velmora::Exact::X86 {

struct StreamState {
    enum Status : u8 { Idle = 0, Loading = 1, Refused = 2 };

    static constexpr u32 Size = 16;
    static constexpr u32 Vtable = 0x10E4168;

    static constexpr Field<StreamState, u32> VtablePointer{0};
    static constexpr Field<StreamState, u8> Flag{4};
    static constexpr Field<StreamState, u16> Counter{6};
    static constexpr Field<StreamState, u8> State{8};
    static constexpr Field<StreamState, u32> SpinLock{12};

    enum Slot : u32 { StartLoading = 2 };  // called when the state has become Loading
};

Ptr<StreamState> ConstructStreamState(Cpu& cpu, Ptr<StreamState> state);
void DestroyStreamState(Cpu& cpu, Ptr<StreamState> state);

// Changes the state to Loading, and calls StartLoading.
void SetLoading(Cpu& cpu, Ptr<StreamState> state);
// Changes the state to Refused, which means that loading could not begin.
void SetRefused(Cpu& cpu, Ptr<StreamState> state);

}  // namespace Velmora::Exact::X86
