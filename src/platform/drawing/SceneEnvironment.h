// The light, fog and sky of the scene. The renderer reads these values in every frame.
#pragma once

#include "platform/assets/Material.h"
#include "platform/scene/SceneObject.h"

namespace Velmora::Platform {

enum class ShadowKind { None, Hard, Soft };

// Light that shines along its object's forward direction.
class Sun : public Component {
  public:
    static inline Ref<Sun> OfScene;

    Colour Tint = Colour::White();
    float Intensity = 1;
    ShadowKind Shadows = ShadowKind::None;
    float ShadowStrength = 1, ShadowBias = 0.05f, ShadowNormalBias = 0.4f;
};

struct SceneEnvironment {
    static inline Colour Ambient = Colour::Black();

    static inline bool HasFog = false;  // grows evenly from start to end
    static inline Colour FogColour{0.5f, 0.5f, 0.5f, 1};
    static inline float FogStart = 0, FogEnd = 300;

    static inline Asset<Material> Sky;  // seen in reflections
};

}  // namespace Velmora::Platform
