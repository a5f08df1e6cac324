// Tests which objects the registry of drawable objects updates in a tick, and in which order, which of them
// get buffers, and how it draws models that are in the scene several times.
#include "physics/runtime/layout/Routines.h"
#include "physics/translated/world/ObjectRegistry.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <string>
#include <vector>

#include "physics/translated/engine/RenderStateCache.h"
#include "physics/translated/engine/RenderStates.h"
#include "physics/translated/lib/RangeSort.h"
#include "tests/support/PcLibraries.h"

namespace Velmora::Exact::X86 {
namespace {

// SortRange works through a key function and a swap function and does not keep the order of equal
// keys. The expected strings pin down how it arranges ties: B and D both have key 3, yet D ends up
// first, and three equal keys come out reversed. Replacing it with a stable sort would break this.
TEST(RangeSort, OrdersEqualKeysLikeThePcProgram) {
    using Elements = std::vector<std::pair<int, char>>;
    for (auto [elements, order] :
         {std::pair<Elements, std::string>{{{5, 'A'}, {3, 'B'}, {9, 'C'}, {3, 'D'}}, "DBAC"},
          {{{1, 'A'}, {1, 'B'}, {1, 'C'}}, "CBA"}}) {
        // The explicit return type auto& is needed because a plain lambda would return a copy, and
        // the swap below would then leave the vector unchanged.
        auto at = [&elements](i32 i) -> auto& { return elements[static_cast<std::size_t>(i)]; };
        // Both ends of the range are inclusive, hence the minus 1.
        SortRange(
            0, static_cast<i32>(elements.size()) - 1, [&](i32 i) { return at(i).first; },
            [&](i32 i, i32 j) { std::swap(at(i), at(j)); });
        std::string names;
        for (const auto& element : elements) names += element.second;
        EXPECT_EQ(names, order);
    }
}

// Runs one whole tick on six hand-made objects. The virtual functions of the objects have no code
// in the machine, so calls to them arrive at OnMissingCall, which records who is updated.
TEST(ObjectRegistry, UpdatesObjectsThatAcceptALevelOfDetailByPriority) {
    // Update only has to be a number at which the machine has no code. AcceptsLevel is an address
    // that the routine under test calls itself.
    constexpr u32 Vtable = 0x5000, Update = 0x100, AcceptsLevel = 0xE24A54;
    Cpu cpu;
    // The callbacks read their arguments from the stack with Arg, so the stack pointer must be set
    // before the first call.
    cpu.esp = 0x0FF00000;
    cpu.W32(Vtable + 4 * RegisteredObject::Update, Update);
    cpu.W8(0x1188760, 1);  // the registry is enabled in mode 0
    const Ptr<ObjectRegistry> registry(cpu.Alloc(4400));
    // Views the field as an array of record pointers, so that records + n is entry n.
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
        // The registry holds records, not objects. This pointer leads from a record back to its
        // object.
        cpu.Put(record->*RegistryRecord::Owner, object);
        cpu.Put(record->*RegistryRecord::Level, 2);
        // Pooled has one entry for each level. Entry 2 belongs to the level that the objects want.
        cpu.Put((record->*RegistryRecord::Pooled) + 2, 1);
        // Priority 2 occurs once in the list above, so this gives a fixed level to F alone.
        cpu.Put(record->*RegistryRecord::FixedLevel, priority == 2);
        // This must come before push_back: the size is still the number of the current object, so
        // A goes to entry 0, B to entry 1 and so on.
        cpu.Put(records + static_cast<u32>(objects.size()), record);
        objects.push_back(object);
    }
    cpu.Put(registry->*ObjectRegistry::RecordCount, static_cast<u16>(objects.size()));

