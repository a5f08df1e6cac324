#include "physics/translated/lib/Handles.h"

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

Ptr<Handle> AssignHandle(Cpu& cpu, Ptr<Handle> destination, Ptr<Handle> source) {
    const Handle object = cpu.Get(source);
    AddReference(cpu, object);
    const Handle old = cpu.Get(destination);
    cpu.Put(destination, object);
    ReleaseReference(cpu, From{0xC14BFC}, old);
    return destination;
}
ROUTINE(00C14BFC, Thiscall, AssignHandle)

void SwapHandles(Cpu& cpu, Ptr<Handle> a, Ptr<Handle> b) {
    Frame frame(cpu, From{0x726CE7});
    const auto held = frame.Local<Handle>();
    CopyHandle(cpu, held, a);
    AssignHandle(cpu, a, b);
    AssignHandle(cpu, b, held);
    ReleaseReference(cpu, From{0x726CE7}, cpu.Get(held));
    frame.Leave();
}
ROUTINE(00726CE7, Cdecl, SwapHandles)

Ptr<EngineObject> ConstructEngineObject(Cpu& cpu, Ptr<EngineObject> object) {
    cpu.Put(object->*RefCounted::RefCount, 0);
    cpu.Put(object->*RefCounted::Class, EngineObject::ClassTable);
    cpu.Put(object->*EngineObject::Word, 0);
    return object;
}
ROUTINE(00D5E848, Thiscall, ConstructEngineObject)

}  // namespace Velmora::Exact::X86
