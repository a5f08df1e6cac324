// Builds the files of effects, skies and props, for tests, demos and made-up game data. Such a file is a tree
// of nodes, each with properties, and with triangles or particles:
//
//     const SceneNode light{.Name = "light",
//                           .Class = "ReTriList",
//                           .Properties = {Blend(5, 2), TextureProperty("glow")},
//                           .Body = Triangles(corners, uv, indices)};
//     Files::Replace(path, light.Written().Bytes);
#pragma once

#include <array>
#include <vector>

#include "scenes/EffectNode.h"
#include "standins/files/StreamWriter.h"

namespace Velmora::Testing {

using World::FxEmitter;

inline StreamWriter& Put(StreamWriter& w, const Platform::Vec3& v) { return w(v.X, v.Y, v.Z); }

// Appends a byte that says whether the object exists, then the object. An empty `object` means that it does
// not exist.
inline StreamWriter& Optional(StreamWriter& w, const StreamWriter& object) {
    if (object.Bytes.empty()) return w(std::uint8_t{0});
    return w(std::uint8_t{1}).Append(object);
}

// Returns a record with one text. It is empty if the text is.
inline StreamWriter TextRecord(std::string_view text) {
    StreamWriter w;
    return text.empty() ? w : w.Inline(1).Text(text);
}

// ---- Animation. A track is a list of keys, and a controller plays one or more tracks.

// A time in milliseconds, and the values at that time.
using Key = std::pair<std::int32_t, std::vector<float>>;

// `type` decides how the values between the keys are calculated. `keySize` is the size of a key of that type
// in bytes, as ObjectStream::KeySize returns it.
inline StreamWriter Track(std::uint32_t type, const std::vector<Key>& keys, std::size_t keySize) {
    StreamWriter w;
    w(type, static_cast<std::uint32_t>(keys.size()));
    for (const auto& [time, values] : keys) {
        w(time);
        for (const float value : values) w(value);
        w.Zeros(keySize - 4 - 4 * values.size());
    }
    return w;
}
// The beginning of a controller. The newer effects repeat its keys from 0 to 1000 ms. The older scenes ignore
// these times and play all keys.
inline StreamWriter Clock() { return StreamWriter().Zeros(16)(1.0f).Zeros(8)(std::uint32_t{1000}); }

// A controller for one number, such as an opacity.
inline StreamWriter Floats(const std::vector<Key>& keys) {
    return StreamWriter().Object("FloatTontroller", 1).Append(Clock()).Inline(2).Append(Track(1, keys, 8));
}
// A controller that moves, rotates and scales a node. Each track may be empty.
inline StreamWriter PoseTracks(const StreamWriter& pos, const StreamWriter& rot = {},
                               const StreamWriter& scl = {}) {
    StreamWriter w;
    w.Object("PRSTontroller", 1).Append(Clock());
    for (const StreamWriter* track : {&pos, &rot, &scl})
        Optional(w, track->Bytes.empty() ? *track : StreamWriter().Inline(3).Append(*track));
    return w.Zeros(24);
}
// A controller that shows and hides a node.
inline StreamWriter Visible(const std::vector<std::pair<std::int32_t, bool>>& keys) {
    StreamWriter w;
    w.Object("VisTontroller", 1)
        .Append(Clock())
        .Inline(4)(std::uint32_t{3}, static_cast<std::uint32_t>(keys.size()));
    for (const auto& [time, isSeen] : keys) w(time, isSeen);
    return w;
}

// ---- Other properties

// The factors by which a colour and the colour behind it are multiplied: 1 zero, 2 one, 5 alpha, 6 1 - alpha,
// ...
inline StreamWriter Blend(std::uint32_t src, std::uint32_t dst) {
    return StreamWriter().Object("AlphaProperty", 1)(true, src, dst).Zeros(6);
}
// Makes the back faces of the triangles visible. Mode 3 hides them instead, if EffectFlags::PcBackFace is on.
inline StreamWriter BackFace(std::uint32_t mode) {
    return StreamWriter().Object("BackFaceProperty", 1)(mode);
}
// The texture of a node. Controllers made by Floats can change its opacity, and its texture coordinates:
// offset u and v, scale u and v, and angle.
inline StreamWriter TextureProperty(std::string_view file, const std::array<StreamWriter, 5>& uv = {},
                                    const StreamWriter& alpha = {}) {
    StreamWriter w;
    Optional(w.Object("TexProperty", 1), TextRecord(file)).Zeros(1 + 38);
    for (const StreamWriter& track : uv) Optional(w, track);
    return Optional(w.Zeros(8), alpha).Zeros(1);
}
// Controllers made by Floats, each of which may be missing. The last one decides the opacity of a node in the
// older scenes. The newer effects ignore their values.
inline StreamWriter MaterialProperty(const std::array<StreamWriter, 4>& controllers) {
    StreamWriter w;
    w.Object("MtlProperty", 1).Zeros(25);
    for (const StreamWriter& controller : controllers) Optional(w, controller);
    return w;
}

// ---- Nodes

struct SceneNode {
    std::string Name, Class = "Relement";
    std::vector<StreamWriter> Properties;  // at most ten; controllers for the whole node belong here, too
    StreamWriter Body;                     // the additional fields of the class
    std::vector<SceneNode> Children;
    Platform::Vec3 Pos, Scale{1, 1, 1};
    Platform::Vec3 X{1, 0, 0}, Y{0, 1, 0}, Z{0, 0, 1};  // the rotated axes
    Platform::Vec3 BoxLow, BoxHigh;                     // two corners of the bounding box

