// Array access with a bounds check, as the PC compiler generates it.
#pragma once

#include "physics/runtime/cpu/Routine.h"

namespace Velmora::Exact::X86 {

struct CheckedArray {
    static constexpr Field<CheckedArray, Ptr<u32>> Elements{0};
    static constexpr Field<CheckedArray, i32> Count{4};
};

// Returns the address of an element. An index outside the array raises the PC program's exception.
Ptr<u32> ElementAt(Cpu& cpu, Ptr<CheckedArray> array, i32 index);

}  // namespace Velmora::Exact::X86
