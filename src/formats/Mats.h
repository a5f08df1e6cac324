// Creates the materials of the city, of cars, effects and people. All but those of FxMesh are copies of base
// materials, which are packaged with the app. Main thread only.
#pragma once

#include "platform/assets/Material.h"

namespace Velmora::World {

class Mats {
  public:
    using MaterialAsset = Platform::Asset<Platform::Material>;

    // These functions return a new material, which the caller may change. If the package does not contain the
    // base material, the result is plain white. Only CarGlass returns an empty asset then.
    static MaterialAsset Standard() { return Copy("Standard"); }
    static MaterialAsset Glass() { return Copy("Glass"); }
    static MaterialAsset CarPaint();
    static MaterialAsset CarGlass();
    static MaterialAsset Field() { return Copy("Field"); }              // the surfaces of the city
    static MaterialAsset FieldCutout() { return Copy("FieldCutout"); }  // surfaces with holes, such as fences
    static MaterialAsset FxAdd() { return Copy("FxAdd"); }      // effects that make the image brighter
    static MaterialAsset FxAlpha() { return Copy("FxAlpha"); }  // effects that cover the image

    // Returns a material for a mesh of an effect. All calls with the same arguments share one material, so do
    // not change it. Returns an empty asset if the package lacks the shader. `src` and `dst` are blend
    // factors of the effect files, `cull` hides back faces, and with `legacyMask` the alpha channel of the
    // image stays as it is.
    static MaterialAsset FxMesh(int src, int dst, bool cull, bool legacyMask,
                                const Platform::Asset<Platform::Texture>& texture);
    // Returns a new material for particles. If `flags` contains 0x80, it blends by `src` and `dst`, and the
    // lowest four bits of `flags` are the blend operation. Otherwise the result is FxAdd or FxAlpha.
    static MaterialAsset Fx(int flags, int src, int dst);

    // Converts a blend factor of the effect files to the number that the shaders use for it. The files have
    // the numbers of Direct3D 9: 1 zero, 2 one, 3 source colour, 4 its inverse, 5 source alpha, 6 its
    // inverse, 7 destination alpha, 8 its inverse, 9 destination colour, 10 its inverse, 11 saturated source
    // alpha.
    static int D3dBlend(int d);
    // Whether blend factors use the alpha channel of the image behind an effect. If false, they take it as 1.
    // The start word "-fxdstalpha" sets the initial value.
    static bool& DstAlphaRaw();

  private:
    // Returns a base material, or logs an error and returns an empty asset.
    static MaterialAsset LoadBase(const std::string& name);
    // Returns a copy of a base material, or a plain white material if the package does not contain it.
    static MaterialAsset Copy(const char* name);
};

}  // namespace Velmora::World