    std::string updated;
    // Stands in for the virtual functions. The object arrives in ecx, and its place in the vector
    // gives its letter. The result tells the machine whether the call was handled; other targets
    // are still reported as missing.
    cpu.OnMissingCall = [&](Cpu&, u32 target) {
        const auto which = std::find(objects.begin(), objects.end(), Ptr<RegisteredObject>(cpu.ecx));
        const char name = static_cast<char>('A' + (which - objects.begin()));
        if (target == Update) {
            updated += name;
            // The first argument is the number of the tick that is passed to RunTickPass below.
            EXPECT_EQ(cpu.Arg(0), 70u);
            // The called function removes its own arguments: two of 4 bytes here, one in
            // AcceptsLevel. A wrong number would shift the stack for the caller.
            cpu.Ret(8);
        } else if (target == AcceptsLevel) {
            // A accepts whatever it is asked for and E nothing. The others say yes to level 0
            // only, so they refuse the level 2 that they want.
            cpu.eax = name != 'E' && (name == 'A' || cpu.Arg(0) == 0);
            cpu.Ret(4);
        }
        return target == Update || target == AcceptsLevel;
    };
    cpu.Invoke(Routines::RunTickPass, registry.Address, {70, 0});

    // Lower numbers come first: B and D with 3, then A with 5 and C with 9. E with 1 and F with 2
    // would precede them but are not updated, E because it accepts no level and F because its
    // fixed level 2 is refused.
    EXPECT_EQ(updated, "BDAC");
    auto record = [&](int i) { return objects[static_cast<std::size_t>(i)]->*RegisteredObject::Record; };
    // A gets the level it wants, while B falls back from 2 to 0.
    EXPECT_EQ(cpu.Get(record(0)->*RegistryRecord::AcceptedLevel), 2u);
    EXPECT_EQ(cpu.Get(record(1)->*RegistryRecord::AcceptedLevel), 0u);
    // The stamp is in the entry of the wanted level 2 although B was accepted at level 0. F, which
    // was passed over, has the number of the tick before and is not listed.
    EXPECT_EQ(cpu.Get((record(1)->*RegistryRecord::Stamps) + 2), 70u);
    EXPECT_EQ(cpu.Get((record(5)->*RegistryRecord::Stamps) + 2), 69u);
    EXPECT_EQ(cpu.Get(record(5)->*RegistryRecord::Listed), 0);
}

struct ObjectRegistryTest : testing::Test {
    // Reserves memory of this many bytes and gives it a type. No constructor runs, so a test must
    // fill in the fields that it needs.
    template <class T> Ptr<T> Make(u32 size) { return Ptr<T>(Machine.Alloc(size)); }
    // Copies the elements one after another into the machine and returns the address of the first.
    // The step from one to the next is sizeof(T), so T must have the same layout here as in the
    // machine.
    template <class T> Ptr<T> Array(std::initializer_list<T> elements) {
        const auto first = Make<T>(static_cast<u32>(elements.size() * sizeof(T)));
        Ptr<T> next = first;
        for (const T& element : elements) {
            Machine.Put(next, element);
            ++next;
        }
        return first;
    }

    // The record is a part of the object and must point back to it, because the registry is given
    // records and reaches the objects through Owner.
    Ptr<RegisteredObject> MakeObject() {
        const auto object = Make<RegisteredObject>(4300);
        Machine.Put((object->*RegisteredObject::Record)->*RegistryRecord::Owner, object);
        return object;
    }

