// Tests which objects the registry of drawable objects updates in a tick, and in which order.
#include "physics/runtime/layout/Routines.h"
#include "physics/translated/world/ObjectRegistry.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>

#include "physics/translated/lib/RangeSort.h"

namespace Velmora::Exact::X86 {
namespace {

TEST(RangeSort, OrdersEqualKeysLikeThePcProgram) {
    using Elements = std::vector<std::pair<int, char>>;
    for (auto [elements, order] :
         {std::pair<Elements, std::string>{{{5, 'A'}, {3, 'B'}, {9, 'C'}, {3, 'D'}}, "DBAC"},
          {{{1, 'A'}, {1, 'B'}, {1, 'C'}}, "CBA"}}) {
        auto at = [&elements](i32 i) -> auto& { return elements[static_cast<std::size_t>(i)]; };
        SortRange(
            0, static_cast<i32>(elements.size()) - 1, [&](i32 i) { return at(i).first; },
            [&](i32 i, i32 j) { std::swap(at(i), at(j)); });
        std::string names;
        for (const auto& element : elements) names += element.second;
        EXPECT_EQ(names, order);
    }
}

TEST(ObjectRegistry, UpdatesObjectsThatAcceptALevelOfDetailByPriority) {
    constexpr u32 Vtable = 0x5000, Update = 0x100, AcceptsLevel = 0xE24A54;
    Cpu cpu;
    cpu.esp = 0x0FF00000;
    cpu.W32(Vtable + 4 * RegisteredObject::Update, Update);
    cpu.W8(0x1188760, 1);  // the registry is enabled in mode 0
    const Ptr<ObjectRegistry> registry(cpu.Alloc(4400));
    const auto records = (registry->*ObjectRegistry::Records).As<Ptr<RegistryRecord>>();

    // The priorities of the objects A to F. All want level 2. Only A accepts it; B, C, D and F accept level
    // 0, but F has a fixed level. E accepts none.
    const u32 priorities[] = {5, 3, 9, 3, 1, 2};
    std::vector<Ptr<RegisteredObject>> objects;
    for (u32 priority : priorities) {
        const Ptr<RegisteredObject> object(cpu.Alloc(4300));
        cpu.W32(object.Address, Vtable);
        cpu.Put(object->*SceneModel::Priority, priority);
        const auto record = object->*RegisteredObject::Record;
        cpu.Put(record->*RegistryRecord::Owner, object);
        cpu.Put(record->*RegistryRecord::Level, 2);
        cpu.Put((record->*RegistryRecord::Pooled) + 2, 1);
        cpu.Put(record->*RegistryRecord::FixedLevel, priority == 2);
        cpu.Put(records + static_cast<u32>(objects.size()), record);
        objects.push_back(object);
    }
    cpu.Put(registry->*ObjectRegistry::RecordCount, static_cast<u16>(objects.size()));

    std::string updated;
    cpu.OnMissingCall = [&](Cpu&, u32 target) {
        const auto which = std::find(objects.begin(), objects.end(), Ptr<RegisteredObject>(cpu.ecx));
        const char name = static_cast<char>('A' + (which - objects.begin()));
        if (target == Update) {
            updated += name;
            EXPECT_EQ(cpu.Arg(0), 70u);
            cpu.Ret(8);
        } else if (target == AcceptsLevel) {
            cpu.eax = name != 'E' && (name == 'A' || cpu.Arg(0) == 0);
            cpu.Ret(4);
        }
        return target == Update || target == AcceptsLevel;
    };
    cpu.Invoke(Routines::RunTickPass, registry.Address, {70, 0});

    EXPECT_EQ(updated, "BDAC");
    auto record = [&](int i) { return objects[static_cast<std::size_t>(i)]->*RegisteredObject::Record; };
    EXPECT_EQ(cpu.Get(record(0)->*RegistryRecord::AcceptedLevel), 2u);
    EXPECT_EQ(cpu.Get(record(1)->*RegistryRecord::AcceptedLevel), 0u);
    EXPECT_EQ(cpu.Get((record(1)->*RegistryRecord::Stamps) + 2), 70u);
    EXPECT_EQ(cpu.Get((record(5)->*RegistryRecord::Stamps) + 2), 69u);
    EXPECT_EQ(cpu.Get(record(5)->*RegistryRecord::Listed), 0);
}

}  // namespace
}  // namespace Velmora::Exact::X86
