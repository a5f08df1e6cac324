// The content of an effect scene's file: a tree of nodes with their triangles, tracks and particle emitters.
// All vectors are in game space. Lists and names that are missing in the file are empty. Indices may be out
// of range, so check them before you use them.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "formats/effects/AreaNode.h"
#include "platform/assets/Mesh.h"
#include "scenes/EffectKeys.h"

namespace Velmora::World {

// Converts a colour of the files, 0xAARRGGBB.
constexpr Platform::Colour ColourOf(std::uint32_t argb) {
    const auto part = [argb](int shift) { return static_cast<float>(argb >> shift & 255) / 255; };
    return {part(16), part(8), part(0), part(24)};
}

// A part of a prop. It can break off if Col is true.
struct XrefPart {
    int First = 0, End = 0;  // the part's triangles: Idx[First] up to Idx[End - 1] of the node
    // The part's pose: three rows, each with three numbers of the rotation matrix and one of the position.
    std::array<float, 12> M{};

    // ---- How the part collides

    bool Col = false;  // whether the file gives the part a Hull with enough corners and triangles
    float Mass = 0, Bounce = 0.01f, Friction = 1;
    bool BounceUse = true, FrictionUse = false;  // whether Bounce and Friction count
    std::vector<Platform::Vec3> Hull;            // the corners of the collision hull
    std::vector<int> HullTris;                   // three indices into Hull for each of its triangles

    // Reads how the part collides from the AreaNode "XRefCol" of the file.
    void ReadCol(const AreaNode& area);
};

// How particles are born in bursts, and how they change. Times are in milliseconds, angles in radians,
// colours 0xAARRGGBB. A field that ends in "Rand" is the largest random amount that is added to the field
// before it. The positions of all curves are the age of a particle, from 0 at its birth to 1000 at its death.
struct FxEmitter {
    std::string Name;
    int Life = 1000, LifeRand = 0;
    int Interval = 1000, IntervalRand = 0;  // the time from one burst to the next
    int Count = 0;                          // particles in a burst
    int MaxEmits = 1;                       // the largest number of bursts
    // Particles stay behind when the effect moves. EffectNode::LayerWorld must be true, too.
    bool World = false;

    // ---- Where particles are born

    int Shape = 0;             // 1: box, 2: ring, 3: nested spheres, others: ellipsoid
    int ShapeAxis = 0;         // the axis of game space to which the shape's z axis points: 0 z, 1 y, 2 x
    Platform::Vec3 ShapeSize;  // the distance from the middle of the shape to its edge on each axis
    // For a box, the smallest distance of a particle from the middle on each axis. For an ellipsoid, X is the
    // part of its radius that stays empty, from 0 to 1. For a ring, X is the number of points on it. For
    // spheres, X is the number of points on each circle of latitude, and Z the number of spheres.
    Platform::Vec3 ShapeInner;
    Platform::Vec3 Offset;  // added to the position of each particle
    float ExtraVel = 0;     // the largest random distance from the shape (not a velocity)

    // ---- How particles fly

    bool DirFromShape = false;  // particles fly away from the middle of the shape, instead of along Dir
    Platform::Vec3 Dir{0, 0, 1};
    float Cone = 0;  // the largest angle between Dir and the direction of a particle
    float SpeedMin = 0, SpeedRand = 0;
    Platform::Vec3 Accel;
    // Particles ignore Accel, unless Accel.X is positive or they stay behind (World).
    bool Homing = false;

    // ---- What particles look like

    Platform::Vec3 SizeMin, SizeRand;  // X is the width, Y the height, and Z a factor for both
    FxCurve CurveW, CurveH, CurveS;    // factors for the width, for the height, and for both
    float RotMin = 0, RotRand = 0;
    float RotSpdMin = 0, RotSpdRand = 0;  // radians in a second
    int NegRot = 0;                       // this many of 9,999 particles get the opposite angle and spin
    std::uint32_t Color0 = 0xFFFFFFFF, Color1 = 0xFFFFFFFF;  // at birth, particles have a mixture of both
    FxColorCurve Color;
    FxCurve Alpha;
    std::string Texture;
    bool Additive = false;
    int Blend = 129, Src = 5, Dst = 6;  // how particles are blended: the arguments of Mats::Fx
    // How a particle's rectangle is turned (FxEmitterDef::AlignmentMode). 3, 4 and 5 lie in the y-z, z-x and
    // x-y plane of the node. All others face the camera; 6 also points along the flight, 7 across it.
    int Align = 0;
    // Which of 3 x 3 points of the rectangle is at the particle's position: 0 is the lower left corner, 2 the
    // lower right one, 4 the middle, and 8 the upper right corner.
    int Pivot = 4;

