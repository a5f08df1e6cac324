// The PC program's hash maps: all elements in one chain, and a vector that marks where the run of each bucket
// begins. The vector's own functions are imported.
#pragma once

#include "physics/translated/lib/Lists.h"

namespace Velmora::Exact::X86 {

struct HashTable {
    static constexpr Field<HashTable, ChainNode> Chain{4};
    // A vector of node addresses, one more than there are buckets.
    static constexpr Field<HashTable, u32> Buckets{8};
    static constexpr Field<HashTable, u32> Count{20};
    static constexpr Field<HashTable, F32> MaxLoad{24};
};

// The functions of the bucket vector, as imports.
namespace Buckets {
// Entries; there is one bucket less.
u32 Size(Cpu& cpu, From from, Ptr<u32> buckets);
Ptr<Ptr<ChainNode>> Entry(Cpu& cpu, From from, Ptr<u32> buckets, u32 index);
Ptr<Ptr<ChainNode>> ConstEntry(Cpu& cpu, From from, Ptr<u32> buckets, u32 index);
Ptr<Ptr<ChainNode>> Begin(Cpu& cpu, From from, Ptr<u32> buckets);
}  // namespace Buckets

// The bucket of a key; the key itself where there is no bucket.
constexpr u32 BucketOf(u32 key, u32 buckets) { return buckets ? key % buckets : key; }

// The key's node, or null.
Ptr<ChainNode> FindInTable(Cpu& cpu, Ptr<HashTable> table, u32 key);
// The place of the key's value; a new key gets the value 0.
Ptr<u32> FindOrInsertInTable(Cpu& cpu, Ptr<HashTable> table, Ptr<u32> key);
double LoadFactor(Cpu& cpu, Ptr<HashTable> table);
// The node before a bucket's run. The index goes down to the first bucket that shares the run's place.
Ptr<ChainNode> NodeBefore(Cpu& cpu, Ptr<ChainNode> chain, Ptr<u32> buckets, u32& index);

}  // namespace Velmora::Exact::X86
