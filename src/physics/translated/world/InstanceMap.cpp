// The registry's hash map from the id of a model to its InstanceEntry.
#include "physics/translated/lib/HashMap.h"
#include "physics/translated/lib/Vectors.h"
#include "physics/translated/world/ObjectRegistry.h"

namespace Velmora::Exact::X86 {

namespace {

// Describes the elements of the map for HashMap: the id of a model, followed by its entry.
struct InstancePair {
    using Key = u16;
    // The same element size is given to AllocateElements<40> below, so the two must change
    // together.
    static constexpr u32 NodeSize = 40;
    static constexpr From Caller(u32) { return {0xE6B0A0}; }

    // The key takes two bytes, but the entry starts at offset 4: for a pair at 1000, the key is at
    // 1000 and the entry at 1004. Copy leaves the two bytes between them unwritten.
    static Ptr<InstanceEntry> EntryOf(u32 pair) { return Ptr<InstanceEntry>(pair + 4); }
    static void Copy(Cpu& cpu, u32 to, u32 from) {
        cpu.W16(to, cpu.R16(from));
        CopyEntry(cpu, EntryOf(to), EntryOf(from));
    }
    static void Destroy(Cpu& cpu, u32 pair) { DestroyEntry(cpu, EntryOf(pair)); }
};
using Map = HashMap<InstancePair>;
using Chain = ChainOf<InstancePair>;

}  // namespace

// Treats `entry` as raw memory. A renderer that it already holds would be overwritten without a
// release, so an entry in use has to go through DestroyEntry first.
Ptr<InstanceEntry> CopyEntry(Cpu& cpu, Ptr<InstanceEntry> entry, Ptr<InstanceEntry> from) {
    const auto renderer = cpu.Get(from->*InstanceEntry::Renderer);
    cpu.Put(entry->*InstanceEntry::Renderer, renderer);
    // The copy holds its own reference, which DestroyEntry gives back.
    AddReference(cpu, renderer.As<RefCounted>());
    cpu.Put(entry->*InstanceEntry::Uses, cpu.Get(from->*InstanceEntry::Uses));
    CopyVector<PoseElement>(cpu, Raw(entry->*InstanceEntry::Matrices), Raw(from->*InstanceEntry::Matrices));
    CopyVector<WordElement>(cpu, Raw(entry->*InstanceEntry::Fades), Raw(from->*InstanceEntry::Fades));
    return entry;
}
ROUTINE(00E6ADE9, Thiscall, CopyEntry)

void DestroyEntry(Cpu& cpu, Ptr<InstanceEntry> entry) {
    // Undoes CopyEntry in reverse order. The fields are not reset here, so an entry must be
    // destroyed only once.
    Destroy<WordElement>(cpu, Raw(entry->*InstanceEntry::Fades));
    Destroy<PoseElement>(cpu, Raw(entry->*InstanceEntry::Matrices));
    ReleaseReference(cpu, From{0x63D7FC}, cpu.Get((entry->*InstanceEntry::Renderer).As<Handle>()));
}
ROUTINE(0063D7FC, Thiscall, DestroyEntry)

static u32 DestroyPair(Cpu& cpu, u32 pair) {
    InstancePair::Destroy(cpu, pair);
    return 0;
}
ROUTINE(0063D777, Cdecl, DestroyPair)

static u32 CopyPair(Cpu& cpu, u32 to, u32 from) {
    // If `to` is null, nothing is copied and null is returned.
    if (to) InstancePair::Copy(cpu, to, from);
    return to;
}
ROUTINE(00E6BA86, Cdecl, CopyPair)

ROUTINE(0063D699, Thiscall, Chain::EraseBetween)
ROUTINE(00E6BAC4, Thiscall, Chain::Splice)
ROUTINE(00E6BCDA, Thiscall, Chain::InsertRange)
ROUTINE(00E6BD16, Thiscall, Chain::InsertRange)
ROUTINE(00E6BD5E, Thiscall, Chain::InsertTaggedRange)
ROUTINE(00E6BE2F, Thiscall, Chain::ConstructFromRange)
ROUTINE(00E6BDC1, Thiscall, Chain::SpliceAll)
ROUTINE(00E6BE8A, Thiscall, Chain::InsertCopies)
ROUTINE(00E6BF30, Thiscall, Chain::MakeNode)
ROUTINE(00E6BF88, Thiscall, AllocateElements<40>)

ROUTINE(00E6BBD8, Thiscall, Map::FindInto)
ROUTINE(00E6B0A0, Thiscall, Map::InsertUnique)
ROUTINE(00E6B6EF, Thiscall, Map::InsertIntoEmptyBucket)
ROUTINE(00E6B5D3, Thiscall, Map::Grow)
ROUTINE(00E6B80E, Thiscall, Map::Rehash)
ROUTINE(00E6ADC2, Thiscall, Map::Erase)
ROUTINE(00E6B33A, Thiscall, Map::Erase)
ROUTINE(00E6B6A2, Thiscall, Map::EraseNext)

static void ClearMap(Cpu& cpu, Ptr<HashTable> map) {
    constexpr From from{0x63D4E5};
    constexpr u32 assign = 0x106291C;
    const auto chain = map->*HashTable::Chain;
    const auto buckets = map->*HashTable::Buckets;
    Chain::EraseBetween(cpu, chain, chain, {});
    StackFrame frame(cpu, from);
    const auto zero = frame.Local<u32>();
    cpu.Put(zero, 0);
    // The buckets refer to nodes that were just erased, so each is overwritten with zero. Their
    // number stays the same, because the current size is passed as the new one. The zero is passed
    // by address and therefore needs a place in the frame.
    CallImport(cpu, from, assign, buckets, Buckets::Size(cpu, from, buckets), zero);
    frame.Leave();
    cpu.Put(map->*HashTable::Count, 0);
}
ROUTINE(0063D4E5, Thiscall, ClearMap)

void ClearInstances(Cpu& cpu, Ptr<ObjectRegistry> registry) {
    ClearMap(cpu, registry->*ObjectRegistry::Instances);
}

// The result is null if the model has no entry. No reference is added for the caller.
Ptr<InstanceNode> FindInstances(Cpu& cpu, Ptr<ObjectRegistry> registry, u16 model) {
    return Ptr<InstanceNode>(Map::Find(cpu, registry->*ObjectRegistry::Instances, model).Address);
}

void AddInstances(Cpu& cpu, Ptr<ObjectRegistry> registry, u16 model, Ptr<InstanceEntry> entry) {
    const auto map = registry->*ObjectRegistry::Instances;
    StackFrame frame(cpu, From{0xE6A9BB});
    // One word for the key and its padding, then the entry, to match EntryOf.
    const u32 pair = frame.Local<u32>(1 + InstanceEntry::Size / 4).Address;
    const auto inserted = frame.Local<u64>().As<Ptr<ChainNode>>();
    cpu.W16(pair, model);
    CopyEntry(cpu, InstancePair::EntryOf(pair), entry);
    // Passes the count that the map will have after the insertion, such as 8 if it holds 7 entries
    // now.
    Map::Grow(cpu, map, cpu.Get(map->*HashTable::Count) + 1);
    Map::InsertUnique(cpu, map, inserted, pair);
    // Gives back the reference that CopyEntry added for the temporary pair. The caller still has
    // to destroy its own `entry`, as AddModel does.
    InstancePair::Destroy(cpu, pair);
    frame.Leave();
}

// `node` must come from FindInstances for the same registry, and must not be used afterwards.
void EraseInstances(Cpu& cpu, Ptr<ObjectRegistry> registry, Ptr<InstanceNode> node) {
    Map::Erase(cpu, registry->*ObjectRegistry::Instances, node.As<ChainNode>());
}

}  // namespace Velmora::Exact::X86
