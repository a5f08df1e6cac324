/*
 * Creates vertex and index buffers, gives them storage, and lends out that storage for writing. A
 * constructor fills in the fields first and then runs the storage routine, which reads them back
 * and chooses between plain memory, the resource pool and the graphics device. Locking and
 * unlocking share one byte in the buffer that records a successful lock, so an unlock after a
 * failed lock does nothing. New storage marks the buffer as lacking contents; whoever fills it
 * clears that mark.
 */
#include "physics/translated/engine/Buffers.h"

#include "physics/translated/engine/ResourcePool.h"
#include "physics/translated/lib/NewAndDelete.h"

namespace Velmora::Exact::X86 {

namespace {

// In Direct3D 9, vertex and index buffers have these methods at the same slots, after three
// methods of IUnknown and eight of the resource interface. That lets one pair of functions serve
// both kinds.
enum BufferSlot : u32 { Lock = 11, Unlock = 12 };  // in the vtable of a device buffer

// The count starts at 0, so the buffer belongs to nobody until CreateObject adds the first
// reference. DeviceBuffer and Memory must be cleared before the storage routines run, because
// those release or free what they find there.
void ConstructBuffer(Cpu& cpu, Ptr<BufferResource> buffer, u32 vtable, u32 resourceVtable) {
    cpu.Put(buffer->*RefCounted::VtablePointer, vtable);
    cpu.Put(buffer->*RefCounted::RefCount, 0);
    cpu.Put((buffer->*BufferResource::Resource)->*DeviceResource::VtablePointer, resourceVtable);
    cpu.Put(buffer->*BufferResource::DeviceBuffer, {});
    cpu.Put(buffer->*BufferResource::Memory, 0);
}

// Only buffers in the default pool enter the list. Direct3D 9 demands that such resources are
// released before a device reset, while managed ones survive it. The list receives the address of
// the embedded DeviceResource, not that of the buffer.
void JoinDeviceList(Cpu& cpu, Ptr<BufferResource> buffer, u32 pool) {
    if (pool == BufferResource::DefaultPool)
        AddResource(cpu, TheRenderDevice, buffer->*BufferResource::Resource);
}

// Gives up the buffer's reference and leaves null behind, so that a second call cannot release the
// same object again.
void ReleaseDeviceBuffer(Cpu& cpu, From from, Ptr<BufferResource> buffer) {
    const auto slot = buffer->*BufferResource::DeviceBuffer;
    if (const auto old = cpu.Get(slot)) CallCom(cpu, from, old, GraphicsObject::Release);
    cpu.Put(slot, {});
}

// Lets the graphics device create the buffer. The PC code leaves the BufferResource in ecx during this call,
// not the device.
template <class... A>
void CreateDeviceBuffer(Cpu& cpu, From from, Ptr<BufferResource> buffer, GraphicsDevice::Slot slot,
                        A... parameters) {
    const Ptr<void> device = cpu.Get(TheRenderDevice->*RenderDevice::Device);
    // The first word of a COM object is the address of its vtable, and an entry takes 4 bytes:
    // slot 26 is read at byte offset 104.
    const u32 method = cpu.R32(cpu.R32(device.Address) + 4 * slot);
    // The device writes the pointer to the new buffer straight into the field DeviceBuffer. The
    // last argument is the shared handle of Direct3D 9, which is not used.
    CallAddress(cpu, from, method, buffer, device, parameters..., buffer->*BufferResource::DeviceBuffer,
                u32{0});
}

// Allocates an object, constructs it, and stores a handle to it at `out`.
template <class Buffer, class F> Ptr<Handle> CreateObject(Cpu& cpu, From from, Ptr<Handle> out, F construct) {
    const auto block = New<Buffer>(cpu, from);
    // If there is no block, the constructor is skipped and the null handle is stored.
    const Handle object = block ? construct(block) : block;
    cpu.Put(out, object);
    // This has to follow the construction, which sets the count to 0. The reference added here is
    // the one that `out` holds.
    AddReference(cpu, object);
    return out;
}

// Returns the address of the data at `offset`, and sets the byte `locked`; returns 0 on failure. Offset and
// size are in bytes.
u32 LockBuffer(Cpu& cpu, From from, Ptr<BufferResource> buffer, Ptr<u8> locked, u32 offset, u32 size,
               u32 flags) {
    u32 data = 0;
    if (const auto device = cpu.Get(buffer->*BufferResource::DeviceBuffer)) {
        StackFrame frame(cpu, from);
        const auto dataAddress = frame.Local<u32>();
        // The device returns the address through a pointer, so the result needs a word on the
        // emulated stack. It starts as 0, so that a failed call that writes nothing counts as a
        // failure below.
        cpu.Put(dataAddress, 0);
        CallCom(cpu, from, device, Lock, offset, size, dataAddress, flags);
        data = cpu.Get(dataAddress);
        frame.Leave();
    } else {
        // Plain memory needs no real lock, so size and flags have no effect. A block at 0x1000
        // with offset 32 gives 0x1020.
        data = cpu.Get(buffer->*BufferResource::Memory) + offset;
    }
    if (data) cpu.Put(locked, 1);
    return data;
}

// The mark is a flag and not a count, so locks do not nest: the first unlock clears it, and a
// second one returns at once. For plain memory, clearing the mark is the whole work.
void UnlockBuffer(Cpu& cpu, From from, Ptr<BufferResource> buffer, Ptr<u8> locked) {
    if (!cpu.Get(locked)) return;
    if (const auto device = cpu.Get(buffer->*BufferResource::DeviceBuffer))
        CallCom(cpu, from, device, Unlock);
    cpu.Put(locked, 0);
}

}  // namespace

// Both bytes must be nonzero. They are read afresh on each call, so the answer can differ between
// two buffers.
bool IsPooling(Cpu& cpu) {
    constexpr u32 allowed = 0x12AA3D7, poolSwitch = 0x11A7294;
    return cpu.R8(allowed) && cpu.R8(poolSwitch);
}

// Creates the device buffer, or the block of plain memory, that holds the vertices.
static void CreateVertexStorage(Cpu& cpu, Ptr<VertexBufferResource> buffer) {
    constexpr From from{0xE067E8};
    auto value = [&](Field<VertexBufferResource, u32> field) { return cpu.Get(buffer->*field); };
    const u32 stride = value(VertexBufferResource::Stride), count = value(VertexBufferResource::Count),
              usage = value(VertexBufferResource::Usage), format = value(VertexBufferResource::Format),
              pool = value(VertexBufferResource::PoolKind);
    if (pool == BufferResource::PlainMemory) {
        const auto memory = buffer->*BufferResource::Memory;
        // A block left from an earlier run is freed before its address is overwritten. A newly
        // constructed buffer has 0 here.
        if (cpu.Get(memory)) DeleteArray(cpu, from, Ptr<void>(cpu.Get(memory)));
        cpu.Put(memory, NewArray(cpu, from, stride * count).Address);
    } else if (IsPooling(cpu)) {
        ReleaseDeviceBuffer(cpu, from, buffer);
        cpu.Put(buffer->*BufferResource::DeviceBuffer,
                Ptr<void>(AcquireVertexBuffer(cpu, TheResourcePool, stride, count, usage, format, pool)));
    } else {
        // The device takes the length in bytes, while the pool above takes stride and count
        // separately: 100 vertices of 32 bytes make 3200.
        CreateDeviceBuffer(cpu, from, buffer, GraphicsDevice::CreateVertexBuffer, stride * count, usage,
                           format, pool);
    }
    // Whichever branch ran, the storage holds no vertices yet. This makes the owner write them
    // even if its own data has not changed.
    cpu.Put(buffer->*VertexBufferResource::NeedsContents, 1);
}
ROUTINE(00E067E8, Thiscall, CreateVertexStorage)

// Creates the device buffer, or the block of plain memory, that holds the indices.
static void CreateIndexStorage(Cpu& cpu, Ptr<IndexBufferResource> buffer) {
    constexpr From from{0xE0634D};
    const u32 count = cpu.Get(buffer->*IndexBufferResource::Count),
              usage = cpu.Get(buffer->*IndexBufferResource::Usage),
              pool = cpu.Get(buffer->*IndexBufferResource::PoolKind);
    if (pool == BufferResource::PlainMemory) {
        // Doubling a count above 0x7FFFFFFF would overflow: 0x80000000 would become 0. Asking for
        // the largest size instead avoids a block that is too small.
        const u32 size = count > 0x7FFFFFFF ? ~0u : 2 * count;
        cpu.Put(buffer->*BufferResource::Memory, NewArray(cpu, from, size).Address);
    } else if (IsPooling(cpu)) {
        ReleaseDeviceBuffer(cpu, from, buffer);
        cpu.Put(buffer->*BufferResource::DeviceBuffer,
                Ptr<void>(AcquireIndexBuffer(cpu, TheResourcePool, count, usage, pool)));
    } else {
        // An index takes 2 bytes, so 300 indices need 600. The format Indices16 must agree with
        // this factor.
        CreateDeviceBuffer(cpu, from, buffer, GraphicsDevice::CreateIndexBuffer, 2 * count, usage,
                           GraphicsDevice::Indices16, pool);
    }
    cpu.Put(buffer->*IndexBufferResource::NeedsContents, 1);
}
ROUTINE(00E0634D, Thiscall, CreateIndexStorage)

static Ptr<VertexBufferResource> ConstructVertexBuffer(Cpu& cpu, Ptr<VertexBufferResource> buffer, u32 stride,
                                                       u32 count, u32 usage, u32 format, u32 pool) {
    ConstructBuffer(cpu, buffer, 0x10E6CAC, 0x10E6CA0);
    cpu.Put(buffer->*VertexBufferResource::Stride, stride);
    cpu.Put(buffer->*VertexBufferResource::Count, count);
    cpu.Put(buffer->*VertexBufferResource::Usage, usage);
    cpu.Put(buffer->*VertexBufferResource::Format, format);
    cpu.Put(buffer->*VertexBufferResource::PoolKind, pool);
    cpu.Put(buffer->*VertexBufferResource::Locked, 0);
    cpu.Put(buffer->*VertexBufferResource::NeedsContents, 1);
    JoinDeviceList(cpu, buffer, pool);
    // Takes no parameters besides the buffer, so stride, count, usage, format and pool must be
    // stored by now.
    CreateVertexStorage(cpu, buffer);
    return buffer;
}
ROUTINE(00E065C6, Thiscall, ConstructVertexBuffer)

static Ptr<IndexBufferResource> ConstructIndexBuffer(Cpu& cpu, Ptr<IndexBufferResource> buffer, u32 count,
                                                     u32 usage, u32 pool) {
    ConstructBuffer(cpu, buffer, 0x10E6C90, 0x10E6C84);
    cpu.Put(buffer->*IndexBufferResource::Count, count);
    cpu.Put(buffer->*IndexBufferResource::Usage, usage);
    cpu.Put(buffer->*IndexBufferResource::PoolKind, pool);
    cpu.Put(buffer->*IndexBufferResource::Locked, 0);
    cpu.Put(buffer->*IndexBufferResource::NeedsContents, 1);
    JoinDeviceList(cpu, buffer, pool);
    // As with vertices, this comes last because it reads count, usage and pool from the buffer.
    CreateIndexStorage(cpu, buffer);
    return buffer;
}
ROUTINE(00E061E4, Thiscall, ConstructIndexBuffer)

Ptr<Handle> CreateVertexBuffer(Cpu& cpu, Ptr<void>, Ptr<Handle> out, u32 stride, u32 count, u32 usage,
                               u32 format, u32 pool) {
    // The unnamed parameter stands for the object of the Thiscall function; nothing here reads it.
    return CreateObject<VertexBufferResource>(cpu, From{0xDB082B}, out, [&](Ptr<VertexBufferResource> block) {
        return ConstructVertexBuffer(cpu, block, stride, count, usage, format, pool);
    });
}
ROUTINE(00DB082B, Thiscall, CreateVertexBuffer)

Ptr<Handle> CreateIndexBuffer(Cpu& cpu, Ptr<void>, Ptr<Handle> out, u32 count, u32 usage, u32 pool) {
    return CreateObject<IndexBufferResource>(cpu, From{0xDB0896}, out, [&](Ptr<IndexBufferResource> block) {
        return ConstructIndexBuffer(cpu, block, count, usage, pool);
    });
}
ROUTINE(00DB0896, Thiscall, CreateIndexBuffer)

u32 LockVertices(Cpu& cpu, Ptr<VertexBufferResource> buffer, u32 first, u32 count, u32 flags) {
    // Turns vertices into bytes: with a stride of 32, first 10 and count 4 become offset 320 and
    // size 128. Zeros stay zeros, which Direct3D takes as a request for the whole buffer.
    const u32 stride = cpu.Get(buffer->*VertexBufferResource::Stride);
    return LockBuffer(cpu, From{0xE066DF}, buffer, buffer->*VertexBufferResource::Locked, first * stride,
                      count * stride, flags);
}
ROUTINE(00E066DF, Thiscall, LockVertices)

u32 LockIndices(Cpu& cpu, Ptr<IndexBufferResource> buffer, u32 first, u32 count, u32 flags) {
    // Works like LockVertices with a fixed element size of 2: first 6 and count 3 become offset 12
    // and size 6.
    return LockBuffer(cpu, From{0xE06506}, buffer, buffer->*IndexBufferResource::Locked, 2 * first, 2 * count,
                      flags);
}
ROUTINE(00E06506, Thiscall, LockIndices)

void UnlockVertices(Cpu& cpu, Ptr<VertexBufferResource> buffer) {
    UnlockBuffer(cpu, From{0xE06750}, buffer, buffer->*VertexBufferResource::Locked);
}
ROUTINE(00E06750, Thiscall, UnlockVertices)

void UnlockIndices(Cpu& cpu, Ptr<IndexBufferResource> buffer) {
    UnlockBuffer(cpu, From{0xE06569}, buffer, buffer->*IndexBufferResource::Locked);
}
ROUTINE(00E06569, Thiscall, UnlockIndices)

void BindVertices(Cpu& cpu, Ptr<VertexBufferResource> buffer) {
    SetVertexFormat(cpu, TheRenderDevice, cpu.Get(buffer->*VertexBufferResource::Format));
    // Binds the buffer to stream 0 from byte 0, so the FirstVertex that a mesh keeps for a shared
    // buffer is not applied here. A buffer in plain memory has no device buffer to bind.
    CallDevice(cpu, From{0xE069B0}, GraphicsDevice::SetStreamSource, u32{0},
               cpu.Get(buffer->*BufferResource::DeviceBuffer), u32{0},
               cpu.Get(buffer->*VertexBufferResource::Stride));
}
ROUTINE(00E069B0, Thiscall, BindVertices)

void BindIndices(Cpu& cpu, Ptr<IndexBufferResource> buffer) {
    CallDevice(cpu, From{0xE064D9}, GraphicsDevice::SetIndices,
               cpu.Get(buffer->*BufferResource::DeviceBuffer));
}
ROUTINE(00E064D9, Thiscall, BindIndices)

}  // namespace Velmora::Exact::X86
