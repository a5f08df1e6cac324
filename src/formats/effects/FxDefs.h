// Definitions of effects and scenes as their files contain them: a tree of nodes with properties, controllers
// and particle emitters, all in game space. The newer effects play these definitions directly; the older
// scenes make nodes of their own from them. "(PC game: 2C)" gives the offset of a field in the PC program's
// object.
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

// The keys of an animation. A compound track has no keys of its own, but a track of floats for each axis.
struct FxTrack : FxDef {
    int Row = 0;             // the kind of its values: 0 floats, 1 vectors, 2 rotations
    std::uint32_t Type = 0;  // how a value changes from key to key; FxKeysEval.cpp names the numbers
    std::vector<std::uint32_t> Times;          // milliseconds, ascending
    std::vector<float> Values;                 // per key one float, three for a vector, four for a rotation
    std::vector<float> InSlopes, OutSlopes;    // before and after each key; only for floats of types 0 and 6
    std::vector<float> InHandles, OutHandles;  // lengths of the Bezier handles, 0 to 1; only for type 6
    std::vector<FxTrack> Axes;                 // x, y and z of a compound track

    std::size_t Count() const { return Times.size(); }
    bool HasKeys() const { return Count() > 0 || std::ranges::any_of(Axes, &FxTrack::HasKeys); }
};

// Keys over the life of a particle or, in a layer, over the time in which it emits.
struct FxKeyList {
    std::vector<std::uint32_t> Times;   // thousandths of that time, ascending
    std::vector<std::uint32_t> Values;  // colours (0xAARRGGBB) or the bits of floats

    std::size_t Count() const { return Times.size(); }
};

// ---- Controllers, which change values of a node over time

// What a controller does when its time range is over. Other values in a file stop it at the start of the
// range.
enum class FxCycle : std::uint32_t { Repeat, PingPong, Once };

struct FxCtlDef : FxDef {
    FxCycle Cycle = FxCycle::Repeat;  // what the controller does at the end of its time range (PC game: 10)
    // How fast the keys are read. Repeated runs still take the time from Begin to End, but read the keys up
    // to Frequency times that time (PC game: 14).
    float Frequency = 1;
    std::uint32_t Phase = 0;  // milliseconds by which the controller's clock is ahead (PC game: 18)
    std::uint32_t Begin = 0;  // start of the time range in milliseconds (PC game: 1C)
    std::uint32_t End = 0;    // end of the time range in milliseconds (PC game: 20)
};
struct FxFloatDef : FxCtlDef {
    std::shared_ptr<const FxTrack> Keys;  // null if there are none (PC game: 40)
};
// Moves, turns and scales a node. Each track may be null.
struct FxPrsDef : FxCtlDef {
    std::shared_ptr<const FxTrack> Position;  // vectors (PC game: 40)
    // Euler angles in radians or, in scenes, also quaternions (PC game: 44).
    std::shared_ptr<const FxTrack> Rotation;
    std::shared_ptr<const FxTrack> Scale;  // vectors (PC game: 48)
};
struct FxVisKeys : FxDef {
    std::vector<std::uint32_t> Times;  // milliseconds, ascending
    std::vector<std::uint8_t> Shown;   // for each time, whether the node is visible from then on
};
struct FxVisDef : FxCtlDef {
    std::shared_ptr<const FxVisKeys> Keys;  // may be null
};

// ---- Properties. Blend factors, blend operations and compare functions are those of Direct3D 9

