// One particle of an older effect, as it is born. What becomes of it follows from its age.
#pragma once

#include "scenes/EffectNode.h"

namespace Velmora::World {

struct FxParticle {
    float Birth = 0, Death = 0;  // ms on the player's clock
    Platform::Vec3 Start, Vel;   // in game space, relative to the layer; or in the engine's world
    float W = 0, H = 0;
    float Rot = 0, RotSpd = 0;  // radians, and those a second
    float Ani = 0, AniSpd = 0;  // slice of the texture, and slices over its life
    Platform::Colour Col0;

    // In game space. The counter goes through the evenly spaced points of a shape.
    static FxParticle Spawn(const FxEmitter& e, float birth, int& counter);
};

}  // namespace Velmora::World
