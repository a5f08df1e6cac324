// Reference-counted objects of the PC program, and handles to them.
#pragma once

#include "physics/runtime/cpu/Routine.h"

namespace Velmora::Exact::X86 {

// The fields with which every reference-counted object starts.
struct RefCounted {
    static constexpr u32 Vtable = 0x106DC74;

    static constexpr Field<RefCounted, u32> VtablePointer{0};
    static constexpr Field<RefCounted, u32> RefCount{4};
};

// The base class of the engine's objects.
struct EngineObject : RefCounted {
    static constexpr u32 Vtable = 0x106DC54;

    static constexpr Field<EngineObject, u32> Word8{8};  // always 0
};

// The address of a counted object, or null. In emulated memory, a handle is one word that owns a reference.
using Handle = Ptr<RefCounted>;

// Does nothing for a null handle.
void AddReference(Cpu& cpu, Handle object);
// Calls the PC program's release routine. Under emulation it neither frees the object nor lowers its count:
// reference counts only grow. Does nothing for a null handle.
void ReleaseReference(Cpu& cpu, From from, Handle object);

// Stores a copy of a handle in memory that holds none yet.
Ptr<Handle> CopyHandle(Cpu& cpu, Ptr<Handle> destination, Ptr<Handle> source);
// SetHandle and AssignHandle replace the handle at `destination`, and release the object that it referred to.
Ptr<Handle> SetHandle(Cpu& cpu, Ptr<Handle> destination, Handle object);
Ptr<Handle> AssignHandle(Cpu& cpu, Ptr<Handle> destination, Ptr<Handle> source);
void SwapHandles(Cpu& cpu, Ptr<Handle> a, Ptr<Handle> b);

enum DestroyFlags : u32 { FreeStorage = 1, DestroyArray = 2 };
// Releases a handle, or with DestroyArray an array of handles, whose length is stored before it. Returns the
// address of the storage.
u32 DestroyHandles(Cpu& cpu, Ptr<Handle> handles, u32 flags);

Ptr<EngineObject> ConstructEngineObject(Cpu& cpu, Ptr<EngineObject> object);

}  // namespace Velmora::Exact::X86
