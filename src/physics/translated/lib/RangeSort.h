// The PC program's quicksort. Other results depend on the order in which it leaves elements with equal keys,
// so std::sort cannot replace it.
#pragma once

#include "physics/runtime/cpu/Values.h"

namespace Velmora::Exact::X86 {

// Sorts the elements from index `low` up to and including `high` by ascending key. key(i) returns an
// element's key, and exchange(i, j) swaps two elements.
template <class Key, class Exchange> void SortRange(i32 low, i32 high, Key key, Exchange exchange) {
    while (low < high) {
        exchange((low + high) / 2, high);
        const auto pivot = key(high);
        i32 i = low - 1;
        i32 j = high;
        for (;;) {
            do ++i;
            while (key(i) < pivot);
            do --j;
            while (j >= low && pivot < key(j));
            if (i >= j) break;
            exchange(i, j);
        }
        exchange(i, high);
        SortRange(low, i - 1, key, exchange);
        low = i + 1;
    }
}

}  // namespace Velmora::Exact::X86
