// The PC program's double-ended queues: blocks of a fixed number of elements, reached through a map of their
// addresses. The last block always has room for one more element.
#pragma once

#include "physics/translated/lib/NodeAllocator.h"
#include "physics/translated/lib/Vectors.h"

namespace Velmora::Exact::X86 {

struct DequeIterator {
    u32 Cur, First, Last;  // element, and the bounds of its block
    u32 Node;              // the block's entry in the map
};

struct Deque {
    DequeIterator Start, Finish;
    u32 Map, MapSize;

    bool IsEmpty() const { return Start.Cur == Finish.Cur; }
};

// What a queue holds: size, number in a block, and how an element is copied, assigned and destroyed.
struct QueuedHandle : HandleElement {
    static constexpr u32 PerBlock = 32;
    static void Assign(Cpu& cpu, u32 to, u32 from) { AssignHandle(cpu, Ptr<Handle>(to), Ptr<Handle>(from)); }
};

// A number of 16 bits, as buffers and textures have.
struct QueuedId {
    static constexpr u32 Size = 2, PerBlock = 64;
    static void Copy(Cpu& cpu, u32 to, u32 from) { cpu.W16(to, cpu.R16(from)); }
    static void Destroy(Cpu&, u32) {}
};

template <class E> struct Queue {
    static constexpr u32 BlockSize = E::Size * E::PerBlock;

    // In so many bytes, which may count backwards.
    static u32 Elements(u32 bytes) {
        return static_cast<u32>(static_cast<i32>(bytes) / static_cast<i32>(E::Size));
    }

    static void EnterBlock(Cpu& cpu, DequeIterator& at, u32 node) {
        at.Node = node;
        at.First = cpu.R32(node);
        at.Last = at.First + BlockSize;
    }

    static void StepForward(Cpu& cpu, DequeIterator& at) {
        at.Cur += E::Size;
        if (at.Cur != at.Last) return;
        EnterBlock(cpu, at, at.Node + 4);
        at.Cur = at.First;
    }

    static void StepBack(Cpu& cpu, DequeIterator& at) {
        if (at.Cur == at.First) {
            EnterBlock(cpu, at, at.Node - 4);
            at.Cur = at.Last;
        }
        at.Cur -= E::Size;
    }

    // Elements from b to a. As everywhere on emulated words, sums begin anew past the end.
    static i32 Distance(const DequeIterator& a, const DequeIterator& b) {
        const u32 blocks = static_cast<u32>(static_cast<i32>(a.Node - b.Node) >> 2);
        return static_cast<i32>((blocks - 1) * E::PerBlock + Elements(a.Cur - a.First) +
                                Elements(b.Last - b.Cur));
    }

    static void Advance(Cpu& cpu, DequeIterator& at, i32 count) {
        constexpr i32 perBlock = E::PerBlock;
        const i32 offset = static_cast<i32>(static_cast<u32>(count) + Elements(at.Cur - at.First));
        const i32 block = offset >= 0 ? offset / perBlock : ~(~offset / perBlock);
        if (block != 0) EnterBlock(cpu, at, at.Node + 4 * static_cast<u32>(block));
        at.Cur = at.First + E::Size * (static_cast<u32>(offset) - static_cast<u32>(block) * E::PerBlock);
    }

    // Assigns a range so that it ends at `result`, the last element first.
    static DequeIterator CopyBackward(Cpu& cpu, DequeIterator first, DequeIterator last,
                                      DequeIterator result) {
        for (i32 left = Distance(last, first); left > 0; --left) {
            StepBack(cpu, last);
            StepBack(cpu, result);
            E::Assign(cpu, result.Cur, last.Cur);
        }
        return result;
    }

    static DequeIterator CopyForward(Cpu& cpu, DequeIterator first, DequeIterator last,
                                     DequeIterator result) {
        for (i32 left = Distance(last, first); left > 0; --left) {
            E::Assign(cpu, result.Cur, first.Cur);
            StepForward(cpu, first);
            StepForward(cpu, result);
        }
        return result;
    }

    // Makes room for more blocks in the map: in the middle of it, or in a larger one.
    static void RebuildMap(Cpu& cpu, Ptr<Deque> deque, u32 blocks, u8 atFront) {
        Deque d = cpu.Get(deque);
        const u32 old = (d.Finish.Node - d.Start.Node) / 4 + 1, wanted = old + blocks;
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

    static void ReserveAtBack(Cpu& cpu, Ptr<Deque> deque, u32 blocks) {
        const Deque d = cpu.Get(deque);
        if (blocks + 1 > d.MapSize - (d.Finish.Node - d.Map) / 4) RebuildMap(cpu, deque, blocks, 0);
    }

    // The element fills the last block, so the next one is opened.
    static void AppendIntoNewBlock(Cpu& cpu, Ptr<Deque> deque, u32 value) {
        ReserveAtBack(cpu, deque, 1);
        Deque d = cpu.Get(deque);
        cpu.W32(d.Finish.Node + 4, AllocateElements<E::Size>(cpu, deque, E::PerBlock));
        if (d.Finish.Cur) E::Copy(cpu, d.Finish.Cur, value);
        EnterBlock(cpu, d.Finish, d.Finish.Node + 4);
        d.Finish.Cur = d.Finish.First;
        cpu.Put(deque, d);
    }

    static void Append(Cpu& cpu, Ptr<Deque> deque, u32 value) {
        Deque d = cpu.Get(deque);
        if (d.Finish.Cur == d.Finish.Last - E::Size) return AppendIntoNewBlock(cpu, deque, value);
        if (d.Finish.Cur) E::Copy(cpu, d.Finish.Cur, value);
        d.Finish.Cur += E::Size;
        cpu.Put(deque, d);
    }

    static void PrependIntoNewBlock(Cpu& cpu, Ptr<Deque> deque, u32 value) {
        if (cpu.Get(deque).Start.Node - cpu.Get(deque).Map < 4) RebuildMap(cpu, deque, 1, 1);
        Deque d = cpu.Get(deque);
        cpu.W32(d.Start.Node - 4, AllocateElements<E::Size>(cpu, deque, E::PerBlock));
        EnterBlock(cpu, d.Start, d.Start.Node - 4);
        d.Start.Cur = d.Start.Last - E::Size;
        if (d.Start.Cur) E::Copy(cpu, d.Start.Cur, value);
        cpu.Put(deque, d);
    }

    static void Prepend(Cpu& cpu, Ptr<Deque> deque, u32 value) {
        Deque d = cpu.Get(deque);
        if (d.Start.Cur == d.Start.First) return PrependIntoNewBlock(cpu, deque, value);
        d.Start.Cur -= E::Size;
        if (d.Start.Cur) E::Copy(cpu, d.Start.Cur, value);
        cpu.Put(deque, d);
    }

    // The first block stays. The elements of the blocks in the middle go first.
    static void Clear(Cpu& cpu, Ptr<Deque> deque) {
        Deque d = cpu.Get(deque);
        auto destroy = [&cpu](u32 first, u32 last) {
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

    // Destroys nothing.
    static void DropFirst(Cpu& cpu, Ptr<Deque> deque) {
        Deque d = cpu.Get(deque);
        StepForward(cpu, d.Start);
        cpu.Put(deque, d);
    }

    static void LeaveLastBlock(Cpu& cpu, Ptr<Deque> deque) {
        Deque d = cpu.Get(deque);
        EnterBlock(cpu, d.Finish, d.Finish.Node - 4);
        d.Finish.Cur = d.Finish.Last - E::Size;
        cpu.Put(deque, d);
    }

    static void RemoveLast(Cpu& cpu, Ptr<Deque> deque) {
        Deque d = cpu.Get(deque);
        StepBack(cpu, d.Finish);
        cpu.Put(deque, d);
        E::Destroy(cpu, d.Finish.Cur);
    }

    // Moves the shorter side over the element; gives the one that followed it.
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

// The entries of a queue's operations: iterators by address, results through an out address.
template <class E> struct QueueEntries {
    using Q = Queue<E>;

    static u32 StepForward(Cpu& cpu, Ptr<DequeIterator> iterator) {
        DequeIterator at = cpu.Get(iterator);
        const u32 node = at.Node;
        Q::StepForward(cpu, at);
        cpu.Put(iterator, at);
        return at.Node == node ? at.Cur : iterator.Address;
    }
    static u32 StepBack(Cpu& cpu, Ptr<DequeIterator> iterator) {
        DequeIterator at = cpu.Get(iterator);
        Q::StepBack(cpu, at);
        cpu.Put(iterator, at);
        return at.Cur;
    }
    static i32 Distance(Cpu& cpu, Ptr<DequeIterator> a, Ptr<DequeIterator> b) {
        return Q::Distance(cpu.Get(a), cpu.Get(b));
    }
    static u32 Advance(Cpu& cpu, Ptr<DequeIterator> iterator, i32 count) {
        DequeIterator at = cpu.Get(iterator);
        Q::Advance(cpu, at, count);
        cpu.Put(iterator, at);
        return at.Cur;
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
    static Ptr<DequeIterator> EraseTagged(Cpu& cpu, Ptr<Deque> deque, Ptr<DequeIterator> out,
                                          DequeIterator position, u32) {
        return Erase(cpu, deque, out, position);
    }
};

}  // namespace Velmora::Exact::X86
