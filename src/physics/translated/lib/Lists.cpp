/*
 * Handles doubly linked lists in emulated memory, whose elements are plain words or handles. Each
 * list is a ring through the list object, so the ends need no special case: inserting before the
 * list object appends, and a walk ends when it comes back to it. Link and Unlink change the ring,
 * and the other functions add allocation and the copying or destroying of handles around them.
 * Removed nodes are not freed.
 */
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
// `pair` addresses two handles in a row, and only the second is destroyed.
ROUTINE(004E7F72, Cdecl, DestroySecondHandle)

void ClearList(Cpu& cpu, Ptr<ListNode> list) {
    // An empty list points to itself both ways. Nodes that were in it are dropped without a visit,
    // so a list of handles needs ClearHandleList instead.
    cpu.Put(list->*ListNode::Next, list);
    cpu.Put(list->*ListNode::Prev, list);
}
ROUTINE(004CD068, Thiscall, ClearList)

void ClearHandleList(Cpu& cpu, Ptr<ListNode> list) {
    for (auto node = cpu.Get(list->*ListNode::Next); node != list;) {
        // The link is read before the handle is destroyed, so the walk does not need the node
        // afterwards.
        const auto next = cpu.Get(node->*ListNode::Next);
        DestroyHandle(cpu, (node->*ListNode::Value).As<Handle>());
        node = next;
    }
    ClearList(cpu, list);
}
ROUTINE(004E3AFC, Thiscall, ClearHandleList)

Ptr<ListNode> Unlink(Cpu& cpu, Ptr<ListNode> node) {
    const auto next = cpu.Get(node->*ListNode::Next);
    const auto previous = cpu.Get(node->*ListNode::Prev);
    // Only the neighbours change; the node keeps its old links. If it was the only node, both
    // neighbours are the list object, which then points to itself again.
    cpu.Put(previous->*ListNode::Next, next);
    cpu.Put(next->*ListNode::Prev, previous);
    return next;
}

Ptr<ListNode> EraseHandleNode(Cpu& cpu, Ptr<ListNode> node) {
    const auto next = Unlink(cpu, node);
    DestroyHandle(cpu, (node->*ListNode::Value).As<Handle>());
    return next;
}

// Removes a node with the function Remove, and stores the next node at `out`.
template <auto* Remove>
static Ptr<Ptr<ListNode>> EraseNode(Cpu& cpu, Ptr<ListNode>, Ptr<Ptr<ListNode>> out, Ptr<ListNode> node) {
    cpu.Put(out, Remove(cpu, node));
    return out;
}
ROUTINE(00A7500E, Thiscall, EraseNode<EraseHandleNode>)
ROUTINE(00DB2D27, Thiscall, EraseNode<Unlink>)

// Links a new node before `position`.
static Ptr<ListNode> Link(Cpu& cpu, Ptr<ListNode> node, Ptr<ListNode> position) {
    // This must be read before the last store below overwrites it. In an empty list, `position`
    // and `previous` are both the list object, and the node becomes its next and its previous.
    const auto previous = cpu.Get(position->*ListNode::Prev);
    cpu.Put(node->*ListNode::Next, position);
    cpu.Put(node->*ListNode::Prev, previous);
    cpu.Put(previous->*ListNode::Next, node);
    cpu.Put(position->*ListNode::Prev, node);
    return node;
}

static Ptr<ListNode> InsertBefore(Cpu& cpu, Ptr<ListNode> list, Ptr<ListNode> position, Ptr<u32> value) {
    // Three words of 4 bytes: next, previous and value.
    const Ptr<ListNode> node(AllocateElements<12>(cpu, list, 1));
    cpu.Put(node->*ListNode::Value, cpu.Get(value));
    return Link(cpu, node, position);
}

static Ptr<Ptr<ListNode>> InsertNode(Cpu& cpu, Ptr<ListNode> list, Ptr<Ptr<ListNode>> out,
                                     Ptr<ListNode> position, Ptr<u32> value) {
    cpu.Put(out, InsertBefore(cpu, list, position, value));
    return out;
}
ROUTINE(005B6045, Thiscall, InsertNode)

void AppendToList(Cpu& cpu, Ptr<ListNode> list, Ptr<u32> value) { InsertBefore(cpu, list, list, value); }
ROUTINE(005B5E4D, Thiscall, AppendToList)

Ptr<ListNode> FindNode(Cpu& cpu, Ptr<ListNode> first, Ptr<ListNode> last, u32 value) {
    // The end is tested before the value is read, because `last` may be the list object, which has
    // no value.
    while (first != last && cpu.Get(first->*ListNode::Value) != value)
        first = cpu.Get(first->*ListNode::Next);
    return first;
}

static Ptr<Ptr<ListNode>> FindInList(Cpu& cpu, Ptr<Ptr<ListNode>> out, Ptr<ListNode> first,
                                     Ptr<ListNode> last, Ptr<u32> value) {
    cpu.Put(out, FindNode(cpu, first, last, cpu.Get(value)));
    return out;
}
ROUTINE(005B7414, Cdecl, FindInList)
ROUTINE(00EA75CE, Cdecl, FindInList)

static u32 ListDistance(Cpu& cpu, Ptr<Ptr<ListNode>> first, Ptr<Ptr<ListNode>> last, u32 /*tag*/) {
    u32 count = 0;
    // Following the next links from `first` must lead to `last`, or the count does not end. Equal
    // positions give 0.
    for (auto node = cpu.Get(first); node != cpu.Get(last); node = cpu.Get(node->*ListNode::Next)) ++count;
    return count;
}
ROUTINE(00E68198, Cdecl, ListDistance)

// Creates a node with a copy of the handle. The caller links it into the list.
static Ptr<ListNode> MakeHandleNode(Cpu& cpu, Ptr<ListNode> list, Ptr<Handle> handle) {
    const Ptr<ListNode> node(AllocateElements<12>(cpu, list, 1));
    CopyHandle(cpu, (node->*ListNode::Value).As<Handle>(), handle);
    return node;
}
ROUTINE(0072717C, Thiscall, MakeHandleNode)

Ptr<ListNode> AppendHandleToList(Cpu& cpu, Ptr<ListNode> list, Ptr<Handle> handle) {
    // The position is the list object itself, so the new node becomes the last one.
    return Link(cpu, MakeHandleNode(cpu, list, handle), list);
}
ROUTINE(00EA05FF, Thiscall, AppendHandleToList)

}  // namespace Velmora::Exact::X86
