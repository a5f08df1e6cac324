// Switches for the older effects. Each start word brings back how an earlier version of the app showed them.
// Names such as BackMode are fields of EffectNode.
#pragma once

#include "data/StartWords.h"

namespace Velmora::World {

struct EffectFlags {
    // ---- Scenes

    // Tracks with tangents follow a curve. If false, they change linearly between their keys.
    bool PcHermite = !StartWords::Has("-fxoldkeys");
    // Billboards, which turn to the camera, do so as their BillboardMode says. If false, all of them use
    // mode 4.
    bool PcBillboardModes = !StartWords::Has("-fxoldbillboard");
    // Meshes use the blend factors of their node. If false, only those with BackMode 3 do, and all others are
    // either additive or transparent.
    bool PcMeshBlend = !StartWords::Has("-fxoldmeshblend");
    // Meshes with BackMode 3 are visible only from the front. If false, BackMode has no effect, and two-sided
    // meshes contain each triangle twice.
    bool PcBackFace = !StartWords::Has("-fxoldbackface");
    // The three axes of a node are the columns of its rotation matrix. If false, they are the rows.
    bool Cols = !StartWords::Has("-fxrows");

    // ---- Particles

    // Particles start with a random colour between the two of their emitter, and their alpha curve replaces
    // the alpha of their colour curve. If false, they start white, and both alphas are multiplied.
    bool PcStartColour = !StartWords::Has("-fxoldcolour");
    // Particles that point in the direction of their flight also turn by their own angle.
    bool PcAlignRot = !StartWords::Has("-fxoldalign");
    // Particles are drawn from far to near, without those behind the camera or very far away. If false, all
    // of them are drawn in the order of their births.
    bool PcSort = !StartWords::Has("-fxnosort");
    // Particles start at evenly spaced points of rings and spheres, and homing emitters may ignore their
    // acceleration. If false, particles start at random points, and acceleration always counts.
    bool PcShapes = !StartWords::Has("-fxoldshape");
    // The shader blends neighbouring slices of a texture. If false, a particle shows one slice at a time.
    bool PcVolLerp = !StartWords::Has("-fxoldvol");

    // The flags that all effects use. They are read from the start words at the first call. Tests change
    // them.
    static EffectFlags& Current() {
        static EffectFlags flags;
        return flags;
    }
};

}  // namespace Velmora::World
