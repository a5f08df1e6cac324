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
    const auto value = [&](Property property, int defaultValue) {
        const PropertyValue found = valueOf(property);
        return found.Numbers.empty() ? defaultValue : static_cast<int>(found.Float());
    };
    const PropertyNames& names = PropertyNames::Get();
    GlState state{.Source = std::clamp(value(names.Source, 1), 0, 10),
                  .Destination = std::clamp(value(names.Destination, 0), 0, 10),
                  .Operation = std::clamp(value(names.Operation, 0), 0, 4),
                  .Mask = value(names.Mask, 15),
                  .Cull = value(names.Cull, 2)};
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
    constexpr int one = 1;
    constexpr int oneMinusTarget = 4;
    constexpr int subtract = 1;
    constexpr int reverseSubtract = 2;
    return Operation == subtract || Operation == reverseSubtract || Destination == oneMinusTarget ||
           (Source == oneMinusTarget && Destination != one);
}

bool GlState::ReadsTargetAlpha() const {
    // These factors are the target's alpha, one minus that, and the "saturated" alpha.
    const auto isTargetAlpha = [](int factor) { return factor >= 7 && factor <= 9; };
    return isTargetAlpha(Source) || isTargetAlpha(Destination);
}

Vec4 GlState::Limits() const {
    constexpr float any = 65504;  // the largest half float
    if (Constant) return {*Constant, *Constant, *Constant, *Constant};
    if (IsBlended()) return {0, 1, 0, 1};
    return KeepsTargetOpaque ? Vec4{-any, any, 1, 1} : Vec4{-any, any, -any, any};
}

void GlState::Apply() const {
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
        const GLenum from = factors[Source];
        const GLenum to = factors[Destination];
        glEnable(GL_BLEND);
        const GLenum operation = operations[Operation];
        if (KeepsTargetOpaque) {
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
    glCullFace((Cull == 1) != IsMirrored ? GL_FRONT : GL_BACK);
}

}  // namespace Velmora::Platform
