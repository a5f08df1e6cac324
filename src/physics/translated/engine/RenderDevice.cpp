/*
 * Forwards draw calls, render states, materials, lights and transforms to the Direct3D device, and
 * keeps copies of the settings in the RenderDevice object. Both kinds of draw call run through
 * DrawAndCount, which asks the hook of the current mode before drawing and notifies it afterwards.
 * SetRenderState compares with its copy to skip a call, while the other setters pass every call
 * on. The device itself is taken from TheRenderDevice, so the device parameter only selects where
 * copies and counters are kept. Buffers and textures are also registered here in a circular list,
 * with a serial number each.
 */
#include "physics/translated/engine/RenderDevice.h"

#include "physics/translated/engine/Matrices.h"
#include "physics/translated/engine/RawFields.h"
#include "physics/translated/lib/Lists.h"

namespace Velmora::Exact::X86 {

namespace {

constexpr Ptr<u32> SerialCounter{0x12AA348};

// Objects that are asked before each draw call, and can prevent it. The current mode decides which of them is
// asked.
struct DrawModeHooks {
    // Indexes the table in HookFor. Mode 0 and modes above 6 have no hook, so drawing goes ahead
    // without asking.
    static constexpr Field<DrawModeHooks, u32> Mode{8};

    enum Slot : u32 { BeforeDraw = 5, AfterDraw = 6 };
};
constexpr Ptr<DrawModeHooks> TheHooks{0x118B580};

void Count(Cpu& cpu, Ptr<u32> counter, u32 number = 1) { cpu.Put(counter, cpu.Get(counter) + number); }

// Returns the object for the current mode, or null if there is none.
Ptr<void> HookFor(Cpu& cpu, Ptr<DrawModeHooks> hooks) {
    // Offsets of the hook pointers, indexed by mode: mode 4 reads the pointer at offset 44. Modes
    // 2 and 3 share the one at offset 20, and the entry for mode 0 is never read.
    constexpr u32 offsets[] = {0, 16, 20, 20, 44, 24, 48};
    const u32 mode = cpu.Get(hooks->*DrawModeHooks::Mode);
    if (mode == 0 || mode >= std::size(offsets)) return {};
    return Ptr<void>(cpu.R32(hooks.Address + offsets[mode]));
}

}  // namespace

// The low byte of the result says whether to draw.
static u32 BeforeDraw(Cpu& cpu, Ptr<DrawModeHooks> hooks) {
    const u32 mode = cpu.Get(hooks->*DrawModeHooks::Mode);
    const Ptr<void> hook = HookFor(cpu, hooks);
    if (mode == 0) return 1;
    // Only the low byte is the answer, and the upper bytes are left over from the mode: mode 0x107
    // gives 0x101.
    if (mode > 6) return (mode & ~0xFFu) | 1;
    // Mode 5 is the only one whose hook may be null. In modes 1 to 4 and 6 the pointer must be
    // set, because it is called without a check.
    if (mode == 5 && !hook) return (hooks.Address & ~0xFFu) | 1;
    return CallSlot<u32>(cpu, From{0xDB4823}, hook, DrawModeHooks::BeforeDraw);
}
ROUTINE(00DB4823, Thiscall, BeforeDraw)

static void AfterDraw(Cpu& cpu, Ptr<DrawModeHooks> hooks) {
    const u32 mode = cpu.Get(hooks->*DrawModeHooks::Mode);
    const Ptr<void> hook = HookFor(cpu, hooks);
    // Leaves out the same cases as BeforeDraw, so a hook is notified only in modes in which it
    // would also be asked.
    if (mode == 0 || mode > 6 || (mode == 5 && !hook)) return;
    CallSlot(cpu, From{0xDB491B}, hook, DrawModeHooks::AfterDraw);
}
ROUTINE(00DB491B, Thiscall, AfterDraw)

namespace {

// Calls draw, unless the hooks prevent it. Counts the draw call in both cases.
template <class F> void DrawAndCount(Cpu& cpu, Ptr<RenderDevice> device, u32 primitives, F draw) {
    // The mask is needed because the upper bytes can be set even when the low byte, which holds
    // the answer, is 0.
    if (BeforeDraw(cpu, TheHooks) & 0xFF) {
        draw();
        AfterDraw(cpu, TheHooks);
    }
    Count(cpu, device->*RenderDevice::DrawsA);
    Count(cpu, device->*RenderDevice::DrawsB);
    Count(cpu, device->*RenderDevice::PrimitivesA, primitives);
    Count(cpu, device->*RenderDevice::PrimitivesB, primitives);
}

}  // namespace

void DrawIndexed(Cpu& cpu, Ptr<RenderDevice> device, u32 type, u32 baseVertex, u32 firstVertex, u32 vertices,
                 u32 firstIndex, u32 primitives) {
    DrawAndCount(cpu, device, primitives, [&] {
        CallDevice(cpu, From{0xDB0005}, GraphicsDevice::DrawIndexedPrimitive, type, baseVertex, firstVertex,
                   vertices, firstIndex, primitives);
    });
}
ROUTINE(00DB0005, Thiscall, DrawIndexed)

void Draw(Cpu& cpu, Ptr<RenderDevice> device, u32 type, u32 firstVertex, u32 primitives) {
    DrawAndCount(cpu, device, primitives, [&] {
        CallDevice(cpu, From{0xDB0090}, GraphicsDevice::DrawPrimitive, type, firstVertex, primitives);
    });
}
ROUTINE(00DB0090, Thiscall, Draw)

void SetRenderState(Cpu& cpu, Ptr<RenderDevice> device, u32 state, u32 value) {
    // Counted before the comparison, so StateRequests minus StateChanges is the number of calls
    // that were skipped.
    Count(cpu, device->*RenderDevice::StateRequests);
    // The state's number is the index into the copies, so state 137 is at offset 1264 + 4 * 137 =
    // 1812. The copy must match the device: a state changed without this function could make a
    // later, needed call be skipped.
    const Ptr<u32> last = (device->*RenderDevice::States) + state;
    if (cpu.Get(last) == value) return;
    CallDevice(cpu, From{0xDB02A1}, GraphicsDevice::SetRenderState, state, value);
    cpu.Put(last, value);
    Count(cpu, device->*RenderDevice::StateChanges);
}
ROUTINE(00DB0258, Thiscall, SetRenderState)

void SetMaterial(Cpu& cpu, Ptr<RenderDevice> device, Ptr<void> material) {
    // 17 words are the 68 bytes of a material: four colours of four floats each, and the power.
    // The device gets the caller's pointer, not this copy.
    CopyWords(cpu, device, RenderDevice::Material.Offset, material.Address, 17);
    CallDevice(cpu, From{0xDB1941}, GraphicsDevice::SetMaterial, material);
}
ROUTINE(00DB1902, Thiscall, SetMaterial)

void EnableLight(Cpu& cpu, Ptr<RenderDevice> device, u16 light, u8 enable) {
    CallDevice(cpu, From{0xDB1AB2}, GraphicsDevice::LightEnable, u32{light}, u32{enable});
    // There is room for five flags only. Lights from number 5 on are switched on the device but
    // not remembered.
    if (light < 5) cpu.Put((device->*RenderDevice::Lights) + light, enable);
}
ROUTINE(00DB1A7F, Thiscall, EnableLight)

void SetWorld(Cpu& cpu, Ptr<RenderDevice> device, Ptr<Pose> world) {
    constexpr u32 worldTransform = 256;
    const Ptr<Mat4> transposed = device->*RenderDevice::DeviceWorld;
    // World must be stored first, because the transposed matrix is made from this copy and not
    // from the argument.
    cpu.Put(device->*RenderDevice::World, cpu.Get(world));
    TransposePose(cpu, device->*RenderDevice::World, transposed);
    CallDevice(cpu, From{0xDB10C1}, GraphicsDevice::SetTransform, worldTransform, transposed);
}
ROUTINE(00DB10C1, Thiscall, SetWorld)

void SetVertexFormat(Cpu& cpu, Ptr<RenderDevice> device, u32 format) {
    cpu.Put(device->*RenderDevice::VertexFormat, format);
    CallDevice(cpu, From{0xDB1AD0}, GraphicsDevice::SetVertexFormat, format);
}
ROUTINE(00DB1AD0, Thiscall, SetVertexFormat)

// The low byte of the result is the flag SuspendsLoading.
static u32 SuspendsLoading(Cpu& cpu, Ptr<RenderDevice> device) {
    return (device.Address & ~0xFFu) | cpu.Get(device->*RenderDevice::SuspendsLoading);
}
ROUTINE(00DAFF07, Thiscall, SuspendsLoading)

void AddResource(Cpu& cpu, Ptr<RenderDevice> device, Ptr<DeviceResource> resource) {
    // AppendToList takes the address of the value, so the resource's address is first put into a
    // local variable on the emulated stack.
    StackFrame frame(cpu, From{0xDB0F84});
    const auto value = frame.Local<u32>();
    cpu.Put(value, resource.Address);
    AppendToList(cpu, (device->*RenderDevice::Resources).As<ListNode>(), value);
    frame.Leave();
    // The counter goes up before it is read: if it was 7, the resource gets 8.
    Count(cpu, SerialCounter);
    cpu.Put(resource->*DeviceResource::Serial, cpu.Get(SerialCounter));
}
ROUTINE(00DB0F84, Thiscall, AddResource)

void RemoveResource(Cpu& cpu, Ptr<RenderDevice> device, Ptr<DeviceResource> resource) {
    const auto header = (device->*RenderDevice::Resources).As<ListNode>();
    // The header marks the end of the circular list. Getting it back means that the resource was
    // not found, and then nothing is unlinked.
    const auto node = FindNode(cpu, cpu.Get(header->*ListNode::Next), header, resource.Address);
    if (node != header) Unlink(cpu, node);
}
ROUTINE(00DB0FBA, Thiscall, RemoveResource)

}  // namespace Velmora::Exact::X86
