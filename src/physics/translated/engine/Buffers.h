// Vertex and index buffers of the engine: their parameters, their storage on the device or the heap, and
// their lock.
#pragma once

#include "physics/translated/engine/RenderDevice.h"
#include "physics/translated/lib/Handles.h"

namespace Velmora::Exact::X86 {

struct BufferResource : RefCounted {
    enum Pool : u32 { DefaultPool = 0, ManagedPool = 1, PlainMemory = 3 };

    static constexpr Field<BufferResource, DeviceResource> Resource{8};
    static constexpr Field<BufferResource, Ptr<void>> DeviceBuffer{16};
    static constexpr Field<BufferResource, u32> Block{20};  // instead of a device buffer
};

struct VertexBufferResource : BufferResource {
    static constexpr u32 Size = 52;

    static constexpr Field<VertexBufferResource, u32> Stride{24};
    static constexpr Field<VertexBufferResource, u32> Count{28};
    static constexpr Field<VertexBufferResource, u32> Usage{32};
    static constexpr Field<VertexBufferResource, u32> Format{36};
    static constexpr Field<VertexBufferResource, u32> PoolKind{40};
    static constexpr Field<VertexBufferResource, u8> Locked{44};
    static constexpr Field<VertexBufferResource, u8> NeedsContents{45};
};

struct IndexBufferResource : BufferResource {
    static constexpr u32 Size = 40;

    static constexpr Field<IndexBufferResource, u32> Count{24};
    static constexpr Field<IndexBufferResource, u32> Usage{28};
    static constexpr Field<IndexBufferResource, u32> PoolKind{32};
    static constexpr Field<IndexBufferResource, u8> Locked{36};
    static constexpr Field<IndexBufferResource, u8> NeedsContents{37};
};

// Make a buffer into a handle that held nothing.
Ptr<Handle> CreateVertexBuffer(Cpu& cpu, Ptr<void>, Ptr<Handle> out, u32 stride, u32 count, u32 usage,
                               u32 format, u32 pool);
Ptr<Handle> CreateIndexBuffer(Cpu& cpu, Ptr<void>, Ptr<Handle> out, u32 count, u32 usage, u32 pool);

// The address of the data, or 0.
u32 LockVertices(Cpu& cpu, Ptr<VertexBufferResource> buffer, u32 first, u32 count, u32 flags);
void UnlockVertices(Cpu& cpu, Ptr<VertexBufferResource> buffer);
void BindVertices(Cpu& cpu, Ptr<VertexBufferResource> buffer);
u32 LockIndices(Cpu& cpu, Ptr<IndexBufferResource> buffer, u32 first, u32 count, u32 flags);
void UnlockIndices(Cpu& cpu, Ptr<IndexBufferResource> buffer);
void BindIndices(Cpu& cpu, Ptr<IndexBufferResource> buffer);

// Released device objects are kept in a pool while both of these are set.
bool IsPooling(Cpu& cpu);

}  // namespace Velmora::Exact::X86
