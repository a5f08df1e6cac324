// What the files of effects and scenes hold: a tree of nodes with their properties, controllers and particle
// emitters, all in game space. The newer effects play it as it is; the older scenes make their own nodes of
// it.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "formats/effects/AreaNode.h"
#include "platform/assets/Mesh.h"

namespace Velmora::World::FxPcSys {

struct FxDef {
    virtual ~FxDef() = default;
};

struct FxAreaDef : FxDef {
    AreaNode Root;
};

// ---- Keys

struct FxTrack : FxDef {
    int Row = 0;  // 0 floats, 1 vectors, 2 rotations
    std::uint32_t Type = 0;
    std::vector<std::uint32_t> T;  // ms, ascending
    std::vector<float> V;          // one for each key, three in row 1, four in row 2
    std::vector<float> A, B;       // slopes into and out of a key, types 0 and 6
    std::vector<float> C, D;       // lengths of the handles on both sides, type 6
    std::vector<FxTrack> Axes;     // x, y and z of a compound track, which has no keys

    std::size_t N() const { return T.size(); }
    bool HasKeys() const { return N() > 0 || std::ranges::any_of(Axes, &FxTrack::HasKeys); }
};

// Over a particle's life in thousandths; values are colours, or the bits of floats.
struct FxKeys8 {
    std::vector<std::uint32_t> T, V;

    std::size_t N() const { return T.size(); }
};

// ---- Controllers

struct FxCtlDef : FxDef {
    std::uint32_t Cycle10 = 0;  // 0 repeats, 1 goes to and fro, 2 runs once
    float Freq14 = 1;
    std::uint32_t Phase18 = 0, Begin1C = 0, End20 = 0;  // ms
};
struct FxFloatDef : FxCtlDef {
    std::shared_ptr<const FxTrack> Keys40;  // this and all that follow may be missing
};
struct FxPrsDef : FxCtlDef {
    std::shared_ptr<const FxTrack> Pos40, Rot44, Scl48;
};
struct FxVisKeys : FxDef {
    std::vector<std::uint32_t> T;
    std::vector<std::uint8_t> On;
};
struct FxVisDef : FxCtlDef {
    std::shared_ptr<const FxVisKeys> Keys;
};

// ---- Properties. Blend factors and operations are those of Direct3D 9

struct FxAlphaDef : FxDef {
    std::uint8_t Blend0C = 0;
    std::uint32_t Src10 = 0, Dst14 = 0;
    std::uint8_t Test18 = 0;
    std::uint32_t Func1C = 0;
    std::uint8_t Ref20 = 0;
};
struct FxBackDef : FxDef {
    std::uint32_t Mode0C = 0;  // 3 leaves out back faces
};
struct FxZBufDef : FxDef {
    std::uint32_t Func0C = 0;
    std::uint8_t Write10 = 0;
};
struct FxMtlDef : FxDef {
    std::array<std::shared_ptr<const FxFloatDef>, 4> Ctl;
};
struct FxTexDef : FxDef {
    std::string File;
    // Offset u and v, tiling u and v, angle in radians.
    std::array<std::shared_ptr<const FxFloatDef>, 5> Uv40;
    std::shared_ptr<const FxFloatDef> Alpha15C;
};

// ---- Nodes

struct FxNodeDef : FxDef {
    std::string Name;
    std::vector<std::shared_ptr<const FxNodeDef>> Children;
    std::array<float, 9> R2C{1, 0, 0, 0, 1, 0, 0, 0, 1};
    Platform::Vec3 T50, S5C{1, 1, 1};
    Platform::Vec3 Box68, Box74;  // low and high corner, in its own space
    std::uint8_t B80 = 0;
    std::uint8_t BA0 = 0;  // shown from the start
    std::shared_ptr<const FxPrsDef> PrsA8;
    std::shared_ptr<const FxVisDef> VisA4;
    std::shared_ptr<const FxTexDef> TexC0;
    std::shared_ptr<const FxAlphaDef> Alpha;
    std::shared_ptr<const FxBackDef> Back;
    std::shared_ptr<const FxZBufDef> ZBuf;
    std::shared_ptr<const FxMtlDef> Mtl;
    std::shared_ptr<const FxFloatDef> FloatSlot;
    std::vector<std::shared_ptr<const FxDef>>
        Properties;  // all of these and earlier ones of their kinds, in order

