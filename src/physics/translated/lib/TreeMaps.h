// The PC program's ordered maps: red-black trees with unique keys of 16 or 32 bits and one word as value.
// Balancing and the steps between neighbours are functions that the program imports.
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

// The tree is its own header node, which stands for the end: its parent is the root, left and right the ends.
struct Tree : TreeNode {
    static constexpr u32 Size = 24;
    static constexpr Field<Tree, u32> Count{16};
};

// The place of the key's value; a new key gets the value 0.
template <class Key> Ptr<u32> FindOrInsertInTree(Cpu& cpu, Ptr<Tree> tree, Ptr<Key> key);
// The key's node, or the tree itself.
Ptr<TreeNode> FindInTree(Cpu& cpu, Ptr<Tree> tree, Ptr<u32> key);
Ptr<Tree> ConstructTree(Cpu& cpu, Ptr<Tree> tree);
void ClearTree(Cpu& cpu, Ptr<Tree> tree);

}  // namespace Velmora::Exact::X86
