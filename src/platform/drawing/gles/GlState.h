// How pixels come into what is drawn to: blending, masks, and which faces are left out.
#pragma once

#include <functional>

#include "platform/assets/Material.h"

namespace Velmora::Platform {

// The numbers are those of materials.
struct GlState {
    int Source = 1, Destination = 0, Operation = 0;
    int Mask = 15, Cull = 2;
    bool WritesDepth = true;
    bool IsMirrored = false;
    bool Covers = false;  // leaves the target opaque, also where it is blended

    // By the values that decide it. A shader that leaves none of them open has one state for all its
    // materials.
    static GlState Of(const std::function<PropertyValue(Property)>& valueOf);
    static bool IsOpen(const Shader& shader);

    bool IsBlended() const { return Source != 1 || Destination != 0 || Operation != 0; }
    void Apply() const;
    bool operator==(const GlState&) const = default;
};

}  // namespace Velmora::Platform
