// Device buffers and textures that were released and wait to be used again.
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
    static constexpr Field<ResourcePool, Tree> TextureBuckets{152};
    static constexpr Field<ResourcePool, u32> Stamp{176};  // all bits set: textures are not pooled
};

inline constexpr Ptr<ResourcePool> TheResourcePool{0x11A71E0};

// What a texture is created with.
struct TextureParameters {
    u32 Width, Height, Levels, Usage, Format, Pool;
    bool operator==(const TextureParameters&) const = default;
};

// Each gives a device object, pooled or new, or 0.
u32 AcquireVertexBuffer(Cpu& cpu, Ptr<ResourcePool> pool, u32 stride, u32 count, u32 usage, u32 format,
                        u32 kind);
u32 AcquireIndexBuffer(Cpu& cpu, Ptr<ResourcePool> pool, u32 count, u32 usage, u32 kind);
u32 AcquireTexture(Cpu& cpu, Ptr<ResourcePool> pool, u32 key, TextureParameters parameters);
void ReturnTexture(Cpu& cpu, Ptr<ResourcePool> pool, u32 key, u32 texture, TextureParameters parameters);

}  // namespace Velmora::Exact::X86
