/*
 * Implements growable arrays in emulated memory for four kinds of element: words, pairs, poses and
 * handles. A vector is a record of three addresses, Begin, End and Capacity, and the element type
 * supplies the size and the ways to copy and destroy. Append writes into spare room or goes
 * through InsertGrowing, which copies everything into new storage. Handles get special treatment:
 * live ones are replaced with AssignHandle and dropped ones are destroyed, while other elements
 * are moved as bytes. The functions work on a local copy of the record and must store it again
 * after changing it.
 */
#include "physics/translated/lib/Vectors.h"

#include <algorithm>

#include "physics/translated/lib/NodeAllocator.h"

namespace Velmora::Exact::X86 {

namespace {

// The unsigned difference is made signed before the division, so a range whose end lies before its
// start gives a negative count, and CopyElements then copies nothing. For elements of 4 bytes,
// 0x100 and 0x10C give 3.
template <class Element> i32 CountOf(u32 first, u32 last) {
    return static_cast<i32>(last - first) / static_cast<i32>(Element::Size);
}

}  // namespace

// Copies the elements [first, last) into raw memory at `to`. Returns the end of the copies.
template <class Element> static u32 CopyElements(Cpu& cpu, u32 first, u32 last, u32 to) {
    for (i32 left = CountOf<Element>(first, last); left > 0; --left, first += Element::Size) {
        // A copy to address 0 is skipped, but `to` still moves on, so the returned end counts that
        // element too.
        if (to) Element::Copy(cpu, to, first);
        to += Element::Size;
    }
    return to;
}
ROUTINE(00EF416F, Cdecl, CopyElements<HandleElement>)
ROUTINE(00F20A1E, Cdecl, CopyElements<HandleElement>)
ROUTINE(00C15F75, Cdecl, CopyElements<HandleElement>)

// Copies one element `count` times into raw memory. Returns the end of the copies.
template <class Element> static u32 FillElements(Cpu& cpu, u32 first, i32 count, u32 elementAddress) {
    // The end is computed first because the loop changes both `first` and `count`. Three elements
    // of 4 bytes from 0x100 give 0x10C, and a count of 0 gives `first`.
    const u32 end = first + static_cast<u32>(count) * Element::Size;
    for (; count > 0; --count, first += Element::Size)
        if (first) Element::Copy(cpu, first, elementAddress);
    return end;
}
ROUTINE(004D6C0B, Cdecl, FillElements<HandleElement>)

template <class Element> static void DestroyForward(Cpu& cpu, u32 first, u32 last) {
    // The loop stops only when the addresses are equal, so `last` must be a whole number of
    // elements after `first`, or equal to it.
    for (; first != last; first += Element::Size) Element::Destroy(cpu, first);
}
ROUTINE(006557C2, Cdecl, DestroyForward<HandleElement>)

// Destroys the elements [first, last), the last one first.
template <class Element> static void DestroyBackward(Cpu& cpu, u32 last, u32 first) {
    while (last != first) Element::Destroy(cpu, last -= Element::Size);
}
ROUTINE(00B444C0, Cdecl, DestroyBackward<HandleElement>)
ROUTINE(00B44872, Cdecl, DestroyBackward<HandleElement>)
ROUTINE(00B447FE, Cdecl, DestroyBackward<HandleElement>)

template <class Element> void Destroy(Cpu& cpu, Ptr<RawVector> vector) {
    const RawVector v = cpu.Get(vector);
    // Only handles have anything to destroy. DestroyBackward takes the end before the start. The
    // record itself keeps its old addresses, so a caller that goes on using the vector must
    // overwrite them.
    if constexpr (std::is_same_v<Element, HandleElement>) DestroyBackward<Element>(cpu, v.End, v.Begin);
}
// Some of these PC routines also free the storage. Under emulation, memory is never freed.
ROUTINE(004D7ACC, Thiscall, Destroy<PairElement>)
ROUTINE(00DF6462, Thiscall, Destroy<WordElement>)
ROUTINE(0042D2C3, Thiscall, Destroy<PoseElement>)
ROUTINE(00987A73, Thiscall, Destroy<HandleElement>)
ROUTINE(004EF9CE, Thiscall, Destroy<WordElement>)
ROUTINE(00E57582, Thiscall, Destroy<PoseElement>)
ROUTINE(005EB8FB, Thiscall, Destroy<HandleElement>)

// Does nothing, because memory is never freed.
static void FreeVectorStorage(Cpu&, Ptr<RawVector>) {}
ROUTINE(00DF24AE, Thiscall, FreeVectorStorage)
ROUTINE(004E7402, Thiscall, FreeVectorStorage)

// Does nothing, because plain elements need no destruction.
static void DestroyPlainElements(Cpu&, u32 /*first*/, u32 /*last*/) {}
ROUTINE(00652A5B, Cdecl, DestroyPlainElements)

// Inserts `count` copies of an element into a vector that is too small for them, and so gets new storage.
// `atEnd` says that no element follows `position`.
template <class Element>
static Ptr<RawVector> InsertGrowing(Cpu& cpu, Ptr<RawVector> vector, u32 position, u32 elementAddress,
                                    u32 /*tag*/, u32 count, u32 atEnd) {
    const RawVector old = cpu.Get(vector);
    const u32 size = CountOf<Element>(old.Begin, old.End);
    // Asks for room for twice the old size, or for more if `count` is larger than the size. Size 4
    // and count 1 ask for 8 elements, size 2 and count 5 for 7, and an empty vector with count 1
    // for 1. Doubling keeps repeated appends from copying all elements each time.
    const Storage fresh = AllocateStorage<Element::Size>(cpu, size + std::max(size, count));
    u32 end = CopyElements<Element>(cpu, old.Begin, position, fresh.Begin);
    // The old elements are still intact here, so `elementAddress` may point into the vector that
    // is growing.
    end = FillElements<Element>(cpu, end, static_cast<i32>(count), elementAddress);
    // Only the low byte of `atEnd` is the flag, so the value 0x100 counts as false. If it is
    // false, the elements from `position` on follow the new copies.
    if (!(atEnd & 0xFF)) end = CopyElements<Element>(cpu, position, old.End, end);
    // This has to come after all the copies, since they read from the old storage.
    Destroy<Element>(cpu, vector);
    // Addresses into the old storage, `position` among them, no longer belong to the vector after
    // this.
    cpu.Put(vector, {fresh.Begin, end, fresh.End});
    return vector;
}
ROUTINE(0043CD42, Thiscall, InsertGrowing<PairElement>)
ROUTINE(00470669, Thiscall, InsertGrowing<WordElement>)
ROUTINE(00DF5C88, Thiscall, InsertGrowing<WordElement>)
ROUTINE(00C967E8, Thiscall, InsertGrowing<PoseElement>)
ROUTINE(00B6E245, Thiscall, InsertGrowing<HandleElement>)

template <class Element> void Append(Cpu& cpu, Ptr<RawVector> vector, u32 elementAddress) {
    RawVector v = cpu.Get(vector);
    // An empty vector without storage also takes this path, because its End and Capacity are
    // equal.
    if (v.End == v.Capacity) {
        // InsertGrowing stores the new record itself. Returning at once keeps the outdated `v`
        // from being written over it.
        InsertGrowing<Element>(cpu, vector, v.End, elementAddress, 0, 1, 1);
        return;
    }
    if (v.End) Element::Copy(cpu, v.End, elementAddress);
    v.End += Element::Size;
    cpu.Put(vector, v);
}
ROUTINE(004702B9, Thiscall, Append<WordElement>)
ROUTINE(00BCE760, Thiscall, Append<WordElement>)
ROUTINE(0080D786, Thiscall, Append<PairElement>)
ROUTINE(00E2F775, Thiscall, Append<PoseElement>)
ROUTINE(00DC0958, Thiscall, Append<HandleElement>)

// Removes the elements [first, last): moves the following ones down, and destroys what remains after them.
// Returns `first`.
template <class Element>
static u32 EraseRange(Cpu& cpu, Ptr<RawVector> vector, u32 first, u32 last, u32 /*tag*/) {
    RawVector v = cpu.Get(vector);
    u32 end = first;
    if constexpr (std::is_same_v<Element, HandleElement>) {
        // Moves each later handle down over a live one, front to back, so that none is overwritten
        // before it has been moved. To erase B from A B C D, C replaces B and D replaces C. `end`
        // is then at the fourth place, whose leftover D is destroyed below. With an empty range
        // each handle is assigned to itself and none is destroyed.
        for (u32 from = last; from != v.End; from += 4, end += 4)
            AssignHandle(cpu, Ptr<Handle>(end), Ptr<Handle>(from));
        DestroyForward<Element>(cpu, end, v.End);
    } else {
        // The bytes behind the gap. With words from 0x100 to 0x114 and the range 0x104 to 0x108
        // erased, 12 bytes move down and the new end is 0x110. If the range reaches the end, there
        // is nothing to move.
        const u32 bytes = v.End - last;
        if (bytes) cpu.Map(first, cpu.Read(last, static_cast<i32>(bytes)));
        end += bytes;
    }
    // Capacity stays as it was, so the freed room serves later appends.
    v.End = end;
    cpu.Put(vector, v);
    return first;
}
ROUTINE(00C9C1F3, Thiscall, EraseRange<WordElement>)
ROUTINE(005E4F4B, Thiscall, EraseRange<HandleElement>)

template <class Element> u32 Erase(Cpu& cpu, Ptr<RawVector> vector, u32 position, u32 tag) {
    // The returned address is `position` itself. It now holds the element that followed the erased
    // one, or equals the new End, so a loop that erases can go on from it without stepping.
    return EraseRange<Element>(cpu, vector, position, position + Element::Size, tag);
}
ROUTINE(0056AE19, Thiscall, Erase<WordElement>)
ROUTINE(0065056C, Thiscall, Erase<PairElement>)
ROUTINE(00D7E169, Thiscall, Erase<HandleElement>)

template <class Element> void Clear(Cpu& cpu, Ptr<RawVector> vector) {
    const RawVector v = cpu.Get(vector);
    // Keeps the storage, so the vector can be filled again up to its capacity without an
    // allocation.
    if (v.Begin != v.End) EraseRange<Element>(cpu, vector, v.Begin, v.End, 0);
}
ROUTINE(004D59F8, Thiscall, Clear<WordElement>)
ROUTINE(00686C77, Thiscall, Clear<HandleElement>)

static Ptr<RawVector> ConstructEmpty(Cpu& cpu, Ptr<RawVector> vector, u32 /*allocator*/) {
    // Without storage, the first Append has to allocate.
    cpu.Put(vector, {});
    return vector;
}
ROUTINE(005E94F7, Thiscall, ConstructEmpty)

// Constructs an empty vector with storage for `count` elements.
template <class Element>
static Ptr<RawVector> ConstructWithCapacity(Cpu& cpu, Ptr<RawVector> vector, u32 count, u32 /*allocator*/) {
    const Storage storage = AllocateStorage<Element::Size>(cpu, count);
    // End equals Begin, so the vector is empty although it has room.
    cpu.Put(vector, {storage.Begin, storage.Begin, storage.End});
    return vector;
}
ROUTINE(005E9522, Thiscall, ConstructWithCapacity<WordElement>)
ROUTINE(004EEC47, Thiscall, ConstructWithCapacity<PoseElement>)

template <class Element> Ptr<RawVector> CopyVector(Cpu& cpu, Ptr<RawVector> vector, Ptr<RawVector> source) {
    const RawVector from = cpu.Get(source);
    // Treats `vector` as raw memory: its earlier contents are neither read nor destroyed, unlike
    // in AssignHandles. The room is for the elements of the source, not for its capacity.
    ConstructWithCapacity<Element>(cpu, vector, CountOf<Element>(from.Begin, from.End), 0);
    RawVector v = cpu.Get(vector);
    v.End = CopyElements<Element>(cpu, from.Begin, from.End, v.Begin);
    cpu.Put(vector, v);
    return vector;
}
ROUTINE(004EEA4C, Thiscall, CopyVector<PoseElement>)
ROUTINE(00E30BC1, Thiscall, CopyVector<WordElement>)

static Storage CopyHandles(Cpu& cpu, u32 count, u32 first, u32 last) {
    // `count` may be larger than the number of handles copied, but not smaller. The End returned
    // is that of the storage, not of the copies.
    const Storage storage = AllocateStorage<HandleElement::Size>(cpu, count);
    CopyElements<HandleElement>(cpu, first, last, storage.Begin);
    return storage;
}

// Copies handles into new storage for at least `count` of them, and returns its address. Stores at `count`
// how many handles fit into it.
static u32 AllocateAndCopy(Cpu& cpu, Ptr<RawVector>, Ptr<u32> count, u32 first, u32 last) {
    const Storage storage = CopyHandles(cpu, cpu.Get(count), first, last);
    // `count` goes in as the number wanted and comes out as the capacity, which the caller needs
    // to set up its record.
    cpu.Put(count, (storage.End - storage.Begin) / HandleElement::Size);
    return storage.Begin;
}
ROUTINE(0047C4F5, Thiscall, AllocateAndCopy)

Ptr<RawVector> AssignHandles(Cpu& cpu, Ptr<RawVector> vector, Ptr<RawVector> source) {
    if (vector == source) return vector;
    const RawVector from = cpu.Get(source);
    RawVector v = cpu.Get(vector);
    const u32 bytes = from.End - from.Begin;
    // Compares with the capacity, not the current size, so existing storage is reused whenever the
    // source fits.
    if (bytes > v.Capacity - v.Begin) {
        // The copies are made before the old handles are destroyed.
        const Storage storage = CopyHandles(cpu, bytes / HandleElement::Size, from.Begin, from.End);
        Destroy<HandleElement>(cpu, vector);
        v.Begin = storage.Begin;
        v.Capacity = storage.End;
    } else {
        // The places that hold a handle in both vectors are assigned. Beyond them, raw memory
        // needs new copies and surplus handles must be destroyed. With 4 bytes each, going from 2
        // handles to 3 assigns 8 bytes and copies one handle to End; going from 5 to 3 assigns 12
        // bytes and destroys the last two.
        const u32 shared = std::min(bytes, v.End - v.Begin);
        for (u32 i = 0; i < shared; i += 4)
            AssignHandle(cpu, Ptr<Handle>(v.Begin + i), Ptr<Handle>(from.Begin + i));
        if (shared < bytes)
            CopyElements<HandleElement>(cpu, from.Begin + shared, from.End, v.End);
        else
            DestroyForward<HandleElement>(cpu, v.Begin + shared, v.End);
    }
    // Holds for both branches: Begin is either the new storage or the old one, and the vector now
    // has as many handles as the source.
    v.End = v.Begin + bytes;
    cpu.Put(vector, v);
    return vector;
}
ROUTINE(005B63B1, Thiscall, AssignHandles)

static Ptr<u32> EndOf(Cpu& cpu, Ptr<RawVector> vector, Ptr<u32> out) {
    cpu.Put(out, cpu.Get(vector).End);
    return out;
}
ROUTINE(00CC5B60, Thiscall, EndOf)

// The instances that other files use.
template void Append<WordElement>(Cpu&, Ptr<RawVector>, u32);
template void Append<PairElement>(Cpu&, Ptr<RawVector>, u32);
template void Append<PoseElement>(Cpu&, Ptr<RawVector>, u32);
template void Append<HandleElement>(Cpu&, Ptr<RawVector>, u32);
// The template bodies are in this file, so an element type that another file starts to use needs
// its own line here.
template void Clear<WordElement>(Cpu&, Ptr<RawVector>);
template void Clear<HandleElement>(Cpu&, Ptr<RawVector>);
template u32 Erase<HandleElement>(Cpu&, Ptr<RawVector>, u32, u32);
template u32 Erase<PairElement>(Cpu&, Ptr<RawVector>, u32, u32);
template Ptr<RawVector> CopyVector<WordElement>(Cpu&, Ptr<RawVector>, Ptr<RawVector>);
template Ptr<RawVector> CopyVector<PoseElement>(Cpu&, Ptr<RawVector>, Ptr<RawVector>);
template void Destroy<HandleElement>(Cpu&, Ptr<RawVector>);
template void Destroy<WordElement>(Cpu&, Ptr<RawVector>);
template void Destroy<PoseElement>(Cpu&, Ptr<RawVector>);

}  // namespace Velmora::Exact::X86