    StreamWriter Written() const {
        StreamWriter w;
        w.Object(Class, 1).Text(Name)(static_cast<std::uint32_t>(Children.size()));
        for (const SceneNode& child : Children) w.Append(child.Written());
        for (const auto& v : {X, Y, Z, Pos, Scale, BoxLow, BoxHigh}) Put(w, v);
        w.Zeros(29)(true);
        for (const StreamWriter& property : Properties) Optional(w, property);
        return w.Zeros(10 - Properties.size() + 2).Append(Body);
    }
};

// The body of a "ReTriList". `indices` has three corners for each triangle. `uv2` may be empty.
inline StreamWriter Triangles(const std::vector<Platform::Vec3>& corners,
                              const std::vector<Platform::Vec2>& uv,
                              const std::vector<std::uint16_t>& indices, std::uint32_t colour = 0xFFFFFFFF,
                              const std::vector<Platform::Vec2>& uv2 = {}) {
    StreamWriter w;
    w.Zeros(12).Inline(5)(static_cast<std::uint16_t>(corners.size()), true);
    for (const auto& at : corners) Put(w, at);
    w(false, true);
    for (std::size_t i = 0; i < corners.size(); ++i) w(colour);
    w(static_cast<std::uint16_t>(uv2.empty() ? 1 : 2));
    for (const auto& set : {uv, uv2})
        for (const auto& at : set) w(at.X, at.Y);
    w(static_cast<std::uint16_t>(indices.size()));
    for (const std::uint16_t index : indices) w(index);
    return w;
}

// The body of a "ReFx" that lasts for this many milliseconds. The other arguments are fields of FxFxDef.
inline StreamWriter EffectBody(std::uint32_t length, bool waitsForParticles = false,
                               bool outlivesLength = false) {
    return StreamWriter().Zeros(12)(std::uint32_t{waitsForParticles}, length, outlivesLength, false);
}

// The only piece that can break off a "ReXRefObj": the triangles with the indices from `first` up to `end`.
// `collision` may be empty. `pose` has three rows, each with three numbers of a rotation and one of a
// position. The body of the node is Triangles(...).Append(XrefPiece(...)).
inline StreamWriter XrefPiece(int first, int end, const StreamWriter& collision,
                              const std::array<float, 12>& pose = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0}) {
    StreamWriter w;
    w(1u, static_cast<std::uint16_t>(first), static_cast<std::uint16_t>(end), std::uint16_t{0});
    for (const float m : pose) w(m);
    return Optional(w.Zeros(48 + 24), collision);
}
// A node in a tree of texts, such as the collision record of a piece. `subs` is the number of its child
// nodes, which must follow.
inline StreamWriter AreaText(std::string_view name,
                             const std::vector<std::pair<std::string, std::string>>& props,
                             std::uint32_t subs) {
    StreamWriter w;
    w.Text(name).Text("")(static_cast<std::uint32_t>(props.size()));
    for (const auto& [key, value] : props) w.Text(key).Text(value);
    return w(subs);
}

