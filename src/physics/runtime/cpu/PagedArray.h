// An array in emulated memory that can be used like a pointer to its first element: templates written for T*
// also work with PagedArray<T>.
#pragma once

#include "physics/runtime/cpu/Cpu.h"

namespace Velmora::Exact::X86 {

template <class T> class PagedArray {
    // An element that is itself a PagedArray is stored as its address.
    static constexpr bool IsArray = requires(T array) { array.Address(); };
    static constexpr u32 ElementSize = IsArray ? 4 : sizeof(T);

  public:
    using value_type = T;

    PagedArray() = default;
    PagedArray(Cpu& cpu, Ptr<T> first) : PagedArray(cpu, first.Address) {}
    PagedArray(Cpu& cpu, u32 address) : _cpu(&cpu), _address(address) {}

    class Element {
      public:
        operator T() const {
            if constexpr (IsArray)
                return T(*_cpu, _cpu->R32(_address));
            else
                return _cpu->Get(Ptr<T>(_address));
        }
        operator double() const requires std::is_same_v<T, F32> { return _cpu->RF32(_address); }
        auto operator[](i32 i) const requires IsArray { return T(*this)[i]; }

        Element(const Element&) = default;
        const Element& operator=(const Element& other) const { return *this = T(other); }
        const Element& operator=(const T& value) const {
            if constexpr (IsArray)
                _cpu->W32(_address, value.Address());
            else
                _cpu->Put(Ptr<T>(_address), value);
            return *this;
        }

      private:
        friend PagedArray;
        Element(Cpu* cpu, u32 address) : _cpu(cpu), _address(address) {}
        Cpu* _cpu;
        u32 _address;
    };

    Element operator[](i32 i) const { return {_cpu, _address + static_cast<u32>(i) * ElementSize}; }
    PagedArray operator+(i64 count) const {
        return {*_cpu, _address + static_cast<u32>(count) * ElementSize};
    }
    explicit operator bool() const { return _address != 0; }
    u32 Address() const { return _address; }

  private:
    Cpu* _cpu = nullptr;
    u32 _address = 0;
};

}  // namespace Velmora::Exact::X86
