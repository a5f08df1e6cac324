// Counts the memory that each thread allocates on the heap. This header replaces operator new and delete for
// the whole program, so only one source file of a program may include it.
#pragma once

#include <malloc.h>

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <new>

namespace Velmora::Testing {

// The numbers of the calling thread.
struct HeapUse {
    static inline thread_local std::int64_t Allocations = 0;     // calls of operator new
    static inline thread_local std::int64_t BytesInUse = 0;      // allocated and not yet released
    static inline thread_local std::int64_t PeakBytesInUse = 0;  // the highest value of BytesInUse
};

}  // namespace Velmora::Testing

// If these functions were inlined, the compiler would warn that memory from malloc is released with delete.
[[gnu::noinline]] void* operator new(std::size_t size) {
    using Velmora::Testing::HeapUse;
    void* memory = std::malloc(size);
    if (!memory) throw std::bad_alloc();
    ++HeapUse::Allocations;
    HeapUse::BytesInUse += static_cast<std::int64_t>(malloc_usable_size(memory));
    HeapUse::PeakBytesInUse = std::max(HeapUse::PeakBytesInUse, HeapUse::BytesInUse);
    return memory;
}
[[gnu::noinline]] void* operator new(std::size_t size, const std::nothrow_t&) noexcept try {
    return operator new(size);
} catch (const std::bad_alloc&) {
    return nullptr;
}
[[gnu::noinline]] void operator delete(void* memory) noexcept {
    Velmora::Testing::HeapUse::BytesInUse -= static_cast<std::int64_t>(malloc_usable_size(memory));
    std::free(memory);
}
[[gnu::noinline]] void operator delete(void* memory, std::size_t) noexcept { operator delete(memory); }
