// Dynamic arrays as the PC program stores them.
#pragma once

#include "physics/runtime/cpu/Ptr.h"

namespace Velmora::Exact::X86 {

// The address of the first element, the end of the elements, and the end of the allocated memory.
template <class T> struct VectorOf {
    Ptr<T> Begin, End, Capacity;

    u32 Count() const { return (End.Address - Begin.Address) / static_cast<u32>(sizeof(T)); }
};

}  // namespace Velmora::Exact::X86
