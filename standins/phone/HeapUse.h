// Counts what the calling thread takes from the heap. It replaces the program's operator new, so one source
// of a program includes it.
#pragma once

#include <malloc.h>

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <new>

namespace Velmora::Testing {

struct HeapUse {
    static inline thread_local std::int64_t Allocations = 0;
    static inline thread_local std::int64_t BytesInUse = 0, PeakBytesInUse = 0;
};

}  // namespace Velmora::Testing

// Not inlined, or the compiler takes malloc and delete for a mismatch.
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
