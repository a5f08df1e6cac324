// Fast access to arrays in emulated memory, for routines that read or write the elements many times.
#pragma once

#include <vector>

#include "physics/runtime/cpu/Cpu.h"

namespace Velmora::Exact::X86 {

// Uses the elements directly in emulated memory if PagedMemory::HostPointer allows it, otherwise a copy of
// them. Call Store after changing elements.
template <class T, bool IsRead = true> class HostArray {
  public:
    HostArray(Cpu& cpu, Ptr<T> first, u32 count) : _elements(cpu.HostPointer(first, count)) {
        if (_elements || count == 0) return;
        _copy.resize(count);
        if constexpr (IsRead)
            for (u32 i = 0; i < count; ++i) _copy[i] = cpu.Get(first + i);
        _elements = _copy.data();
    }
    HostArray(const HostArray&) = delete;
    HostArray& operator=(const HostArray&) = delete;

    T& operator[](u32 i) { return _elements[i]; }
    const T& operator[](u32 i) const { return _elements[i]; }

    // Writes a copy back to emulated memory. Does nothing if the elements were used directly.
    void Store(Cpu& cpu, Ptr<T> first) const {
        for (u32 i = 0; i < _copy.size(); ++i) cpu.Put(first + i, _copy[i]);
    }

  private:
    T* _elements;
    std::vector<T> _copy;
};

// A HostArray that does not read the old elements. Write each element before reading it.
template <class T> using UninitialisedHostArray = HostArray<T, false>;

}  // namespace Velmora::Exact::X86
