// Emulated arrays on the host, for routines that go over them often.
#pragma once

#include <vector>

#include "physics/runtime/cpu/Cpu.h"

namespace Velmora::Exact::X86 {

// The elements in place where their memory allows it, which takes no allocation; else a copy.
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

    // Puts back what was changed. Nothing to do where the elements are in place.
    void Store(Cpu& cpu, Ptr<T> first) const {
        for (u32 i = 0; i < _copy.size(); ++i) cpu.Put(first + i, _copy[i]);
    }

  private:
    T* _elements;
    std::vector<T> _copy;
};

// Room for elements that are all written before they are read.
template <class T> using UninitialisedHostArray = HostArray<T, false>;

}  // namespace Velmora::Exact::X86
