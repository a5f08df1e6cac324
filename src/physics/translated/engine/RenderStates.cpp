/*
 * Constructs state objects, compares them by their effect and applies them to the render device.
 * The Same functions leave out fields that have no effect while their feature is off, and the
 * render state cache uses them to avoid needless changes. ApplyState only forwards to a virtual
 * function of the render device. ApplyLighting does the work itself: it chooses between lit,
 * constantly emissive and unlit, sets the lighting switch and the lights to suit, and always ends
 * by setting a material.
 */
#include "physics/translated/engine/RenderStates.h"

#include "physics/translated/engine/RenderDevice.h"

namespace Velmora::Exact::X86 {

namespace {

constexpr u32 LightingSwitch = 137;  // the device's number for the render state that turns lighting on
constexpr Ptr<F32> ChannelScales{0x116D214}, FullChannel{0x1077B90};
constexpr Ptr<u8> LitAnyway{0x1188854};  // overrides LightingState::Unlit if it is not 0

struct Colour {
    F32 Red, Green, Blue, Alpha;
};

// A material in the layout of the Direct3D device.
struct DeviceMaterial {
    // The order and the total of 17 floats, 68 bytes, must stay as they are, because SetMaterial
    // copies that many and the device reads the same memory.
    Colour Diffuse, Ambient, Specular, Emissive;
    F32 Power;
};

// Multiplies each channel by its factor in ChannelScales.
Colour Scaled(Cpu& cpu, double red, double green, double blue, F32 alpha) {
    // The three colour channels are scaled, but alpha is passed through unchanged.
    auto channel = [&](double level, u32 i) { return F32(level * cpu.Get(ChannelScales + i)); };
    return {channel(red, 0), channel(green, 1), channel(blue, 2), alpha};
}

// The bytes are in the order blue, green, red. Bytes 10, 20, 30 give red 30, green 20 and blue 10,
// each then multiplied by its scale. A fourth byte is not read, since alpha comes separately.
Colour ColourAt(Cpu& cpu, Ptr<u8> blueFirst, F32 alpha) {
    return Scaled(cpu, cpu.Get(blueFirst + 2), cpu.Get(blueFirst + 1), cpu.Get(blueFirst), alpha);
}

void ApplyMaterial(Cpu& cpu, const DeviceMaterial& material) {
    // The device needs the material at an address in emulated memory, so it is copied to the
    // emulated stack, and the frame is left only after the call.
    StackFrame frame(cpu, From{0xD8629C});
    const auto copy = frame.Local<DeviceMaterial>();
    cpu.Put(copy, material);
    SetMaterial(cpu, TheRenderDevice, copy);
    frame.Leave();
}

// Switches the first light on and all others off, or the reverse if `others` is true.
void SwitchLights(Cpu& cpu, u16 lights, bool others) {
    // Light 0 is switched whatever the count is, so the caller checks that there is at least one.
    // With 3 lights and `others` true, light 0 goes off and lights 1 and 2 go on.
    EnableLight(cpu, TheRenderDevice, 0, !others);
    for (u16 i = 1; i < lights; ++i) EnableLight(cpu, TheRenderDevice, i, others);
}

}  // namespace

Ptr<StateBlock> ConstructStateBlock(Cpu& cpu, Ptr<StateBlock> state) {
    ConstructEngineObject(cpu, state);
    cpu.Put(state->*RefCounted::VtablePointer, 0x10E6848);
    return state;
}
ROUTINE(00DFCC27, Thiscall, ConstructStateBlock)

Ptr<BlendState> ConstructBlendState(Cpu& cpu, Ptr<BlendState> state) {
    constexpr u32 one = 2, zero = 1, always = 8;
    ConstructStateBlock(cpu, state);
    // Must come after ConstructStateBlock, which stores its own vtable in the same field.
    cpu.Put(state->*RefCounted::VtablePointer, 0x10E4714);
    cpu.Put(state->*BlendState::Blending, 0);
    // With these factors the result is source * 1 + destination * 0, so switching Blending on
    // without choosing others still gives the plain source colour.
    cpu.Put(state->*BlendState::SourceFactor, one);
    cpu.Put(state->*BlendState::DestinationFactor, zero);
    cpu.Put(state->*BlendState::AlphaTest, 0);
    cpu.Put(state->*BlendState::AlphaComparison, always);
    cpu.Put(state->*BlendState::AlphaReference, 0);
    return state;
}
ROUTINE(00D857BD, Thiscall, ConstructBlendState)

ByteInAl SameBlending(Cpu& cpu, Ptr<BlendState> state, Ptr<BlendState> other) {
    auto same = [&](auto field) { return cpu.Get(state->*field) == cpu.Get(other->*field); };
    // Blending is compared first, so checking the flag of one object then covers both. Two states
    // with blending off are equal even if their factors differ, and the alpha test is handled in
    // the same way.
    return {same(BlendState::Blending) &&
            (!cpu.Get(state->*BlendState::Blending) ||
             (same(BlendState::SourceFactor) && same(BlendState::DestinationFactor))) &&
            same(BlendState::AlphaTest) &&
            (!cpu.Get(state->*BlendState::AlphaTest) ||
             (same(BlendState::AlphaComparison) && same(BlendState::AlphaReference)))};
}
ROUTINE(00D85A13, Thiscall, SameBlending)

ByteInAl SameState16(Cpu& cpu, Ptr<StateBlock> state, Ptr<StateBlock> other) {
    auto word = [&](u32 offset) {
        return cpu.R32(state.Address + offset) == cpu.R32(other.Address + offset);
    };
    auto number = [&](u32 offset) {
        return cpu.RF32(state.Address + offset) == cpu.RF32(other.Address + offset);
    };
    // If Value is 0 in both objects, their other fields do not matter. If it is 0 in only one, the
    // full comparison decides.
    const bool bothOff = cpu.Get(state->*StateBlock::Value) == 0 && cpu.Get(other->*StateBlock::Value) == 0;
    return {bothOff || (word(12) && word(16) && word(20) && number(24) && number(28) && number(32))};
}
ROUTINE(00D85EA0, Thiscall, SameState16)

ByteInAl SameLighting(Cpu& cpu, Ptr<LightingState> state, Ptr<LightingState> other) {
    auto same = [&](auto field) { return cpu.Get(state->*field) == cpu.Get(other->*field); };
    // Compares four bytes at once, although ColourAt reads only the first three. States that
    // differ just in the fourth byte therefore count as different.
    auto sameWord = [&](Field<LightingState, u8> colour) {
        return cpu.Get((state->*colour).As<u32>()) == cpu.Get((other->*colour).As<u32>());
    };
    // These fields choose the branch in ApplyLighting and which lights are on, so a difference in
    // one of them is enough to make the states unequal.
    if (!same(StateBlock::Value) || !same(LightingState::OtherLights) ||
        !same(LightingState::ConstantEmissive) || !same(LightingState::Unlit))
        return {0};
    return {cpu.Get(state->*StateBlock::Value) <= 1 ||
            (sameWord(LightingState::Ambient) && sameWord(LightingState::Diffuse) &&
             same(LightingState::DiffuseAlpha) && same(LightingState::Word28) &&
             same(LightingState::Number32) && same(LightingState::Byte36) &&
             sameWord(LightingState::Emissive))};
}
ROUTINE(00D86DBE, Thiscall, SameLighting)

template <u32 Slot> u32 ApplyState(Cpu& cpu, Ptr<StateBlock> state) {
    // Indexed by Slot, so the order must match the slot numbers. A further slot needs an entry
    // here as well as an instantiation and a ROUTINE line below.
    constexpr From from[] = {{0xD85843}, {0xD96135}, {0xD96444}, {0xD85CCC}, {0xD85B56}};
    return CallSlot<u32>(cpu, from[Slot], TheRenderDevice, Slot, state, state);
}
// The body of the template is in this source file, so the versions that other files call must be
// instantiated here.
template u32 ApplyState<0>(Cpu&, Ptr<StateBlock>);
template u32 ApplyState<1>(Cpu&, Ptr<StateBlock>);
template u32 ApplyState<2>(Cpu&, Ptr<StateBlock>);
template u32 ApplyState<3>(Cpu&, Ptr<StateBlock>);
template u32 ApplyState<4>(Cpu&, Ptr<StateBlock>);
ROUTINE(00D85827, Thiscall, ApplyState<0>)
ROUTINE(00D96118, Thiscall, ApplyState<1>)
ROUTINE(00D96427, Thiscall, ApplyState<2>)
ROUTINE(00D85CAF, Thiscall, ApplyState<3>)
ROUTINE(00D85B39, Thiscall, ApplyState<4>)

void ApplyLighting(Cpu& cpu, Ptr<LightingState> state) {
    const F32 opaque(1);
    const Colour black{F32(), F32(), F32(), opaque};
    // Starts from black, and the branches below replace only what they need. Specular and Power
    // stay 0 in all of them.
    DeviceMaterial material{black, black, {}, black, F32()};
    const u16 lights = cpu.Get(TheRenderDevice->*RenderDevice::LightCount);
    const bool unlit = cpu.Get(state->*LightingState::Unlit) && !cpu.Get(LitAnyway);

    // Without any lights, or with Value 0, the state can still be drawn as emissive: 0 lights and
    // ConstantEmissive 1 lead to the second branch.
    if (!unlit && cpu.Get(state->*StateBlock::Value) && lights) {
        SetRenderState(cpu, TheRenderDevice, LightingSwitch, 1);
        SwitchLights(cpu, lights, cpu.Get(state->*LightingState::OtherLights) != 0);
        material.Diffuse =
            ColourAt(cpu, state->*LightingState::Diffuse, cpu.Get(state->*LightingState::DiffuseAlpha));
        material.Ambient = ColourAt(cpu, state->*LightingState::Ambient, opaque);
        material.Emissive = ColourAt(cpu, state->*LightingState::Emissive, opaque);
    } else if (!unlit && cpu.Get(state->*LightingState::ConstantEmissive)) {
        // The lights are not switched here. Diffuse, ambient and specular are black, so lights
        // that are still on add nothing to the emissive colour.
        const F32 full = cpu.Get(FullChannel);
        SetRenderState(cpu, TheRenderDevice, LightingSwitch, 1);
        material.Emissive = Scaled(cpu, full, full, full, opaque);
    } else {
        SetRenderState(cpu, TheRenderDevice, LightingSwitch, 0);
    }
    // The material is set even when lighting was just switched off, so no colours of an earlier
    // state remain in the device.
    ApplyMaterial(cpu, material);
}
ROUTINE(00D8629C, Thiscall, ApplyLighting)

}  // namespace Velmora::Exact::X86
