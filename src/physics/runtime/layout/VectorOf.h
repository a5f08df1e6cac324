// Vectors of the emulated program.
#pragma once

#include "physics/runtime/cpu/Ptr.h"

namespace Velmora::Exact::X86 {

// The PC program's vector record: first element, end of the used ones, end of the storage.
template <class T> struct VectorOf {
    Ptr<T> Begin, End, Capacity;

    u32 Count() const { return (End.Address - Begin.Address) / static_cast<u32>(sizeof(T)); }
};

}  // namespace Velmora::Exact::X86
