// The PC program's operators new and delete. Under emulation, new returns blocks filled with zeros, and
// delete frees nothing.
#pragma once

#include "physics/runtime/cpu/Routine.h"

namespace Velmora::Exact::X86 {

template <class T> Ptr<T> New(Cpu& cpu, From from, u32 size = T::Size) {
    constexpr u32 operatorNew = 0xD5BAA0;
    return CallAddress<Ptr<T>>(cpu, from, operatorNew, Ptr<void>(), size);
}
inline void Delete(Cpu& cpu, From from, Ptr<void> object) {
    constexpr u32 operatorDelete = 0xD5B99A;
    CallAddress(cpu, from, operatorDelete, Ptr<void>(), object);
}

// `size` is the size of the whole array in bytes.
template <class T = void> Ptr<T> NewArray(Cpu& cpu, From from, u32 size) {
    constexpr u32 operatorNew = 0xD467EC;
    return CallAddress<Ptr<T>>(cpu, from, operatorNew, Ptr<void>(), size);
}
inline void DeleteArray(Cpu& cpu, From from, Ptr<void> array) {
    constexpr u32 operatorDelete = 0xD5BC2C;
    CallAddress(cpu, from, operatorDelete, Ptr<void>(), array);
}

namespace Detail {
template <class F> struct DestructorTraits;
template <class R, class T> struct DestructorTraits<R (*)(Cpu&, Ptr<T>)> { using Object = T; };
}  // namespace Detail

// The deleting destructor that is in a class's vtable. It also deletes the memory if the lowest bit of
// `flags` is set.
template <auto* Destructor, class Object = typename Detail::DestructorTraits<decltype(Destructor)>::Object>
Ptr<Object> DeleteObject(Cpu& cpu, Ptr<Object> object, u32 flags) {
    Destructor(cpu, object);
    if (flags & 1) Delete(cpu, From{0}, object);
    return object;
}

}  // namespace Velmora::Exact::X86
