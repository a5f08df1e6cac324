// The PC program's vectors: arrays that grow. The functions are templates over the kind of element;
// Vectors.cpp instantiates those that are used.
#pragma once

#include "physics/runtime/layout/SimBody.h"
#include "physics/translated/lib/Handles.h"

namespace Velmora::Exact::X86 {

// A vector without the type of its elements: the addresses of the first element, of the end of the last one,
// and of the end of the storage.
struct RawVector {
    u32 Begin, End, Capacity;
};

// Kinds of elements: their size, and how one is copied into raw memory and destroyed.
struct WordElement {
    static constexpr u32 Size = 4;
    static void Copy(Cpu& cpu, u32 to, u32 from) { cpu.W32(to, cpu.R32(from)); }
    static void Destroy(Cpu&, u32) {}
};
struct PairElement {
    static constexpr u32 Size = 8;
    static void Copy(Cpu& cpu, u32 to, u32 from) { cpu.Put(Ptr<u64>(to), cpu.Get(Ptr<u64>(from))); }
    static void Destroy(Cpu&, u32) {}
};
struct PoseElement {
    static constexpr u32 Size = 48;
    static void Copy(Cpu& cpu, u32 to, u32 from) { cpu.Put(Ptr<Pose>(to), cpu.Get(Ptr<Pose>(from))); }
    static void Destroy(Cpu&, u32) {}
};
struct HandleElement {
    static constexpr u32 Size = 4;
    static void Copy(Cpu& cpu, u32 to, u32 from) { CopyHandle(cpu, Ptr<Handle>(to), Ptr<Handle>(from)); }
    static void Destroy(Cpu& cpu, u32 element) {
        ReleaseReference(cpu, From{0xDC09F9}, Handle(cpu.R32(element)));
    }
};

template <class T> Ptr<RawVector> Raw(Ptr<VectorOf<T>> vector) { return vector.template As<RawVector>(); }

// Appends a copy of an element.
template <class Element> void Append(Cpu& cpu, Ptr<RawVector> vector, u32 elementAddress);
// Removes all elements and keeps the storage.
template <class Element> void Clear(Cpu& cpu, Ptr<RawVector> vector);
// Destroys the elements, but leaves their addresses in the vector object: do not use it afterwards.
template <class Element> void Destroy(Cpu& cpu, Ptr<RawVector> vector);
// Removes the element at address `position`, moves the following ones down, and returns `position`. The tag
// has no effect.
template <class Element> u32 Erase(Cpu& cpu, Ptr<RawVector> vector, u32 position, u32 tag = 0);
// Constructs a vector with copies of the source's elements.
template <class Element> Ptr<RawVector> CopyVector(Cpu& cpu, Ptr<RawVector> vector, Ptr<RawVector> source);
// Replaces the handles of an existing vector by copies of the source's handles.
Ptr<RawVector> AssignHandles(Cpu& cpu, Ptr<RawVector> vector, Ptr<RawVector> source);

inline void AppendWord(Cpu& cpu, Ptr<VectorOf<u32>> vector, Ptr<u32> value) {
    Append<WordElement>(cpu, Raw(vector), value.Address);
}
template <class T> void ClearVector(Cpu& cpu, Ptr<VectorOf<Ptr<T>>> handles) {
    Clear<HandleElement>(cpu, Raw(handles));
}
template <class T> void DestroyVector(Cpu& cpu, Ptr<VectorOf<Ptr<T>>> handles) {
    Destroy<HandleElement>(cpu, Raw(handles));
}

}  // namespace Velmora::Exact::X86
