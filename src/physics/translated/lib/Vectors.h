// The PC program's growing arrays, of words, pairs, matrices and handles.
#pragma once

#include "physics/runtime/layout/SimBody.h"
#include "physics/translated/lib/Handles.h"

namespace Velmora::Exact::X86 {

// A vector whose elements only the routine knows.
struct RawVector {
    u32 Begin, End, Capacity;
};

// What the elements of a vector are: their size, and how one is copied and destroyed.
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
    static void Destroy(Cpu& cpu, u32 at) { ReleaseReference(cpu, From{0xDC09F9}, Handle(cpu.R32(at))); }
};

template <class T> Ptr<RawVector> Raw(Ptr<VectorOf<T>> vector) { return vector.template As<RawVector>(); }

// Appends the element at an address.
template <class Element> void Append(Cpu& cpu, Ptr<RawVector> vector, u32 value);
// Keeps the storage.
template <class Element> void Clear(Cpu& cpu, Ptr<RawVector> vector);
template <class Element> void Destroy(Cpu& cpu, Ptr<RawVector> vector);
// Moves the following elements down; gives the position.
template <class Element> u32 Erase(Cpu& cpu, Ptr<RawVector> vector, u32 position, u32 tag = 0);
// Makes a new vector of copies.
template <class Element> Ptr<RawVector> CopyVector(Cpu& cpu, Ptr<RawVector> vector, Ptr<RawVector> source);
// Takes over another vector's handles.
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
