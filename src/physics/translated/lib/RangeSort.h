// The PC program's quicksort. Equal keys end in an order of its own, which others rely on.
#pragma once

#include "physics/runtime/cpu/Values.h"

namespace Velmora::Exact::X86 {

// Sorts the elements `low` to `high` ascending by key(i); exchange(i, j) exchanges two.
template <class Key, class Exchange> void SortRange(i32 low, i32 high, Key key, Exchange exchange) {
    while (low < high) {
        exchange((low + high) / 2, high);
        const auto pivot = key(high);
        i32 i = low - 1, j = high;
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
