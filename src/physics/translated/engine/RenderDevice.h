// The engine's render device. It passes draw calls and settings on to the Direct3D device, counts the draw
// calls, and skips render states that already have the wanted value. The Direct3D device itself is not part
// of the emulated program: its functions are called through its vtable.
#pragma once

#include "physics/runtime/cpu/Routine.h"

namespace Velmora::Exact::X86 {

// The part of a buffer or texture that is in the list RenderDevice::Resources.
struct DeviceResource {
    static constexpr Field<DeviceResource, u32> VtablePointer{0};
    static constexpr Field<DeviceResource, u32> Serial{4};  // a number that no other resource has
};

// The Direct3D device.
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

// A buffer or texture that the Direct3D device has created.
struct GraphicsObject {
    enum Slot : u32 { Release = 2 };
};

struct RenderDevice {
    // The numbers of draw calls and of their primitives, including calls that a hook prevented. Each number
    // is in two counters that always count alike.
    static constexpr Field<RenderDevice, u32> DrawsA{4};
    static constexpr Field<RenderDevice, u32> PrimitivesA{8};
    static constexpr Field<RenderDevice, u32> DrawsB{92};
    static constexpr Field<RenderDevice, u32> PrimitivesB{96};

    // How often a render state was set, and how often that changed its value.
    static constexpr Field<RenderDevice, u32> StateRequests{156};
    static constexpr Field<RenderDevice, u32> StateChanges{160};

    static constexpr Field<RenderDevice, u32> Material{164};  // the current material, 68 bytes
    // Circular list of the buffers and textures in the device's default pool.
    static constexpr Field<RenderDevice, u32> Resources{256};
    static constexpr Field<RenderDevice, Ptr<GraphicsDevice>> Device{268};
    static constexpr Field<RenderDevice, u8> SuspendsLoading{328};  // 1 while no textures may be loaded
    static constexpr Field<RenderDevice, Pose> World{532};          // transforms model space to world space
    static constexpr Field<RenderDevice, Mat4> DeviceWorld{876};    // World, transposed for the device
    static constexpr Field<RenderDevice, u16> LightCount{1260};
    static constexpr Field<RenderDevice, u32> States{1264};  // the value of each render state
    static constexpr Field<RenderDevice, u32> VertexFormat{7252};
    static constexpr Field<RenderDevice, u8> Lights{7308};  // whether each of the first five lights is on
};

inline constexpr Ptr<RenderDevice> TheRenderDevice{0x1188D40};

// Calls a function of a COM object, which needs the object as its first argument.
template <class R = void, class... A> R CallCom(Cpu& cpu, From from, Ptr<void> object, u32 slot, A... a) {
    return CallSlot<R>(cpu, from, object, slot, object, a...);
}

// Calls a function of the Direct3D device.
template <class R = void, class... A> R CallDevice(Cpu& cpu, From from, GraphicsDevice::Slot slot, A... a) {
    return CallCom<R>(cpu, from, cpu.Get(TheRenderDevice->*RenderDevice::Device), slot, a...);
}

void SetRenderState(Cpu& cpu, Ptr<RenderDevice> device, u32 state, u32 value);
void SetMaterial(Cpu& cpu, Ptr<RenderDevice> device, Ptr<void> material);
void EnableLight(Cpu& cpu, Ptr<RenderDevice> device, u16 light, u8 enable);

// Sets the transform from model space to world space for the next draw calls.
void SetWorld(Cpu& cpu, Ptr<RenderDevice> device, Ptr<Pose> world);
void SetVertexFormat(Cpu& cpu, Ptr<RenderDevice> device, u32 format);

// Draws primitives with the current vertex and index buffers. `type` is the device's number for their kind,
// such as triangles.
void DrawIndexed(Cpu& cpu, Ptr<RenderDevice> device, u32 type, u32 baseVertex, u32 firstVertex, u32 vertices,
                 u32 firstIndex, u32 primitives);
// Draws primitives whose vertices are used in their order, without indices.
void Draw(Cpu& cpu, Ptr<RenderDevice> device, u32 type, u32 firstVertex, u32 primitives);

// Adds a buffer or texture to the device's list, and gives it a serial number.
void AddResource(Cpu& cpu, Ptr<RenderDevice> device, Ptr<DeviceResource> resource);
// Removes a buffer or texture from the device's list.
void RemoveResource(Cpu& cpu, Ptr<RenderDevice> device, Ptr<DeviceResource> resource);

}  // namespace Velmora::Exact::X86
