// The objects that the engine creates on the graphics device: the buffers of meshes and billboards, pooled
// buffers, and textures that are lent to models.
#include <gtest/gtest.h>

#include <array>
#include <vector>

#include "physics/translated/engine/Billboards.h"
#include "physics/translated/engine/EngineMesh.h"
#include "physics/translated/engine/EngineTexture.h"
#include "physics/translated/engine/ResourcePool.h"
#include "physics/translated/engine/SceneModel.h"
#include "tests/support/PcLibraries.h"

namespace Velmora::Exact::X86 {
namespace {

// The size of a lease in the render target pool.
struct QueuedLease {
    static constexpr u32 Size = 12, PerBlock = 10;
};

// Provides a graphics device whose buffers are blocks of emulated memory.
struct DeviceObjectsTest : testing::Test {
    static constexpr u32 BufferMemory = 8;  // offset of the data in a buffer object

    DeviceObjectsTest() {
        auto succeed = [](Cpu& cpu, u32 arguments) {
            cpu.eax = 0;
            cpu.Ret(4 * arguments);
        };
        const u32 bufferVtable = Libraries.AddVtable({{11,
                                                       [this, succeed](Cpu& cpu) {  // lock
                                                           ++Locks;
                                                           cpu.W32(cpu.Arg(3), cpu.Arg(0) + BufferMemory);
                                                           succeed(cpu, 5);
                                                       }},
                                                      {12, [succeed](Cpu& cpu) { succeed(cpu, 1); }}});
        // Creates a buffer or texture, and stores its address where the last argument but one points to.
        auto make = [this, succeed, bufferVtable](u32 arguments) {
            return [=, this](Cpu& cpu) {
                const u32 object = cpu.Alloc(4096);
                cpu.W32(object, bufferVtable);
                cpu.W32(cpu.Arg(arguments - 2), object);
                ++Made;
                MadeFor = cpu.ecx;
                MadeWith.clear();
                for (u32 i = 1; i < arguments - 2; ++i) MadeWith.push_back(cpu.Arg(i));
                succeed(cpu, arguments);
            };
        };
        const u32 device = Machine.Alloc(4);
        Machine.W32(device, Libraries.AddVtable({{GraphicsDevice::CreateTexture, make(9)},
                                                 {GraphicsDevice::CreateVertexBuffer, make(7)},
                                                 {GraphicsDevice::CreateIndexBuffer, make(7)}}));
        Machine.Put(TheRenderDevice->*RenderDevice::Device, Ptr<GraphicsDevice>(device));
        // An empty list is a ring that consists only of its header.
        const auto resources = (TheRenderDevice->*RenderDevice::Resources).Address;
        Machine.W32(resources, resources);
        Machine.W32(resources + 4, resources);
    }

    ~DeviceObjectsTest() override { EXPECT_EQ(Machine.esp, StackTop); }

    template <class T> Ptr<T> Array(std::initializer_list<T> elements) {
        const Ptr<T> first(Machine.Alloc(static_cast<u32>(elements.size() * sizeof(T))));
        Ptr<T> next = first;
        for (const T& element : elements) {
            Machine.Put(next, element);
            ++next;
        }
        return first;
    }

    // Makes a pool of textures that are lent to models. It has no textures yet.
    u32 MakeRenderTargetPool() {
        constexpr u32 formats = 0x12AA3E0;
        const u32 pool = Machine.Alloc(272);
        for (u32 k = 0; k < 3; ++k) {
            MakeQueue<QueuedLease>(Ptr<Deque>(pool + 24 + 40 * k));
            MakeQueue<QueuedId>(Ptr<Deque>(pool + 144 + 40 * k));
        }
        Machine.Map(formats, Machine.Read(Libraries.Map(7).Address, 28));
        const Ptr<PixelFormat> format(Machine.Alloc(16));
        Machine.Put(format->*PixelFormat::Code, 77);
        Machine.Put(FindOrInsertInTable(Machine, Ptr<HashTable>(formats), Array<u32>({21})), format.Address);
        return pool;
    }

    // Makes an empty queue. Its map has 8 entries, and its first block is in the middle of them.
    template <class E> void MakeQueue(Ptr<Deque> queue) {
        const u32 map = Machine.Alloc(32);
        const u32 block = Machine.Alloc(Queue<E>::BlockSize);
        Machine.W32(map + 12, block);
        const DequeIterator start{block, block, block + Queue<E>::BlockSize, map + 12};
        Machine.Put(queue, {start, start, map, 8});
    }

