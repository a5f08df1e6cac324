// The PC program's containers against the standard ones, by long random runs.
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

struct ContainersTest : testing::Test {
    u32 Below(u32 most) { return static_cast<u32>(Random() % most); }

    // The address of a value, for routines that take one.
    template <class T> Ptr<T> At(T value) {
        Machine.Put(Ptr<T>(Slot), value);
        return Ptr<T>(Slot);
    }

    Cpu Machine;
    PcLibraries Libraries{Machine};
    std::mt19937 Random{7};
    const u32 Slot = Machine.Alloc(16);
};

// Both kinds: plain numbers and counted handles.
template <class E> struct QueueRun {
    static Ptr<Deque> Make(Cpu& cpu) {
        const Ptr<Deque> queue(cpu.Alloc(40));
        const u32 map = cpu.Alloc(32), block = cpu.Alloc(Queue<E>::BlockSize);
        cpu.W32(map + 12, block);
        const DequeIterator start{block, block, block + Queue<E>::BlockSize, map + 12};
        cpu.Put(queue, {start, start, map, 8});
        return queue;
    }
};

TEST_F(ContainersTest, QueuesOfIds) {
    using Ids = Queue<QueuedId>;
    const auto queue = QueueRun<QueuedId>::Make(Machine);
    std::deque<u16> wanted;
    for (int i = 0; i < 20'000; ++i) {
        const u16 id = static_cast<u16>(Random());
        const u32 what = Below(i / 5000 % 2 ? 10 : 5);  // grows, then shrinks
        if (what < 2) {
            Ids::Append(Machine, queue, At(id).Address);
            wanted.push_back(id);
        } else if (what < 4) {
            Ids::Prepend(Machine, queue, At(id).Address);
            wanted.push_front(id);
        } else if (!wanted.empty()) {
            ASSERT_EQ(Machine.R16(Machine.Get(queue).Start.Cur), wanted.front());
            Ids::DropFirst(Machine, queue);
            wanted.pop_front();
        }
        ASSERT_EQ(Ids::Count(Machine, queue), wanted.size());
    }
    DequeIterator at = Machine.Get(queue).Start;
    for (const u16 id : wanted) {
        ASSERT_EQ(Machine.R16(at.Cur), id);
        Ids::StepForward(Machine, at);
    }
}

TEST_F(ContainersTest, QueuesOfHandlesEraseInTheMiddle) {
    using Handles = Queue<QueuedHandle>;
    const auto queue = QueueRun<QueuedHandle>::Make(Machine);
    std::deque<u32> wanted;
    for (int i = 0; i < 3000; ++i) {
        if (wanted.size() < 100 || Below(2)) {
            wanted.push_back(Machine.Alloc(8));
            Handles::Append(Machine, queue, At(wanted.back()).Address);
            continue;
        }
        const u32 index = Below(static_cast<u32>(wanted.size()));
        DequeIterator at = Machine.Get(queue).Start;
        Handles::Advance(Machine, at, static_cast<i32>(index));
        ASSERT_EQ(Machine.R32(at.Cur), wanted[index]);
        const DequeIterator next = Handles::Erase(Machine, queue, at);
        wanted.erase(wanted.begin() + index);
        ASSERT_EQ(Handles::Distance(next, Machine.Get(queue).Start), static_cast<i32>(index));
        if (index < wanted.size()) {
            ASSERT_EQ(Machine.R32(next.Cur), wanted[index]);
        }
    }
}

template <class Key> void RunTree(ContainersTest& test) {
    Cpu& cpu = test.Machine;
    const Ptr<Tree> tree(cpu.Alloc(Tree::Size));
    ConstructTree(cpu, tree);
    std::map<Key, u32> wanted;
    for (u32 i = 1; i <= 3000; ++i) {
        const Key key = static_cast<Key>(test.Below(500) * 131);
        const auto value = FindOrInsertInTree<Key>(cpu, tree, test.At(key));
        ASSERT_EQ(cpu.Get(value), wanted[key]);
        cpu.Put(value, wanted[key] = i);
        ASSERT_EQ(cpu.Get(tree->*Tree::Count), wanted.size());
    }
    EXPECT_EQ(cpu.Get((cpu.Get(tree->*TreeNode::Left)->*TreeNode::Key).As<Key>()), wanted.begin()->first);
    EXPECT_EQ(cpu.Get((cpu.Get(tree->*TreeNode::Right)->*TreeNode::Key).As<Key>()), wanted.rbegin()->first);
}

TEST_F(ContainersTest, Trees) {
    RunTree<u16>(*this);
    RunTree<u32>(*this);
}

TEST_F(ContainersTest, HashTablesGrow) {
    const auto map = Libraries.Map(1);
    std::map<u32, u32> wanted;
    for (u32 i = 1; i <= 4000; ++i) {
        const u32 key = Below(2000) * 7;
        const auto value = FindOrInsertInTable(Machine, map, At(key));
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

TEST_F(ContainersTest, InstanceMapsLoseWhatIsErased) {
    const Ptr<ObjectRegistry> registry(Machine.Alloc(4400));
    Machine.Map((registry->*ObjectRegistry::Instances).Address, Machine.Read(Libraries.Map(7).Address, 28));
    const Ptr<InstanceEntry> entry(Machine.Alloc(InstanceEntry::Size));
    std::map<u16, u32> wanted;
    for (u32 i = 1; i <= 3000; ++i) {
        const u16 model = static_cast<u16>(Below(60));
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

TEST_F(ContainersTest, VectorsOfHandles) {
    const Ptr<RawVector> vector(Machine.Alloc(12));
    std::vector<u32> wanted;
    auto held = [&] {
        std::vector<u32> words;
        for (u32 at = Machine.Get(vector).Begin; at != Machine.Get(vector).End; at += 4)
            words.push_back(Machine.R32(at));
        return words;
    };
    for (int i = 0; i < 500; ++i) {
        if (wanted.empty() || Below(3)) {
            wanted.push_back(Machine.Alloc(8));
            Append<HandleElement>(Machine, vector, At(wanted.back()).Address);
            EXPECT_EQ(Machine.R32(wanted.back() + 4) >= 1, true);  // counted
        } else {
            const u32 index = Below(static_cast<u32>(wanted.size()));
            Erase<HandleElement>(Machine, vector, Machine.Get(vector).Begin + 4 * index);
            wanted.erase(wanted.begin() + index);
        }
    }
    EXPECT_EQ(held(), wanted);
    const Ptr<RawVector> other(Machine.Alloc(12));
    AssignHandles(Machine, other, vector);
    EXPECT_EQ(Machine.Get(other).End - Machine.Get(other).Begin, 4 * wanted.size());
    Clear<HandleElement>(Machine, vector);
    EXPECT_TRUE(held().empty());
}

}  // namespace
}  // namespace Velmora::Exact::X86
