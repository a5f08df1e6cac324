#include "physics/translated/lib/HashTables.h"

#include <algorithm>
#include <cmath>

#include "physics/translated/lib/NodeAllocator.h"
#include "physics/translated/lib/Vectors.h"

namespace Velmora::Exact::X86 {

namespace {

constexpr u32 SizeImport = 0x106294C, ConstEntryImport = 0x1062924, EntryImport = 0x1062950,
              BeginImport = 0x1062944, ConstBeginImport = 0x1062928, AssignImport = 0x106291C,
              SpliceImport = 0x106292C;

Ptr<ChainNode> Next(Cpu& cpu, Ptr<ChainNode> node) { return cpu.Get(node->*ChainNode::Next); }

void LinkAfter(Cpu& cpu, Ptr<ChainNode> position, Ptr<ChainNode> node) {
    cpu.Put(node->*ChainNode::Next, Next(cpu, position));
    cpu.Put(position->*ChainNode::Next, node);
}

void CountOneMore(Cpu& cpu, Ptr<HashTable> table) {
    cpu.Put(table->*HashTable::Count, cpu.Get(table->*HashTable::Count) + 1);
}

}  // namespace

u32 Buckets::Size(Cpu& cpu, From from, Ptr<u32> buckets) {
    return CallImport<u32>(cpu, from, SizeImport, buckets);
}

Ptr<Ptr<ChainNode>> Buckets::Entry(Cpu& cpu, From from, Ptr<u32> buckets, u32 index) {
    return CallImport<Ptr<Ptr<ChainNode>>>(cpu, from, EntryImport, buckets, index);
}

Ptr<Ptr<ChainNode>> Buckets::ConstEntry(Cpu& cpu, From from, Ptr<u32> buckets, u32 index) {
    return CallImport<Ptr<Ptr<ChainNode>>>(cpu, from, ConstEntryImport, buckets, index);
}

Ptr<Ptr<ChainNode>> Buckets::Begin(Cpu& cpu, From from, Ptr<u32> buckets) {
    return CallImport<Ptr<Ptr<ChainNode>>>(cpu, from, BeginImport, buckets);
}

Ptr<ChainNode> FindInTable(Cpu& cpu, Ptr<HashTable> table, u32 key) {
    const auto buckets = table->*HashTable::Buckets;
    const u32 bucket = BucketOf(key, Buckets::Size(cpu, From{0xD5E605}, buckets) - 1);
    auto node = cpu.Get(Buckets::ConstEntry(cpu, From{0xD5E62B}, buckets, bucket));
    const auto last = cpu.Get(Buckets::ConstEntry(cpu, From{0xD5E647}, buckets, bucket + 1));
    while (node != last && cpu.Get(node->*ChainNode::Key) != key) node = Next(cpu, node);
    return node != last ? node : Ptr<ChainNode>();
}

static Ptr<Ptr<ChainNode>> FindEntry(Cpu& cpu, Ptr<HashTable> table, Ptr<Ptr<ChainNode>> out, Ptr<u32> key) {
    cpu.Put(out, FindInTable(cpu, table, cpu.Get(key)));
    return out;
}
ROUTINE(0051A84E, Thiscall, FindEntry)
ROUTINE(00D5E5F0, Thiscall, FindEntry)

Ptr<ChainNode> NodeBefore(Cpu& cpu, Ptr<ChainNode> chain, Ptr<u32> buckets, u32& index) {
    constexpr From from{0xBB50F4};
    const auto begin = CallImport<Ptr<Ptr<ChainNode>>>(cpu, from, ConstBeginImport, buckets);
    const auto position = cpu.Get(begin + index);
    if (position == Next(cpu, chain)) {
        index = 0;
        return chain;
    }
    auto entry = begin + index;
    do entry = entry - 1;
    while (cpu.Get(entry) == position);
    const auto again = CallImport<Ptr<Ptr<ChainNode>>>(cpu, from, ConstBeginImport, buckets);
    index = (entry.Address - again.Address) / 4 + 1;
    auto node = cpu.Get(entry);
    while (Next(cpu, node) != position) node = Next(cpu, node);
    return node;
}

static Ptr<Ptr<ChainNode>> FindNodeBefore(Cpu& cpu, Ptr<Ptr<ChainNode>> out, Ptr<ChainNode> chain,
                                          Ptr<u32> buckets, Ptr<u32> index) {
    u32 bucket = cpu.Get(index);
    cpu.Put(out, NodeBefore(cpu, chain, buckets, bucket));
    cpu.Put(index, bucket);
    return out;
}
ROUTINE(00BB50F4, Cdecl, FindNodeBefore)

static Ptr<Ptr<ChainNode>> FindNodeBeforeIn(Cpu& cpu, Ptr<HashTable> table, Ptr<Ptr<ChainNode>> out,
                                            Ptr<u32> index) {
    return FindNodeBefore(cpu, out, table->*HashTable::Chain, table->*HashTable::Buckets, index);
}
ROUTINE(00BB50CA, Thiscall, FindNodeBeforeIn)

static Ptr<u64> ConstructPairAt(Cpu& cpu, Ptr<u64> pair, Ptr<u64> value) {
    if (pair) cpu.Put(pair, cpu.Get(value));
    return pair;
}
ROUTINE(00655E96, Cdecl, ConstructPairAt)

static Ptr<ChainNode> MakeNodeAfter(Cpu& cpu, Ptr<HashTable> table, Ptr<ChainNode> position, Ptr<u64> value) {
    const Ptr<ChainNode> node(AllocateElements<12>(cpu, table, 1));
    ConstructPairAt(cpu, (node->*ChainNode::Key).As<u64>(), value);
    LinkAfter(cpu, position, node);
    return node;
}

// All buckets that shared the empty run's place now begin with the new node.
static Ptr<ChainNode> InsertIntoEmpty(Cpu& cpu, Ptr<HashTable> table, u32 bucket, Ptr<u64> value) {
    constexpr From from{0x587AAB};
    const auto buckets = table->*HashTable::Buckets;
    u32 first = bucket;
    const auto before = NodeBefore(cpu, table->*HashTable::Chain, buckets, first);
    const auto node = MakeNodeAfter(cpu, table, before, value);
    auto entry = Buckets::Begin(cpu, from, buckets) + first;
    const auto end = Buckets::Begin(cpu, from, buckets) + bucket + 1;
    for (; entry != end; ++entry) cpu.Put(entry, node);
    CountOneMore(cpu, table);
    return cpu.Get(Buckets::Entry(cpu, from, buckets, bucket));
}

static Ptr<Ptr<ChainNode>> InsertIntoEmptyBucket(Cpu& cpu, Ptr<HashTable> table, Ptr<Ptr<ChainNode>> out,
                                                 u32 bucket, Ptr<u64> value) {
    cpu.Put(out, InsertIntoEmpty(cpu, table, bucket, value));
    return out;
}
ROUTINE(00587AAB, Thiscall, InsertIntoEmptyBucket)

// Without growing the table. Gives the node, and whether it is new at the word behind.
static Ptr<Ptr<ChainNode>> InsertUnique(Cpu& cpu, Ptr<HashTable> table, Ptr<Ptr<ChainNode>> out,
                                        Ptr<u64> value) {
    constexpr From from{0x56F159};
    const auto buckets = table->*HashTable::Buckets;
    const u32 key = cpu.Get(value.As<u32>());
    const u32 bucket = BucketOf(key, Buckets::Size(cpu, from, buckets) - 1);
    auto node = cpu.Get(Buckets::Entry(cpu, from, buckets, bucket));
    const auto last = cpu.Get(Buckets::Entry(cpu, from, buckets, bucket + 1));
    bool inserted = true;
    if (node == last) {
        node = InsertIntoEmpty(cpu, table, bucket, value);
    } else {
        while (node != last && cpu.Get(node->*ChainNode::Key) != key) node = Next(cpu, node);
        inserted = node == last;
        if (inserted) {
            // Second in its bucket, so the entry stays.
            node = MakeNodeAfter(cpu, table, cpu.Get(Buckets::Entry(cpu, from, buckets, bucket)), value);
            CountOneMore(cpu, table);
        }
    }
    cpu.Put(out, node);
    cpu.W8(out.Address + 4, inserted);
    return out;
}
ROUTINE(0056F159, Thiscall, InsertUnique)

static void Splice(Cpu& cpu, Ptr<ChainNode>, Ptr<ChainNode> position, Ptr<ChainNode>,
                   Ptr<ChainNode> beforeFirst, Ptr<ChainNode> beforeLast) {
    if (beforeFirst != beforeLast)
        CallImport(cpu, From{0x5505FD}, SpliceImport, Ptr<void>(), position, beforeFirst, beforeLast);
}
ROUTINE(005505FD, Thiscall, Splice)

static void ClearTable(Cpu& cpu, Ptr<HashTable> table) {
    constexpr From from{0x63D4E5};
    constexpr u32 eraseRecords = 0x63D699;
    const auto chain = table->*HashTable::Chain;
    const auto buckets = table->*HashTable::Buckets;
    CallAddress(cpu, from, eraseRecords, chain, chain, u32{0});
    Frame frame(cpu, from);
    const auto zero = frame.Local<u32>();
    cpu.Put(zero, 0);
    CallImport(cpu, from, AssignImport, buckets, Buckets::Size(cpu, from, buckets), zero);
    frame.Leave();
    cpu.Put(table->*HashTable::Count, 0);
}
ROUTINE(0063D4E5, Thiscall, ClearTable)

double LoadFactor(Cpu& cpu, Ptr<HashTable> table) {
    const u32 buckets = Buckets::Size(cpu, From{0x842674}, table->*HashTable::Buckets) - 1;
    return F32(cpu.Get(table->*HashTable::Count)) / static_cast<double>(buckets);
}
ROUTINE(00842674, Thiscall, LoadFactor)

// Spreads all elements over so many buckets; runs of equal keys stay together.
static void Rehash(Cpu& cpu, Ptr<HashTable> table, u32 bucketCount) {
    constexpr u32 getAllocator = 0x1062930, construct = 0x1062934, destroyAllocator = 0x1062938,
                  swap = 0x106293C, destroy = 0x1062940;
    const auto chain = table->*HashTable::Chain;
    const auto buckets = table->*HashTable::Buckets;
    Frame frame(cpu, From{0xD5E048});
    const auto sorted = frame.Local<u32>().As<ChainNode>();
    const auto newBuckets = frame.Local<u32>(3);
    const auto allocator = frame.Local<u32>();
    const auto zero = frame.Local<u32>();
    cpu.Put(sorted->*ChainNode::Next, {});
    cpu.Put(zero, 0);
    CallImport(cpu, From{0xD5E08D}, getAllocator, buckets, allocator);
    CallImport(cpu, From{0xD5E0A0}, construct, newBuckets, bucketCount + 1, zero, allocator);
    CallImport(cpu, From{0xD5E0A9}, destroyAllocator, allocator);

    while (const auto first = Next(cpu, chain)) {
        const u32 key = cpu.Get(first->*ChainNode::Key), bucket = BucketOf(key, bucketCount);
        auto last = first;
        for (auto next = Next(cpu, last); next && cpu.Get(next->*ChainNode::Key) == key;
             next = Next(cpu, last))
            last = next;
        u32 shared = bucket;
        const auto before = NodeBefore(cpu, sorted, newBuckets, shared);
        Splice(cpu, sorted, before, chain, chain, last);
        auto entry = Buckets::Begin(cpu, From{0xD5E20B}, newBuckets) + shared;
        const auto end = Buckets::Begin(cpu, From{0xD5E221}, newBuckets) + bucket + 1;
        for (; entry != end; ++entry) cpu.Put(entry, first);
    }
    cpu.Put(chain->*ChainNode::Next, Next(cpu, sorted));
    cpu.Put(sorted->*ChainNode::Next, {});
    CallImport(cpu, From{0xD5E2AB}, swap, buckets, newBuckets);
    CallImport(cpu, From{0xD5E2B4}, destroy, newBuckets);
    EraseAfter(cpu, sorted, sorted, {});
    frame.Leave();
}
ROUTINE(00D5E048, Thiscall, Rehash)

// Makes room for so many elements under the greatest load.
static void GrowTable(Cpu& cpu, Ptr<HashTable> table, u32 elements) {
    constexpr u32 nextPrime = 0x1062948;
    const double buckets = Buckets::Size(cpu, From{0xD5DB27}, table->*HashTable::Buckets) - 1;
    const double maxLoad = cpu.Get(table->*HashTable::MaxLoad);
    if (elements / buckets <= maxLoad && LoadFactor(cpu, table) <= maxLoad) return;
    const double most = std::max(elements, cpu.Get(table->*HashTable::Count));
    const auto wanted = static_cast<u32>(ToI64(std::trunc(most / maxLoad)));
    Rehash(cpu, table, CallImport<u32>(cpu, From{0xD5DBCE}, nextPrime, Ptr<void>(), wanted));
}
ROUTINE(00D5DB12, Thiscall, GrowTable)

// Gives the address of the stored key and value.
static Ptr<u32> InsertPair(Cpu& cpu, Ptr<HashTable> table, Ptr<u64> value) {
    GrowTable(cpu, table, cpu.Get(table->*HashTable::Count) + 1);
    Frame frame(cpu, From{0xF0EF00});
    const auto result = frame.Local<u32>(2).As<Ptr<ChainNode>>();
    const auto node = cpu.Get(InsertUnique(cpu, table, result, value));
    frame.Leave();
    return node->*ChainNode::Key;
}
ROUTINE(00F0EF00, Thiscall, InsertPair)

Ptr<u32> FindOrInsert(Cpu& cpu, Ptr<HashTable> table, Ptr<u32> key) {
    if (const auto node = FindInTable(cpu, table, cpu.Get(key))) return node->*ChainNode::Mapped;
    Frame frame(cpu, From{0x51A798});
    const auto pair = frame.Local<u64>();
    cpu.Put(pair, cpu.Get(key));
    const auto stored = InsertPair(cpu, table, pair);
    frame.Leave();
    return stored + 1;
}
ROUTINE(0051A798, Thiscall, FindOrInsert)

}  // namespace Velmora::Exact::X86
