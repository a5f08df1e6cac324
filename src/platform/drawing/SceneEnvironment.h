// The light, fog and sky of the scene. The renderer reads these values in every frame.
#pragma once

#include "platform/assets/Material.h"
#include "platform/scene/SceneObject.h"

namespace Velmora::Platform {

enum class ShadowKind { None, Hard, Soft };

// Light that shines along its object's forward direction.
class Sun : public Component {
  public:
    static inline Ref<Sun> OfScene;  // the only sun that lights the scene

    Colour Tint = Colour::White();
    float Intensity = 1;
    ShadowKind Shadows = ShadowKind::None;
    float ShadowStrength = 1;  // the part of the sunlight that a shadow takes away, 0 to 1
    // Both biases prevent surfaces from casting shadows on themselves. ShadowBias is a distance in metres.
    // ShadowNormalBias has no unit. It has more effect where light falls on a surface at a flat angle.
    float ShadowBias = 0.05f, ShadowNormalBias = 0.4f;
};

struct SceneEnvironment {
    static inline Colour Ambient = Colour::Black();  // added to the sunlight, also in shadows

    // The fog becomes denser from FogStart to FogEnd, which are distances from the camera in metres.
    static inline bool HasFog = false;
    static inline Colour FogColour{0.5f, 0.5f, 0.5f, 1};
    static inline float FogStart = 0, FogEnd = 300;

    // Draws the sky that glossy surfaces reflect. The renderer draws it only once for each material. To
    // change the sky, set another material.
    static inline Asset<Material> Sky;
};

}  // namespace Velmora::Platform
