/*
 * Copies, replaces, swaps and destroys the one-word handles through which emulated memory refers
 * to counted objects. New references are counted directly in the object, while releases go through
 * ReleaseReference into the PC program's routine.
 */
#include "physics/translated/lib/Handles.h"

#include "physics/translated/lib/NewAndDelete.h"

namespace Velmora::Exact::X86 {

namespace {

constexpr u32 ReleaseRoutine = 0x40A9E1;

}  // namespace

void AddReference(Cpu& cpu, Handle object) {
    if (!object) return;
    const Ptr<u32> count = object->*RefCounted::RefCount;
    cpu.Put(count, cpu.Get(count) + 1);
}

void ReleaseReference(Cpu& cpu, From from, Handle object) {
    if (object) CallAddress(cpu, from, ReleaseRoutine, object);
}

Ptr<Handle> CopyHandle(Cpu& cpu, Ptr<Handle> destination, Ptr<Handle> source) {
    const Handle object = cpu.Get(source);
    cpu.Put(destination, object);
    AddReference(cpu, object);
    return destination;
}
ROUTINE(0051A762, Thiscall, CopyHandle)

namespace {

// The new object is counted and stored before the old one is released, so the release routine runs
// with the destination already updated. Assigning a handle to itself still raises the count by
// one.
Ptr<Handle> ReplaceHandle(Cpu& cpu, From from, Ptr<Handle> destination, Handle object) {
    AddReference(cpu, object);
    const Handle old = cpu.Get(destination);
    cpu.Put(destination, object);
    ReleaseReference(cpu, from, old);
    return destination;
}

}  // namespace

Ptr<Handle> AssignHandle(Cpu& cpu, Ptr<Handle> destination, Ptr<Handle> source) {
    return ReplaceHandle(cpu, From{0xC14BFC}, destination, cpu.Get(source));
}
ROUTINE(00C14BFC, Thiscall, AssignHandle)

Ptr<Handle> SetHandle(Cpu& cpu, Ptr<Handle> destination, Handle object) {
    return ReplaceHandle(cpu, From{0xE43F52}, destination, object);
}
ROUTINE(00E43F52, Thiscall, SetHandle)

void SwapHandles(Cpu& cpu, Ptr<Handle> a, Ptr<Handle> b) {
    StackFrame frame(cpu, From{0x726CE7});
    const auto held = frame.Local<Handle>();
    // The temporary owns a counted reference of its own, which is why it is released before the
    // frame is left.
    CopyHandle(cpu, held, a);
    AssignHandle(cpu, a, b);
    AssignHandle(cpu, b, held);
    ReleaseReference(cpu, From{0x726CE7}, cpu.Get(held));
    frame.Leave();
}
ROUTINE(00726CE7, Cdecl, SwapHandles)

u32 DestroyHandles(Cpu& cpu, Ptr<Handle> handles, u32 flags) {
    constexpr From from{0xE6AC59};
    const bool isArray = flags & DestroyArray;
    const u32 storage = isArray ? handles.Address - 4 : handles.Address;
    // Runs from the last handle to the first: a length of 3 releases 2, 1, 0, and a length of 0
    // none.
    for (u32 i = isArray ? cpu.R32(storage) : 1; i-- > 0;) ReleaseReference(cpu, from, cpu.Get(handles + i));
    if (flags & FreeStorage) (isArray ? DeleteArray : Delete)(cpu, from, Ptr<void>(storage));
    return storage;
}
ROUTINE(00E6AC59, Thiscall, DestroyHandles)

Ptr<EngineObject> ConstructEngineObject(Cpu& cpu, Ptr<EngineObject> object) {
    // A new object has no owner yet; its first handle raises the count to 1.
    cpu.Put(object->*RefCounted::RefCount, 0);
    cpu.Put(object->*RefCounted::VtablePointer, EngineObject::Vtable);
    cpu.Put(object->*EngineObject::Word8, 0);
    return object;
}
ROUTINE(00D5E848, Thiscall, ConstructEngineObject)

}  // namespace Velmora::Exact::X86
