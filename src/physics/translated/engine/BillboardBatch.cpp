// Draws many billboard sets with one draw call. At most ten times a second, the batch collects sets anew and
// builds a vertex buffer from those with the lowest sort keys. In between, it draws the last buffer again.
#include "physics/translated/engine/Billboards.h"
#include "physics/translated/engine/EngineMesh.h"
#include "physics/translated/engine/RawFields.h"
#include "physics/translated/engine/RenderStateCache.h"
#include "physics/translated/engine/SceneNode.h"
#include "physics/translated/lib/NewAndDelete.h"
#include "physics/translated/lib/RangeSort.h"

namespace Velmora::Exact::X86 {

namespace {

// A billboard set, and where and how to draw it.
struct BillboardEntry {
    static constexpr u32 Size = 28;

    static constexpr Field<BillboardEntry, Vec3> Position{0};
    static constexpr Field<BillboardEntry, Ptr<BillboardSet>> Set{12};  // a handle
    static constexpr Field<BillboardEntry, u16> Halvings{16};  // how often to halve the texture coordinates
    static constexpr Field<BillboardEntry, u32> SortKey{20};
    static constexpr Field<BillboardEntry, F32> Brightness{24};
};

struct BillboardBatch {
    static constexpr u32 MostEntries = 1000, MostVertices = 0x10000, Never = ~0u;
    static constexpr u16 NoBuffer = 0xFFFF;

