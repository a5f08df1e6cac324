// Start words that bring back how the older effects once looked.
#pragma once

#include "data/StartWords.h"

namespace Velmora::World {

struct EffectFlags {
    bool PcHermite = !StartWords::Has("-fxoldkeys");              // else tangents of keys don't count
    bool PcBillboardModes = !StartWords::Has("-fxoldbillboard");  // else all billboards use mode 4
    bool PcMeshBlend = !StartWords::Has("-fxoldmeshblend");       // else nodes' own blend factors don't
    bool PcBackFace = !StartWords::Has("-fxoldbackface");         // else two-sided meshes have both sides
    bool Cols = !StartWords::Has("-fxrows");                      // else the axes of nodes are matrix rows

    bool PcStartColour =
        !StartWords::Has("-fxoldcolour");               // else particles have no start colours of their own
    bool PcAlignRot = !StartWords::Has("-fxoldalign");  // else those that look ahead don't turn
    bool PcSort = !StartWords::Has("-fxnosort");        // else they are neither culled nor sorted
    bool PcShapes = !StartWords::Has("-fxoldshape");    // else rings and spheres are filled at random
    bool PcVolLerp = !StartWords::Has("-fxoldvol");     // else slices of textures are not blended

    // Read at the first use. Tests change them.
    static EffectFlags& Current() {
        static EffectFlags flags;
        return flags;
    }
};

}  // namespace Velmora::World
