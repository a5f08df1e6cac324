/*
 * Turns the separate arrays of a mesh into buffers that the graphics device can draw from, and
 * binds them. PrepareMesh handles the vertices first and then the indices, whose new buffer copies
 * pool and usage from the vertex buffer; BindMesh relies on that work being done. One kind, stored
 * with the vertices, governs both halves: it says whether the data lies in an own device buffer,
 * in plain memory, in a shared buffer or in the caller's memory. Device buffers are refilled only
 * when marked, and for the managed kind the source arrays are then freed unless they are to be
 * kept.
 */
#include "physics/translated/engine/EngineMesh.h"

#include "physics/translated/lib/NewAndDelete.h"

namespace Velmora::Exact::X86 {

namespace {

// The first two are Direct3D usage bits for creating a buffer. The third is a lock flag, which
// Direct3D allows only for buffers created with dynamic usage.
constexpr u32 WriteOnly = 8, DynamicUsage = 0x200, DiscardOnLock = 0x2000;
// The bits of the vertex format for each number of texture coordinate sets.
constexpr Ptr<u32> CoordinateSetBits{0x116D5E4};

using Vertices = MeshVertexData;

// Clearing the pointer lets this run again without harm, and tells later code that the array is
// gone.
template <class T> void FreeSourceArray(Cpu& cpu, Ptr<Ptr<T>> source) {
    const Ptr<T> array = cpu.Get(source);
    if (!array) return;
    DeleteArray(cpu, From{0xDBE963}, array);
    cpu.Put(source, {});
}

// Count, Format and Stride stay, since they still describe the vertices already written to the
// buffer.
void FreeVertexSources(Cpu& cpu, Ptr<Vertices> v) {
    FreeSourceArray(cpu, v->*Vertices::Positions);
    FreeSourceArray(cpu, v->*Vertices::Normals);
    FreeSourceArray(cpu, v->*Vertices::Colours);
    FreeSourceArray(cpu, v->*Vertices::Coordinates);
}

void ComputeFormat(Cpu& cpu, Ptr<Vertices> v) {
    constexpr u32 position = 2, normal = 0x10, colour = 0x40;
    const u32 sets = cpu.Get(v->*Vertices::CoordinateSets);
    // A position takes 12 bytes and a coordinate set 8. With normals, colours and two sets, a
    // vertex has 12 + 16 + 12 + 4 = 44 bytes. Interleave must write exactly these parts.
    u32 stride = 12 + 8 * sets;
    u32 format = position | cpu.Get(CoordinateSetBits + sets);
    if (cpu.Get(v->*Vertices::Normals)) {
        stride += 12;
        format |= normal;
    }
    if (cpu.Get(v->*Vertices::Colours)) {
        stride += 4;
        format |= colour;
    }
    cpu.Put(v->*Vertices::Format, format);
    cpu.Put(v->*Vertices::Stride, stride);
}

// Writes vertex after vertex, each with its position, normal, colour and texture coordinates.
void Interleave(Cpu& cpu, Ptr<Vertices> v, u32 to) {
    const auto positions = cpu.Get(v->*Vertices::Positions), normals = cpu.Get(v->*Vertices::Normals);
    const auto colours = cpu.Get(v->*Vertices::Colours);
    const auto coordinates = cpu.Get(v->*Vertices::Coordinates);
    const u32 count = cpu.Get(v->*Vertices::Count), sets = cpu.Get(v->*Vertices::CoordinateSets);
    // Copies one element and moves on by the size of its type, so the parts of a vertex follow
    // each other without gaps.
    auto write = [&](auto from) {
        cpu.Put(decltype(from)(to), cpu.Get(from));
        to = (decltype(from)(to) + 1).Address;
    };
    for (u32 i = 0; i < count; ++i) {
        write(positions + i);
        if (normals) write(normals + i);
        if (colours) write(colours + i);
        // The source holds one complete set after another: with 100 vertices, set 1 of vertex 5 is
        // element 105.
        for (u32 set = 0; set < sets; ++set) write(coordinates + (count * set + i));
    }
}

// Calls create(out) to create a buffer, and stores a handle to it.
template <class Buffer, class F> void CreateInto(Cpu& cpu, From from, Ptr<Ptr<Buffer>> handle, F create) {
    StackFrame frame(cpu, from);
    const auto created = frame.Local<Handle>();
    // The creating function overwrites this word without releasing anything, so it must not hold a
    // handle.
    cpu.Put(created, Handle());
    create(created);
    AssignHandle(cpu, handle.template As<Handle>(), created);
    // Drops the temporary reference only after the slot has its own. In the reverse order, the
    // count could reach 0 and the new buffer would be destroyed.
    ReleaseReference(cpu, from, cpu.Get(created));
    frame.Leave();
}

// Clears the two marks that say that the buffer must be written. Returns false if neither was set, or if the
// buffer has no memory.
template <class Buffer, class T> bool ClearChangeMarks(Cpu& cpu, Ptr<Buffer> buffer, Ptr<T> changed) {
    // One mark belongs to the mesh and is set for changed data. The other belongs to the buffer
    // and is set for new storage, so recreated storage is refilled even if the mesh is unchanged.
    const auto needsContents = buffer->*Buffer::NeedsContents;
    if (!cpu.Get(changed) && !cpu.Get(needsContents)) return false;
    // Returns with the marks still set, so a later call can write the data once there is storage.
    if (!cpu.Get(buffer->*BufferResource::DeviceBuffer) && !cpu.Get(buffer->*BufferResource::Memory))
        return false;
    cpu.Put(changed, 0);
    cpu.Put(needsContents, 0);
    return true;
}

// Discarding lets the device hand out fresh memory instead of waiting for draws that still use the
// old contents. It suits the callers here because they rewrite the whole buffer.
u32 LockFlags(u32 kind) { return kind == Vertices::Dynamic ? DiscardOnLock : 0; }

// Direct3D keeps its own copy of managed resources and can restore them from it. For the other
// kinds, the arrays remain available for another fill.
bool FreesSourcesOnceWritten(Cpu& cpu, Ptr<Vertices> v) {
    return cpu.Get(v->*Vertices::Kind) == Vertices::Managed && !cpu.Get(v->*Vertices::KeepsSources);
}

// Indices have no setting of their own; the one stored with the vertices decides.
void FreeIndicesUnlessKept(Cpu& cpu, Ptr<IndexedMesh> mesh) {
    if (!cpu.Get((mesh->*IndexedMesh::Vertices)->*Vertices::KeepsSources))
        FreeSourceArray(cpu, mesh->*IndexedMesh::Indices);
}

}  // namespace

static void PrepareVertices(Cpu& cpu, Ptr<MeshVertexData> v) {
    const u32 count = cpu.Get(v->*Vertices::Count), kind = cpu.Get(v->*Vertices::Kind);
    // Shared buffers and the caller's memory are filled by others, so there is nothing to build.
    if (count == 0 || kind == Vertices::Shared || kind == Vertices::CallersMemory) return;
    // A stride of 0 means that the format is not known yet. It is computed once, while the source
    // arrays exist; after they are freed, the same test would find no normals or colours.
    if (cpu.Get(v->*Vertices::Stride) == 0) ComputeFormat(cpu, v);
    const u32 stride = cpu.Get(v->*Vertices::Stride), format = cpu.Get(v->*Vertices::Format);

    if (kind == Vertices::PlainMemory) {
        // The block is built only once; an existing one is left as it is.
        if (cpu.Get(v->*Vertices::Interleaved)) return;
        const u32 block = NewArray(cpu, From{0xDBE963}, count * stride).Address;
        cpu.Put(v->*Vertices::Interleaved, block);
        Interleave(cpu, v, block);
        return;
    }
    const auto slot = v->*Vertices::Buffer;
    if (!cpu.Get(slot)) {
        const u32 usage = kind == Vertices::Dynamic ? WriteOnly | DynamicUsage : WriteOnly;
        // Only the managed kind uses the managed pool. The others go to the default pool and so
        // join the device's list of resources.
        const u32 pool =
            kind == Vertices::Managed ? BufferResource::ManagedPool : BufferResource::DefaultPool;
        CreateInto(cpu, From{0xDBE963}, slot, [&](Ptr<Handle> out) {
            CreateVertexBuffer(cpu, TheRenderDevice, out, stride, count, usage, format, pool);
        });
    }
    const auto buffer = cpu.Get(slot);
    if (!buffer || !ClearChangeMarks(cpu, buffer, v->*Vertices::Changed)) return;
    const u32 data = LockVertices(cpu, buffer, 0, 0, LockFlags(kind));
    if (!data) return;
    Interleave(cpu, v, data);
    UnlockVertices(cpu, buffer);
    // Must wait until the data has been copied, as Interleave reads these arrays.
    if (FreesSourcesOnceWritten(cpu, v)) FreeVertexSources(cpu, v);
}
ROUTINE(00DBE963, Thiscall, PrepareVertices)

// Creates no index buffer if there is no vertex buffer.
void PrepareMesh(Cpu& cpu, Ptr<IndexedMesh> mesh) {
    constexpr From from{0xDD90D8};
    const auto vertices = mesh->*IndexedMesh::Vertices;
    // Has to come first, because a new index buffer takes its pool and usage from the vertex
    // buffer.
    PrepareVertices(cpu, vertices);
    const u32 kind = cpu.Get(vertices->*Vertices::Kind);
    // This is a test of a range, so it depends on the order of the kinds in their enumeration.
    if (kind >= Vertices::Shared && kind <= Vertices::CallersMemory) return;
    const auto vertexBuffer = cpu.Get(vertices->*Vertices::Buffer);
    const auto slot = mesh->*IndexedMesh::IndexBuffer;
    const u32 count = cpu.Get(mesh->*IndexedMesh::IndexCount);
    if (!cpu.Get(slot)) {
        if (!vertexBuffer) return;
        // The PC code copies the handle to read the pool, and again to read the usage. Each copy is counted.
        AddReference(cpu, vertexBuffer);
        AddReference(cpu, vertexBuffer);
        const u32 pool = cpu.Get(vertexBuffer->*VertexBufferResource::PoolKind);
        // Copying the usage makes the index buffer dynamic when the vertex buffer is, which the
        // discarding lock below requires.
        const u32 usage = cpu.Get(vertexBuffer->*VertexBufferResource::Usage);
        CreateInto(cpu, from, slot, [&](Ptr<Handle> out) {
            CreateIndexBuffer(cpu, TheRenderDevice, out, count, usage, pool);
        });
        ReleaseReference(cpu, from, vertexBuffer);
        ReleaseReference(cpu, from, vertexBuffer);
    }
    const auto buffer = cpu.Get(slot);
    if (!buffer || !ClearChangeMarks(cpu, buffer, mesh->*IndexedMesh::Changed)) return;
    const Ptr<u16> data(LockIndices(cpu, buffer, 0, 0, LockFlags(kind)));
    if (!data) return;
    const auto indices = cpu.Get(mesh->*IndexedMesh::Indices);
    for (u32 i = 0; i < count; ++i) cpu.Put(data + i, cpu.Get(indices + i));
    UnlockIndices(cpu, buffer);
    // The kind of the vertices decides for the indices, too.
    if (FreesSourcesOnceWritten(cpu, vertices)) FreeSourceArray(cpu, mesh->*IndexedMesh::Indices);
}
ROUTINE(00DD90D8, Thiscall, PrepareMesh)

static bool IsInPlainMemory(Cpu& cpu, Ptr<MeshVertexData> v) {
    const u32 kind = cpu.Get(v->*Vertices::Kind);
    return kind == Vertices::PlainMemory || kind == Vertices::CallersMemory;
}

static void BindVertexData(Cpu& cpu, Ptr<MeshVertexData> v) {
    // In plain memory there is no buffer to bind, so only the format is set, and the draw call has
    // to supply the address of the vertices.
    if (IsInPlainMemory(cpu, v))
        SetVertexFormat(cpu, TheRenderDevice, cpu.Get(v->*Vertices::Format));
    else
        BindVertices(cpu, cpu.Get(v->*Vertices::Buffer));
}
ROUTINE(00DBEFB3, Thiscall, BindVertexData)

void BindMesh(Cpu& cpu, Ptr<IndexedMesh> mesh) {
    const auto vertices = mesh->*IndexedMesh::Vertices;
    BindVertexData(cpu, vertices);
    // Uses the same test as the vertices, so both halves come from buffers or neither does.
    if (!IsInPlainMemory(cpu, vertices)) BindIndices(cpu, cpu.Get(mesh->*IndexedMesh::IndexBuffer));
}
ROUTINE(00DD938B, Thiscall, BindMesh)

namespace {

void FreeVerticesUnlessKept(Cpu& cpu, Ptr<MeshVertexData> v) {
    if (!cpu.Get(v->*Vertices::KeepsSources)) FreeVertexSources(cpu, v);
}

// Stores a handle to the buffer, and takes over the caller's reference to it.
template <class Buffer> void TakeOverBuffer(Cpu& cpu, From from, Ptr<Ptr<Buffer>> handle, Handle buffer) {
    // Adds the slot's reference before the caller's is dropped; otherwise a buffer held only by
    // the caller could be destroyed in between. The caller must not release it again.
    SetHandle(cpu, handle.template As<Handle>(), buffer);
    ReleaseReference(cpu, from, buffer);
}

}  // namespace

void ShareVertexBuffer(Cpu& cpu, Ptr<MeshVertexData> v, Handle buffer, u32 firstVertex, u8 freeSources) {
    if (freeSources) FreeVerticesUnlessKept(cpu, v);
    // This kind makes PrepareVertices return early, so the shared contents are not overwritten.
    // Format and stride are not needed here, as BindVertices reads them from the buffer.
    cpu.Put(v->*Vertices::Kind, Vertices::Shared);
    TakeOverBuffer(cpu, From{0xDBF12F}, v->*Vertices::Buffer, buffer);
    cpu.Put(v->*Vertices::FirstVertex, firstVertex);
}
ROUTINE(00DBF12F, Thiscall, ShareVertexBuffer)

void UseCallersVertices(Cpu& cpu, Ptr<MeshVertexData> v, u32 data, u32 format, u32 stride, u32 firstVertex,
                        u8 freeSources) {
    if (freeSources) FreeVerticesUnlessKept(cpu, v);
    cpu.Put(v->*Vertices::Kind, Vertices::CallersMemory);
    // Only the address is stored, so the memory must stay valid while the mesh uses it. Format and
    // stride come from the caller because no buffer resource holds them.
    cpu.Put(v->*Vertices::CallersVertices, data);
    cpu.Put(v->*Vertices::Format, format);
    cpu.Put(v->*Vertices::Stride, stride);
    cpu.Put(v->*Vertices::FirstVertex, firstVertex);
}
ROUTINE(00DBF215, Thiscall, UseCallersVertices)

void ShareIndexBuffer(Cpu& cpu, Ptr<IndexedMesh> mesh, Handle buffer, u32 firstIndex, u8 freeSource) {
    if (freeSource) FreeIndicesUnlessKept(cpu, mesh);
    // The kind is stored with the vertices, so this changes how they are treated as well. Vertices
    // and indices should therefore be shared together.
    cpu.Put((mesh->*IndexedMesh::Vertices)->*Vertices::Kind, Vertices::Shared);
    TakeOverBuffer(cpu, From{0xDD93E2}, mesh->*IndexedMesh::IndexBuffer, buffer);
    cpu.Put(mesh->*IndexedMesh::FirstIndex, firstIndex);
}
ROUTINE(00DD93E2, Thiscall, ShareIndexBuffer)

void UseCallersIndices(Cpu& cpu, Ptr<IndexedMesh> mesh, u32 data, u32 firstIndex, u8 freeSource) {
    if (freeSource) FreeIndicesUnlessKept(cpu, mesh);
    cpu.Put((mesh->*IndexedMesh::Vertices)->*Vertices::Kind, Vertices::CallersMemory);
    // The indices are not copied; the caller's array must outlive its use by the mesh. FirstIndex
    // is kept separately and not added to the address.
    cpu.Put(mesh->*IndexedMesh::CallersIndices, data);
    cpu.Put(mesh->*IndexedMesh::FirstIndex, firstIndex);
}
ROUTINE(00DD9463, Thiscall, UseCallersIndices)

}  // namespace Velmora::Exact::X86
