#include "physics/translated/lib/TreeMaps.h"

#include "physics/translated/lib/NodeAllocator.h"

namespace Velmora::Exact::X86 {

namespace {

constexpr u32 Rebalance = 0x10629B4, Increment = 0x10629B8, Decrement = 0x10629BC;

struct InsertResult {
    Ptr<TreeNode> Node;
    u32 Inserted;
};

template <class Key> Key KeyOf(Cpu& cpu, Ptr<TreeNode> node) {
    return cpu.Get((node->*TreeNode::Key).As<Key>());
}

// The next (Increment) or previous node (Decrement) in the order of the keys.
Ptr<TreeNode> Neighbour(Cpu& cpu, u32 import, Ptr<TreeNode> node) {
    return CallImport<Ptr<TreeNode>>(cpu, From{import == Increment ? 0x40B03Au : 0x40B583u}, import,
                                     Ptr<void>(), node);
}

}  // namespace

// Creates a node from a key and its value, which follows 4 bytes after the start of the key.
template <class Key> static Ptr<TreeNode> MakeTreeNode(Cpu& cpu, Ptr<Tree> tree, Ptr<Key> pair) {
    const Ptr<TreeNode> node(AllocateElements<24>(cpu, tree, 1));
    cpu.Put((node->*TreeNode::Key).As<Key>(), cpu.Get(pair));
    cpu.Put(node->*TreeNode::Value, cpu.R32(pair.Address + 4));
    return node;
}
ROUTINE(004B71A0, Thiscall, MakeTreeNode<u16>)
ROUTINE(0040B75C, Thiscall, MakeTreeNode<u32>)

// Returns the first node whose key is not less than `key`, or the tree itself.
template <class Key> static Ptr<TreeNode> LowerBound(Cpu& cpu, Ptr<Tree> tree, Ptr<Key> key) {
    const Key wanted = cpu.Get(key);
    Ptr<TreeNode> found = tree;
    for (auto node = cpu.Get(tree->*TreeNode::Parent); node;) {
        const bool less = KeyOf<Key>(cpu, node) < wanted;
        if (!less) found = node;
        node = cpu.Get(node->*(less ? TreeNode::Right : TreeNode::Left));
    }
    return found;
}
ROUTINE(0040B700, Thiscall, LowerBound<u16>)
ROUTINE(0040B7B4, Thiscall, LowerBound<u32>)

// Creates a node and links it below `parent`: on the left if `leftHint` is not null, on the right if
// `rightHint` is not null, and otherwise on the side that the keys give.
template <class Key>
static Ptr<TreeNode> Link(Cpu& cpu, Ptr<Tree> tree, Ptr<TreeNode> parent, Ptr<Key> pair,
                          Ptr<TreeNode> leftHint, Ptr<TreeNode> rightHint) {
    const bool first = parent == Ptr<TreeNode>(tree);
    const bool left = first || (!rightHint && (leftHint || cpu.Get(pair) < KeyOf<Key>(cpu, parent)));
    const auto node = MakeTreeNode(cpu, tree, pair);
    const auto end = left ? TreeNode::Left : TreeNode::Right;
    if (first) {
        cpu.Put(tree->*TreeNode::Left, node);
        cpu.Put(tree->*TreeNode::Parent, node);
        cpu.Put(tree->*TreeNode::Right, node);
    } else {
        cpu.Put(parent->*end, node);
        if (cpu.Get(tree->*end) == parent) cpu.Put(tree->*end, node);
    }
    cpu.Put(node->*TreeNode::Parent, parent);
    CallImport(cpu, From{0x40B491}, Rebalance, Ptr<void>(), node, tree->*TreeNode::Parent);
    cpu.Put(tree->*Tree::Count, cpu.Get(tree->*Tree::Count) + 1);
    return node;
}

// Link for the PC program: stores the node at `out`.
template <class Key>
static Ptr<Ptr<TreeNode>> LinkNode(Cpu& cpu, Ptr<Tree> tree, Ptr<Ptr<TreeNode>> out, Ptr<TreeNode> parent,
                                   Ptr<Key> pair, Ptr<TreeNode> leftHint, Ptr<TreeNode> rightHint) {
    cpu.Put(out, Link(cpu, tree, parent, pair, leftHint, rightHint));
    return out;
}
ROUTINE(0040B491, Thiscall, LinkNode<u16>)
ROUTINE(00DE7895, Thiscall, LinkNode<u32>)

// Inserts the pair unless its key is present.
template <class Key> static InsertResult Insert(Cpu& cpu, Ptr<Tree> tree, Ptr<Key> pair) {
    const Key key = cpu.Get(pair);
    Ptr<TreeNode> parent = tree;
    bool less = true;
    for (auto node = cpu.Get(tree->*TreeNode::Parent); node;) {
        parent = node;
        less = key < KeyOf<Key>(cpu, node);
        node = cpu.Get(node->*(less ? TreeNode::Left : TreeNode::Right));
    }
    Ptr<TreeNode> before = parent;
    if (less) {
        if (parent == cpu.Get(tree->*TreeNode::Left)) return {Link(cpu, tree, parent, pair, parent, {}), 1};
        before = Neighbour(cpu, Decrement, parent);
    }
    if (KeyOf<Key>(cpu, before) < key) return {Link(cpu, tree, parent, pair, {}, {}), 1};
    return {before, 0};
}

// Insert for the PC program: stores the node at `out`, and in the byte after it whether the node is new.
template <class Key>
static Ptr<Ptr<TreeNode>> InsertNode(Cpu& cpu, Ptr<Tree> tree, Ptr<Ptr<TreeNode>> out, Ptr<Key> pair) {
    const InsertResult result = Insert(cpu, tree, pair);
    cpu.Put(out, result.Node);
    cpu.W8(out.Address + 4, result.Inserted);
    return out;
}
ROUTINE(0040B583, Thiscall, InsertNode<u16>)
ROUTINE(00DE755D, Thiscall, InsertNode<u32>)

// Inserts the pair unless its key is present, and returns the key's node. This is fast if the key belongs
// directly before or after the node `hint`. Otherwise it searches from the root, like Insert.
template <class Key>
static Ptr<TreeNode> InsertNear(Cpu& cpu, Ptr<Tree> tree, Ptr<TreeNode> hint, Ptr<Key> pair) {
    const Key key = cpu.Get(pair);
    const Ptr<TreeNode> header = tree;
    auto right = [&](Ptr<TreeNode> node) { return cpu.Get(node->*TreeNode::Right); };
    // Links the new node between two neighbours, below the one that has no child on that side.
    auto linkBetween = [&](Ptr<TreeNode> before, Ptr<TreeNode> after) {
        return right(before) ? Link(cpu, tree, after, pair, after, {})
                             : Link(cpu, tree, before, pair, {}, before);
    };

    if (hint == cpu.Get(tree->*TreeNode::Left)) {
        if (cpu.Get(tree->*Tree::Count) == 0) return Insert(cpu, tree, pair).Node;
        if (key < KeyOf<Key>(cpu, hint)) return Link(cpu, tree, hint, pair, hint, {});
        if (!(KeyOf<Key>(cpu, hint) < key)) return hint;
        const auto after = Neighbour(cpu, Increment, hint);
        if (after == header) return Link(cpu, tree, hint, pair, {}, hint);
        if (key < KeyOf<Key>(cpu, after)) return linkBetween(hint, after);
        return Insert(cpu, tree, pair).Node;
    }
    if (hint == header) {
        const auto last = right(tree);
        if (KeyOf<Key>(cpu, last) < key) return Link(cpu, tree, last, pair, {}, header);
        return Insert(cpu, tree, pair).Node;
    }
    const auto before = Neighbour(cpu, Decrement, hint);
    const bool less = key < KeyOf<Key>(cpu, hint);
    if (less && KeyOf<Key>(cpu, before) < key) return linkBetween(before, hint);
    const auto after = Neighbour(cpu, Increment, hint);
    const bool greater = !less && KeyOf<Key>(cpu, hint) < key;
    if (greater && (after == header || key < KeyOf<Key>(cpu, after))) return linkBetween(hint, after);
    return !less && !greater ? hint : Insert(cpu, tree, pair).Node;
}

// InsertNear for the PC program: stores the node at `out`.
template <class Key>
static Ptr<Ptr<TreeNode>> InsertWithHint(Cpu& cpu, Ptr<Tree> tree, Ptr<Ptr<TreeNode>> out, Ptr<TreeNode> hint,
                                         Ptr<Key> pair) {
    cpu.Put(out, InsertNear(cpu, tree, hint, pair));
    return out;
}
ROUTINE(0040B03A, Thiscall, InsertWithHint<u16>)
ROUTINE(00821EFD, Thiscall, InsertWithHint<u32>)

template <class Key> Ptr<u32> FindOrInsertInTree(Cpu& cpu, Ptr<Tree> tree, Ptr<Key> key) {
    auto node = LowerBound(cpu, tree, key);
    if (node == Ptr<TreeNode>(tree) || cpu.Get(key) < KeyOf<Key>(cpu, node)) {
        StackFrame frame(cpu, From{0x40AF5F});
        const auto pair = frame.Local<u64>();
        cpu.Put(pair, cpu.Get(key));
        node = InsertNear(cpu, tree, node, pair.template As<Key>());
        frame.Leave();
    }
    return node->*TreeNode::Value;
}
ROUTINE(0040AF5F, Thiscall, FindOrInsertInTree<u16>)
ROUTINE(00821E12, Thiscall, FindOrInsertInTree<u32>)
template Ptr<u32> FindOrInsertInTree(Cpu&, Ptr<Tree>, Ptr<u16>);
template Ptr<u32> FindOrInsertInTree(Cpu&, Ptr<Tree>, Ptr<u32>);

Ptr<TreeNode> FindInTree(Cpu& cpu, Ptr<Tree> tree, Ptr<u32> key) {
    const auto node = LowerBound(cpu, tree, key);
    return node != Ptr<TreeNode>(tree) && cpu.Get(key) < KeyOf<u32>(cpu, node) ? Ptr<TreeNode>(tree) : node;
}
ROUTINE(0055C22F, Thiscall, FindInTree)

// Empties the tree, except for its count, without destroying its nodes.
static void DetachNodes(Cpu& cpu, Ptr<Tree> tree) {
    cpu.Put(tree->*TreeNode::Parent, {});
    cpu.Put(tree->*TreeNode::Left, tree);
    cpu.Put(tree->*TreeNode::Right, tree);
}

// Constructs an empty tree except for its count.
static Ptr<Tree> ConstructTreeHeader(Cpu& cpu, Ptr<Tree> tree, u32 /*allocator*/) {
    cpu.W32(tree.Address, 0);
    DetachNodes(cpu, tree);
    return tree;
}
ROUTINE(004FC751, Thiscall, ConstructTreeHeader)

Ptr<Tree> ConstructTree(Cpu& cpu, Ptr<Tree> tree) {
    ConstructTreeHeader(cpu, tree, 0);
    cpu.Put(tree->*Tree::Count, 0);
    return tree;
}
ROUTINE(00C71507, Thiscall, ConstructTree)

// Does nothing: nodes need no destruction, and memory is never freed.
static void ReleaseSubtree(Cpu&, Ptr<Tree>, Ptr<TreeNode>) {}
ROUTINE(00DF5971, Thiscall, ReleaseSubtree)

void ClearTree(Cpu& cpu, Ptr<Tree> tree) {
    if (!cpu.Get(tree->*Tree::Count)) return;
    DetachNodes(cpu, tree);
    cpu.Put(tree->*Tree::Count, 0);
}
ROUTINE(00DF585D, Thiscall, ClearTree)

}  // namespace Velmora::Exact::X86
