// What an effect scene's file says: a tree of nodes with their geometry, tracks and particle emitters, all in
// game space. A list that the file leaves out is empty, a name too. Whoever uses indices checks them.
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

// Of 0xAARRGGBB.
constexpr Platform::Colour ColourOf(std::uint32_t argb) {
    const auto part = [argb](int shift) { return static_cast<float>(argb >> shift & 255) / 255; };
    return {part(16), part(8), part(0), part(24)};
}

// A piece of a prop that breaks off.
struct XrefPart {
    int First = 0, End = 0;     // its range in the node's Idx
    std::array<float, 12> M{};  // three rows: a rotation's, then the translation

    // Whether all below is usable.
    bool Col = false;
    float Mass = 0, Bounce = 0.01f, Friction = 1;
    bool BounceUse = true, FrictionUse = false;
    std::vector<Platform::Vec3> Hull;
    std::vector<int> HullTris;

    void ReadCol(const AreaNode& area);
};

// Times in milliseconds, angles in radians, colours as 0xAARRGGBB, curves over 0 to 1000 of a particle's
// life.
struct FxEmitter {
    std::string Name;
    int Life = 1000, LifeRand = 0;
    int Interval = 1000, IntervalRand = 0;
    int Count = 0, MaxEmits = 1;
    bool World = false;
    int Shape = 0, ShapeAxis = 0;
    Platform::Vec3 ShapeSize, ShapeInner, Offset;
    bool DirFromShape = false;
    Platform::Vec3 Dir{0, 0, 1};
    float Cone = 0, SpeedMin = 0, SpeedRand = 0;
    Platform::Vec3 SizeMin, SizeRand;  // width, height, and a factor for both
    FxCurve CurveW, CurveH, CurveS;
    float RotMin = 0, RotRand = 0, RotSpdMin = 0, RotSpdRand = 0;
    int NegRot = 0;  // of 10,000 that turn the other way
    Platform::Vec3 Accel;
    bool Homing = false;
    std::uint32_t Color0 = 0xFFFFFFFF, Color1 = 0xFFFFFFFF;
    FxColorCurve Color;
    FxCurve Alpha;
    bool Additive = false;
    std::string Texture;
    float AniMin = 0, AniRand = 0, AniSpdMin = 0, AniSpdRand = 0;
    int AniNeg = 0;  // of 1,000
    bool HasAni = false;
    int Align = 0;
    int Blend = 129, Src = 5, Dst = 6;
    int Pivot = 4;  // a 3 x 3 grid; 4 is the middle
    float ExtraVel = 0;
};

struct EffectNode {
    std::string Name, Class;
    std::vector<std::shared_ptr<const EffectNode>> Children;

    // ---- Its place

    Platform::Vec3 X{1, 0, 0}, Y{0, 1, 0}, Z{0, 0, 1};
    Platform::Vec3 Pos, Scale{1, 1, 1};
    EffectTrack PosKeys, RotKeys, SclKeys;
    bool Billboard = false;  // faces the camera
    int BillboardMode = 4;
    std::vector<std::pair<float, bool>> Vis;  // from these seconds on it is seen, or not

    // ---- Its triangles

    std::vector<Platform::Vec3> Verts;
    std::vector<Platform::Vec2> Uv, Uv2;
    std::vector<std::uint32_t> Colors;
    std::vector<int> Idx;
    std::vector<XrefPart> XrefParts;
    // Built by the first who shows it, on the main thread.
    mutable Platform::Asset<Platform::Mesh> SharedMesh;

    // ---- How they are drawn. Blend factors: 1 zero, 2 one, 5 source alpha, 6 its inverse, ...

    std::vector<std::string> Textures;
    std::string Texture;  // the last of them
    bool Additive = true;
    int Src = 0, Dst = 0;
    bool TwoSided = false;
    int BackMode = 0;
    EffectTrack AlphaKeys;
    // Offset u and v, scale u and v, and angle.
    std::optional<std::array<EffectTrack, 5>> UvKeys;

    // ---- Its particles

    std::vector<FxEmitter> Emitters;
    int LayerStart = 0, LayerEnd = 0;  // ms
    FxCurve LayerAlpha;                // over 0 to 1000 of that time
    FxColorCurve LayerColor;
    bool LayerWorld = false;

    std::optional<Platform::Vec3> CamVals;
    float FxLength = 0;  // ms
};

}  // namespace Velmora::World
