// The deleting destructors that class tables hold.
#pragma once

#include "physics/runtime/cpu/Routine.h"

namespace Velmora::Exact::X86 {

namespace Detail {
template <class F> struct DestructorTraits;
template <class R, class T> struct DestructorTraits<R (*)(Cpu&, Ptr<T>)> { using Object = T; };
}  // namespace Detail

// Destroys an object, and hands back its memory when the lowest bit of the flags is set.
template <auto* Destructor, class Object = typename Detail::DestructorTraits<decltype(Destructor)>::Object>
Ptr<Object> DeleteObject(Cpu& cpu, Ptr<Object> object, u32 flags) {
    constexpr u32 release = 0xD5B99A;
    Destructor(cpu, object);
    if (flags & 1) CallAddress(cpu, From{0}, release, Ptr<void>(), object);
    return object;
}

}  // namespace Velmora::Exact::X86
