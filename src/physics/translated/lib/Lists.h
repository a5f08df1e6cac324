// The PC program's doubly and singly linked lists.
#pragma once

#include "physics/translated/lib/Handles.h"

namespace Velmora::Exact::X86 {

// A node of a doubly linked list. The nodes form a ring with the list object itself, which is a node without
// a value.
struct ListNode {
    static constexpr Field<ListNode, Ptr<ListNode>> Next{0};
    static constexpr Field<ListNode, Ptr<ListNode>> Prev{4};
    static constexpr Field<ListNode, u32> Value{8};
};

void AppendToList(Cpu& cpu, Ptr<ListNode> list, Ptr<u32> value);
Ptr<ListNode> AppendHandleToList(Cpu& cpu, Ptr<ListNode> list, Ptr<Handle> handle);
// Returns the first node in [first, last) that has this value, or `last` if there is none.
Ptr<ListNode> FindNode(Cpu& cpu, Ptr<ListNode> first, Ptr<ListNode> last, u32 value);
// Removes a node from its list, and returns the next one.
Ptr<ListNode> Unlink(Cpu& cpu, Ptr<ListNode> node);
// Removes a node from its list, releases the handle that it holds, and returns the next node.
Ptr<ListNode> EraseHandleNode(Cpu& cpu, Ptr<ListNode> node);
void ClearList(Cpu& cpu, Ptr<ListNode> list);
void ClearHandleList(Cpu& cpu, Ptr<ListNode> list);

// A node of a singly linked list, as hash maps use it. The list object itself is the node before the first
// one. Maps with larger values have their own fields after the key.
struct ChainNode {
    static constexpr Field<ChainNode, Ptr<ChainNode>> Next{0};
    static constexpr Field<ChainNode, u32> Key{4};
    static constexpr Field<ChainNode, u32> Value{8};
};

}  // namespace Velmora::Exact::X86
