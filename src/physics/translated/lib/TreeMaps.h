// The PC program's ordered maps: red-black trees with unique keys of 16 or 32 bits, and one word as the
// value. The functions that balance a tree and find the next or previous node are imported.
#pragma once

#include "physics/runtime/cpu/Routine.h"

namespace Velmora::Exact::X86 {

struct TreeNode {
    static constexpr Field<TreeNode, Ptr<TreeNode>> Parent{4};
    static constexpr Field<TreeNode, Ptr<TreeNode>> Left{8};
    static constexpr Field<TreeNode, Ptr<TreeNode>> Right{12};
    static constexpr Field<TreeNode, u32> Key{16};
    static constexpr Field<TreeNode, u32> Value{20};
};

// The tree object is also a node, which marks the end. Its parent is the root; its left and right are the
// first and the last node.
struct Tree : TreeNode {
    static constexpr u32 Size = 24;
    static constexpr Field<Tree, u32> Count{16};
};

// Returns the address of the key's value. A new key gets the value 0.
template <class Key> Ptr<u32> FindOrInsertInTree(Cpu& cpu, Ptr<Tree> tree, Ptr<Key> key);
// Returns the node with this key, or the tree itself if there is none.
Ptr<TreeNode> FindInTree(Cpu& cpu, Ptr<Tree> tree, Ptr<u32> key);
Ptr<Tree> ConstructTree(Cpu& cpu, Ptr<Tree> tree);
void ClearTree(Cpu& cpu, Ptr<Tree> tree);

}  // namespace Velmora::Exact::X86