    static constexpr Field<BillboardBatch, BillboardEntry> Entries{8};
    static constexpr Field<BillboardBatch, u16> EntryCount{28008};
    static constexpr Field<BillboardBatch, u32> LastPulse{28012};    // when the last collection began, in ms
    static constexpr Field<BillboardBatch, u8> Collects{28016};      // whether entries can be added now
    static constexpr Field<BillboardBatch, u32> VertexCount{28020};  // of the buffer that was filled last
    static constexpr Field<BillboardBatch, u32> Capacity{28024};  // number of vertices that fit into a buffer
    static constexpr Field<BillboardBatch, Ptr<VertexBufferResource>> Buffers{28028};  // two, filled in turn
    static constexpr Field<BillboardBatch, u16> LastBuffer{28036};  // index of the buffer filled last
    // Memory in which the vertices are built before they are copied to a buffer.
    static constexpr Field<BillboardBatch, Ptr<QuadVertex>> Vertices{28040};
    static constexpr Field<BillboardBatch, Ptr<MaterialState>> Material{28044};
    static constexpr Field<BillboardBatch, Ptr<BlendState>> Blend{28048};
    // In ModelMode, this mesh is drawn at the position of each entry.
    static constexpr Field<BillboardBatch, Ptr<RefNode>> Model{28052};
    static constexpr Field<BillboardBatch, Ptr<MaterialState>> ModelMaterial{28056};
};

constexpr u16 ModelMode = 1;  // a value of Mode: draw a 3D model in place of each billboard set
constexpr Ptr<u16> Mode{0x1188758};
constexpr Ptr<u8> ModeEnabled{0x118876C};  // one byte for each mode
constexpr Ptr<u8> IsReady{0x14B4A6E};
constexpr Ptr<Pose> Origin{0x12A99B8};

// Shared state objects: the memory images hold handles to them at these addresses. The numbers in the names
// are those of the fields in RenderStateCache. Names in the plural are arrays.
constexpr Ptr<Ptr<StateBlock>> States12{0x1188664}, States16{0x1188674}, ModelLighting{0x1188688},
    BatchLighting{0x1188684 + 4 * 7}, State28{0x11886CC}, States32{0x11886D8};

bool IsEnabled(Cpu& cpu) { return cpu.Get(ModeEnabled + cpu.Get(Mode)) != 0; }

Ptr<BillboardEntry> EntryAt(Ptr<BillboardBatch> batch, u32 i) {
    return Ptr<BillboardEntry>((batch->*BillboardBatch::Entries).Address + BillboardEntry::Size * i);
}

template <class T> void ClearHandle(Cpu& cpu, Ptr<Ptr<T>> handle) {
    SetHandle(cpu, handle.template As<Handle>(), Handle());
}

void ClearEntries(Cpu& cpu, Ptr<BillboardBatch> batch) {
    for (u32 i = 0; i < BillboardBatch::MostEntries; ++i)
        ClearHandle(cpu, EntryAt(batch, i)->*BillboardEntry::Set);
    cpu.Put(batch->*BillboardBatch::EntryCount, 0);
}

// Creates a state object and stores a handle to it.
template <class State, class F> void CreateState(Cpu& cpu, Ptr<Ptr<State>> handle, F construct) {
    const auto block = New<State>(cpu, From{0xE81004});
    SetHandle(cpu, handle.template As<Handle>(), block ? Handle(construct(cpu, block)) : Handle());
}

}  // namespace

static Ptr<BillboardEntry> CopyBillboard(Cpu& cpu, Ptr<BillboardEntry> entry, Ptr<BillboardEntry> source) {
    cpu.Put(entry->*BillboardEntry::Position, cpu.Get(source->*BillboardEntry::Position));
    AssignHandle(cpu, (entry->*BillboardEntry::Set).As<Handle>(),
                 (source->*BillboardEntry::Set).As<Handle>());
    cpu.Put(entry->*BillboardEntry::Halvings, cpu.Get(source->*BillboardEntry::Halvings));
    CopyWords(cpu, entry, BillboardEntry::SortKey.Offset, source.Address + BillboardEntry::SortKey.Offset, 2);
    return entry;
}
ROUTINE(00E82130, Thiscall, CopyBillboard)

// Adds a copy of the entry if the batch collects now and is not full.
static void AddBillboard(Cpu& cpu, Ptr<BillboardBatch> batch, Ptr<BillboardEntry> entry) {
    const auto count = batch->*BillboardBatch::EntryCount;
    if (!cpu.Get(batch->*BillboardBatch::Collects) || cpu.Get(count) >= BillboardBatch::MostEntries) return;
    CopyBillboard(cpu, EntryAt(batch, cpu.Get(count)), entry);
    cpu.Put(count, static_cast<u16>(cpu.Get(count) + 1));
}
ROUTINE(00E820CE, Thiscall, AddBillboard)

static ByteInAl SetUpBatch(Cpu& cpu, Ptr<BillboardBatch> batch) {
    cpu.Put(batch->*BillboardBatch::LastPulse, BillboardBatch::Never);
    cpu.Put(batch->*BillboardBatch::Collects, 0);
    ClearEntries(cpu, batch);
    cpu.Put(batch->*BillboardBatch::Capacity, 0);
    for (u32 i : {0, 1}) ClearHandle(cpu, (batch->*BillboardBatch::Buffers) + i);
    cpu.Put(batch->*BillboardBatch::LastBuffer, BillboardBatch::NoBuffer);
    cpu.Put(batch->*BillboardBatch::Vertices, {});
    for (const auto handle : {batch->*BillboardBatch::Material, batch->*BillboardBatch::ModelMaterial}) {
        CreateState(cpu, handle, ConstructMaterialState);
        cpu.Put(cpu.Get(handle)->*MaterialState::SettingsRead, 1);
    }
    CreateState(cpu, batch->*BillboardBatch::Blend, ConstructBlendState);
    const auto blend = cpu.Get(batch->*BillboardBatch::Blend);
    cpu.Put(blend->*BlendState::Blending, 0);
    cpu.Put(blend->*BlendState::SourceFactor, 5);
    cpu.Put(blend->*BlendState::DestinationFactor, 6);
    cpu.Put(blend->*BlendState::AlphaTest, 1);
    cpu.Put(blend->*BlendState::AlphaComparison, 5);
    cpu.Put(blend->*BlendState::AlphaReference, 180);
    ClearHandle(cpu, batch->*BillboardBatch::Model);
    cpu.Put(IsReady, 1);
    return {1};
}
ROUTINE(00E81004, Thiscall, SetUpBatch)

static void CreateBatchBuffers(Cpu& cpu, Ptr<BillboardBatch> batch) {
    constexpr From from{0xE81267};
    constexpr u32 usage = 520, format = 322, stride = sizeof(QuadVertex);
    cpu.Put(batch->*BillboardBatch::Capacity, BillboardBatch::MostVertices);
    for (u32 i : {0, 1}) {
        StackFrame frame(cpu, from);
        const auto created = frame.Local<Handle>();
        CreateVertexBuffer(cpu, TheRenderDevice, created, stride, BillboardBatch::MostVertices, usage, format,
                           BufferResource::DefaultPool);
        AssignHandle(cpu, ((batch->*BillboardBatch::Buffers) + i).As<Handle>(), created);
        ReleaseReference(cpu, from, cpu.Get(created));
        frame.Leave();
    }
    cpu.Put(batch->*BillboardBatch::Vertices,
            NewArray<QuadVertex>(cpu, from, BillboardBatch::MostVertices * stride));
}
ROUTINE(00E81267, Thiscall, CreateBatchBuffers)

static void ReleaseBatch(Cpu& cpu, Ptr<BillboardBatch> batch) {
    for (u32 i : {0, 1}) ClearHandle(cpu, (batch->*BillboardBatch::Buffers) + i);
    const auto vertices = batch->*BillboardBatch::Vertices;
    if (cpu.Get(vertices)) DeleteArray(cpu, From{0xE81374}, cpu.Get(vertices));
    cpu.Put(vertices, {});
    ClearEntries(cpu, batch);
    ClearHandle(cpu, batch->*BillboardBatch::Material);
    ClearHandle(cpu, batch->*BillboardBatch::Blend);
    ClearHandle(cpu, batch->*BillboardBatch::Model);
    ClearHandle(cpu, batch->*BillboardBatch::ModelMaterial);
}
ROUTINE(00E81374, Thiscall, ReleaseBatch)

static void ShutBatchDown(Cpu& cpu, Ptr<BillboardBatch> batch) {
    cpu.Put(IsReady, 0);
    ReleaseBatch(cpu, batch);
}
ROUTINE(00E8124F, Thiscall, ShutBatchDown)

// Starts a new collection if the last one began at least 100 ms ago. In ModelMode, every call starts one.
static void PulseBatch(Cpu& cpu, Ptr<BillboardBatch> batch, u32 now) {
    constexpr u32 pause = 100;
    if (!IsEnabled(cpu)) return;
    const auto last = batch->*BillboardBatch::LastPulse;
    const bool isModelMode = cpu.Get(Mode) == ModelMode;
    const bool collects =
        isModelMode || cpu.Get(last) == BillboardBatch::Never || now - cpu.Get(last) >= pause;
    cpu.Put(batch->*BillboardBatch::Collects, collects);
    if (!collects) return;
    cpu.Put(batch->*BillboardBatch::EntryCount, 0);
    if (!isModelMode) cpu.Put(last, now);
}
ROUTINE(00E81468, Thiscall, PulseBatch)

namespace {

void SortEntries(Cpu& cpu, Ptr<BillboardBatch> batch, u32 count) {
    constexpr From from{0xE814FB};
    StackFrame frame(cpu, from);
    const Ptr<BillboardEntry> temporary(frame.Local<u32>(BillboardEntry::Size / 4).Address);
    cpu.Put(temporary->*BillboardEntry::Set, {});
    auto entry = [&](i32 i) { return EntryAt(batch, static_cast<u32>(i)); };
    SortRange(
        0, static_cast<i32>(count) - 1, [&](i32 i) { return cpu.Get(entry(i)->*BillboardEntry::SortKey); },
        [&](i32 i, i32 j) {
            CopyBillboard(cpu, temporary, entry(i));
            CopyBillboard(cpu, entry(i), entry(j));
            CopyBillboard(cpu, entry(j), temporary);
        });
    ReleaseReference(cpu, from, cpu.Get((temporary->*BillboardEntry::Set).As<Handle>()));
    frame.Leave();
}

u32 VerticesOf(Cpu& cpu, Ptr<BillboardEntry> entry) {
    return cpu.Get(cpu.Get(entry->*BillboardEntry::Set)->*BillboardSet::VertexCount);
}

}  // namespace

// Ends the collection, and builds the next vertex buffer from its entries. If an entry does not fit, it is
// skipped together with all entries after it.
static void BuildBatch(Cpu& cpu, Ptr<BillboardBatch> batch, u32 /*unused*/, u32 /*unused*/) {
    constexpr u32 copyMemory = 0xD5BAB2, discardOnLock = 0x2000;
    const auto collects = batch->*BillboardBatch::Collects;
    if (!IsEnabled(cpu) || !cpu.Get(collects)) return;
    cpu.Put(collects, 0);
    if (cpu.Get(Mode) == ModelMode) return;
    const auto total = batch->*BillboardBatch::VertexCount;
    cpu.Put(total, 0);
    const u32 count = cpu.Get(batch->*BillboardBatch::EntryCount);
    if (count == 0) return;
    if (count >= 2) SortEntries(cpu, batch, count);

    u32 vertices = 0, entries = 0;
    for (; entries < count; ++entries) {
        const u32 more = VerticesOf(cpu, EntryAt(batch, entries));
        if (vertices + more > cpu.Get(batch->*BillboardBatch::Capacity)) break;
        vertices += more;
    }
    cpu.Put(total, vertices);

    ComputeBillboardAxes(cpu);
    const auto firstVertex = cpu.Get(batch->*BillboardBatch::Vertices);
    auto out = firstVertex;
    for (u32 i = 0; i < entries; ++i) {
        const auto entry = EntryAt(batch, i);
        BuildBillboards(cpu, cpu.Get(entry->*BillboardEntry::Set), cpu.Get(entry->*BillboardEntry::Position),
                        cpu.Get(entry->*BillboardEntry::Halvings),
                        cpu.Get(entry->*BillboardEntry::Brightness), out);
        out = out + VerticesOf(cpu, entry);
    }

    const auto last = batch->*BillboardBatch::LastBuffer;
    const u32 next = cpu.Get(last) == BillboardBatch::NoBuffer ? 0 : 1u - cpu.Get(last);
    const auto buffer = cpu.Get((batch->*BillboardBatch::Buffers) + next);
    if (const u32 data = LockVertices(cpu, buffer, 0, vertices, discardOnLock)) {
        CallAddress(cpu, From{0xE814FB}, copyMemory, Ptr<void>(), data, firstVertex,
                    vertices * u32{sizeof(QuadVertex)});
        UnlockVertices(cpu, buffer);
    }
    cpu.Put(last, static_cast<u16>(next));
}
ROUTINE(00E814FB, Thiscall, BuildBatch)

namespace {

constexpr From Drawing{0xE81B26};
constexpr u32 TriangleList = 4;

// Applies a shared state object with one of the functions of RenderStateCache.h.
template <class State, class F> void SetShared(Cpu& cpu, Ptr<Ptr<StateBlock>> handle, F set) {
    const Ptr<State> state(cpu.Get(handle).Address);
    AddReference(cpu, state);
    set(cpu, TheStateCache, state);
    ReleaseReference(cpu, Drawing, state);
}

// Applies everything that decides how the batch is drawn.
void SetStates(Cpu& cpu, Ptr<BillboardBatch> batch, Ptr<Ptr<StateBlock>> lighting,
               Ptr<MaterialState> material) {
    constexpr u32 setMaterial = 0xDC844B;
    SetBlending(cpu, TheStateCache, cpu.Get(batch->*BillboardBatch::Blend));
    SetShared<StateBlock>(cpu, States12 + 3, SetState12);
    SetShared<StateBlock>(cpu, States16 + 3, SetState16);
    SetShared<LightingState>(cpu, lighting, SetLighting);
    SetShared<StateBlock>(cpu, State28, X86::SetState28);
    SetShared<StateBlock>(cpu, States32 + 4, SetState32);
    CallAddress(cpu, Drawing, setMaterial, TheStateCache, material);
}

// Draws the model at the position of each entry whose sort key is low enough.
void DrawModels(Cpu& cpu, Ptr<BillboardBatch> batch) {
    constexpr u32 farthestKey = 200;
    const auto model = cpu.Get(batch->*BillboardBatch::Model);
    if (!model) return;
    SetStates(cpu, batch, ModelLighting, cpu.Get(batch->*BillboardBatch::ModelMaterial));
    const Ptr<IndexedMesh> mesh(cpu.Get(model->*RefNode::Held).Address);
    AddReference(cpu, mesh);
    PrepareMesh(cpu, mesh);
    BindMesh(cpu, mesh);

    StackFrame frame(cpu, Drawing);
    const auto world = frame.Local<Pose>();
    Pose pose = cpu.Get(Origin);
    const u32 vertices = cpu.Get((mesh->*IndexedMesh::Vertices)->*MeshVertexData::Count);
    const u32 triangles = cpu.Get(mesh->*IndexedMesh::IndexCount) / 3u;
    for (u32 i = 0; i < cpu.Get(batch->*BillboardBatch::EntryCount); ++i) {
        const auto entry = EntryAt(batch, i);
        if (cpu.Get(entry->*BillboardEntry::SortKey) > farthestKey) continue;
        const Vec3 position = cpu.Get(entry->*BillboardEntry::Position);
        pose.m[0][3] = position.x;
        pose.m[1][3] = position.y;
        pose.m[2][3] = position.z;
        cpu.Put(world, pose);
        SetWorld(cpu, TheRenderDevice, world);
        DrawIndexed(cpu, TheRenderDevice, TriangleList, 0, 0, vertices, 0, triangles);
    }
    frame.Leave();
    ReleaseReference(cpu, Drawing, mesh);
}

}  // namespace

static void DrawBatch(Cpu& cpu, Ptr<BillboardBatch> batch, u32 /*unused*/) {
    if (!IsEnabled(cpu)) return;
    if (cpu.Get(Mode) == ModelMode) return DrawModels(cpu, batch);
    const u32 vertices = cpu.Get(batch->*BillboardBatch::VertexCount);
    if (vertices == 0) return;
    SetWorld(cpu, TheRenderDevice, Origin);
    SetStates(cpu, batch, BatchLighting, cpu.Get(batch->*BillboardBatch::Material));
    const u32 last = cpu.Get(batch->*BillboardBatch::LastBuffer);
    BindVertices(cpu, cpu.Get((batch->*BillboardBatch::Buffers) + last));
    Draw(cpu, TheRenderDevice, TriangleList, 0, vertices / 3);
}
ROUTINE(00E81B26, Thiscall, DrawBatch)

}  // namespace Velmora::Exact::X86
