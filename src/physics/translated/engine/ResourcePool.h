// Keeps device buffers and textures that are no longer needed, so that they can be used again.
#pragma once

#include "physics/translated/lib/Deques.h"
#include "physics/translated/lib/Locks.h"
#include "physics/translated/lib/TreeMaps.h"

namespace Velmora::Exact::X86 {

struct ResourcePool {
    static constexpr Field<ResourcePool, CriticalSection> VertexLock{8};
    static constexpr Field<ResourcePool, Deque> VertexBuffers{32};
    static constexpr Field<ResourcePool, CriticalSection> IndexLock{80};
    static constexpr Field<ResourcePool, Deque> IndexBuffers{104};
    static constexpr Field<ResourcePool, Tree> TextureBuckets{152};  // map of keys to buckets of textures

    // A number that is stored with each returned texture. If all its bits are set, textures are not kept.
    static constexpr Field<ResourcePool, u32> Stamp{176};
};

inline constexpr Ptr<ResourcePool> TheResourcePool{0x11A71E0};

// The arguments with which the device creates a texture.
struct TextureParameters {
    u32 Width, Height, Levels, Usage, Format, Pool;
    bool operator==(const TextureParameters&) const = default;
};

// Returns the address of a vertex buffer of the device: one from the pool, or a new one, or 0 if the device
// cannot create it. `kind` is the device's number for the memory in which the buffer is created.
u32 AcquireVertexBuffer(Cpu& cpu, Ptr<ResourcePool> pool, u32 stride, u32 count, u32 usage, u32 format,
                        u32 kind);
// Returns the address of an index buffer, which is found or created like a vertex buffer.
u32 AcquireIndexBuffer(Cpu& cpu, Ptr<ResourcePool> pool, u32 count, u32 usage, u32 kind);
// Returns the address of a texture with these parameters, from the bucket with this key or newly created.
// Returns 0 if there is no such bucket, or if the device cannot create the texture.
u32 AcquireTexture(Cpu& cpu, Ptr<ResourcePool> pool, u32 key, TextureParameters parameters);

// Puts a texture into the pool. Does nothing if there is no bucket with this key.
void ReturnTexture(Cpu& cpu, Ptr<ResourcePool> pool, u32 key, u32 texture, TextureParameters parameters);

}  // namespace Velmora::Exact::X86