    // The machine must be declared first: members are initialized in the order of declaration, and
    // both Libraries and Registry use it.
    Cpu Machine;
    PcLibraries Libraries{Machine};
    const Ptr<ObjectRegistry> Registry = Make<ObjectRegistry>(4400);
};

TEST_F(ObjectRegistryTest, MakesAsManyBuffersAsTheOptionsAllow) {
    constexpr u32 setUpPools = 0xE68DD4;
    constexpr Ptr<u16> options{0x118B280};
    constexpr Ptr<u32> scale{0x118B284};
    Machine.Put(Ptr<F32>(0x1088A00), F32(0.5));  // Scale 1 halves the numbers of buffers.
    // Serves for both kinds of buffers, as both functions take seven arguments of 4 bytes, which
    // makes 28. It creates nothing; the test only looks at the numbers in the registry.
    const auto create = [](Cpu& cpu) { cpu.Ret(28); };
    const auto device = Make<GraphicsDevice>(4);
    // The first word of the device is its vtable pointer, through which the routine finds the two
    // functions.
    Machine.W32(device.Address, Libraries.AddVtable({{GraphicsDevice::CreateVertexBuffer, create},
                                                     {GraphicsDevice::CreateIndexBuffer, create}}));
    Machine.Put(TheRenderDevice->*RenderDevice::Device, device);
    const u32 resources = (TheRenderDevice->*RenderDevice::Resources).Address;
    // The head of an empty circular list points to itself in both directions. With zeros, a walk
    // through the list would leave it and go to address 0.
    Machine.W32(resources, resources);  // an empty list
    Machine.W32(resources + 4, resources);

    // With options 0, scale 1 halves 48 and 24 but leaves the 2 buffers of level 2 alone. Option 1
    // leaves buffers for level 2 only, and option 8 takes away those of level 1.
    const struct {
        u16 Options;
        u32 Scale;
        std::array<u32, 3> Buffers;  // for each level of detail
    } cases[] = {{0, 2, {48, 24, 2}}, {0, 1, {24, 12, 2}}, {1, 1, {0, 0, 12}}, {8, 2, {48, 0, 2}}};
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        for (u32 level = 0; level < 3; ++level) {
            // The queue keeps its elements in blocks and finds these through a table. This table
            // has eight entries, and the only block is in entry 3, so there is room on both sides.
            const auto blocks = Array<u32>({0, 0, 0, Machine.Alloc(Queue<QueuedId>::BlockSize), 0, 0, 0, 0});
            const u32 block = Machine.Get(blocks + 3);
            // The iterator holds the current position, the begin and end of its block, and the
            // address of the table entry of that block.
            const DequeIterator start{block, block, block + Queue<QueuedId>::BlockSize, (blocks + 3).Address};
            // Start and end are the same, so the queue is empty. It is set up anew for each case;
            // otherwise the ids from the case before could be counted again.
            Machine.Put(Registry->*ObjectRegistry::FreeIds + level, {start, start, blocks.Address, 8});
        }
        Machine.Put(options, c.Options);
        Machine.Put(scale, c.Scale);
        Machine.Invoke(setUpPools, Registry.Address);
        for (u32 level = 0; level < 3; ++level) {
            // Each new buffer starts out free, so the number of free ids must be the size of the
            // pool.
            EXPECT_EQ(Machine.Get(Registry->*ObjectRegistry::PoolSize + level), c.Buffers[level]) << level;
            EXPECT_EQ(Queue<QueuedId>::Count(Machine, Registry->*ObjectRegistry::FreeIds + level),
                      c.Buffers[level]);
        }
    }
}

