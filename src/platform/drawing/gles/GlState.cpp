/*
 * Turns the numbers of a material's properties into a state for blending, masks and culling, and
 * sets that state in OpenGL. Of fills the gaps with defaults and limits the enum values, because
 * Apply uses them as indices into its tables without another check. The questions about blending
 * and the colour limits are answered from the same fields, so they need no OpenGL context, while
 * Apply does.
 */
#include "platform/drawing/gles/GlState.h"

#include <algorithm>
#include <array>

#include "platform/drawing/gles/OpenGl.h"

namespace Velmora::Platform {

namespace {

struct PropertyNames {
    Property Source = "_Src", Destination = "_Dst", Operation = "_Op", Cull = "_Cull", Mask = "_Mask",
             DepthWrite = "_ZW";

    static const PropertyNames& Get() {
        static const PropertyNames names;
        return names;
    }
};

}  // namespace

GlState GlState::Of(const std::function<PropertyValue(Property)>& valueOf) {
    // A property without numbers gets the default. Fractions are dropped, so 2.9 becomes 2.
    const auto value = [&](Property property, int defaultValue) {
        const PropertyValue found = valueOf(property);
        return found.Numbers.empty() ? defaultValue : static_cast<int>(found.Float());
    };
    // Limits the number to the enum's range: 12 becomes 10 (OneMinusSourceAlpha) and -1 becomes 0
    // (Zero). A factor added after the last one would need a new `last` here and a new row in
    // Apply's table.
    const auto factor = [&](Property property, BlendFactor defaultValue) {
        constexpr int last = static_cast<int>(BlendFactor::OneMinusSourceAlpha);
        return static_cast<BlendFactor>(std::clamp(value(property, static_cast<int>(defaultValue)), 0, last));
    };
    constexpr int lastOperation = static_cast<int>(BlendOperation::Maximum);
    const PropertyNames& names = PropertyNames::Get();
    GlState state{
        .Source = factor(names.Source, BlendFactor::One),
        .Destination = factor(names.Destination, BlendFactor::Zero),
        .Operation = static_cast<BlendOperation>(std::clamp(value(names.Operation, 0), 0, lastOperation)),
        .Mask = value(names.Mask, 15),
        .Cull = value(names.Cull, 2)};
    // This has to come after the blending fields are set, because they decide the default. Without
    // "_ZW", a solid material writes depth, but one with the factors 5 and 10 is blended and does
    // not.
    state.WritesDepth = value(names.DepthWrite, !state.IsBlended());
    return state;
}

bool GlState::DependsOnMaterial(const Shader& shader) {
    const PropertyNames& names = PropertyNames::Get();
    const std::array all{names.Source, names.Destination, names.Operation,
                         names.Cull,   names.Mask,        names.DepthWrite};
    return std::ranges::any_of(all, [&](Property property) { return shader.Has(property); });
}

// Not only subtractions can do this: half floats can be brighter than 1, so a factor of "one minus the
// target's colour" can be negative. That does no harm if the target's whole colour is added.
bool GlState::CanBlendBelowZero() const {
    // For example, a target of 1.5 gives the factor -0.5. As the target's factor, it adds -0.5 *
    // 1.5 = -0.75, which a new colour of 0.5 can't make up for. As the source's factor with
    // Destination One, a new colour of 1 gives -0.5 + 1.5 = 1.
    return Operation == BlendOperation::Subtract || Operation == BlendOperation::ReverseSubtract ||
           Destination == BlendFactor::OneMinusTargetColour ||
           (Source == BlendFactor::OneMinusTargetColour && Destination != BlendFactor::One);
}

bool GlState::ReadsTargetAlpha() const {
    const auto readsAlpha = [](BlendFactor factor) {
        return factor == BlendFactor::TargetAlpha || factor == BlendFactor::OneMinusTargetAlpha ||
               factor == BlendFactor::SourceAlphaSaturated;
    };
    return readsAlpha(Source) || readsAlpha(Destination);
}

Vec4 GlState::Limits() const {
    constexpr float any = 65504;  // the largest half float
    // Equal lower and upper limits turn whatever the mesh returns into the constant. This comes
    // first, so it also holds for blended meshes.
    if (Constant) return {*Constant, *Constant, *Constant, *Constant};
    if (IsBlended()) return {0, 1, 0, 1};
    // Limiting alpha to the range from 1 to 1 sets it to 1, so a solid mesh can't make an opaque
    // target transparent.
    return KeepsTargetOpaque ? Vec4{-any, any, 1, 1} : Vec4{-any, any, -any, any};
}

void GlState::Apply() const {
    // In the order of BlendFactor and of BlendOperation.
    static constexpr GLenum factors[] = {GL_ZERO,
                                         GL_ONE,
                                         GL_DST_COLOR,
                                         GL_SRC_COLOR,
                                         GL_ONE_MINUS_DST_COLOR,
                                         GL_SRC_ALPHA,
                                         GL_ONE_MINUS_SRC_COLOR,
                                         GL_DST_ALPHA,
                                         GL_ONE_MINUS_DST_ALPHA,
                                         GL_SRC_ALPHA_SATURATE,
                                         GL_ONE_MINUS_SRC_ALPHA};
    static constexpr GLenum operations[] = {GL_FUNC_ADD, GL_FUNC_SUBTRACT, GL_FUNC_REVERSE_SUBTRACT, GL_MIN,
                                            GL_MAX};
    if (IsBlended()) {
        const GLenum from = factors[static_cast<std::size_t>(Source)];
        const GLenum to = factors[static_cast<std::size_t>(Destination)];
        glEnable(GL_BLEND);
        const GLenum operation = operations[static_cast<std::size_t>(Operation)];
        if (KeepsTargetOpaque) {
            // Alpha gets its own factors and is added even if the colours are subtracted. An
            // opaque target stays at 1: a new alpha of 0.3 gives 0.3 + 1 * (1 - 0.3) = 1.
            glBlendFuncSeparate(from, to, GL_ONE, GL_ONE_MINUS_SRC_ALPHA);
            glBlendEquationSeparate(operation, GL_FUNC_ADD);
        } else {
            glBlendFunc(from, to);
            glBlendEquation(operation);
        }
    } else {
        glDisable(GL_BLEND);
    }
    glDepthMask(WritesDepth ? GL_TRUE : GL_FALSE);
    glColorMask(!!(Mask & 8), !!(Mask & 4), !!(Mask & 2), !!(Mask & 1));
    if (Cull == 0) return glDisable(GL_CULL_FACE);
    glEnable(GL_CULL_FACE);
    // Mirroring swaps the two cases: Cull 2 culls GL_BACK normally, but GL_FRONT for a mirrored
    // mesh.
    glCullFace((Cull == 1) != IsMirrored ? GL_FRONT : GL_BACK);
}

}  // namespace Velmora::Platform
