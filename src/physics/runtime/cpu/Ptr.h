// Typed addresses in emulated memory, and the fields of the structures stored there.
#pragma once

#include <type_traits>

#include "physics/runtime/cpu/Values.h"

namespace Velmora::Exact::X86 {

// The address of a T in emulated memory. Arithmetic counts elements, as with a C pointer.
template <class T> struct Ptr {
    u32 Address = 0;

    constexpr Ptr() = default;
    constexpr explicit Ptr(u32 address) : Address(address) {}
    // Converts the address of an object to that of its base class, which has the same value.
    template <class D>
    requires(!std::is_same_v<D, T> &&
             (std::is_void_v<T> || std::is_base_of_v<T, D>)) constexpr Ptr(Ptr<D> derived)
        : Address(derived.Address) {}

    constexpr explicit operator bool() const { return Address != 0; }
    constexpr bool operator==(const Ptr&) const = default;

    constexpr Ptr operator+(u32 count) const { return Ptr(Address + count * static_cast<u32>(sizeof(T))); }
    constexpr Ptr operator-(u32 count) const { return Ptr(Address - count * static_cast<u32>(sizeof(T))); }
    constexpr Ptr& operator++() { return *this = *this + 1; }

    // The same address with another type, for data that the PC program itself uses as several types.
    template <class U> constexpr Ptr<U> As() const { return Ptr<U>(Address); }
};

// A field of type T at a fixed offset in an Owner: `body->*SimBody::Mass` is its address.
template <class Owner, class T> struct Field { u32 Offset; };

template <class Object, class Owner, class T>
requires std::is_base_of_v<Owner, Object>
constexpr Ptr<T> operator->*(Ptr<Object> object, Field<Owner, T> field) {
    return Ptr<T>(object.Address + field.Offset);
}

}  // namespace Velmora::Exact::X86
