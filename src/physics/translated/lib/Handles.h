// Reference-counted objects of the emulated program and the one-word handles that hold them.
#pragma once

#include "physics/runtime/cpu/Routine.h"

namespace Velmora::Exact::X86 {

struct RefCounted {
    static constexpr u32 Vtable = 0x106DC74;

    static constexpr Field<RefCounted, u32> VtablePointer{0};
    static constexpr Field<RefCounted, u32> RefCount{4};
};

// The base of the engine's objects.
struct EngineObject : RefCounted {
    static constexpr u32 Vtable = 0x106DC54;

    static constexpr Field<EngineObject, u32> Word{8};
};

using Handle = Ptr<RefCounted>;

void AddReference(Cpu& cpu, Handle object);
// Asks the PC program's release routine, which the model answers without freeing anything: counts only grow.
void ReleaseReference(Cpu& cpu, From from, Handle object);

Ptr<Handle> CopyHandle(Cpu& cpu, Ptr<Handle> destination, Ptr<Handle> source);
Ptr<Handle> SetHandle(Cpu& cpu, Ptr<Handle> destination, Handle object);
Ptr<Handle> AssignHandle(Cpu& cpu, Ptr<Handle> destination, Ptr<Handle> source);
void SwapHandles(Cpu& cpu, Ptr<Handle> a, Ptr<Handle> b);

// Drops a handle, or an array of them behind its count; gives the address of its storage.
enum DestroyFlags : u32 { FreeStorage = 1, DestroyArray = 2 };
u32 DestroyHandles(Cpu& cpu, Ptr<Handle> handles, u32 flags);

Ptr<EngineObject> ConstructEngineObject(Cpu& cpu, Ptr<EngineObject> object);

}  // namespace Velmora::Exact::X86
