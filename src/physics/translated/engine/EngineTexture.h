// The engine's textures. Each texture keeps the last log lines about itself.
#pragma once

#include "physics/translated/engine/RenderDevice.h"
#include "physics/translated/engine/ResourcePool.h"
#include "physics/translated/engine/StreamState.h"
#include "physics/translated/lib/WideString.h"

namespace Velmora::Exact::X86 {

// The last 16 log lines, each starting with its time. A new line replaces the oldest one.
struct MessageRing {
    static constexpr u32 LineCount = 16;

    static constexpr Field<MessageRing, WideString> Lines{0};
    static constexpr Field<MessageRing, u32> SpinLock{64};
    static constexpr Field<MessageRing, i32> Next{68};  // index of the line to replace next
};

struct TextureResource : RefCounted {
    enum Status : u32 { Empty = 0, HasTexture = 2 };

    static constexpr u32 Size = 152;

    static constexpr Field<TextureResource, DeviceResource> Resource{8};
    static constexpr Field<TextureResource, StreamState> Stream{16};
    static constexpr Field<TextureResource, MessageRing> Messages{32};
    static constexpr Field<TextureResource, u32> State{104};
    static constexpr Field<TextureResource, Ptr<void>> Texture{108};
    static constexpr Field<TextureResource, TextureParameters> Parameters{112};
    // 1: a device texture that is no longer needed returns to the pool. 0: it is released.
    static constexpr Field<TextureResource, u8> ReturnsToPool{136};
    static constexpr Field<TextureResource, WideString> Name{148};
};

// A value in the engine's map of pixel formats.
struct PixelFormat {
    static constexpr Field<PixelFormat, u32> Code{8};
};

// Creates a texture and stores a handle to it at `out`, which must not hold a handle yet.
Ptr<Handle> CreateTexture(Cpu& cpu, Ptr<void>, Ptr<Handle> out, u32 width, u32 height, u32 levels, u32 usage,
                          Ptr<PixelFormat> format, u32 pool);

// Returns the time on the PC program's clock.
u32 ReadClock(Cpu& cpu, From from);
// Adds a line, and takes over the caller's reference to its text.
void AddMessage(Cpu& cpu, Ptr<MessageRing> ring, WideString line);

}  // namespace Velmora::Exact::X86
