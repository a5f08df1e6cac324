/*
 * Backs the 32-bit address space with a table of page pointers that fills on demand. Inline loads
 * and stores look pages up in _fast; a null entry or a value that crosses a page end leads to
 * SlowRead or SlowWrite, which call the access hooks and then go byte by byte through Page, where
 * table entries are filled. Setting an access hook points _fast at an all-null table, so the bulk
 * operations compare _fast with _pages to choose between whole-page copies and single accesses
 * that the hooks can see.
 */
#include "physics/runtime/cpu/PagedMemory.h"

#include <sys/mman.h>

#include <algorithm>
#include <new>

#include "base/Errors.h"

namespace Velmora::Exact::X86 {

namespace {

// One pointer for each 4 KiB page: 2^32 / 2^12 = 2^20 entries.
constexpr std::size_t TableBytes = sizeof(u8*) << 20;

// Returns memory filled with zeros. The operating system only allocates the parts that are used.
void* Reserve(std::size_t bytes) {
    void* memory =
        mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    // mmap reports failure with MAP_FAILED, which is not nullptr, so a null test would miss it.
    if (memory == MAP_FAILED) throw std::bad_alloc();
    return memory;
}

}  // namespace

PagedMemory::PagedMemory() : _pages(static_cast<u8**>(Reserve(TableBytes))), _fast(_pages) {}

PagedMemory::~PagedMemory() {
    // Pages from PageSource lie outside the regions; their buffers are released through _pins.
    for (u8* region : _regions)
        if (region) munmap(region, 1u << RegionBits);
    if (_none) munmap(_none, TableBytes);
    munmap(_pages, TableBytes);
}

void PagedMemory::SetOnRead(AccessHook hook) {
    _onRead = std::move(hook);
    SetHooked();
}

void PagedMemory::SetOnWrite(AccessHook hook) {
    _onWrite = std::move(hook);
    SetHooked();
}

// Reads and writes share _fast, so a hook on either one slows both. _none is kept for reuse once
// it exists.
void PagedMemory::SetHooked() {
    if (!_onRead && !_onWrite) {
        _fast = _pages;
        return;
    }
    if (!_none) _none = static_cast<u8**>(Reserve(TableBytes));
    _fast = _none;
}

// Returns the start of the host page, not the addressed byte.
u8* PagedMemory::Page(u32 address, bool write) {
    // A reference into the table: the assignments below fill the entry, and the second test sees a
    // page that the hook created through a nested call.
    u8*& page = _pages[address >> PageBits];
    if (page) return page;
    if (PageSource) {
        if (auto supplied = PageSource(address & ~PageMask)) {
            if (supplied->size() < PageSize) throw ArgumentException("page source gave less than a page");
            _pins.push_back(supplied);
            return page = supplied->data();
        }
    }
    if (!write && _onUnmapped) _onUnmapped(address);
    if (page) return page;  // The hook has used the page, so it exists now.
    u8*& region = _regions[address >> RegionBits];
    if (!region) region = static_cast<u8*>(Reserve(1u << RegionBits));
    // For 0x01234567 this is region 1 at offset 0x234000.
    return page = region + (address & ((1u << RegionBits) - 1) & ~PageMask);
}

void PagedMemory::SlowRead(u32 address, void* to, u32 size) {
    auto* bytes = static_cast<u8*>(to);
    // 8 bytes give two hook calls of 4, while 2 bytes give one call of 2.
    const u32 piece = size % 4 == 0 ? 4 : size;
    for (u32 done = 0; done < size; done += piece) {
        if (_onRead) _onRead(address + done, static_cast<i32>(piece));
        for (u32 i = 0; i < piece; ++i) bytes[done + i] = RawR8(address + done + i);
    }
}

void PagedMemory::SlowWrite(u32 address, const void* from, u32 size) {
    const auto* bytes = static_cast<const u8*>(from);
    const u32 piece = size % 4 == 0 ? 4 : size;
    for (u32 done = 0; done < size; done += piece) {
        // The hook runs before its piece is stored, so it can still read the old bytes.
        if (_onWrite) _onWrite(address + done, static_cast<i32>(piece));
        for (u32 i = 0; i < piece; ++i) RawW8(address + done + i, bytes[done + i]);
    }
}

u8* PagedMemory::HostRange(u32 address, u64 size) {
    // The sum has 64 bits, so a range may end exactly at 4 GiB but not beyond. An ordinary pointer
    // would bypass the hooks, hence the refusal while one is set.
    if (size == 0 || address + size > u64{1} << 32 || _fast != _pages || _onUnmapped) return nullptr;
    const u32 first = address >> PageBits;
    const u32 last = static_cast<u32>((address + size - 1) >> PageBits);
    u8* start = Page(address, false);
    // Creates the pages it tests, even if the result is nullptr.
    for (u32 page = first + 1; page <= last; ++page)
        if (Page(page << PageBits, false) != start + std::size_t{page - first} * PageSize) return nullptr;
    return start + (address & PageMask);
}

void PagedMemory::Map(u32 address, std::span<const u8> bytes) {
    for (std::size_t done = 0; done < bytes.size();) {
        const u32 next = address + static_cast<u32>(done);
        if (_fast != _pages) {
            W8(next, bytes[done++]);
            continue;
        }
        // Stops at the page end: 0x20 bytes at 0x1FF0 are copied as 0x10 and 0x10.
        const std::size_t piece = std::min<std::size_t>(bytes.size() - done, PageSize - (next & PageMask));
        std::memcpy(Page(next, true) + (next & PageMask), &bytes[done], piece);
        done += piece;
    }
}

void PagedMemory::Map(u32 address, std::span<const u8> bytes, i32 offset, i32 count) {
    // An offset equal to the size is valid and leaves nothing to copy.
    if (offset < 0 || static_cast<std::size_t>(offset) > bytes.size())
        throw IndexException("map: bad offset");
    bytes = bytes.subspan(static_cast<std::size_t>(offset));
    if (count >= 0) {
        if (static_cast<std::size_t>(count) > bytes.size()) throw IndexException("map: bad count");
        bytes = bytes.first(static_cast<std::size_t>(count));
    }
    Map(address, bytes);
}

ByteBuffer PagedMemory::Read(u32 address, i32 count) {
    if (count < 0) throw ArgumentException("read: negative count");
    ByteBuffer bytes(static_cast<std::size_t>(count));
    for (std::size_t done = 0; done < bytes.size();) {
        const u32 next = address + static_cast<u32>(done);
        if (_fast != _pages) {
            bytes[done++] = static_cast<u8>(R8(next));
            continue;
        }
        const std::size_t piece = std::min<std::size_t>(bytes.size() - done, PageSize - (next & PageMask));
        std::memcpy(&bytes[done], Page(next, false) + (next & PageMask), piece);
        done += piece;
    }
    return bytes;
}

void PagedMemory::Fill(u32 address, u8 value, u32 count) {
    for (u32 done = 0; done < count;) {
        const u32 next = address + done;
        if (_fast != _pages) {
            W8(next, value);
            ++done;
            continue;
        }
        const u32 piece = std::min(count - done, PageSize - (next & PageMask));
        std::memset(Page(next, true) + (next & PageMask), value, piece);
        done += piece;
    }
}

}  // namespace Velmora::Exact::X86
