// Compares the PC program's containers with those of the C++ standard library, over thousands of random
// operations.
#include <gtest/gtest.h>

#include <deque>
#include <map>
#include <random>

#include "physics/translated/lib/Deques.h"
#include "physics/translated/lib/HashMap.h"
#include "physics/translated/lib/TreeMaps.h"
#include "physics/translated/lib/Vectors.h"
#include "physics/translated/world/ObjectRegistry.h"
#include "tests/support/PcLibraries.h"

namespace Velmora::Exact::X86 {
namespace {

// Applies the same random operations to a container in emulated memory and to its standard library
// counterpart, and compares the two along the way. Several translated routines take an element or
// key by address, so the tests first write it to the fixture's scratch slot. Machine comes first
// because Libraries and ValueAddress are initialised from it. The seed is fixed and each test gets
// a new fixture, so a failure repeats.
struct ContainersTest : testing::Test {
    u32 RandomBelow(u32 end) { return static_cast<u32>(Random() % end); }

    // Stores a value in emulated memory and returns its address, for routines that expect one. The next call
    // overwrites the value.
    template <class T> Ptr<T> AddressOf(T value) {
        Machine.Put(Ptr<T>(ValueAddress), value);
        return Ptr<T>(ValueAddress);
    }

    Cpu Machine;
    PcLibraries Libraries{Machine};
    std::mt19937 Random{7};
    const u32 ValueAddress = Machine.Alloc(16);
};

// Creates an empty queue. Its map has 8 entries, and its first block is in the middle of them.
template <class E> Ptr<Deque> MakeQueue(Cpu& cpu) {
    // The 40 bytes are two iterators of 16 bytes each, the address of the map and its number of
    // entries.
    const Ptr<Deque> queue(cpu.Alloc(40));
    const u32 map = cpu.Alloc(32);
    const u32 block = cpu.Alloc(Queue<E>::BlockSize);
    cpu.W32(map + 12, block);
    // Start and end are the same iterator, so the queue is empty. It stands at the beginning of
    // the block in map entry 3, so the first element put in front needs another block.
    const DequeIterator start{block, block, block + Queue<E>::BlockSize, map + 12};
    cpu.Put(queue, {start, start, map, 8});
    return queue;
}

TEST_F(ContainersTest, QueuesKeepTheOrderWhileBothEndsMove) {
    using Ids = Queue<QueuedId>;
    const auto queue = MakeQueue<QueuedId>(Machine);
    std::deque<u16> wanted;
    for (int i = 0; i < 20'000; ++i) {
        const u16 id = static_cast<u16>(Random());
        // Operations 0 to 3 add an element. With 5 outcomes that is 4 of 5, so 5000 steps add
        // about 3000 net; with 10 it is 4 of 10, so the next 5000 remove about 1000 net.
        const u32 operation = RandomBelow(i / 5000 % 2 ? 10 : 5);  // the queue grows, then shrinks, and so on
        if (operation < 2) {
            Ids::Append(Machine, queue, AddressOf(id).Address);
            wanted.push_back(id);
        } else if (operation < 4) {
            Ids::Prepend(Machine, queue, AddressOf(id).Address);
            wanted.push_front(id);
        } else if (!wanted.empty()) {
            ASSERT_EQ(Machine.R16(Machine.Get(queue).Start.Cur), wanted.front());
            Ids::DropFirst(Machine, queue);
            wanted.pop_front();
        }
        ASSERT_EQ(Ids::Count(Machine, queue), wanted.size());
    }
    DequeIterator position = Machine.Get(queue).Start;
    for (const u16 id : wanted) {
        ASSERT_EQ(Machine.R16(position.Cur), id);
        Ids::StepForward(Machine, position);
    }
}

TEST_F(ContainersTest, QueuesEraseHandlesInTheMiddle) {
    using Handles = Queue<QueuedHandle>;
    const auto queue = MakeQueue<QueuedHandle>(Machine);
    std::deque<u32> wanted;
    for (int i = 0; i < 3000; ++i) {
        if (wanted.size() < 100 || RandomBelow(2)) {
            wanted.push_back(Machine.Alloc(8));
            Handles::Append(Machine, queue, AddressOf(wanted.back()).Address);
            continue;
        }
        const u32 index = RandomBelow(static_cast<u32>(wanted.size()));
        DequeIterator position = Machine.Get(queue).Start;
        Handles::Advance(Machine, position, static_cast<i32>(index));
        ASSERT_EQ(Machine.R32(position.Cur), wanted[index]);
        const DequeIterator next = Handles::Erase(Machine, queue, position);
        wanted.erase(wanted.begin() + index);
        // The start is read again because an erase may move the elements before the gap instead of
        // those behind it. Whichever side moves, the returned iterator must be index steps from
        // the start.
        ASSERT_EQ(Handles::Distance(next, Machine.Get(queue).Start), static_cast<i32>(index));
        if (index < wanted.size()) {
            ASSERT_EQ(Machine.R32(next.Cur), wanted[index]);
        }
    }
}

template <class Key> void CompareTreeWithMap(ContainersTest& test) {
    Cpu& cpu = test.Machine;
    const Ptr<Tree> tree(cpu.Alloc(Tree::Size));
    ConstructTree(cpu, tree);
    std::map<Key, u32> wanted;
    for (u32 i = 1; i <= 3000; ++i) {
        // The largest key is 499 * 131 = 65369. It fits into u16 but is above 32767, so a signed
        // comparison of u16 keys would order them wrongly.
        const Key key = static_cast<Key>(test.RandomBelow(500) * 131);
        const auto value = FindOrInsertInTree<Key>(cpu, tree, test.AddressOf(key));
        // For a new key, wanted[key] inserts 0, so a new value in the tree must be 0 too. Stored
        // values begin at 1 and therefore differ from it.
        ASSERT_EQ(cpu.Get(value), wanted[key]);
        cpu.Put(value, wanted[key] = i);
        ASSERT_EQ(cpu.Get(tree->*Tree::Count), wanted.size());
    }
    // The tree object is also read as a node: its Left leads to the smallest key and its Right to
    // the largest.
    EXPECT_EQ(cpu.Get((cpu.Get(tree->*TreeNode::Left)->*TreeNode::Key).As<Key>()), wanted.begin()->first);
    EXPECT_EQ(cpu.Get((cpu.Get(tree->*TreeNode::Right)->*TreeNode::Key).As<Key>()), wanted.rbegin()->first);
}

TEST_F(ContainersTest, TreesFindEveryKeyAndKnowTheirEnds) {
    CompareTreeWithMap<u16>(*this);
    CompareTreeWithMap<u32>(*this);
}

TEST_F(ContainersTest, HashTablesKeepEveryKeyWhileTheyGrow) {
    const auto map = Libraries.Map(1);
    std::map<u32, u32> wanted;
    for (u32 i = 1; i <= 4000; ++i) {
        // 4000 steps over 2000 possible keys give new and repeated ones. All are multiples of 7,
        // so the key 3 must be missing at the end.
        const u32 key = RandomBelow(2000) * 7;
        const auto value = FindOrInsertInTable(Machine, map, AddressOf(key));
        ASSERT_EQ(Machine.Get(value), wanted[key]);
        Machine.Put(value, wanted[key] = i);
    }
    EXPECT_EQ(Machine.Get(map->*HashTable::Count), wanted.size());
    EXPECT_LE(LoadFactor(Machine, map), 1);
    for (const auto& [key, value] : wanted) {
        const auto node = FindInTable(Machine, map, key);
        ASSERT_TRUE(node);
        ASSERT_EQ(Machine.Get(node->*ChainNode::Value), value);
    }
    EXPECT_FALSE(FindInTable(Machine, map, 3));
}

TEST_F(ContainersTest, InstanceMapsForgetOnlyErasedModels) {
    const Ptr<ObjectRegistry> registry(Machine.Alloc(4400));
    Machine.Map((registry->*ObjectRegistry::Instances).Address, Machine.Read(Libraries.Map(7).Address, 28));
    // This one entry is the source for each insertion. The nodes must hold copies, because the
    // Uses of an older model is still expected after the entry was overwritten for another.
    const Ptr<InstanceEntry> entry(Machine.Alloc(InstanceEntry::Size));
    std::map<u16, u32> wanted;
    for (u32 i = 1; i <= 3000; ++i) {
        const u16 model = static_cast<u16>(RandomBelow(60));
        const auto node = FindInstances(Machine, registry, model);
        ASSERT_EQ(static_cast<bool>(node), wanted.contains(model));
        if (node) {
            ASSERT_EQ(Machine.Get((node->*InstanceNode::Entry)->*InstanceEntry::Uses), wanted[model]);
            EraseInstances(Machine, registry, node);
            wanted.erase(model);
        } else {
            Machine.Put(entry->*InstanceEntry::Uses, wanted[model] = i);
            AddInstances(Machine, registry, model, entry);
        }
    }
    std::size_t count = 0;
    ForEachEntry(Machine, registry, [&](Ptr<InstanceEntry>) { ++count; });
    EXPECT_EQ(count, wanted.size());
}

TEST_F(ContainersTest, VectorsOfHandlesKeepTheOrderAndCountReferences) {
    const Ptr<RawVector> vector(Machine.Alloc(12));
    std::vector<u32> wanted;
    auto contents = [&] {
        std::vector<u32> words;
        for (u32 address = Machine.Get(vector).Begin; address != Machine.Get(vector).End; address += 4)
            words.push_back(Machine.R32(address));
        return words;
    };
    for (int i = 0; i < 500; ++i) {
        // An empty vector forces an append, so the other branch never calls RandomBelow(0), which
        // would divide by zero. Otherwise two of three steps append, a net growth of about 167 in
        // 500 steps.
        if (wanted.empty() || RandomBelow(3)) {
            wanted.push_back(Machine.Alloc(8));
            Append<HandleElement>(Machine, vector, AddressOf(wanted.back()).Address);
            EXPECT_GE(Machine.R32(wanted.back() + 4), 1u);  // the object's reference count
        } else {
            const u32 index = RandomBelow(static_cast<u32>(wanted.size()));
            Erase<HandleElement>(Machine, vector, Machine.Get(vector).Begin + 4 * index);
            wanted.erase(wanted.begin() + index);
        }
    }
    EXPECT_EQ(contents(), wanted);
    const Ptr<RawVector> other(Machine.Alloc(12));
    AssignHandles(Machine, other, vector);
    EXPECT_EQ(Machine.Get(other).End - Machine.Get(other).Begin, 4 * wanted.size());
    Clear<HandleElement>(Machine, vector);
    EXPECT_TRUE(contents().empty());
}

}  // namespace
}  // namespace Velmora::Exact::X86