    Cpu Machine;
    PcLibraries Libraries{Machine};
    const u32 StackTop = Machine.esp;
    int Made = 0, Locks = 0;
    u32 MadeFor = 0;            // the value of ecx when the last object was made
    std::vector<u32> MadeWith;  // the parameters of the last object, such as its size
};

TEST_F(DeviceObjectsTest, WritesAnUnchangedMeshOnlyOnce) {
    using Vertices = MeshVertexData;
    Machine.W32(0x116D5E4 + 4, 0x100);  // the bits for one set of texture coordinates in the vertex format
    const Ptr<IndexedMesh> mesh(Machine.Alloc(96));
    const auto v = mesh->*IndexedMesh::Vertices;
    Machine.Put(v->*Vertices::Count, 2);
    Machine.Put(v->*Vertices::Positions, Array<Vec3>({{F32(1), F32(2), F32(3)}, {F32(4), F32(5), F32(6)}}));
    Machine.Put(v->*Vertices::Colours, Array<u32>({0xA, 0xB}));
    Machine.Put(v->*Vertices::CoordinateSets, 1);
    Machine.Put(v->*Vertices::Coordinates, Array<Vec2>({{F32(7), F32(8)}, {F32(9), F32(10)}}));
    Machine.Put(mesh->*IndexedMesh::IndexCount, 3);
    Machine.Put(mesh->*IndexedMesh::Indices, Array<u16>({0, 1, 0}));
    PrepareMesh(Machine, mesh);

    EXPECT_EQ(Machine.Get(v->*Vertices::Format), 0x142u);
    ASSERT_EQ(Machine.Get(v->*Vertices::Stride), 24u);
    const u32 data =
        Machine.Get(Machine.Get(v->*Vertices::Buffer)->*BufferResource::DeviceBuffer).Address + BufferMemory;
    EXPECT_EQ(Machine.RF32(data + 24), 4);
    EXPECT_EQ(Machine.R32(data + 36), 0xBu);
    EXPECT_EQ(Machine.RF32(data + 44), 10);
    const u32 indices =
        Machine.Get(Machine.Get(mesh->*IndexedMesh::IndexBuffer)->*BufferResource::DeviceBuffer).Address +
        BufferMemory;
    EXPECT_EQ(Machine.R32(indices), 0x10000u);
    EXPECT_EQ(MadeFor, Machine.Get(mesh->*IndexedMesh::IndexBuffer).Address);

    // A managed mesh frees its source arrays once its buffers are written.
    EXPECT_FALSE(Machine.Get(v->*Vertices::Positions));
    EXPECT_FALSE(Machine.Get(mesh->*IndexedMesh::Indices));
    PrepareMesh(Machine, mesh);
    EXPECT_EQ(Made, 2);
    EXPECT_EQ(Locks, 2);
}

TEST_F(DeviceObjectsTest, ReusesPooledBuffersThatAreOnlySlightlyTooLarge) {
    MakeQueue<QueuedHandle>(TheResourcePool->*ResourcePool::VertexBuffers);
    const u32 entryVtable = Libraries.AddVtable({});
    Libraries.SetClass(entryVtable, 0x116D994);
    for (const u32 capacity : {900u, 899u, 700u, 599u}) {
        const Ptr<u32> entry = Array<u32>({entryVtable, 0, 0, 0, 0, capacity, 32, capacity, 8, 0x112, 0});
        Queue<QueuedHandle>::Append(Machine, TheResourcePool->*ResourcePool::VertexBuffers,
                                    Array<u32>({entry.Address}).Address);
    }
    auto take = [&](u32 count, u32 format = 0x112) {
        return AcquireVertexBuffer(Machine, TheResourcePool, 32, count, 8, format, 0);
    };
    EXPECT_EQ(take(600), 700u);
    EXPECT_EQ(take(600), 899u);
    EXPECT_GT(take(600), 0x70000000u);     // a new buffer: the one for 900 is too large
    EXPECT_GT(take(599, 2), 0x70000000u);  // a new buffer, because the vertex format differs
    EXPECT_EQ(take(599), 599u);
    EXPECT_EQ(Made, 2);
}

TEST_F(DeviceObjectsTest, ReusesPooledTexturesWithTheSameParameters) {
    constexpr u32 key = 7, entryVtable = 0x10E603C, dispose = 5, texture = 0x1234;
    const auto buckets = TheResourcePool->*ResourcePool::TextureBuckets;
    ConstructTree(Machine, buckets);
    const u32 bucket = Machine.Alloc(64);
    MakeQueue<QueuedHandle>(Ptr<Deque>(bucket + 24));
    Machine.Put(FindOrInsertInTree<u32>(Machine, buckets, Array<u32>({key})), bucket);
    Libraries.SetClass(entryVtable, 0x116D9E8);
    int disposed = 0;
    Machine.W32(entryVtable + 4 * dispose, Libraries.Add([&](Cpu& cpu) {
        ++disposed;
        cpu.Ret(0);
    }));

    const TextureParameters wanted{64, 32, 1, 0, 21, 0};
    TextureParameters other = wanted;
    other.Height = 64;
    auto take = [&](const TextureParameters& p) { return AcquireTexture(Machine, TheResourcePool, key, p); };
    ReturnTexture(Machine, TheResourcePool, key, texture + 1, other);
    ReturnTexture(Machine, TheResourcePool, key, texture, wanted);
    ReturnTexture(Machine, TheResourcePool, key + 1, texture, wanted);  // there is no such bucket
    EXPECT_EQ(take(wanted), texture);
    EXPECT_EQ(Made, 0);
    EXPECT_GT(take(wanted), 0x70000000u);  // a new texture
    EXPECT_EQ(MadeWith, (std::vector<u32>{64, 32, 1, 0, 21, 0}));
    EXPECT_EQ(take(other), texture + 1);
    EXPECT_EQ(AcquireTexture(Machine, TheResourcePool, key + 1, wanted), 0u);

    Machine.Put(TheResourcePool->*ResourcePool::Stamp, ~0u);  // textures are not kept any longer
    ReturnTexture(Machine, TheResourcePool, key, texture, wanted);
    EXPECT_EQ(disposed, 1);
    EXPECT_GT(take(wanted), 0x70000000u);
}

TEST_F(DeviceObjectsTest, LendsTexturesToTheModelsWithTheLowestPriorityNumber) {
    constexpr u32 build = 0xE82775, lend = 0xE82CB1, sweep = 0xE82AB6;
    const u32 pool = MakeRenderTargetPool();
    Machine.W16(pool, 64);
    Machine.W16(pool + 6, 2);  // two textures of 64 x 64 pixels
    Machine.Invoke(build, pool);
    EXPECT_EQ(Made, 2);

    auto makeModel = [&](u32 priority) {
        const Ptr<SceneModel> model(Machine.Alloc(4300));
        Machine.Put(model->*RefCounted::RefCount, 5);
        Machine.Put(model->*SceneModel::Priority, priority);
        return model;
    };
    auto ask = [&](Ptr<SceneModel> model) {
        const u32 out = Machine.Alloc(4);
        Machine.Invoke(lend, pool, {out, model.Address, 64});
        return Machine.Get(Ptr<Handle>(out));
    };
    const auto near = makeModel(10), far = makeModel(30), between = makeModel(20);
    const Handle first = ask(far);
    const Handle second = ask(near);
    EXPECT_TRUE(first && second && first != second);
    EXPECT_FALSE(ask(makeModel(30)));
    // The model that loses its texture no longer draws the level that used it.
    const auto target = LevelOf(far, 1)->*SceneModel::Level::Target;
    Machine.Put(target, first);
    Machine.Put(far->*SceneModel::DrawnLevel, 1);
    EXPECT_EQ(ask(between), first);
    EXPECT_FALSE(Machine.Get(target));
    EXPECT_EQ(Machine.Get(far->*SceneModel::DrawnLevel), SceneModel::NoLevel);
    EXPECT_FALSE(ask(makeModel(20)));

    // The sweep takes the texture back from a model to which only its lease still refers.
    auto sweepAt = [&](u32 now, u32 force) { Machine.Invoke(sweep, pool, {now, force}); };
    sweepAt(1000, 1);
    Machine.Put(near->*RefCounted::RefCount, Machine.Get(near->*SceneModel::LeaseCount));
    sweepAt(1499, 0);  // too soon
    EXPECT_EQ(Machine.Get(near->*SceneModel::LeaseCount), 1u);
    sweepAt(1500, 0);
    EXPECT_EQ(Machine.Get(near->*SceneModel::LeaseCount), 0u);
    EXPECT_EQ(ask(makeModel(99)), second);
    EXPECT_FALSE(ask(makeModel(99)));
}

TEST_F(DeviceObjectsTest, ChoosesTheTexturesForModelsByTheOptions) {
    constexpr u32 configure = 0xE825B8, options = 0x118B280, quality = 0x118B284, halvesSizes = 0x118B288;
    struct Case {
        u32 Options, Quality, HalvesSizes;
        std::array<u32, 3> Sizes, Counts;
    };
    for (const Case& c : std::initializer_list<Case>{
             {0, 0, 0, {128, 256, 512}, {32, 14, 2}},
             {0, 1, 1, {64, 128, 256}, {28, 12, 2}},
             {2, 2, 0, {128, 256, 512}, {24, 10, 2}},
             {0, 3, 0, {128, 256, 512}, {20, 8, 2}},
             {0, 4, 0, {128, 256, 512}, {16, 6, 2}},
             {8, 7, 1, {64, 128, 256}, {16, 0, 2}},   // no textures of the second size
             {1, 0, 1, {128, 256, 512}, {0, 0, 16}},  // only textures of the third size
         }) {
        SCOPED_TRACE(testing::Message() << c.Options << ", " << c.Quality << ", " << c.HalvesSizes);
        Machine.W16(options, c.Options);
        Machine.W32(quality, c.Quality);
        Machine.W32(halvesSizes, c.HalvesSizes);
        const u32 pool = MakeRenderTargetPool();
        Made = 0;
        Machine.Invoke(configure, pool);
        u32 made = 0;
        for (u32 k = 0; k < 3; ++k) {
            EXPECT_EQ(Machine.R16(pool + 2 * k), c.Sizes[k]);
            EXPECT_EQ(Machine.R16(pool + 6 + 2 * k), c.Counts[k]);
            EXPECT_EQ(Queue<QueuedId>::Count(Machine, Ptr<Deque>(pool + 144 + 40 * k)), c.Counts[k]);
            made += c.Counts[k];
        }
        EXPECT_EQ(Made, static_cast<int>(made));
        EXPECT_EQ(MadeWith, (std::vector<u32>{c.Sizes[2], c.Sizes[2], 1, 1, 77, 0}));
    }
}

TEST_F(DeviceObjectsTest, BatchesDrawTheBillboardsWithTheLowestKeys) {
    constexpr u32 createBuffers = 0xE81267, pulse = 0xE81468, add = 0xE820CE, build = 0xE814FB;
    // Offsets in the batch.
    constexpr u32 lastPulse = 28012, vertexCount = 28020, capacity = 28024, buffers = 28028,
                  lastBuffer = 28036, vertices = 28040;
    Machine.W8(0x118876C, 1);  // allows batches
    const u32 batch = Machine.Alloc(28060);
    Machine.W32(batch + lastPulse, ~0u);
    Machine.W16(batch + lastBuffer, 0xFFFF);
    Machine.Invoke(createBuffers, batch);
    EXPECT_EQ(Made, 2);
    EXPECT_EQ(MadeWith, (std::vector<u32>{24 * 65536, 0x208, 0x142, 0}));
    EXPECT_EQ(Machine.R32(batch + capacity), 65536u);
    EXPECT_NE(Machine.R32(batch + vertices), 0u);
    Machine.W32(batch + capacity, 20);

    // Adds a set of vertices that are all at the same place.
    auto addSet = [&](F32 x, u32 count, u32 key) {
        const Ptr<BillboardSet> set(Machine.Alloc(32));
        Machine.Put(set->*BillboardSet::VertexCount, count);
        Machine.Put(set->*BillboardSet::Template,
                    Ptr<QuadVertex>(Machine.Alloc(count * u32{sizeof(QuadVertex)})));
        const u32 entry = Machine.Alloc(28);
        Machine.Put(Ptr<F32>(entry), x);
        Machine.W32(entry + 12, set.Address);
        Machine.W32(entry + 20, key);
        Machine.Invoke(add, batch, {entry});
    };
    // Builds the batch, and returns where the vertices are that the buffer filled last contains.
    auto built = [&] {
        Machine.Invoke(build, batch, {0, 0});
        const u32 last = Machine.R16(batch + lastBuffer);
        const Ptr<VertexBufferResource> buffer(Machine.R32(batch + buffers + 4 * last));
        const u32 data = Machine.Get(buffer->*BufferResource::DeviceBuffer).Address + BufferMemory;
        std::vector<float> places{static_cast<float>(last)};
        for (u32 i = 0; i < Machine.R32(batch + vertexCount); ++i)
            places.push_back(Machine.RF32(data + i * u32{sizeof(QuadVertex)}));
        return places;
    };
    Machine.Invoke(pulse, batch, {1000});
    addSet(F32(30), 19, 30);  // does not fit after the first two
    addSet(F32(10), 1, 10);
    addSet(F32(40), 1, 40);  // would fit, but comes after one that does not
    addSet(F32(20), 2, 20);
    EXPECT_EQ(built(), (std::vector<float>{0, 10, 20, 20}));

    Machine.Invoke(pulse, batch, {1099});  // too soon for new billboards
    addSet(F32(1), 1, 1);
    EXPECT_EQ(built(), (std::vector<float>{0, 10, 20, 20}));
    Machine.Invoke(pulse, batch, {1100});
    addSet(F32(2), 1, 1);
    EXPECT_EQ(built(), (std::vector<float>{1, 2}));
    Machine.Invoke(pulse, batch, {1200});
    addSet(F32(3), 1, 1);
    EXPECT_EQ(built(), (std::vector<float>{0, 3}));
}

}  // namespace
}  // namespace Velmora::Exact::X86