// ---- Particles

inline StreamWriter Curve(const World::FxCurve& curve) {
    StreamWriter w;
    w(static_cast<std::uint16_t>(curve.T.size()));
    for (std::size_t i = 0; i < curve.T.size(); ++i) w(curve.T[i], curve.V[i]);
    return w;
}
inline StreamWriter Curve(const World::FxColorCurve& curve) {
    StreamWriter w;
    w(static_cast<std::uint16_t>(curve.T.size()));
    for (std::size_t i = 0; i < curve.T.size(); ++i) {
        const auto& c = curve.V[i];
        w(curve.T[i]);
        for (const float part : {c.B, c.G, c.R, c.A}) w(static_cast<std::uint8_t>(part * 255 + 0.5f));
    }
    return w;
}

inline StreamWriter Emitter(const FxEmitter& e) {
    const auto byte = [](int value) { return static_cast<std::uint8_t>(value); };
    StreamWriter w;
    w.Object("ReEmitter", 1)
        .Text(e.Name)(e.Life, e.LifeRand, e.Interval, e.IntervalRand, e.Count, e.MaxEmits);
    w(e.World, byte(e.Shape | e.ShapeAxis << 4));
    for (const auto& v : {e.ShapeSize, e.ShapeInner, e.Offset}) Put(w, v);
    Put(w(e.DirFromShape), e.Dir)(e.Cone, e.SpeedMin, e.SpeedRand);
    Put(Put(w, e.SizeMin), e.SizeRand)
        .Append(Curve(e.CurveW))
        .Append(Curve(e.CurveH))
        .Append(Curve(e.CurveS));
    w(e.RotMin, e.RotRand, e.RotSpdMin, e.RotSpdRand, static_cast<std::uint16_t>(e.NegRot));
    Put(w, e.Accel)(e.Homing, e.Color0, e.Color1).Append(Curve(e.Color)).Append(Curve(e.Alpha));
    Optional(w(byte(e.Blend), byte(e.Src), byte(e.Dst)), TextRecord(e.Texture))
        .Zeros(1)(0.0f, 0.0f, 1.0f, 1.0f)
        .Zeros(2 + 1);
    if (e.HasAni)
        w(true).Object("ParticleTexAniVol", 1)(e.AniMin, e.AniRand, e.AniSpdMin, e.AniSpdRand,
                                               static_cast<std::uint16_t>(e.AniNeg));
    else
        w(false);
    w(byte(e.Align), false, true).Inline(6).Text("").Text("1").Zeros(8);
    return w(byte(e.Pivot), false, e.ExtraVel, false);
}

// The body of a "ReParticle".
struct ParticleNode {
    std::int32_t Start = 0, End = 1000;  // the time in which it emits particles, in milliseconds
    // Whether particles stay where they are when the node moves. FxEmitter::World must be set, too.
    bool IsInWorld = false;
    std::vector<FxEmitter> Emitters;
    // The colour and opacity of all particles. The time in these curves goes from 0 at Start to 1000 at End.
    World::FxColorCurve Colours;
    World::FxCurve Alpha;

    StreamWriter Written() const {
        StreamWriter w;
        w(Start, End, IsInWorld).Zeros(2).Append(Curve(Colours)).Append(Curve(Alpha));
        w(static_cast<std::uint32_t>(Emitters.size()));
        for (const FxEmitter& emitter : Emitters) w.Append(Emitter(emitter));
        return w.Zeros(1);
    }
};

}  // namespace Velmora::Testing
