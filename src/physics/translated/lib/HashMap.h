// The functions of the PC program's hash maps, as templates over the kind of element E. HashTables.h
// describes how a map is stored.
//
// An element is a key with its value. E tells the type of the key, the size of a node, and how an element is
// copied and destroyed. The PC program has a copy of each function for each kind of element, so
// E::Caller(address) gives the return address that a call pushes (see From in Routine.h); `address` is the
// one in the copy for maps from words to words.
#pragma once

#include <algorithm>
#include <cmath>

#include "physics/translated/lib/HashTables.h"
#include "physics/translated/lib/NodeAllocator.h"

namespace Velmora::Exact::X86 {

// The functions of a singly linked list. A list is passed by the node before its first one.
template <class E> struct ChainOf {
    static Ptr<ChainNode> Next(Cpu& cpu, Ptr<ChainNode> node) { return cpu.Get(node->*ChainNode::Next); }

    static u32 ElementOf(Ptr<ChainNode> node) { return (node->*ChainNode::Key).Address; }

    static Ptr<ChainNode> MakeNode(Cpu& cpu, Ptr<void> list, u32 element) {
        const Ptr<ChainNode> node(AllocateElements<E::NodeSize>(cpu, list, 1));
        E::Copy(cpu, ElementOf(node), element);
        return node;
    }

    static void LinkAfter(Cpu& cpu, Ptr<ChainNode> position, Ptr<ChainNode> node) {
        cpu.Put(node->*ChainNode::Next, Next(cpu, position));
        cpu.Put(position->*ChainNode::Next, node);
    }

    // Removes the nodes between `before` and `last`, and returns `last`. If `last` is null, removes all nodes
    // after `before`.
    static Ptr<ChainNode> EraseBetween(Cpu& cpu, Ptr<void>, Ptr<ChainNode> before, Ptr<ChainNode> last) {
        for (auto node = Next(cpu, before); node != last;) {
            const auto next = Next(cpu, node);
            E::Destroy(cpu, ElementOf(node));
            node = next;
        }
        cpu.Put(before->*ChainNode::Next, last);
        return last;
    }

    // Inserts copies of the elements [first, last) after `position`, in the same order.
    static void InsertCopies(Cpu& cpu, Ptr<ChainNode> list, Ptr<ChainNode> position, Ptr<ChainNode> first,
                             Ptr<ChainNode> last) {
        for (; first != last; first = Next(cpu, first)) {
            const auto node = MakeNode(cpu, list, ElementOf(first));
            LinkAfter(cpu, position, node);
            position = node;
        }
    }

    // Constructs a list with copies of the elements [first, last).
    static Ptr<ChainNode> ConstructFromRange(Cpu& cpu, Ptr<ChainNode> list, Ptr<ChainNode> first,
                                             Ptr<ChainNode> last, u32 /*allocator*/) {
        cpu.Put(list->*ChainNode::Next, {});
        InsertCopies(cpu, list, list, first, last);
        return list;
    }

    // Moves all nodes of another list, so that they follow `position`.
    static void SpliceAll(Cpu& cpu, Ptr<ChainNode>, Ptr<ChainNode> position, Ptr<ChainNode> other) {
        constexpr u32 spliceAfter = 0x10629C4;
        CallImport(cpu, E::Caller(0xD5E7FB), spliceAfter, Ptr<void>(), position, other);
    }

    // Does the same as InsertCopies, but first makes the copies in a temporary list.
    static void InsertRange(Cpu& cpu, Ptr<ChainNode> list, Ptr<ChainNode> position, Ptr<ChainNode> first,
                            Ptr<ChainNode> last) {
        StackFrame frame(cpu, E::Caller(0xD5E777));
        const auto copies = frame.Local<u32>().As<ChainNode>();
        ConstructFromRange(cpu, copies, first, last, 0);
        SpliceAll(cpu, list, position, copies);
        EraseBetween(cpu, copies, copies, {});
        frame.Leave();
    }
    // Does the same as InsertRange: the PC program has an overload with a tag that has no effect.
    static void InsertTaggedRange(Cpu& cpu, Ptr<ChainNode> list, Ptr<ChainNode> position,
                                  Ptr<ChainNode> first, Ptr<ChainNode> last, u32 /*tag*/) {
        InsertRange(cpu, list, position, first, last);
    }

    // Moves the nodes after `beforeFirst`, up to and including `last`, so that they follow `position`.
    static void Splice(Cpu& cpu, Ptr<ChainNode>, Ptr<ChainNode> position, Ptr<ChainNode>,
                       Ptr<ChainNode> beforeFirst, Ptr<ChainNode> last) {
        constexpr u32 spliceAfter = 0x106292C;
        if (beforeFirst != last)
            CallImport(cpu, E::Caller(0x5505FD), spliceAfter, Ptr<void>(), position, beforeFirst, last);
    }
};

template <class E> struct HashMap {
    using Chain = ChainOf<E>;
    using Key = typename E::Key;

    static Key KeyOf(Cpu& cpu, Ptr<ChainNode> node) {
        return cpu.Get((node->*ChainNode::Key).template As<Key>());
    }

    static u32 BucketCount(Cpu& cpu, From from, Ptr<HashTable> map) {
        return Buckets::Size(cpu, from, map->*HashTable::Buckets) - 1;
    }

    // Returns the node with this key, or null.
    static Ptr<ChainNode> Find(Cpu& cpu, Ptr<HashTable> map, Key key) {
        const auto buckets = map->*HashTable::Buckets;
        const u32 bucket = BucketOf(key, BucketCount(cpu, E::Caller(0xD5E605), map));
        auto node = cpu.Get(Buckets::ConstEntry(cpu, E::Caller(0xD5E62B), buckets, bucket));
        const auto last = cpu.Get(Buckets::ConstEntry(cpu, E::Caller(0xD5E647), buckets, bucket + 1));
        while (node != last && KeyOf(cpu, node) != key) node = Chain::Next(cpu, node);
        return node != last ? node : Ptr<ChainNode>();
    }

    // Find in the form that the PC program calls: stores the node at `out`.
    static Ptr<Ptr<ChainNode>> FindInto(Cpu& cpu, Ptr<HashTable> map, Ptr<Ptr<ChainNode>> out, Ptr<Key> key) {
        cpu.Put(out, Find(cpu, map, cpu.Get(key)));
        return out;
    }

    // Makes the buckets from `first` up to and including `last` begin with this node.
    static void SetFirstNodes(Cpu& cpu, Ptr<u32> buckets, u32 first, u32 last, Ptr<ChainNode> node) {
        auto entry = Buckets::Begin(cpu, E::Caller(0xD5E20B), buckets) + first;
        const auto end = Buckets::Begin(cpu, E::Caller(0xD5E221), buckets) + last + 1;
        for (; entry != end; ++entry) cpu.Put(entry, node);
    }

    static void AddToCount(Cpu& cpu, Ptr<HashTable> map, i32 change) {
        cpu.Put(map->*HashTable::Count, cpu.Get(map->*HashTable::Count) + static_cast<u32>(change));
    }

    // Inserts an element into an empty bucket. Empty buckets directly before it pointed to the same following
    // node, and now have to point to the new one.
    static Ptr<ChainNode> InsertIntoEmpty(Cpu& cpu, Ptr<HashTable> map, u32 bucket, u32 element) {
        const auto buckets = map->*HashTable::Buckets;
        u32 first = bucket;
        const auto before = NodeBefore(cpu, map->*HashTable::Chain, buckets, first);
        const auto node = Chain::MakeNode(cpu, map, element);
        Chain::LinkAfter(cpu, before, node);
        SetFirstNodes(cpu, buckets, first, bucket, node);
        AddToCount(cpu, map, 1);
        return cpu.Get(Buckets::Entry(cpu, E::Caller(0x587AAB), buckets, bucket));
    }
    // InsertIntoEmpty in the form that the PC program calls: stores the node at `out`.
    static Ptr<Ptr<ChainNode>> InsertIntoEmptyBucket(Cpu& cpu, Ptr<HashTable> map, Ptr<Ptr<ChainNode>> out,
                                                     u32 bucket, u32 element) {
        cpu.Put(out, InsertIntoEmpty(cpu, map, bucket, element));
        return out;
    }

    // Inserts the element unless its key is present, without growing the map. Stores the key's node at `out`,
    // and in the byte after it whether the element was inserted.
    static Ptr<Ptr<ChainNode>> InsertUnique(Cpu& cpu, Ptr<HashTable> map, Ptr<Ptr<ChainNode>> out,
                                            u32 element) {
        const From from = E::Caller(0x56F159);
        const auto buckets = map->*HashTable::Buckets;
        const Key key = cpu.Get(Ptr<Key>(element));
        const u32 bucket = BucketOf(key, BucketCount(cpu, from, map));
        const auto first = cpu.Get(Buckets::Entry(cpu, from, buckets, bucket));
        const auto last = cpu.Get(Buckets::Entry(cpu, from, buckets, bucket + 1));
        auto node = first;
        while (node != last && KeyOf(cpu, node) != key) node = Chain::Next(cpu, node);
        const bool inserted = node == last;
        if (first == last) {
            node = InsertIntoEmpty(cpu, map, bucket, element);
        } else if (inserted) {
            // The new node becomes the second one of its bucket, so that the bucket's first node stays.
            const auto before = cpu.Get(Buckets::Entry(cpu, from, buckets, bucket));
            node = Chain::MakeNode(cpu, map, element);
            Chain::LinkAfter(cpu, before, node);
            AddToCount(cpu, map, 1);
        }
        cpu.Put(out, node);
        cpu.W8(out.Address + 4, inserted);
        return out;
    }

    // Distributes all elements over a new number of buckets. Neighbours with equal keys stay together.
    static void Rehash(Cpu& cpu, Ptr<HashTable> map, u32 bucketCount) {
        constexpr u32 getAllocator = 0x1062930, construct = 0x1062934, destroyAllocator = 0x1062938,
                      swap = 0x106293C, destroy = 0x1062940;
        const auto chain = map->*HashTable::Chain;
        const auto buckets = map->*HashTable::Buckets;
        StackFrame frame(cpu, E::Caller(0xD5E048));
        const auto sorted = frame.Local<u32>().template As<ChainNode>();
        const auto newBuckets = frame.Local<u32>(3);
        const auto allocator = frame.Local<u32>();
        const auto zero = frame.Local<u32>();
        cpu.Put(sorted->*ChainNode::Next, {});
        cpu.Put(zero, 0);
        CallImport(cpu, E::Caller(0xD5E08D), getAllocator, buckets, allocator);
        CallImport(cpu, E::Caller(0xD5E0A0), construct, newBuckets, bucketCount + 1, zero, allocator);
        CallImport(cpu, E::Caller(0xD5E0A9), destroyAllocator, allocator);

        while (const auto first = Chain::Next(cpu, chain)) {
            const Key key = KeyOf(cpu, first);
            const u32 bucket = BucketOf(key, bucketCount);
            auto last = first;
            for (auto next = Chain::Next(cpu, last); next && KeyOf(cpu, next) == key;
                 next = Chain::Next(cpu, last))
                last = next;
            u32 shared = bucket;
            const auto before = NodeBefore(cpu, sorted, newBuckets, shared);
            Chain::Splice(cpu, sorted, before, chain, chain, last);
            SetFirstNodes(cpu, newBuckets, shared, bucket, first);
        }
        cpu.Put(chain->*ChainNode::Next, Chain::Next(cpu, sorted));
        cpu.Put(sorted->*ChainNode::Next, {});
        CallImport(cpu, E::Caller(0xD5E2AB), swap, buckets, newBuckets);
        CallImport(cpu, E::Caller(0xD5E2B4), destroy, newBuckets);
        frame.Leave();
    }

    // Adds buckets if the map would exceed its maximum load factor with this number of elements.
    static void Grow(Cpu& cpu, Ptr<HashTable> map, u32 elements) {
        constexpr u32 nextPrime = 0x1062948;
        const double buckets = BucketCount(cpu, E::Caller(0xD5DB27), map);
        const double maxLoad = cpu.Get(map->*HashTable::MaxLoad);
        if (elements / buckets <= maxLoad && LoadFactor(cpu, map) <= maxLoad) return;
        const double most = std::max(elements, cpu.Get(map->*HashTable::Count));
        const auto wanted = static_cast<u32>(Truncated(most / maxLoad));
        Rehash(cpu, map, CallImport<u32>(cpu, E::Caller(0xD5DBCE), nextPrime, Ptr<void>(), wanted));
    }

    // Removes the node after `before`, and returns the one that followed it.
    static Ptr<ChainNode> EraseNext(Cpu& cpu, Ptr<ChainNode> list, Ptr<ChainNode> before) {
        return Chain::EraseBetween(cpu, list, before, Chain::Next(cpu, Chain::Next(cpu, before)));
    }

    // Removes a node. Does nothing if the bucket of its key does not contain it. The number of buckets never
    // shrinks.
    static void Erase(Cpu& cpu, Ptr<HashTable> map, Ptr<ChainNode> node) {
        const From from = E::Caller(0xE6B33A);
        const auto chain = map->*HashTable::Chain;
        const auto buckets = map->*HashTable::Buckets;
        const u32 bucket = BucketOf(KeyOf(cpu, node), BucketCount(cpu, from, map));
        auto before = cpu.Get(Buckets::Entry(cpu, from, buckets, bucket));
        if (before == node) {
            u32 first = bucket;
            before = NodeBefore(cpu, chain, buckets, first);
            SetFirstNodes(cpu, buckets, first, bucket, EraseNext(cpu, chain, before));
        } else {
            const auto last = cpu.Get(Buckets::Entry(cpu, from, buckets, bucket + 1));
            auto next = before;
            while (next != last && next != node) {
                before = next;
                next = Chain::Next(cpu, next);
            }
            if (next == last) return;
            EraseNext(cpu, chain, before);
        }
        AddToCount(cpu, map, -1);
    }
};

}  // namespace Velmora::Exact::X86
