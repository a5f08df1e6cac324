// The engine's vertex and index buffers. The data is in a buffer of the graphics device or in plain memory,
// and can be written while the buffer is locked.
#pragma once

#include "physics/translated/engine/RenderDevice.h"
#include "physics/translated/lib/Handles.h"

namespace Velmora::Exact::X86 {

struct BufferResource : RefCounted {
    // Where the data is stored. The graphics device defines the first two.
    enum Pool : u32 { DefaultPool = 0, ManagedPool = 1, PlainMemory = 3 };

    static constexpr Field<BufferResource, DeviceResource> Resource{8};
    static constexpr Field<BufferResource, Ptr<void>> DeviceBuffer{16};  // null in the pool PlainMemory
    static constexpr Field<BufferResource, u32> Memory{20};  // the data in the pool PlainMemory, else 0
};

struct VertexBufferResource : BufferResource {
    static constexpr u32 Size = 52;

    static constexpr Field<VertexBufferResource, u32> Stride{24};  // bytes per vertex
    static constexpr Field<VertexBufferResource, u32> Count{28};
    static constexpr Field<VertexBufferResource, u32> Usage{32};
    static constexpr Field<VertexBufferResource, u32> Format{36};
    static constexpr Field<VertexBufferResource, u32> PoolKind{40};
    static constexpr Field<VertexBufferResource, u8> Locked{44};
    // 1 until the owner has written the data.
    static constexpr Field<VertexBufferResource, u8> NeedsContents{45};
};

struct IndexBufferResource : BufferResource {
    static constexpr u32 Size = 40;

    static constexpr Field<IndexBufferResource, u32> Count{24};
    static constexpr Field<IndexBufferResource, u32> Usage{28};
    static constexpr Field<IndexBufferResource, u32> PoolKind{32};
    static constexpr Field<IndexBufferResource, u8> Locked{36};
    // 1 until the owner has written the data.
    static constexpr Field<IndexBufferResource, u8> NeedsContents{37};
};

// CreateVertexBuffer and CreateIndexBuffer store a handle to the new buffer at `out`, which must not hold a
// handle yet.
Ptr<Handle> CreateVertexBuffer(Cpu& cpu, Ptr<void>, Ptr<Handle> out, u32 stride, u32 count, u32 usage,
                               u32 format, u32 pool);
Ptr<Handle> CreateIndexBuffer(Cpu& cpu, Ptr<void>, Ptr<Handle> out, u32 count, u32 usage, u32 pool);

// LockVertices and LockIndices lock a part of the buffer for writing, and return the address of its first
// element, or 0 on failure. If `first` and `count` are 0, they lock the whole buffer.
u32 LockVertices(Cpu& cpu, Ptr<VertexBufferResource> buffer, u32 first, u32 count, u32 flags);
void UnlockVertices(Cpu& cpu, Ptr<VertexBufferResource> buffer);
// Makes the graphics device draw with the vertices of this buffer.
void BindVertices(Cpu& cpu, Ptr<VertexBufferResource> buffer);
u32 LockIndices(Cpu& cpu, Ptr<IndexBufferResource> buffer, u32 first, u32 count, u32 flags);
void UnlockIndices(Cpu& cpu, Ptr<IndexBufferResource> buffer);
// Makes the graphics device draw with the indices of this buffer.
void BindIndices(Cpu& cpu, Ptr<IndexBufferResource> buffer);

// Whether the device buffers and textures come from the ResourcePool, which keeps released ones for later
// use.
bool IsPooling(Cpu& cpu);

}  // namespace Velmora::Exact::X86
