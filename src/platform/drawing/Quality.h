// How much work the renderer spends on shadows, textures and multisampling. It reads these values in every
// frame.
#pragma once

namespace Velmora::Platform {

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
    static inline int MinAnisotropy = 1, MaxAnisotropy = 16;  // where it is forced
};

}  // namespace Velmora::Platform
