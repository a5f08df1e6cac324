// How much work the renderer spends on shadows, textures and multisampling. It reads these values in every
// frame.
#pragma once

namespace Velmora::Platform {

struct Quality {
    enum class Resolution { Low, Medium, High };
    enum class Anisotropy { PerTexture, Forced };

    static inline bool HasShadows = true;
    // The width and height of a shadow map: 1024, 2048 or 4096 pixels, but at most 2048 if there are several.
    static inline Resolution ShadowResolution = Resolution::Medium;
    // The number of shadow maps, 1 to 4. With more of them, shadows near the camera are sharper.
    static inline int ShadowCascades = 1;
    static inline float ShadowDistance = 50;  // the depth in metres at which shadows have faded away
    static inline int SkippedMipLevels = 0;   // how many of the largest mip levels are not used
    static inline int Samples = 0;            // per pixel; 0 turns multisampling off
    // With Forced, all textures with mip levels get at least MinAnisotropy and at most MaxAnisotropy.
    static inline Anisotropy Filtering = Anisotropy::PerTexture;
    static inline int MinAnisotropy = 1, MaxAnisotropy = 16;
};

}  // namespace Velmora::Platform