    std::uint64_t TreeSize = 1;  // nodes and emitters of a tree that is made from it
};

struct FxTriData : FxDef {
    std::vector<Platform::Vec3> Pos;
    std::vector<std::uint32_t> Col;
    std::vector<Platform::Vec2> Uv, Uv2;
    std::vector<std::uint16_t> Idx;
    mutable Platform::Asset<Platform::Mesh> Mesh;  // made by the first who shows it, on the main thread
};
// Nodes that show triangles.
struct FxShapeDef : FxNodeDef {
    std::shared_ptr<const FxTriData> Tri;
};
struct FxTriDef : FxShapeDef {};
// Triangles of which some break off. Only scenes have them.
struct FxXrefDef : FxShapeDef {
    struct Part {
        std::uint16_t First = 0, End = 0;  // its range of the indices
        std::array<float, 12> M{};         // three rows: a rotation's, then the translation
        std::shared_ptr<const FxAreaDef> Area;
    };
    std::vector<Part> Parts;
};
struct FxBillboardDef : FxShapeDef {
    std::int32_t Mode190 = 0;  // how it faces the camera
};

struct FxCameraDef : FxNodeDef {
    Platform::Vec3 Values;
};

struct FxFxDef : FxNodeDef {
    std::uint32_t Layers1B8 = 0;  // not 0: ends only once its particles are gone
    std::uint32_t Length1C8 = 0;  // ms
    std::uint8_t B1BE = 0;        // lives on past its length
};

struct FxEmitterDef : FxDef {
    std::string Name;
    std::uint32_t Life10 = 0, LifeRand14 = 0;  // ms, as all times; "Rand" and "R" are random extras
    std::uint32_t Int18 = 0, IntRand1C = 0;
    std::uint32_t Count20 = 0, MaxEmit24 = 0;  // particles at a time, and how many times
    std::uint8_t World28 = 0;
    std::uint8_t Shape29 = 0;  // low half the shape, high half the order of its axes
    Platform::Vec3 Size2C, In38, Offset44;
    std::uint8_t DirShape50 = 0;  // away from the shape, else in a cone about Dir54
    Platform::Vec3 Dir54;
    float Cone60 = 0, Speed64 = 0, SpeedR68 = 0;
    Platform::Vec3 SizeMin6C, SizeR78;  // width, height, and a factor for both
    FxKeys8 W84, H90, S9C;
    float RotA8 = 0, RotRAC = 0, SpinB0 = 0, SpinRB4 = 0;  // radians, and those per second
    std::uint16_t NegB8 = 0;                               // of 9,999 that turn the other way
    Platform::Vec3 AccBC;
    std::uint8_t HomingC8 = 0;
    std::uint32_t ColCC = 0, ColD0 = 0;  // a particle's colour lies between them
    FxKeys8 ColD4, AlphaE0;
    std::uint8_t BlendEC = 0;  // high bit: it blends; low half: the operation
    std::uint8_t SrcED = 0, DstEE = 0;
    std::string TexF0, VolF4;  // the second one has several slices, and comes first
    const std::string& Texture() const { return VolF4.empty() ? TexF0 : VolF4; }
    float U0F8 = 0, V0FC = 0, U1100 = 0, V1104 = 0;
    struct UvKey {
        float T, U, V;
    };
    std::vector<UvKey> Uv108;
    // Where in its slices a particle starts, and how fast it runs through them.
    bool HasAni118 = false;
    float Ani0C = 0, AniR10 = 0, Spd14 = 0, SpdR18 = 0;
    std::uint16_t Neg1C = 0;  // of 1,000
    std::uint8_t Align11C = 0;
    std::uint8_t Pivot11D = 4;  // on a grid of 3 x 3; 4 is the middle
    std::uint8_t Strat11E = 0;  // random places spread evenly
    float Extra120 = 0;
    bool HasSeq114 = false, HasObj128 = false;  // one with the second draws nothing
};

struct FxLayerDef : FxNodeDef {
    std::uint32_t S19C = 0, E1A0 = 0;  // emits from, to, in ms of the effect
    std::uint8_t World1BC = 0;
    std::uint8_t Keep1BD = 0;  // emits past its end
    std::uint8_t Stop1BE = 0;  // or is gone then
    FxKeys8 Col1A4, Alpha1B0;
    std::vector<std::shared_ptr<const FxEmitterDef>> Emitters1C0;
};

}  // namespace Velmora::World::FxPcSys
