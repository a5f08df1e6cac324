/*
 * Serves hash maps from words to words that lie in emulated memory, and ties these functions to
 * addresses and calling conventions of the PC program. WordPair gives the HashMap and ChainOf
 * templates the element's size and its copy and destroy steps. An insertion by key looks the key
 * up first, then lets the table grow, and only then asks the map to store the pair. NodeBefore and
 * LoadFactor work from the bucket vector, whose entries point into the single chain of nodes.
 */
#include "physics/translated/lib/HashMap.h"

namespace Velmora::Exact::X86 {

namespace {

constexpr u32 SizeImport = 0x106294C, ConstEntryImport = 0x1062924, EntryImport = 0x1062950,
              BeginImport = 0x1062944, ConstBeginImport = 0x1062928;

// The element of a map from words to words.
struct WordPair {
    using Key = u32;
    // 4 bytes for the link to the next node, then 8 for the key and the value.
    static constexpr u32 NodeSize = 12;
    static constexpr From Caller(u32 address) { return {address}; }
    // The key and the value are neighbouring words, so one 8-byte copy moves both.
    static void Copy(Cpu& cpu, u32 to, u32 from) { cpu.Put(Ptr<u64>(to), cpu.Get(Ptr<u64>(from))); }
    static void Destroy(Cpu&, u32) {}
};
using WordMap = HashMap<WordPair>;
using WordChain = ChainOf<WordPair>;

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

Ptr<ChainNode> NodeBefore(Cpu& cpu, Ptr<ChainNode> chain, Ptr<u32> buckets, u32& index) {
    constexpr From from{0xBB50F4};
    const auto begin = CallImport<Ptr<Ptr<ChainNode>>>(cpu, from, ConstBeginImport, buckets);
    const auto position = cpu.Get(begin + index);
    // No element precedes the chain's first node, so the chain object itself is the answer.
    // Buckets 0 to `index` all share that first node, which makes 0 the lowest index.
    if (position == WordChain::Next(cpu, chain)) {
        index = 0;
        return chain;
    }
    auto entry = begin + index;
    // Steps back over the buckets that share this first node. Entry 0 holds the chain's first
    // node, which differs from `position` after the check above, so the loop stops there at the
    // latest.
    do entry = entry - 1;
    while (cpu.Get(entry) == position);
    const auto again = CallImport<Ptr<Ptr<ChainNode>>>(cpu, from, ConstBeginImport, buckets);
    // An entry takes 4 bytes, and the scan stopped one entry below the wanted bucket. With entries
    // A, B, B, B and index 3, it stops at entry 0, so the index becomes 1.
    index = (entry.Address - again.Address) / 4 + 1;
    // The nodes have no backward links, so the walk goes forward from the nearest earlier entry
    // with a different node. In the example it starts at A and ends at the last node before B.
    auto node = cpu.Get(entry);
    while (WordChain::Next(cpu, node) != position) node = WordChain::Next(cpu, node);
    return node;
}

// NodeBefore in the form that the PC program calls: stores the node at `out`, and reads and changes the index
// at address `index`.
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

double LoadFactor(Cpu& cpu, Ptr<HashTable> table) {
    // The last entry is not a bucket: 9 entries and 4 elements give 4 / 8 = 0.5.
    const u32 buckets = Buckets::Size(cpu, From{0x842674}, table->*HashTable::Buckets) - 1;
    return F32(cpu.Get(table->*HashTable::Count)) / static_cast<double>(buckets);
}
ROUTINE(00842674, Thiscall, LoadFactor)

static u32 ConstructPairAt(Cpu& cpu, u32 pair, u32 value) {
    // A null destination skips the copy and comes back as null.
    if (pair) WordPair::Copy(cpu, pair, value);
    return pair;
}
ROUTINE(00655E96, Cdecl, ConstructPairAt)

Ptr<ChainNode> FindInTable(Cpu& cpu, Ptr<HashTable> table, u32 key) { return WordMap::Find(cpu, table, key); }
ROUTINE(0051A84E, Thiscall, WordMap::FindInto)
ROUTINE(00D5E5F0, Thiscall, WordMap::FindInto)
ROUTINE(00587AAB, Thiscall, WordMap::InsertIntoEmptyBucket)
ROUTINE(0056F159, Thiscall, WordMap::InsertUnique)
ROUTINE(00D5E048, Thiscall, WordMap::Rehash)
ROUTINE(00D5DB12, Thiscall, WordMap::Grow)

// Inserts the key and value at address `pair` unless the key is present. Returns the address of the pair in
// the map.
static Ptr<u32> InsertPair(Cpu& cpu, Ptr<HashTable> table, u32 pair) {
    // Growth comes before the insertion and allows for one more element, even if the key turns out
    // to be present.
    WordMap::Grow(cpu, table, cpu.Get(table->*HashTable::Count) + 1);
    StackFrame frame(cpu, From{0xF0EF00});
    const auto result = frame.Local<u32>(2).As<Ptr<ChainNode>>();
    const auto node = cpu.Get(WordMap::InsertUnique(cpu, table, result, pair));
    frame.Leave();
    return node->*ChainNode::Key;
}
ROUTINE(00F0EF00, Thiscall, InsertPair)

Ptr<u32> FindOrInsertInTable(Cpu& cpu, Ptr<HashTable> table, Ptr<u32> key) {
    // A key that is present returns here, so the table neither grows nor changes.
    if (const auto node = FindInTable(cpu, table, cpu.Get(key))) return node->*ChainNode::Value;
    StackFrame frame(cpu, From{0x51A798});
    const auto pair = frame.Local<u64>();
    // The 32-bit key widens to 64 bits, which fills the low word with the key and the high word
    // with 0. Key 7 becomes the pair 7, 0, and that 0 is the new value.
    cpu.Put(pair, cpu.Get(key));
    const auto stored = InsertPair(cpu, table, pair.Address);
    frame.Leave();
    // InsertPair returns the address of the key, and the value is the next word.
    return stored + 1;
}
ROUTINE(0051A798, Thiscall, FindOrInsertInTable)

static Ptr<ChainNode> ConstructChain(Cpu& cpu, Ptr<ChainNode> list, u32 /*allocator*/) {
    cpu.Put(list->*ChainNode::Next, {});
    return list;
}
ROUTINE(00DA1CF6, Thiscall, ConstructChain)

// Stores the iterator that marks the end of any list: null.
static Ptr<u32> EndOfChain(Cpu& cpu, Ptr<void>, Ptr<u32> out) {
    cpu.Put(out, 0);
    return out;
}
ROUTINE(00DA85EF, Thiscall, EndOfChain)

// Copies an allocator. It has no contents, so nothing is stored.
static u32 CopyAllocator(Cpu&, Ptr<void>, u32 out) { return out; }
ROUTINE(00DA343E, Thiscall, CopyAllocator)

static Ptr<ChainNode> ConstructFromRange(Cpu& cpu, Ptr<ChainNode> list, Ptr<ChainNode> first,
                                         Ptr<ChainNode> last, u32 allocator, u32 /*tag*/) {
    return WordChain::ConstructFromRange(cpu, list, first, last, allocator);
}
ROUTINE(005BAA62, Thiscall, ConstructFromRange)
ROUTINE(0051A957, Thiscall, WordChain::EraseBetween)
ROUTINE(0053C249, Thiscall, WordChain::MakeNode)
ROUTINE(005BAABD, Thiscall, WordChain::InsertCopies)
ROUTINE(00D5E7DA, Thiscall, WordChain::SpliceAll)
ROUTINE(00D5E72F, Thiscall, WordChain::InsertRange)
ROUTINE(00D5E777, Thiscall, WordChain::InsertTaggedRange)
ROUTINE(00D5E6F3, Thiscall, WordChain::InsertTaggedRange)
ROUTINE(005505FD, Thiscall, WordChain::Splice)

}  // namespace Velmora::Exact::X86
