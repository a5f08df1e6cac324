// The engine's drawing device: counted draw calls, cached settings, and the list of what must be made anew
// with it. The Direct3D device behind it is reached through its class table and is not part of the emulated
// program.
#pragma once

#include "physics/runtime/cpu/Routine.h"

namespace Velmora::Exact::X86 {

// The part of a buffer or texture that stands in the device's list.
struct DeviceResource {
    static constexpr Field<DeviceResource, u32> VtablePointer{0};
    static constexpr Field<DeviceResource, u32> Serial{4};
};

// The Direct3D device, and what the buffers and textures that it makes have in common.
struct GraphicsDevice {
    enum Slot : u32 {
        CreateTexture = 23,
        CreateVertexBuffer = 26,
        CreateIndexBuffer = 27,
        SetTransform = 44,
        SetMaterial = 49,
        LightEnable = 53,
        SetRenderState = 57,
        DrawPrimitive = 81,
        DrawIndexedPrimitive = 82,
        SetVertexFormat = 89,
        SetStreamSource = 100,
        SetIndices = 104,
    };
    enum Format : u32 { Indices16 = 101 };
};
struct GraphicsObject {
    enum Slot : u32 { Release = 2 };
};

struct RenderDevice {
    static constexpr Field<RenderDevice, u32> DrawsA{4};
    static constexpr Field<RenderDevice, u32> PrimitivesA{8};
    static constexpr Field<RenderDevice, u32> DrawsB{92};
    static constexpr Field<RenderDevice, u32> PrimitivesB{96};
    static constexpr Field<RenderDevice, u32> StateRequests{156};
    static constexpr Field<RenderDevice, u32> StateChanges{160};
    static constexpr Field<RenderDevice, u32> Material{164};  // 17 words
    static constexpr Field<RenderDevice, u32> Resources{256};
    static constexpr Field<RenderDevice, Ptr<GraphicsDevice>> Device{268};
    static constexpr Field<RenderDevice, u8> Flag{328};
    static constexpr Field<RenderDevice, Pose> World{532};
    static constexpr Field<RenderDevice, Mat4> DeviceWorld{876};
    static constexpr Field<RenderDevice, u16> LightCount{1260};
    static constexpr Field<RenderDevice, u32> States{1264};
    static constexpr Field<RenderDevice, u32> VertexFormat{7252};
    static constexpr Field<RenderDevice, u8> Lights{7308};  // five
};

inline constexpr Ptr<RenderDevice> TheRenderDevice{0x1188D40};

// A method of a COM object, which takes the object as its first argument.
template <class R = void, class... A> R CallCom(Cpu& cpu, From from, Ptr<void> object, u32 slot, A... a) {
    return CallSlot<R>(cpu, from, object, slot, object, a...);
}
template <class R = void, class... A> R CallDevice(Cpu& cpu, From from, GraphicsDevice::Slot slot, A... a) {
    return CallCom<R>(cpu, from, cpu.Get(TheRenderDevice->*RenderDevice::Device), slot, a...);
}

void SetRenderState(Cpu& cpu, Ptr<RenderDevice> device, u32 state, u32 value);
void SetMaterial(Cpu& cpu, Ptr<RenderDevice> device, Ptr<void> material);
void EnableLight(Cpu& cpu, Ptr<RenderDevice> device, u16 light, u8 enable);
void SetWorld(Cpu& cpu, Ptr<RenderDevice> device, Ptr<Pose> world);
void SetVertexFormat(Cpu& cpu, Ptr<RenderDevice> device, u32 format);
void DrawIndexed(Cpu& cpu, Ptr<RenderDevice> device, u32 type, u32 baseVertex, u32 firstVertex, u32 vertices,
                 u32 firstIndex, u32 primitives);
void Draw(Cpu& cpu, Ptr<RenderDevice> device, u32 type, u32 firstVertex, u32 primitives);

void AddResource(Cpu& cpu, Ptr<RenderDevice> device, Ptr<DeviceResource> resource);
void RemoveResource(Cpu& cpu, Ptr<RenderDevice> device, Ptr<DeviceResource> resource);

}  // namespace Velmora::Exact::X86
