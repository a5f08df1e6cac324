// Where city, cars, effects and people get their materials: copies of a few base materials of the package.
// For the main thread.
#pragma once

#include "platform/assets/Material.h"

namespace Velmora::World {

class Mats {
  public:
    using MaterialAsset = Platform::Asset<Platform::Material>;

    // Each call gives a new one, which is the caller's to change; a plain white one where the package has
    // none.
    static MaterialAsset Standard() { return Copy("Standard"); }
    static MaterialAsset Glass() { return Copy("Glass"); }
    static MaterialAsset CarPaint();
    static MaterialAsset CarGlass();  // or none
    static MaterialAsset Field() { return Copy("Field"); }
    static MaterialAsset FieldCutout() { return Copy("FieldCutout"); }
    static MaterialAsset FxAdd() { return Copy("FxAdd"); }
    static MaterialAsset FxAlpha() { return Copy("FxAlpha"); }

    // Shared by all that ask for the same, who must not change it; none without its shader. Blend factors are
    // those of the effect files, as everywhere here.
    static MaterialAsset FxMesh(int src, int dst, bool cull, bool legacyMask,
                                const Platform::Asset<Platform::Texture>& texture);
    // The flags are the effect's own: 0x80 for a blending of its own, below it the operation.
    static MaterialAsset Fx(int flags, int src, int dst);

    // The number that shaders take for a blend factor.
    static int D3dBlend(int d);
    // Whether the alpha of what is there counts; else it is taken as 1. As the start word
    // "-fxdstalpha" says at first.
    static bool& DstAlphaRaw();

  private:
    static MaterialAsset Load(const std::string& name);
    static MaterialAsset Copy(const char* name);
};

}  // namespace Velmora::World