// Two buffers are shared by five objects. With no free id left, an object can get a buffer only if
// another one loses it, and the test follows who loses which and what is copied into it.
TEST_F(ObjectRegistryTest, TakesBuffersFromTheObjectThatUsedThemLongestAgo) {
    constexpr u32 acquire = 0xE69FAC, level = 1, now = 7;
    const auto vertexBuffers = Array<Handle>({{}, {}});
    const auto indexBuffers = Array<Handle>({{}, {}});
    for (const u32 i : {0, 1}) {
        // The test reads the contents of these buffers through BufferResource::Memory at the end.
        CreateVertexBuffer(Machine, {}, vertexBuffers + i, 32, 2, 0, 0, BufferResource::PlainMemory);
        CreateIndexBuffer(Machine, {}, indexBuffers + i, 4, 0, BufferResource::PlainMemory);
    }
    Machine.Put(Registry->*ObjectRegistry::VertexPools + level,
                vertexBuffers.As<Ptr<VertexBufferResource>>());
    Machine.Put(Registry->*ObjectRegistry::IndexPools + level, indexBuffers.As<Ptr<IndexBufferResource>>());
    // The objects below have three vertices, more than this capacity, and are lent a buffer
    // nevertheless.
    Machine.Put(Registry->*ObjectRegistry::VertexCapacity + level, 2);
    Machine.Put(Registry->*ObjectRegistry::IndexCapacity + level, 4);

    const DequeIterator none{0, 0, Queue<QueuedId>::BlockSize, 0};
    // Start and end are equal, so no id is free, and the routine has to take a buffer from its
    // holder.
    Machine.Put(Registry->*ObjectRegistry::FreeIds + level, {none, none, 0, 0});

    std::vector<Ptr<RegistryRecord>> objects;
    for (u32 i = 0; i < 5; ++i) {
        const auto object = MakeObject();
        const auto data = LevelOf(object, level);
        Machine.Put(data->*SceneModel::Level::VertexCount, 3);
        Machine.Put(data->*SceneModel::Level::Vertices, Machine.Alloc(96));
        // Each object gets numbers of its own, 10 + i in its second vertex and 20 + i in its first
        // index, so the contents of a buffer tell whose data it holds.
        Machine.W32(Machine.Get(data->*SceneModel::Level::Vertices) + 32, 10 + i);
        Machine.Put(data->*SceneModel::Level::IndexCount, 1);
        // The 99 lies behind the single index that IndexCount announces. It must not reach the
        // buffer.
        Machine.Put(data->*SceneModel::Level::Indices, Array<u16>({static_cast<u16>(20 + i), 99}).Address);
        objects.push_back(object->*RegisteredObject::Record);
    }
    // The first two objects have the buffers. They used them in ticks 6 and 5.
    const auto holders = Array<BufferHolder>({{0, 0, objects[0]}, {1, 0, objects[1]}});
    // Begin, end and end of the reserved memory of a vector with two elements.
    Machine.Put(Registry->*ObjectRegistry::Holders + level, {holders, holders + 2, holders + 2});
    for (const u32 i : {0, 1}) {
        Machine.Put(objects[i]->*RegistryRecord::Stamps + level, 6 - i);
        Machine.Put(objects[i]->*RegistryRecord::Pooled + level, 1);
    }

    // The steps build on each other. Object 2 takes buffer 1 from object 1, whose stamp 5 is the
    // oldest. Object 3 then takes buffer 0 from object 0 with stamp 6. Now both holders have stamp
    // 7, the current tick, so object 4 gets nothing and nobody loses a buffer.
    const struct {
        u32 Object;
        bool IsLent;
        std::string HaveBuffers;  // afterwards
        u32 Buffer;
    } steps[] = {{2, true, "10100", 1}, {3, true, "00110", 0}, {4, false, "00110", 0}};
    for (const auto& step : steps) {
        SCOPED_TRACE(step.Object);
        Machine.Invoke(acquire, Registry.Address, {now, objects[step.Object].Address, level});
        // The routine returns a bool, which fills only the lowest byte of eax.
        EXPECT_EQ(Machine.eax & 0xFF, step.IsLent);
        std::string haveBuffers;
        for (const auto object : objects)
            haveBuffers += Machine.Get(object->*RegistryRecord::Pooled + level) ? '1' : '0';
        EXPECT_EQ(haveBuffers, step.HaveBuffers);
        if (!step.IsLent) continue;
        // The entry of the holder stays where it is and only gets another record, so its index is
        // still the number of the buffer.
        EXPECT_EQ(Machine.Get(holders + step.Buffer).Record, objects[step.Object]);
        EXPECT_EQ(Machine.Get(objects[step.Object]->*RegistryRecord::Stamps + level), now);
        const auto memory = [&](Ptr<Handle> buffers) {
            return Machine.Get(
                Machine.Get(buffers + step.Buffer).As<BufferResource>()->*BufferResource::Memory);
        };
        // Offset 32 is the start of the second vertex.
        EXPECT_EQ(Machine.R32(memory(vertexBuffers) + 32), 10 + step.Object);
        // Reads two indices of 16 bits at once. If the 99 had been copied too, object 2 would give
        // 22 + 99 * 65536 instead of 22.
        EXPECT_EQ(Machine.R32(memory(indexBuffers)), 20 + step.Object);  // only one index was copied
    }
}