struct FxAlphaDef : FxDef {
    std::uint8_t Blends = 0;              // if 0, the node covers what is behind it (PC game: 0C)
    std::uint32_t SourceFactor = 0;       // for the node's colour (PC game: 10)
    std::uint32_t DestinationFactor = 0;  // for the colour behind it (PC game: 14)
    std::uint8_t TestsAlpha = 0;          // whether pixels below AlphaReference are not drawn (PC game: 18)
    std::uint32_t CompareFunction = 0;    // not used (PC game: 1C)
    std::uint8_t AlphaReference = 0;      // 255 stands for an alpha of 1 (PC game: 20)
};
struct FxBackDef : FxDef {
    std::uint32_t Mode = 0;  // 3 culls back faces, all others show both sides (PC game: 0C)
};
struct FxZBufDef : FxDef {
    std::uint32_t CompareFunction = 0;  // not used (PC game: 0C)
    std::uint8_t WritesDepth = 0;       // whether the node hides what is drawn later behind it (PC game: 10)
};
struct FxMtlDef : FxDef {
    // Scenes fade their nodes by these. For the newer effects, only their length counts
    // (FxNode::TotalLength). Any may be null.
    std::array<std::shared_ptr<const FxFloatDef>, 4> Controllers;
};
struct FxTexDef : FxDef {
    std::string File;
    // Offset u and v, tiling u and v, and an angle in radians. Used only if none of them is null
    // (PC game: 40).
    std::array<std::shared_ptr<const FxFloatDef>, 5> Uv;
    std::shared_ptr<const FxFloatDef> Alpha;  // may be null (PC game: 15C)
};

// ---- Nodes

struct FxNodeDef : FxDef {
    std::string Name;
    std::vector<std::shared_ptr<const FxNodeDef>> Children;
    std::array<float, 9> Rotation{1, 0, 0, 0, 1, 0, 0, 0, 1};  // row by row (PC game: 2C)
    Platform::Vec3 Position;                                   // in the parent's space (PC game: 50)
    Platform::Vec3 Scale{1, 1, 1};                             // along the node's own axes (PC game: 5C)
    Platform::Vec3 BoxLow;      // the low corner of the bounding box, in the node's own space (PC game: 68)
    Platform::Vec3 BoxHigh;     // the high corner of the bounding box (PC game: 74)
    std::uint8_t IsActive = 0;  // whether the node is shown from the start (PC game: A0)

    // The last property of each kind, or null. In the newer effects, Texture, Alpha, BackFaces and Depth also
    // apply to the nodes below this one, unless these have their own.
    std::shared_ptr<const FxPrsDef> Placement;   // moves, turns and scales the node (PC game: A8)
    std::shared_ptr<const FxVisDef> Visibility;  // shows and hides the node (PC game: A4)
    std::shared_ptr<const FxTexDef> Texture;     // the texture of the node's triangles (PC game: C0)
    std::shared_ptr<const FxAlphaDef> Alpha;
    std::shared_ptr<const FxBackDef> BackFaces;
    std::shared_ptr<const FxZBufDef> Depth;
    std::shared_ptr<const FxMtlDef> Material;
    std::shared_ptr<const FxFloatDef> Fade;  // only scenes use this property

    // All properties of the node in the order of the file, including those that a later one of the same kind
    // has replaced.
    std::vector<std::shared_ptr<const FxDef>> Properties;

    std::uint64_t TreeSize = 1;  // the number of nodes and emitters from this node down
};

struct FxTriData : FxDef {
    std::vector<Platform::Vec3> Positions;
    std::vector<std::uint32_t> Colours;
    std::vector<Platform::Vec2> Uv, Uv2;
    std::vector<std::uint16_t> Indices;
    // Null until one of the newer effects first shows these triangles. Main thread only.
    mutable Platform::Asset<Platform::Mesh> Mesh;
};
// Base of the nodes that can show triangles.
struct FxShapeDef : FxNodeDef {
    std::shared_ptr<const FxTriData> Triangles;  // may be null
};
struct FxTriDef : FxShapeDef {};
// Triangles of which some parts can break off. Only scenes have them.
struct FxXrefDef : FxShapeDef {
    struct Part {
        std::uint16_t First = 0, End = 0;       // the part's range of FxTriData::Indices
        std::array<float, 12> Pose{};           // three rows: three numbers of a rotation, one of a position
        std::shared_ptr<const FxAreaDef> Area;  // how the part collides; may be null
    };
    std::vector<Part> Parts;
};
struct FxBillboardDef : FxShapeDef {
    std::int32_t Mode = 0;  // how the node turns towards the camera: see FxNode::FaceCamera (PC game: 190)
};

struct FxCameraDef : FxNodeDef {
    Platform::Vec3 Values;  // of unknown meaning; game logics find them in EffectScene::Cameras
};

