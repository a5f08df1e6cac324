// The PC program's hash maps. All elements are in one singly linked list, those of a bucket next to each
// other, and a vector holds the first node of each bucket. The functions of that vector are imported.
//
// This file also declares the functions of the most common map, from words to words. HashMap.h has the
// functions for other kinds.
#pragma once

#include "physics/translated/lib/Lists.h"

namespace Velmora::Exact::X86 {

struct HashTable {
    static constexpr Field<HashTable, ChainNode> Chain{4};  // the node before the first element
    // The vector of first nodes. An empty bucket has the first node of the next bucket that is not empty. One
    // more entry marks the end of the last bucket.
    static constexpr Field<HashTable, u32> Buckets{8};
    static constexpr Field<HashTable, u32> Count{20};
    static constexpr Field<HashTable, F32> MaxLoad{24};
};

// Calls the imported functions of the vector HashTable::Buckets.
namespace Buckets {
// The number of entries. The number of buckets is one less.
u32 Size(Cpu& cpu, From from, Ptr<u32> buckets);
// Entry and ConstEntry return the address of an entry. The PC program imports one function for each.
Ptr<Ptr<ChainNode>> Entry(Cpu& cpu, From from, Ptr<u32> buckets, u32 index);
Ptr<Ptr<ChainNode>> ConstEntry(Cpu& cpu, From from, Ptr<u32> buckets, u32 index);
Ptr<Ptr<ChainNode>> Begin(Cpu& cpu, From from, Ptr<u32> buckets);
}  // namespace Buckets

// The bucket of a key. Returns the key itself if there are no buckets.
constexpr u32 BucketOf(u32 key, u32 buckets) { return buckets ? key % buckets : key; }

// Returns the node with this key, or null.
Ptr<ChainNode> FindInTable(Cpu& cpu, Ptr<HashTable> table, u32 key);
// Returns the address of the key's value. A new key gets the value 0.
Ptr<u32> FindOrInsertInTable(Cpu& cpu, Ptr<HashTable> table, Ptr<u32> key);
// The average number of elements in a bucket.
double LoadFactor(Cpu& cpu, Ptr<HashTable> table);
// Returns the node before the first node of bucket `index`. Lowers `index` to the first of the buckets that
// have the same first node.
Ptr<ChainNode> NodeBefore(Cpu& cpu, Ptr<ChainNode> chain, Ptr<u32> buckets, u32& index);

}  // namespace Velmora::Exact::X86
