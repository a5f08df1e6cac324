// The PC program's double-ended queues. The elements are stored in blocks of equal size, and an array that is
// called the map holds the addresses of the blocks. The last block always has room for one more element.
#pragma once

#include "physics/translated/lib/NodeAllocator.h"
#include "physics/translated/lib/Vectors.h"

namespace Velmora::Exact::X86 {

struct DequeIterator {
    u32 Cur;          // address of the element
    u32 First, Last;  // start and end of its block
    u32 Node;         // address of the block's entry in the map
};

struct Deque {
    DequeIterator Start, Finish;  // the first element, and the end of the last one
    u32 Map, MapSize;             // the map's address, and its number of entries

    bool IsEmpty() const { return Start.Cur == Finish.Cur; }
};

// Kinds of elements for Queue<E>: their size, the number in a block, and how one is copied into raw memory,
// assigned and destroyed.
struct QueuedHandle : HandleElement {
    static constexpr u32 PerBlock = 32;
    static void Assign(Cpu& cpu, u32 to, u32 from) { AssignHandle(cpu, Ptr<Handle>(to), Ptr<Handle>(from)); }
};

// A 16-bit id, for example of a texture in a pool.
struct QueuedId {
    static constexpr u32 Size = 2, PerBlock = 64;
    static void Copy(Cpu& cpu, u32 to, u32 from) { cpu.W16(to, cpu.R16(from)); }
    static void Destroy(Cpu&, u32) {}
};

// The functions of a Deque whose elements are of kind E. Elements are passed by their address.
template <class E> struct Queue {
    static constexpr u32 BlockSize = E::Size * E::PerBlock;

    // The number of elements in a distance of so many bytes, which may be negative.
    static u32 ElementsIn(u32 bytes) {
        return static_cast<u32>(static_cast<i32>(bytes) / static_cast<i32>(E::Size));
    }

    // Moves an iterator to the block of this map entry. The caller sets Cur.
    static void EnterBlock(Cpu& cpu, DequeIterator& position, u32 node) {
        position.Node = node;
        position.First = cpu.R32(node);
        position.Last = position.First + BlockSize;
    }

    static void StepForward(Cpu& cpu, DequeIterator& position) {
        position.Cur += E::Size;
        if (position.Cur != position.Last) return;
        EnterBlock(cpu, position, position.Node + 4);
        position.Cur = position.First;
    }

    static void StepBack(Cpu& cpu, DequeIterator& position) {
        if (position.Cur == position.First) {
            EnterBlock(cpu, position, position.Node - 4);
            position.Cur = position.Last;
        }
        position.Cur -= E::Size;
    }

    // The number of elements from b to a, in 32-bit arithmetic that wraps around.
    static i32 Distance(const DequeIterator& a, const DequeIterator& b) {
        const u32 blocks = static_cast<u32>(static_cast<i32>(a.Node - b.Node) >> 2);
        return static_cast<i32>((blocks - 1) * E::PerBlock + ElementsIn(a.Cur - a.First) +
                                ElementsIn(b.Last - b.Cur));
    }

    // Moves an iterator by `count` elements, which may be negative.
    static void Advance(Cpu& cpu, DequeIterator& position, i32 count) {
        constexpr i32 perBlock = E::PerBlock;
        const i32 offset =
            static_cast<i32>(static_cast<u32>(count) + ElementsIn(position.Cur - position.First));
        const i32 block = offset >= 0 ? offset / perBlock : ~(~offset / perBlock);  // rounded down
        if (block != 0) EnterBlock(cpu, position, position.Node + 4 * static_cast<u32>(block));
        position.Cur =
            position.First + E::Size * (static_cast<u32>(offset) - static_cast<u32>(block) * E::PerBlock);
    }

    // Assigns the elements [first, last) to the range that ends at `result`, the last element first. Returns
    // the start of that range.
    static DequeIterator CopyBackward(Cpu& cpu, DequeIterator first, DequeIterator last,
                                      DequeIterator result) {
        for (i32 left = Distance(last, first); left > 0; --left) {
            StepBack(cpu, last);
            StepBack(cpu, result);
            E::Assign(cpu, result.Cur, last.Cur);
        }
        return result;
    }

    // Assigns the elements [first, last) to the range that starts at `result`. Returns the end of that range.
    static DequeIterator CopyForward(Cpu& cpu, DequeIterator first, DequeIterator last,
                                     DequeIterator result) {
        for (i32 left = Distance(last, first); left > 0; --left) {
            E::Assign(cpu, result.Cur, first.Cur);
            StepForward(cpu, first);
            StepForward(cpu, result);
        }
        return result;
    }

    // Makes room in the map for `blocks` more blocks at one end: moves the used entries to the middle of the
    // map, or to a larger map.
    static void RebuildMap(Cpu& cpu, Ptr<Deque> deque, u32 blocks, u8 atFront) {
        Deque d = cpu.Get(deque);
        const u32 old = (d.Finish.Node - d.Start.Node) / 4 + 1;
        const u32 wanted = old + blocks;
        const ByteBuffer entries = cpu.Read(d.Start.Node, static_cast<i32>(4 * old));
        if (d.MapSize <= 2 * wanted) {
            d.MapSize += std::max(d.MapSize, blocks) + 2;
            d.Map = AllocateElements<4>(cpu, deque, d.MapSize);
        }
        const u32 start = d.Map + 4 * ((d.MapSize - wanted) / 2) + (atFront ? 4 * blocks : 0);
        cpu.Map(start, entries);
        EnterBlock(cpu, d.Start, start);
        EnterBlock(cpu, d.Finish, start + 4 * (old - 1));
        cpu.Put(deque, d);
    }

    // Makes sure that the map has room for `blocks` more blocks after the last one.
    static void ReserveAtBack(Cpu& cpu, Ptr<Deque> deque, u32 blocks) {
        const Deque d = cpu.Get(deque);
        if (blocks + 1 > d.MapSize - (d.Finish.Node - d.Map) / 4) RebuildMap(cpu, deque, blocks, 0);
    }

    // Appends the element that fills the last block, and adds the next block.
    static void AppendAndAddBlock(Cpu& cpu, Ptr<Deque> deque, u32 elementAddress) {
        ReserveAtBack(cpu, deque, 1);
        Deque d = cpu.Get(deque);
        cpu.W32(d.Finish.Node + 4, AllocateElements<E::Size>(cpu, deque, E::PerBlock));
        if (d.Finish.Cur) E::Copy(cpu, d.Finish.Cur, elementAddress);
        EnterBlock(cpu, d.Finish, d.Finish.Node + 4);
        d.Finish.Cur = d.Finish.First;
        cpu.Put(deque, d);
    }

    static void Append(Cpu& cpu, Ptr<Deque> deque, u32 elementAddress) {
        Deque d = cpu.Get(deque);
        if (d.Finish.Cur == d.Finish.Last - E::Size) return AppendAndAddBlock(cpu, deque, elementAddress);
        if (d.Finish.Cur) E::Copy(cpu, d.Finish.Cur, elementAddress);
        d.Finish.Cur += E::Size;
        cpu.Put(deque, d);
    }

    // Adds a block before the first one, and stores the element at its end.
    static void PrependIntoNewBlock(Cpu& cpu, Ptr<Deque> deque, u32 elementAddress) {
        if (cpu.Get(deque).Start.Node - cpu.Get(deque).Map < 4) RebuildMap(cpu, deque, 1, 1);
        Deque d = cpu.Get(deque);
        cpu.W32(d.Start.Node - 4, AllocateElements<E::Size>(cpu, deque, E::PerBlock));
        EnterBlock(cpu, d.Start, d.Start.Node - 4);
        d.Start.Cur = d.Start.Last - E::Size;
        if (d.Start.Cur) E::Copy(cpu, d.Start.Cur, elementAddress);
        cpu.Put(deque, d);
    }

    static void Prepend(Cpu& cpu, Ptr<Deque> deque, u32 elementAddress) {
        Deque d = cpu.Get(deque);
        if (d.Start.Cur == d.Start.First) return PrependIntoNewBlock(cpu, deque, elementAddress);
        d.Start.Cur -= E::Size;
        if (d.Start.Cur) E::Copy(cpu, d.Start.Cur, elementAddress);
        cpu.Put(deque, d);
    }

    // Destroys all elements and keeps the first block for new ones. As in the PC program, the elements of the
    // blocks in the middle are destroyed first.
    static void Clear(Cpu& cpu, Ptr<Deque> deque) {
        Deque d = cpu.Get(deque);
        auto destroy = [&cpu](u32 first, u32 last) {
            // The PC program also releases the owners of leases here, but that has no effect under emulation.
            if constexpr (std::is_base_of_v<HandleElement, E>)
                for (; first != last; first += E::Size) E::Destroy(cpu, first);
        };
        const bool isOneBlock = d.Start.Node == d.Finish.Node;
        for (u32 node = d.Start.Node + 4; node < d.Finish.Node; node += 4)
            destroy(cpu.R32(node), cpu.R32(node) + BlockSize);
        destroy(d.Start.Cur, isOneBlock ? d.Finish.Cur : d.Start.Last);
        if (!isOneBlock) destroy(d.Finish.First, d.Finish.Cur);
        d.Finish = d.Start;
        cpu.Put(deque, d);
    }

    static u32 Count(Cpu& cpu, Ptr<Deque> deque) {
        const Deque d = cpu.Get(deque);
        return static_cast<u32>(Distance(d.Finish, d.Start));
    }

    // Removes the first element without destroying it.
    static void DropFirst(Cpu& cpu, Ptr<Deque> deque) {
        Deque d = cpu.Get(deque);
        StepForward(cpu, d.Start);
        cpu.Put(deque, d);
    }

    // Removes the last element without destroying it, for a queue whose last block is empty.
    static void LeaveLastBlock(Cpu& cpu, Ptr<Deque> deque) {
        Deque d = cpu.Get(deque);
        EnterBlock(cpu, d.Finish, d.Finish.Node - 4);
        d.Finish.Cur = d.Finish.Last - E::Size;
        cpu.Put(deque, d);
    }

    // Removes and destroys the last element.
    static void RemoveLast(Cpu& cpu, Ptr<Deque> deque) {
        Deque d = cpu.Get(deque);
        StepBack(cpu, d.Finish);
        cpu.Put(deque, d);
        E::Destroy(cpu, d.Finish.Cur);
    }

    // Removes an element by moving the shorter side of the queue over it. Returns the element that followed
    // it.
    static DequeIterator Erase(Cpu& cpu, Ptr<Deque> deque, DequeIterator position) {
        const Deque d = cpu.Get(deque);
        DequeIterator next = position;
        StepForward(cpu, next);
        const i32 index = Distance(position, d.Start);
        if (static_cast<u32>(index) < static_cast<u32>(Distance(d.Finish, d.Start)) / 2) {
            CopyBackward(cpu, d.Start, position, next);
            E::Destroy(cpu, d.Start.Cur);
            DropFirst(cpu, deque);
        } else {
            CopyForward(cpu, next, d.Finish, position);
            RemoveLast(cpu, deque);
        }
        DequeIterator result = cpu.Get(deque).Start;
        Advance(cpu, result, index);
        return result;
    }
};

// Functions of Queue<E> in the form that the PC program calls: iterators are passed by address, and resulting
// iterators are stored at `out`.
template <class E> struct QueueRoutines {
    using Q = Queue<E>;

    // Returns the new element's address, or the iterator's if it has entered another block. This is what the
    // PC code leaves in eax.
    static u32 StepForward(Cpu& cpu, Ptr<DequeIterator> iterator) {
        DequeIterator position = cpu.Get(iterator);
        const u32 node = position.Node;
        Q::StepForward(cpu, position);
        cpu.Put(iterator, position);
        return position.Node == node ? position.Cur : iterator.Address;
    }
    // Returns the new element's address.
    static u32 StepBack(Cpu& cpu, Ptr<DequeIterator> iterator) {
        DequeIterator position = cpu.Get(iterator);
        Q::StepBack(cpu, position);
        cpu.Put(iterator, position);
        return position.Cur;
    }
    static i32 Distance(Cpu& cpu, Ptr<DequeIterator> a, Ptr<DequeIterator> b) {
        return Q::Distance(cpu.Get(a), cpu.Get(b));
    }
    static u32 Advance(Cpu& cpu, Ptr<DequeIterator> iterator, i32 count) {
        DequeIterator position = cpu.Get(iterator);
        Q::Advance(cpu, position, count);
        cpu.Put(iterator, position);
        return position.Cur;
    }
    static Ptr<DequeIterator> CopyBackward(Cpu& cpu, Ptr<DequeIterator> out, DequeIterator first,
                                           DequeIterator last, DequeIterator result) {
        cpu.Put(out, Q::CopyBackward(cpu, first, last, result));
        return out;
    }
    static Ptr<DequeIterator> CopyForward(Cpu& cpu, Ptr<DequeIterator> out, DequeIterator first,
                                          DequeIterator last, DequeIterator result) {
        cpu.Put(out, Q::CopyForward(cpu, first, last, result));
        return out;
    }
    static Ptr<DequeIterator> Erase(Cpu& cpu, Ptr<Deque> deque, Ptr<DequeIterator> out,
                                    DequeIterator position) {
        cpu.Put(out, Q::Erase(cpu, deque, position));
        return out;
    }
    // Does the same as Erase: the PC program has an overload with a tag that has no effect.
    static Ptr<DequeIterator> EraseTagged(Cpu& cpu, Ptr<Deque> deque, Ptr<DequeIterator> out,
                                          DequeIterator position, u32 /*tag*/) {
        return Erase(cpu, deque, out, position);
    }
};

}  // namespace Velmora::Exact::X86