    // ---- Which slice of its texture a particle shows, if the texture has several. The slices are an
    // animation that repeats: position 0 is its first slice, 0.5 the middle, and 1 the first slice again

    bool HasAni = false;                  // if false, all particles show the first slice
    float AniMin = 0, AniRand = 0;        // the position at a particle's birth
    float AniSpdMin = 0, AniSpdRand = 0;  // how often the whole animation is shown during a particle's life
    int AniNeg = 0;                       // this many of 1,000 particles show the animation backwards
};

struct EffectNode {
    std::string Name;
    std::string Class;  // the kind of node: "Relement", "ReTriList", "ReFx", "ReParticle", ...
    std::vector<std::shared_ptr<const EffectNode>> Children;

    // ---- Its pose, relative to its parent

    // The rows of the rotation matrix. Its columns are the node's axes.
    Platform::Vec3 X{1, 0, 0}, Y{0, 1, 0}, Z{0, 0, 1};
    Platform::Vec3 Pos, Scale{1, 1, 1};
    EffectTrack PosKeys, RotKeys, SclKeys;  // replace Pos, the rotation and Scale while the scene plays
    bool Billboard = false;                 // the node turns to the camera
    // How a billboard turns: 1, 2 and 3 only about the upward axis of its parent, 5 towards the position of
    // the camera, and all others parallel to the screen.
    int BillboardMode = 4;
    // When the node appears and disappears: a time in seconds, and whether the node is visible from then on.
    // The first entry also counts before its time.
    std::vector<std::pair<float, bool>> Vis;

    // ---- Its triangles

    std::vector<Platform::Vec3> Verts;
    std::vector<Platform::Vec2> Uv, Uv2;  // texture coordinates; v is 0 at the top
    std::vector<std::uint32_t> Colors;    // 0xAARRGGBB, for each vertex
    std::vector<int> Idx;                 // three indices into Verts for each triangle
    std::vector<XrefPart> XrefParts;
    // The mesh that all players of the scene share. EffectScene::Spawn makes it when it is first needed.
    mutable Platform::Asset<Platform::Mesh> SharedMesh;

    // ---- Its material. Mats::D3dBlend lists the blend factors

    std::vector<std::string> Textures;  // the names of all textures that the node has in the file
    std::string Texture;                // the last of Textures, which is the only one that is drawn
    bool Additive = true;
    // The blend factors of the triangles and of the image behind them, or 0 if the file has none.
    int Src = 0, Dst = 0;
    bool TwoSided = false;
    int BackMode = 0;       // 3 hides the back of the triangles; other values have no effect
    EffectTrack AlphaKeys;  // 0 is invisible, 1 is opaque
    // How the texture moves: its offset in u and v, its scale in u and v, and its angle in radians.
    std::optional<std::array<EffectTrack, 5>> UvKeys;

    // ---- Its particles

    std::vector<FxEmitter> Emitters;
    int LayerStart = 0, LayerEnd = 0;  // the times between which the emitters work, in milliseconds
    // Factors for the colour and the alpha of all particles. LayerStart is at position 0, LayerEnd at 1000.
    FxColorCurve LayerColor;
    FxCurve LayerAlpha;
    bool LayerWorld = false;  // whether particles may stay behind (see FxEmitter::World)

    // Three values of a camera node, which the game logic finds in EffectScene::Cameras.
    std::optional<Platform::Vec3> CamVals;
    float FxLength = 0;  // the length of the effect in milliseconds, or 0 if unknown
};

}  // namespace Velmora::World
