// The memory of the emulated processor: 4 GiB of addresses, in pages that are created when they are first
// used.
#pragma once

#include <bit>
#include <cstring>
#include <functional>
#include <memory>
#include <span>
#include <type_traits>
#include <vector>

#include "base/Bytes.h"
#include "physics/runtime/cpu/Ptr.h"

namespace Velmora::Exact::X86 {

class PagedMemory {
  public:
    static constexpr u32 PageBits = 12;
    static constexpr u32 PageMask = 4095;
    static constexpr u32 PageSize = 4096;

    using AccessHook = std::function<void(u32 address, i32 size)>;
    // Returns the buffer that becomes the page, with at least 4096 bytes, or nullptr for a page of zeros.
    using PageSupplier = std::function<std::shared_ptr<ByteBuffer>(u32 pageAddress)>;

    PagedMemory();
    ~PagedMemory();
    PagedMemory(const PagedMemory&) = delete;
    PagedMemory& operator=(const PagedMemory&) = delete;

    // Read (R) or write (W) a value at an address: an unsigned integer of 8, 16 or 32 bits, a signed one of
    // 64 bits (I64), or a floating-point number (F32, F64).
    u32 R8(u32 address) { return Load<u8>(address); }
    u32 R16(u32 address) { return Load<u16>(address); }
    u32 R32(u32 address) { return Load<u32>(address); }
    i64 RI64(u32 address) { return Load<i64>(address); }
    float RF32(u32 address) { return Load<float>(address); }
    double RF64(u32 address) { return Load<double>(address); }
    void W8(u32 address, u32 v) { Store(address, static_cast<u8>(v)); }
    void W16(u32 address, u32 v) { Store(address, static_cast<u16>(v)); }
    void W32(u32 address, u32 v) { Store(address, v); }
    void WF32(u32 address, float v) { Store(address, v); }
    void WF64(u32 address, double v) { Store(address, v); }

    // Read and write a value of any type that can be copied byte by byte.
    template <class T> T Get(Ptr<T> from) { return Load<T>(from.Address); }
    template <class T> void Put(Ptr<T> to, const std::type_identity_t<T>& value) { Store(to.Address, value); }

    // Copies the bytes, or `count` of them from `offset` on, into emulated memory. A negative count means all
    // that follow.
    void Map(u32 address, std::span<const u8> bytes);
    void Map(u32 address, std::span<const u8> bytes, i32 offset, i32 count);
    ByteBuffer Read(u32 address, i32 count);
    void Fill(u32 address, u8 value, u32 count);
    bool IsMapped(u32 address) const { return _pages[address >> PageBits] != nullptr; }

    // Returns an ordinary pointer to the elements, valid as long as this object. Returns nullptr if there are
    // no elements, a hook is set, the address is not aligned for T, or the pages are not contiguous in host
    // memory.
    template <class T> T* HostPointer(Ptr<T> from, u32 count) {
        if (from.Address % alignof(T) != 0) return nullptr;
        return reinterpret_cast<T*>(HostRange(from.Address, u64{count} * sizeof(T)));
    }

    PageSupplier PageSource;  // called when a page is used for the first time, if it is set

    // A hook that is called when the first use of a page is a read, unless PageSource supplies the page.
    const std::function<void(u32)>& OnUnmapped() const { return _onUnmapped; }
    void SetOnUnmapped(std::function<void(u32)> hook) { _onUnmapped = std::move(hook); }
    // Hooks that are called before each read or write. A value whose size is a multiple of 4 counts as
    // several accesses of 4 bytes.
    const AccessHook& OnRead() const { return _onRead; }
    void SetOnRead(AccessHook hook);
    const AccessHook& OnWrite() const { return _onWrite; }
    void SetOnWrite(AccessHook hook);

  private:
    // Copies structures in words of 4 bytes. The compiler can then keep their fields in registers, and
    // reading a field right after writing it does not stall the processor.
    template <class T> static void CopyWords(void* to, const void* from) {
        constexpr std::size_t Words = sizeof(T) / 4;
        if constexpr (sizeof(T) % 4 != 0 || Words == 1 || Words > 16) {
            std::memcpy(to, from, sizeof(T));
        } else {
            [&]<std::size_t... I>(std::index_sequence<I...>) {
                const u32 words[] = {LoadLittle<u32>(static_cast<const u8*>(from) + 4 * I)...};
                (std::memcpy(static_cast<u8*>(to) + 4 * I, &words[I], 4), ...);
            }
            (std::make_index_sequence<Words>());
        }
    }

    template <class T> T Load(u32 address) {
        const u8* page = _fast[address >> PageBits];
        if (!page || (address & PageMask) > PageSize - sizeof(T)) [[unlikely]]
            return LoadSlowly<T>(address);
        T value;
        CopyWords<T>(&value, page + (address & PageMask));
        return value;
    }
    template <class T> void Store(u32 address, const T& value) {
        u8* page = _fast[address >> PageBits];
        if (!page || (address & PageMask) > PageSize - sizeof(T)) [[unlikely]]
            return StoreSlowly<T>(address, value);
        CopyWords<T>(page + (address & PageMask), &value);
    }

    template <class T> [[gnu::noinline, gnu::cold]] T LoadSlowly(u32 address) {
        T value;
        SlowRead(address, &value, sizeof value);
        return value;
    }
    template <class T> [[gnu::noinline, gnu::cold]] void StoreSlowly(u32 address, T value) {
        SlowWrite(address, &value, sizeof value);
    }

    // Handle accesses that call a hook, need a new page or cross the end of a page.
    void SlowRead(u32 address, void* to, u32 size);
    void SlowWrite(u32 address, const void* from, u32 size);
    // Read and write a byte without calling OnRead and OnWrite.
    u8 RawR8(u32 address) { return Page(address, false)[address & PageMask]; }
    void RawW8(u32 address, u8 v) { Page(address, true)[address & PageMask] = v; }
    u8* Page(u32 address, bool write);
    u8* HostRange(u32 address, u64 size);  // does the work of HostPointer
    void SetHooked();

    // The pages of each region of 16 MiB are contiguous in host memory. The operating system only allocates
    // those that are used.
    static constexpr u32 RegionBits = 24;

    u8** _pages;  // the page at index (address >> 12); nullptr if it has not been used yet
    // Equal to _pages, or to _none while a hook is set. A single test for nullptr then detects both cases
    // that need SlowRead or SlowWrite.
    u8** _fast;
    u8** _none = nullptr;  // a table that has only null pointers
    u8* _regions[1u << (32 - RegionBits)] = {};
    std::vector<std::shared_ptr<ByteBuffer>> _pins;  // pages that PageSource supplied
    std::function<void(u32)> _onUnmapped;
    AccessHook _onRead, _onWrite;
};

}  // namespace Velmora::Exact::X86
