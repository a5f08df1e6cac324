#include "physics/translated/lib/Lists.h"

#include "physics/translated/lib/NodeAllocator.h"
#include "physics/translated/lib/Vectors.h"

namespace Velmora::Exact::X86 {

static u32 DestroyHandle(Cpu& cpu, Ptr<Handle> handle) {
    HandleElement::Destroy(cpu, handle.Address);
    return 0;
}
ROUTINE(00DC09F9, Cdecl, DestroyHandle)

static u32 DestroySecondHandle(Cpu& cpu, Ptr<Handle> pair) { return DestroyHandle(cpu, pair + 1); }
ROUTINE(004E7F72, Cdecl, DestroySecondHandle)

void ClearList(Cpu& cpu, Ptr<ListNode> list) {
    cpu.Put(list->*ListNode::Next, list);
    cpu.Put(list->*ListNode::Prev, list);
}
ROUTINE(004CD068, Thiscall, ClearList)

void ClearHandleList(Cpu& cpu, Ptr<ListNode> list) {
    for (auto node = cpu.Get(list->*ListNode::Next); node != list;) {
        const auto next = cpu.Get(node->*ListNode::Next);
        DestroyHandle(cpu, (node->*ListNode::Value).As<Handle>());
        node = next;
    }
    ClearList(cpu, list);
}
ROUTINE(004E3AFC, Thiscall, ClearHandleList)

Ptr<ListNode> EraseHandleNode(Cpu& cpu, Ptr<ListNode> node) {
    const auto next = cpu.Get(node->*ListNode::Next), previous = cpu.Get(node->*ListNode::Prev);
    cpu.Put(previous->*ListNode::Next, next);
    cpu.Put(next->*ListNode::Prev, previous);
    DestroyHandle(cpu, (node->*ListNode::Value).As<Handle>());
    return next;
}

static Ptr<Ptr<ListNode>> EraseNode(Cpu& cpu, Ptr<ListNode>, Ptr<Ptr<ListNode>> out, Ptr<ListNode> node) {
    cpu.Put(out, EraseHandleNode(cpu, node));
    return out;
}
ROUTINE(00A7500E, Thiscall, EraseNode)

static Ptr<ListNode> Link(Cpu& cpu, Ptr<ListNode> node, Ptr<ListNode> position) {
    const auto previous = cpu.Get(position->*ListNode::Prev);
    cpu.Put(node->*ListNode::Next, position);
    cpu.Put(node->*ListNode::Prev, previous);
    cpu.Put(previous->*ListNode::Next, node);
    cpu.Put(position->*ListNode::Prev, node);
    return node;
}

static Ptr<ListNode> LinkBefore(Cpu& cpu, Ptr<ListNode> list, Ptr<ListNode> position, Ptr<u32> value) {
    const Ptr<ListNode> node(AllocateElements<12>(cpu, list, 1));
    cpu.Put(node->*ListNode::Value, cpu.Get(value));
    return Link(cpu, node, position);
}

static Ptr<Ptr<ListNode>> InsertNode(Cpu& cpu, Ptr<ListNode> list, Ptr<Ptr<ListNode>> out,
                                     Ptr<ListNode> position, Ptr<u32> value) {
    cpu.Put(out, LinkBefore(cpu, list, position, value));
    return out;
}
ROUTINE(005B6045, Thiscall, InsertNode)

void AppendToList(Cpu& cpu, Ptr<ListNode> list, Ptr<u32> value) { LinkBefore(cpu, list, list, value); }
ROUTINE(005B5E4D, Thiscall, AppendToList)

static Ptr<Ptr<ListNode>> FindInList(Cpu& cpu, Ptr<Ptr<ListNode>> out, Ptr<ListNode> first,
                                     Ptr<ListNode> last, Ptr<u32> value) {
    while (first != last && cpu.Get(first->*ListNode::Value) != cpu.Get(value))
        first = cpu.Get(first->*ListNode::Next);
    cpu.Put(out, first);
    return out;
}
ROUTINE(005B7414, Cdecl, FindInList)
ROUTINE(00EA75CE, Cdecl, FindInList)

static u32 ListDistance(Cpu& cpu, Ptr<Ptr<ListNode>> first, Ptr<Ptr<ListNode>> last, u32 /*tag*/) {
    u32 count = 0;
    for (auto node = cpu.Get(first); node != cpu.Get(last); node = cpu.Get(node->*ListNode::Next)) ++count;
    return count;
}
ROUTINE(00E68198, Cdecl, ListDistance)

// Not yet linked.
static Ptr<ListNode> MakeHandleNode(Cpu& cpu, Ptr<ListNode> list, Ptr<Handle> handle) {
    const Ptr<ListNode> node(AllocateElements<12>(cpu, list, 1));
    CopyHandle(cpu, (node->*ListNode::Value).As<Handle>(), handle);
    return node;
}
ROUTINE(0072717C, Thiscall, MakeHandleNode)

Ptr<ListNode> AppendHandleToList(Cpu& cpu, Ptr<ListNode> list, Ptr<Handle> handle) {
    return Link(cpu, MakeHandleNode(cpu, list, handle), list);
}
ROUTINE(00EA05FF, Thiscall, AppendHandleToList)

Ptr<ChainNode> EraseAfter(Cpu& cpu, Ptr<void>, Ptr<ChainNode> before, Ptr<ChainNode> last) {
    cpu.Put(before->*ChainNode::Next, last);
    return last;
}
ROUTINE(0051A957, Thiscall, EraseAfter)

namespace {

// The value of a registry entry behind its key: a handle, a word, and two vectors.
struct RegistryRecord {
    static constexpr Field<RegistryRecord, Handle> Object{0};
    static constexpr Field<RegistryRecord, RawVector> Poses{8};
    static constexpr Field<RegistryRecord, RawVector> Words{20};
};

}  // namespace

static void DestroyRecord(Cpu& cpu, Ptr<RegistryRecord> record) {
    Destroy<WordElement>(cpu, record->*RegistryRecord::Words);
    Destroy<PoseElement>(cpu, record->*RegistryRecord::Poses);
    ReleaseReference(cpu, From{0x63D7FC}, cpu.Get(record->*RegistryRecord::Object));
}
ROUTINE(0063D7FC, Thiscall, DestroyRecord)

static u32 DestroyRecordEntry(Cpu& cpu, Ptr<u32> entry) {
    DestroyRecord(cpu, (entry + 1).As<RegistryRecord>());
    return 0;
}
ROUTINE(0063D777, Cdecl, DestroyRecordEntry)

static Ptr<ChainNode> EraseRecordsAfter(Cpu& cpu, Ptr<void>, Ptr<ChainNode> before, Ptr<ChainNode> last) {
    for (auto node = cpu.Get(before->*ChainNode::Next); node != last;) {
        const auto next = cpu.Get(node->*ChainNode::Next);
        DestroyRecordEntry(cpu, node->*ChainNode::Key);
        node = next;
    }
    cpu.Put(before->*ChainNode::Next, last);
    return last;
}
ROUTINE(0063D699, Thiscall, EraseRecordsAfter)

static Ptr<ChainNode> MakeChainNode(Cpu& cpu, Ptr<void> list, Ptr<u64> keyAndValue) {
    const Ptr<ChainNode> node(AllocateElements<12>(cpu, list, 1));
    cpu.Put((node->*ChainNode::Key).As<u64>(), cpu.Get(keyAndValue));
    return node;
}
ROUTINE(0053C249, Thiscall, MakeChainNode)

// Copies keep the order of the source.
static void InsertCopiesAfter(Cpu& cpu, Ptr<ChainNode> list, Ptr<ChainNode> position, Ptr<ChainNode> first,
                              Ptr<ChainNode> last) {
    for (; first != last; first = cpu.Get(first->*ChainNode::Next)) {
        const auto node = MakeChainNode(cpu, list, (first->*ChainNode::Key).As<u64>());
        cpu.Put(node->*ChainNode::Next, cpu.Get(position->*ChainNode::Next));
        cpu.Put(position->*ChainNode::Next, node);
        position = node;
    }
}
ROUTINE(005BAABD, Thiscall, InsertCopiesAfter)

static Ptr<ChainNode> ConstructFromRange(Cpu& cpu, Ptr<ChainNode> list, Ptr<ChainNode> first,
                                         Ptr<ChainNode> last, u32, u32) {
    cpu.Put(list->*ChainNode::Next, {});
    InsertCopiesAfter(cpu, list, list, first, last);
    return list;
}
ROUTINE(005BAA62, Thiscall, ConstructFromRange)

static Ptr<ChainNode> ConstructChain(Cpu& cpu, Ptr<ChainNode> list, u32) {
    cpu.Put(list->*ChainNode::Next, {});
    return list;
}
ROUTINE(00DA1CF6, Thiscall, ConstructChain)

// An allocator has no contents to copy.
static u32 CopyAllocator(Cpu&, Ptr<void>, u32 out) { return out; }
ROUTINE(00DA343E, Thiscall, CopyAllocator)

// Moves all nodes of another list behind the position.
static void SpliceAll(Cpu& cpu, Ptr<ChainNode>, Ptr<ChainNode> position, Ptr<ChainNode> other) {
    constexpr u32 spliceAfter = 0x10629C4;
    CallImport(cpu, From{0xD5E7FB}, spliceAfter, Ptr<void>(), position, other);
}
ROUTINE(00D5E7DA, Thiscall, SpliceAll)

static void InsertRange(Cpu& cpu, Ptr<ChainNode> list, Ptr<ChainNode> position, Ptr<ChainNode> first,
                        Ptr<ChainNode> last, u32) {
    Frame frame(cpu, From{0xD5E777});
    const auto copies = frame.Local<u32>().As<ChainNode>();
    ConstructFromRange(cpu, copies, first, last, 0, 0);
    SpliceAll(cpu, list, position, copies);
    EraseAfter(cpu, copies, copies, {});
    frame.Leave();
}
ROUTINE(00D5E777, Thiscall, InsertRange)

static void InsertRangeShort(Cpu& cpu, Ptr<ChainNode> list, Ptr<ChainNode> position, Ptr<ChainNode> first,
                             Ptr<ChainNode> last) {
    InsertRange(cpu, list, position, first, last, 0);
}
ROUTINE(00D5E72F, Thiscall, InsertRangeShort)
ROUTINE(00D5E6F3, Thiscall, InsertRange)

}  // namespace Velmora::Exact::X86
