// State objects that describe how a scene node is drawn: blending, lighting and material. Several nodes can
// share one.
#pragma once

#include "physics/translated/lib/Handles.h"

namespace Velmora::Exact::X86 {

struct PropertyNode;

struct StateBlock : EngineObject {
    static constexpr Field<StateBlock, u32> Value{12};  // a mode or a flag, depending on the class
};

struct BlendState : StateBlock {
    static constexpr u32 Size = 36;

    static constexpr Field<BlendState, u8> Blending{12};
    static constexpr Field<BlendState, u32> SourceFactor{16};
    static constexpr Field<BlendState, u32> DestinationFactor{20};
    static constexpr Field<BlendState, u8> AlphaTest{24};
    static constexpr Field<BlendState, u32> AlphaComparison{28};
    static constexpr Field<BlendState, u8> AlphaReference{32};
};

// The lights and colours of a node. Each colour has three bytes: blue, green and red.
struct LightingState : StateBlock {
    static constexpr Field<LightingState, u8> Ambient{16};
    static constexpr Field<LightingState, u8> Diffuse{20};
    static constexpr Field<LightingState, F32> DiffuseAlpha{24};
    static constexpr Field<LightingState, u32> Word28{28};
    static constexpr Field<LightingState, F32> Number32{32};
    static constexpr Field<LightingState, u8> Byte36{36};
    static constexpr Field<LightingState, u8> Emissive{40};
    // 0: only the first light is on; 1: all lights but the first.
    static constexpr Field<LightingState, u8> OtherLights{60};
    // 1: emits white if Value is 0 or the device has no lights, but not if Unlit applies.
    static constexpr Field<LightingState, u8> ConstantEmissive{61};
    // 1: no lights, unless the PC program's switch LitAnyway (RenderStates.cpp) is on.
    static constexpr Field<LightingState, u8> Unlit{62};
};

// The textures of a node, and how they change over time. The functions are in EngineMaterial.cpp.
struct MaterialState : StateBlock {
    static constexpr u32 Size = 544;

    static constexpr Field<MaterialState, Handle> Held{16};
    static constexpr Field<MaterialState, u32> KeySource{20};  // SortKey is computed from this
    static constexpr Field<MaterialState, u8> SettingsRead{24};
    static constexpr Field<MaterialState, u8> SettingsKind{26};
    static constexpr Field<MaterialState, Handle> Textures{64};  // array of five

    // Weight, which says how strongly the material shows, is OwnFactor times the value of Controller, or
    // times BaseWeight if Controller is null.
    static constexpr Field<MaterialState, F32> BaseWeight{344};
    static constexpr Field<MaterialState, Handle> Controller{348};
    static constexpr Field<MaterialState, F32> Weight{352};
    static constexpr Field<MaterialState, F32> OwnFactor{356};

    static constexpr Field<MaterialState, Ptr<PropertyNode>> Settings{440};
    static constexpr Field<MaterialState, u8> HasAllTextures{445};
    static constexpr Field<MaterialState, u64> SortKey{448};

    // Unless UpdateCount is 0, Matrix scales by Scale, and shifts in proportion to Rate and the time.
    static constexpr Field<MaterialState, u16> UpdateCount{456};
    static constexpr Field<MaterialState, F32> Rate{460};
    static constexpr Field<MaterialState, F32> Setting464{464};
    static constexpr Field<MaterialState, F32> Scale{468};
    static constexpr Field<MaterialState, Mat4> Matrix{472};
};

Ptr<StateBlock> ConstructStateBlock(Cpu& cpu, Ptr<StateBlock> state);
Ptr<BlendState> ConstructBlendState(Cpu& cpu, Ptr<BlendState> state);

// Always throws a NotSupportedException: the sort key needs an instruction that the emulated processor does
// not have.
Ptr<MaterialState> ConstructMaterialState(Cpu& cpu, Ptr<MaterialState> material);

// Updates the textures, the weight and the matrix for a time.
void UpdateMaterial(Cpu& cpu, Ptr<MaterialState> material, u32 time);

// Returns 1 if both blending states have the same effect. SameState16 and SameLighting do this for other
// kinds. As in the PC game, SameLighting ignores the colours if Value is 1, although ApplyLighting uses them.
ByteInAl SameBlending(Cpu& cpu, Ptr<BlendState> state, Ptr<BlendState> other);
ByteInAl SameState16(Cpu& cpu, Ptr<StateBlock> state, Ptr<StateBlock> other);
ByteInAl SameLighting(Cpu& cpu, Ptr<LightingState> state, Ptr<LightingState> other);

// Sets the lights and the colours of the render device.
void ApplyLighting(Cpu& cpu, Ptr<LightingState> state);

// Passes the state object to the function in this slot of the render device.
template <u32 Slot> u32 ApplyState(Cpu& cpu, Ptr<StateBlock> state);

}  // namespace Velmora::Exact::X86
