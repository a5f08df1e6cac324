// How the pixels of a mesh are combined with the target: blending, colour and depth masks, and culling of
// front or back faces.
#pragma once

#include <functional>
#include <optional>

#include "platform/assets/Material.h"

namespace Velmora::Platform {

// What blending multiplies a colour by. "Source" is the new colour, "Target" the one that is already there.
enum class BlendFactor {
    Zero,
    One,
    TargetColour,
    SourceColour,
    OneMinusTargetColour,
    SourceAlpha,
    OneMinusSourceColour,
    TargetAlpha,
    OneMinusTargetAlpha,
    SourceAlphaSaturated,  // the smaller one of the source's alpha and "one minus the target's alpha"
    OneMinusSourceAlpha
};
// How blending combines both colours. Minimum and Maximum ignore the factors.
enum class BlendOperation { Add, Subtract, ReverseSubtract, Minimum, Maximum };

// The numbers are the same as in the material's properties, such as "_Src" for Source and "_Cull" for Cull.
struct GlState {
    // Blending: the factors for the new colour and for that of the target, and the operation that combines
    // both. These defaults replace the target's colour.
    BlendFactor Source = BlendFactor::One, Destination = BlendFactor::Zero;
    BlendOperation Operation = BlendOperation::Add;
    int Mask = 15;  // the channels that are written: 8 red, 4 green, 2 blue, 1 alpha
    int Cull = 2;   // the faces that are not drawn: 0 none, 1 front, 2 back
    bool WritesDepth = true;
    bool IsMirrored = false;         // the transform mirrors the mesh, which swaps front and back faces
    bool KeepsTargetOpaque = false;  // an opaque target stays opaque, and solid meshes are opaque
    std::optional<float> Constant;   // replaces the colours of the mesh, and their alpha

    // Reads the state from the properties of a material. valueOf returns the value of a property.
    static GlState Of(const std::function<PropertyValue(Property)>& valueOf);
    // Whether materials with this shader can have different states.
    static bool DependsOnMaterial(const Shader& shader);

    bool IsBlended() const {
        return Source != BlendFactor::One || Destination != BlendFactor::Zero ||
               Operation != BlendOperation::Add;
    }
    // Whether blending can result in negative colours. Only a target of half floats can contain them.
    bool CanBlendBelowZero() const;
    // Whether a factor depends on the target's alpha, which can be above 1 in a target of half floats.
    bool ReadsTargetAlpha() const;
    // Returns the range to which the program must limit its colours (X to Y) and their alpha (Z to W). OpenGL
    // only limits them by itself if the target consists of bytes. Without the limits, the same effect would
    // have other colours in a target of half floats.
    Vec4 Limits() const;
    void Apply() const;  // sets the state of the current OpenGL context
    bool operator==(const GlState&) const = default;
};

}  // namespace Velmora::Platform
