// One particle of an older effect, as it is at its birth. Everything later follows from its age.
#pragma once

#include "scenes/EffectNode.h"

namespace Velmora::World {

struct FxParticle {
    float Birth = 0, Death = 0;  // times in milliseconds on the player's clock
    // The position and velocity at birth: in game space, relative to the node, or in the engine's world space
    // if the particle does not move with the effect.
    Platform::Vec3 Start, Velocity;
    float Width = 0, Height = 0;
    float Angle = 0;  // the rotation at birth, in radians
    float Spin = 0;   // radians in a second
    // The position in the animation of the texture's slices, where 0 and 1 are the first slice, and how often
    // the particle shows the whole animation until its death.
    float AnimationStart = 0, AnimationsInLife = 0;
    Platform::Colour StartColour;

    // Creates a random particle, in game space. Some shapes have evenly spaced points, which the particles of
    // an emitter use in turn: `nextPoint` is the index of the next one.
    static FxParticle Spawn(const FxEmitter& emitter, float birth, int& nextPoint);
};

}  // namespace Velmora::World
