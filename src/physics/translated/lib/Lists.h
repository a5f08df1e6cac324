// The PC program's linked lists.
#pragma once

#include "physics/translated/lib/Handles.h"

namespace Velmora::Exact::X86 {

// A doubly linked list is a ring; the list itself is its header, a node without a value.
struct ListNode {
    static constexpr Field<ListNode, Ptr<ListNode>> Next{0};
    static constexpr Field<ListNode, Ptr<ListNode>> Prev{4};
    static constexpr Field<ListNode, u32> Value{8};
};

void AppendToList(Cpu& cpu, Ptr<ListNode> list, Ptr<u32> value);
Ptr<ListNode> AppendHandleToList(Cpu& cpu, Ptr<ListNode> list, Ptr<Handle> handle);
// The first node from `first` on that has the value, or `last`.
Ptr<ListNode> FindNode(Cpu& cpu, Ptr<ListNode> first, Ptr<ListNode> last, u32 value);
// Takes a node out; gives the next one.
Ptr<ListNode> Unlink(Cpu& cpu, Ptr<ListNode> node);
// The same, and drops the node's handle.
Ptr<ListNode> EraseHandleNode(Cpu& cpu, Ptr<ListNode> node);
void ClearList(Cpu& cpu, Ptr<ListNode> list);
void ClearHandleList(Cpu& cpu, Ptr<ListNode> list);

// A singly linked list is the node before its first one. A value begins with its key.
struct ChainNode {
    static constexpr Field<ChainNode, Ptr<ChainNode>> Next{0};
    static constexpr Field<ChainNode, u32> Key{4};
    static constexpr Field<ChainNode, u32> Value{8};
};

}  // namespace Velmora::Exact::X86