// An effect. Its time decides when the particle layers right below it emit.
struct FxFxDef : FxNodeDef {
    // If not 0, the effect ends when its Length is over and its first child has no more particles. If 0, the
    // effect does not end by itself (PC game: 1B8).
    std::uint32_t WaitsForParticles = 0;
    std::uint32_t Length = 0;         // milliseconds (PC game: 1C8)
    std::uint8_t OutlivesLength = 0;  // if not 0, the effect does not end by itself (PC game: 1BE)
};

// The figure in or on which an emitter creates its particles. ShapeSize and ShapeInner describe it.
enum class FxEmitterShape : std::uint8_t {
    Ellipsoid,  // ShapeInner.X is the part of the radius that stays empty
    BoxShell,   // each coordinate is between ShapeInner and ShapeSize, with a random sign
    Ring,       // ShapeInner.X points, used in turn
    Lattice,    // ShapeInner.Z spheres inside each other; each has rings of ShapeInner.X points, used in turn
    Grid,       // ShapeInner.X by Y by Z points, used in turn
    Point,      // the centre; higher values mean the same
};

// An emitter of particles. Times are in milliseconds. The fields that end in Random say how much may be added
// at random: a particle lives from Life to Life + LifeRandom.
struct FxEmitterDef : FxDef {
    std::string Name;

    // ---- Emission

    std::uint32_t Life = 0;            // how long a particle lives (PC game: 10)
    std::uint32_t LifeRandom = 0;      // (PC game: 14)
    std::uint32_t Interval = 0;        // from one emission to the next (PC game: 18)
    std::uint32_t IntervalRandom = 0;  // (PC game: 1C)
    std::uint32_t Count = 0;           // particles per emission (PC game: 20)
    std::uint32_t MostEmissions = 0;   // the emitter stops after this number of emissions (PC game: 24)

    // ---- Start of the particles

    // Whether particles stay in the world instead of moving with the node. They only do so if the field of
    // this name is set in both the emitter and its layer (PC game: 28).
    std::uint8_t StaysInWorld = 0;
    FxEmitterShape Shape = FxEmitterShape::Ellipsoid;  // where particles start (PC game: 29)
    std::uint8_t AxisOrder = 0;  // the shape's axes. 1: y, z, x; 2: z, x, y; others: x, y, z (PC game: 29)
    Platform::Vec3 ShapeSize;    // half sizes or, for a grid, sizes (PC game: 2C)
    Platform::Vec3 ShapeInner;   // see FxEmitterShape (PC game: 38)
    Platform::Vec3 Offset;       // moves the whole shape (PC game: 44)
    std::uint8_t SpreadsEvenly = 0;  // spreads random positions over 4 x 4 x 4 cells (PC game: 11E)
    float Scatter = 0;  // the longest random shift of a position, in any direction (PC game: 120)

    // ---- Movement

    std::uint8_t FliesOutwards = 0;  // if 0, particles fly in a cone about Direction (PC game: 50)
    Platform::Vec3 Direction;        // the axis of the cone (PC game: 54)
    float Cone = 0;                  // radians from its axis to its edge (PC game: 60)
    float Speed = 0;                 // units per second (PC game: 64)
    float SpeedRandom = 0;           // (PC game: 68)
    Platform::Vec3 Acceleration;     // units per second, each second (PC game: BC)
    // If not 0, particles that stay in the world accelerate towards the node, by Acceleration.X, and
    // particles that move with the node do not accelerate (PC game: C8).
    std::uint8_t IsHoming = 0;

    // ---- Size and rotation

    Platform::Vec3 Size;               // width, height, and a factor for both (PC game: 6C)
    Platform::Vec3 SizeRandom;         // (PC game: 78)
    FxKeyList WidthKeys;               // factors for the width (PC game: 84)
    FxKeyList HeightKeys;              // factors for the height (PC game: 90)
    FxKeyList SizeKeys;                // factors for width and height (PC game: 9C)
    float Angle = 0, AngleRandom = 0;  // radians (PC game: A8, AC)
    float Spin = 0, SpinRandom = 0;    // radians per second (PC game: B0, B4)
    std::uint16_t ReversedTurns = 0;   // of 9,999 particles, how many reverse angle and spin (PC game: B8)

    // ---- Appearance

