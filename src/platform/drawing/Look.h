// Light, fog and sky of the scene, and how much the device spends on drawing. Read anew in every frame.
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

struct SceneLook {
    static inline Colour Ambient = Colour::Black();

    static inline bool HasFog = false;  // grows evenly from start to end
    static inline Colour FogColour{0.5f, 0.5f, 0.5f, 1};
    static inline float FogStart = 0, FogEnd = 300;

    static inline Asset<Material> Sky;  // seen in reflections
};

struct Quality {
    enum class Resolution { Low, Medium, High };
    enum class Anisotropy { PerTexture, Forced };

    static inline bool HasShadows = true;
    static inline Resolution ShadowResolution = Resolution::Medium;
    static inline int ShadowCascades = 1;  // 1, 2 or 4
    static inline float ShadowDistance = 50;
    static inline int SkippedMipLevels = 0;
    static inline int Samples = 0;  // of each pixel, 0 or 2
    static inline Anisotropy Filtering = Anisotropy::PerTexture;
    static inline int LeastAnisotropy = 1, MostAnisotropy = 16;  // where it is forced
};

}  // namespace Velmora::Platform