// Goes through the whole path of an instance: a renderer is announced for a model, a tick collects
// the bones that carry this model, and the two passes draw the opaque and the faded ones
// separately.
TEST_F(ObjectRegistryTest, DrawsTheModelsAtTheBonesOfItsObjects) {
    constexpr u32 countModelUse = 0xE6A9BB, drawOpaque = 0xE6A4D6, drawFaded = 0xE6A6B5,
                  acceptsLevel = 0xE24A54;
    constexpr u16 model = 5, unknownModel = 9;
    Machine.Map((Registry->*ObjectRegistry::Instances).Address, Machine.Read(Libraries.Map(7).Address, 28));

    // The renderer writes the x coordinate and the opacity of each instance to `drawn`.
    constexpr u32 blendField = 340, materialField = 356, lampField = 364, lampSwitch = 16;
    const auto blend = Make<BlendState>(BlendState::Size);
    const auto material = Make<MaterialState>(MaterialState::Size);
    const u32 lamp = Machine.Alloc(20);
    Machine.Put(material->*MaterialState::OwnFactor, F32(1));
    // The value 3 makes it visible at the end whether the switch was put back to what it was, and
    // not just switched on.
    Machine.W8(lamp + lampSwitch, 3);
    std::string drawn;
    const auto prepare = [&](Cpu& cpu) {
        drawn += "prepare ";
        cpu.Ret(0);
    };
    // Looks at the states at the moment of drawing. The switch of the lamp tells which pass is
    // running, and blending and the alpha reference must agree with it.
    const auto draw = [&](Cpu& cpu) {
        drawn += fmt::format("{}:{} ", double{cpu.Get(Ptr<Pose>(cpu.Arg(0))).m[0][3]},
                             double{cpu.Get(material->*MaterialState::Weight)});
        const bool isFaded = cpu.R8(lamp + lampSwitch) == 0;
        EXPECT_EQ(cpu.Get(blend->*BlendState::Blending), isFaded);
        EXPECT_EQ(cpu.Get(blend->*BlendState::AlphaTest), 1);
        EXPECT_EQ(cpu.Get(blend->*BlendState::AlphaReference), isFaded ? 0 : 127);
        // drawInstances puts both states into the cache before the pass. The pass changes their
        // contents, so the cache must no longer count them as current when something is drawn.
        EXPECT_FALSE(cpu.Get(TheStateCache->*RenderStateCache::Material));
        EXPECT_FALSE(cpu.Get(TheStateCache->*RenderStateCache::Blending));
        cpu.Ret(4);
    };
    const u32 renderer = Machine.Alloc(400);
    Machine.W32(renderer, Libraries.AddVtable({{19, prepare}, {20, draw}}));
    Machine.W32(renderer + blendField, blend.Address);
    Machine.W32(renderer + materialField, material.Address);
    Machine.W32(renderer + lampField, lamp);
    // This makes model 5 known to the registry and must come before the tick. Model 9 is not
    // announced, so its bones yield no instances.
    Machine.Invoke(countModelUse, Registry.Address, {model, renderer});

    const u32 objectVtable = Libraries.AddVtable({{RegisteredObject::Update, [](Cpu& cpu) { cpu.Ret(8); }}});
    Libraries.Serve(acceptsLevel, [](Cpu& cpu) {
        cpu.eax = 1;
        cpu.Ret(4);
    });
    Machine.W8(0x1188760, 1);                   // the registry is enabled in mode 0
    Machine.Put(Ptr<F32>(0x10861AC), F32(50));  // the distance up to which instances are drawn
    Machine.Put(Registry->*ObjectRegistry::InstancingOn, 1);
    // A pose without rotation, moved along x only. The x coordinate is the last number of the
    // first row, where the drawing function above reads it.
    const auto poseAt = [](double x) {
        return Pose{
            {{F32(1), F32(), F32(), F32(x)}, {F32(), F32(1), F32(), F32()}, {F32(), F32(), F32(1), F32()}}};
    };
    // X is also the priority, so the instances are drawn from small to large x. Distance 49 is
    // still drawn, but 50 is not: the limit itself is excluded. Only the first object that remains
    // is opaque.
    const struct {
        double X, Fade, Distance;
    } objects[] = {{100, 1, 10}, {200, 0.5, 49}, {300, 1, 50}, {400, 0.25, 0}};
    for (const auto& [x, fade, distance] : objects) {
        const auto object = MakeObject();
        Machine.W32(object.Address, objectVtable);
        Machine.Put(object->*SceneModel::Priority, static_cast<u32>(x));
        Machine.Put(object->*SceneModel::WorldPose, poseAt(x));
        Machine.Put(object->*RegisteredObject::Fade, F32(fade));
        // Five bones are filled in below, but only four count. The fifth carries a known model and
        // would show up as x + 4 if the count were ignored.
        Machine.Put(object->*SceneModel::BoneCount, 4);
        for (u32 bone = 0; bone < 5; ++bone) {
            // The x of a bone is its number, and the pose of the object is added to it: bone 3 of
            // the object at 200 is drawn at 203.
            Machine.Put(object->*SceneModel::Bones + bone, poseAt(bone));
            // Bones 0 and 3 yield an instance each. Bone 1 has model 0, and bone 2 a model without
            // a renderer.
            Machine.Put(object->*SceneModel::BoneModels + bone,
                        std::array{model, u16{}, unknownModel, model, model}[bone]);
        }
        const auto record = object->*RegisteredObject::Record;
        Machine.Put(record->*RegistryRecord::Range, F32(distance));
        Machine.Put(record->*RegistryRecord::Pooled, 1);
        const auto count = Registry->*ObjectRegistry::RecordCount;
        // The count is the index of the next free entry, and is raised only after the record is in
        // place.
        Machine.Put(Registry->*ObjectRegistry::Records + Machine.Get(count), record);
        Machine.Put(count, static_cast<u16>(Machine.Get(count) + 1));
    }
    Machine.Invoke(Routines::RunTickPass, Registry.Address, {1, 0});
    // Three objects are near enough, with two instances each.
    EXPECT_EQ(Machine.Get(Registry->*ObjectRegistry::InstanceCount), 6);

    // Runs one pass and returns what it drew. The alpha test and its reference start with wrong
    // values each time, so the right ones seen while drawing must come from the pass itself.
    const auto drawInstances = [&](u32 pass) {
        drawn.clear();
        Machine.Put(blend->*BlendState::AlphaTest, 0);
        Machine.Put(blend->*BlendState::AlphaReference, 9);
        Machine.Put(TheStateCache->*RenderStateCache::Material, material);
        Machine.Put(TheStateCache->*RenderStateCache::Blending, blend);
        Machine.Invoke(pass, Registry.Address, {0});
        return drawn;
    };
    // All faded ones have the opacity of the first, which is the square of its object's Fade.
    EXPECT_EQ(drawInstances(drawFaded), "prepare prepare 200:0.25 203:0.25 400:0.25 403:0.25 ");
    EXPECT_EQ(Machine.Get(blend->*BlendState::SourceFactor), 5u);
    EXPECT_EQ(Machine.Get(blend->*BlendState::DestinationFactor), 6u);
    // After the pass, blending is off and the lamp has its 3 again, although both were different
    // during drawing.
    EXPECT_EQ(Machine.Get(material->*MaterialState::BaseWeight), 1);
    EXPECT_EQ(Machine.Get(blend->*BlendState::Blending), 0);
    EXPECT_EQ(Machine.R8(lamp + lampSwitch), 3);
    EXPECT_EQ(drawInstances(drawOpaque), "prepare prepare 100:1 103:1 ");
}

}  // namespace
}  // namespace Velmora::Exact::X86