    std::uint32_t Colour0 = 0, Colour1 = 0;  // each particle gets a random mix of both (PC game: CC, D0)
    FxKeyList ColourKeys;                    // multiplied with the particle's colour (PC game: D4)
    FxKeyList AlphaKeys;                     // replace the alpha of the particle's colour (PC game: E0)
    std::uint8_t Blend = 0;  // highest bit: whether particles blend; low half: the operation (PC game: EC)
    std::uint8_t SourceFactor = 0;       // for blending, as in FxAlphaDef (PC game: ED)
    std::uint8_t DestinationFactor = 0;  // for blending, as in FxAlphaDef (PC game: EE)
    std::string PlainTexture;            // a texture with one slice (PC game: F0)
    // A texture with several slices. If both are set, the newer effects use this one, and older scenes
    // PlainTexture (PC game: F4).
    std::string VolumeTexture;
    const std::string& Texture() const { return VolumeTexture.empty() ? PlainTexture : VolumeTexture; }
    // The part of the texture that a particle shows (PC game: F8, FC, 100, 104).
    float UvLeft = 0, UvTop = 0, UvRight = 0, UvBottom = 0;
    struct UvKey {
        float Time, U, V;
    };
    // How far the shown part of the texture moves. Time is the particle's age: 0 at birth, 1000 at death
    // (PC game: 108).
    std::vector<UvKey> UvKeys;

    // Which slice of the texture a particle shows: it goes from SliceStart at the particle's birth to
    // SliceStart + SliceSpeed at its death. 0 is the first slice, 0.5 the middle one, and 1 the first again.
    bool HasSliceAnimation = false;              // if not, particles show the first slice (PC game: 118)
    float SliceStart = 0, SliceStartRandom = 0;  // (PC game: 0C, 10)
    float SliceSpeed = 0, SliceSpeedRandom = 0;  // change over the whole life (PC game: 14, 18)
    std::uint16_t ReversedSlices = 0;  // of 1,000 particles, how many show the slices backwards (PC game: 1C)

    // How a particle's square is turned. Older scenes treat the second and third value like the first.
    enum AlignmentMode : std::uint8_t {
        FacesCamera,      // as do all values above AcrossFlight
        ScalesWidth,      // faces the camera, but gets narrower as the camera turns to the world's x axis
        ScalesHeight,     // faces the camera, but gets flatter as the camera looks up or down
        ForwardAndUp,     // lies in the node's y-z plane
        UpAndRight,       // lies in the node's z-x plane
        RightAndForward,  // lies in the node's x-y plane
        AlongFlight,      // faces the camera, and points to where the particle flies on the screen
        AcrossFlight,     // the same, turned by a further 90 degrees
    };
    std::uint8_t Alignment = FacesCamera;  // an AlignmentMode (PC game: 11C)
    // Which point of a particle's square is at the particle's position, on a grid of 3 x 3 (PC game: 11D).
    std::uint8_t Pivot = 4;           // 0 to 8; 4 is the centre
    bool HasTextureSequence = false;  // not used (PC game: 114)
    // An object of unknown purpose. The newer effects do not draw emitters that have one (PC game: 128).
    bool HasObject = false;
};

// A layer of particles. Its times are milliseconds since the start of its effect.
struct FxLayerDef : FxNodeDef {
    std::uint32_t EmitsFrom = 0;       // the start of its emissions (PC game: 19C)
    std::uint32_t EmitsUntil = 0;      // the end of its emissions (PC game: 1A0)
    std::uint8_t StaysInWorld = 0;     // see FxEmitterDef::StaysInWorld (PC game: 1BC)
    std::uint8_t KeepsEmitting = 0;    // whether the layer emits even after EmitsUntil (PC game: 1BD)
    std::uint8_t DisappearsAtEnd = 0;  // whether all particles disappear at EmitsUntil (PC game: 1BE)
    FxKeyList ColourKeys;              // only scenes use them (PC game: 1A4)
    FxKeyList AlphaKeys;               // only scenes use them (PC game: 1B0)
    std::vector<std::shared_ptr<const FxEmitterDef>> Emitters;  // all emit at the same time (PC game: 1C0)
};

}  // namespace Velmora::World::FxPcSys
