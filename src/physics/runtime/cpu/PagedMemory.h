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

    u32 R8(u32 a) { return Load<u8>(a); }
    u32 R16(u32 a) { return Load<u16>(a); }
    u32 R32(u32 a) { return Load<u32>(a); }
    i64 RI64(u32 a) { return Load<i64>(a); }
    float RF32(u32 a) { return Load<float>(a); }
    double RF64(u32 a) { return Load<double>(a); }
    void W8(u32 a, u32 v) { Store(a, static_cast<u8>(v)); }
    void W16(u32 a, u32 v) { Store(a, static_cast<u16>(v)); }
    void W32(u32 a, u32 v) { Store(a, v); }
    void WF32(u32 a, float v) { Store(a, v); }
    void WF64(u32 a, double v) { Store(a, v); }

    // Read and write a value of any type that can be copied byte by byte.
    template <class T> T Get(Ptr<T> from) { return Load<T>(from.Address); }
    template <class T> void Put(Ptr<T> to, const std::type_identity_t<T>& value) { Store(to.Address, value); }

    // Copies the bytes, or `count` of them from `offset` on, into emulated memory. A negative count means all
    // that follow.
    void Map(u32 a, std::span<const u8> bytes);
    void Map(u32 a, std::span<const u8> bytes, i32 offset, i32 count);
    ByteBuffer Read(u32 a, i32 count);
    void Fill(u32 a, u8 value, u32 count);
    bool IsMapped(u32 a) const { return _pages[a >> PageBits] != nullptr; }

    // Returns an ordinary pointer to the elements, valid as long as this object. Returns nullptr if there are
    // no elements, a hook is set, the address is not aligned for T, or the pages are not contiguous in host
    // memory.
    template <class T> T* HostPointer(Ptr<T> from, u32 count) {
        if (from.Address % alignof(T) != 0) return nullptr;
        return reinterpret_cast<T*>(HostRange(from.Address, u64{count} * sizeof(T)));
    }

    PageSupplier PageSource;  // called when a page is used for the first time, if it is set

    // A hook that is called when a page that PageSource does not supply is used for the first time, by a
    // read.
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

    template <class T> T Load(u32 a) {
        const u8* page = _fast[a >> PageBits];
        if (!page || (a & PageMask) > PageSize - sizeof(T)) [[unlikely]]
            return LoadSlowly<T>(a);
        T value;
        CopyWords<T>(&value, page + (a & PageMask));
        return value;
    }
    template <class T> void Store(u32 a, const T& value) {
        u8* page = _fast[a >> PageBits];
        if (!page || (a & PageMask) > PageSize - sizeof(T)) [[unlikely]]
            return StoreSlowly<T>(a, value);
        CopyWords<T>(page + (a & PageMask), &value);
    }

    template <class T> [[gnu::noinline, gnu::cold]] T LoadSlowly(u32 a) {
        T value;
        SlowRead(a, &value, sizeof value);
        return value;
    }
    template <class T> [[gnu::noinline, gnu::cold]] void StoreSlowly(u32 a, T value) {
        SlowWrite(a, &value, sizeof value);
    }

    // Handle accesses that call a hook, need a new page or cross the end of a page.
    void SlowRead(u32 a, void* to, u32 size);
    void SlowWrite(u32 a, const void* from, u32 size);
    u8 RawR8(u32 a) { return Page(a, false)[a & PageMask]; }
    void RawW8(u32 a, u8 v) { Page(a, true)[a & PageMask] = v; }
    u8* Page(u32 a, bool write);
    u8* HostRange(u32 a, u64 size);
    void SetHooked();

    // The pages of each 16 MiB region of addresses are contiguous in host memory, which the operating system
    // only provides when they are used.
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
