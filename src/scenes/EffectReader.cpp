/*
 * Converts the definitions of an effect file to the EffectNode tree that the scenes use. ReadNode
 * reads one object and passes it to NodeFrom, which converts its children by calling itself, then
 * the pose, the properties, and at last the content that depends on the kind of node. Tracks go
 * through Converted, which keeps each result in _tracks, so that nodes with the same source track
 * share one copy. Lists of keys for particles become curves, and their positions stay integers.
 */
#include "scenes/EffectReader.h"

#include <bit>

#include "scenes/EffectFlags.h"

namespace Velmora::World {

using namespace FxPcSys;
using Platform::Vec3;

namespace {

float Seconds(std::uint32_t milliseconds) {
    // The detour through a signed number keeps times before zero: 0xFFFFFC18 is -1000 milliseconds
    // and gives -1, not about 4.3 million seconds.
    return static_cast<float>(static_cast<std::int32_t>(milliseconds)) / 1000;
}

// ---- Keys

// Converts a track that has keys of its own.
EffectKeys KeysOf(const FxTrack& from) {
    constexpr std::uint32_t tangents = 0, steps = 3;  // types of keys
    EffectKeys track;
    track.Step = from.Row == 0 && from.Type == steps;
    if (from.Row == 0 && from.Type == tangents) {
        track.TanIn = from.InSlopes;
        track.TanOut = from.OutSlopes;
    }
    // Row 0 has one number in each value, row 1 three and row 2 four. The values lie one after
    // another, so in row 1 the value of key 2 starts at number 6. Numbers that a value lacks
    // become 0.
    const std::size_t numbersInValue = from.Row == 0 ? 1 : static_cast<std::size_t>(from.Row) + 2;
    for (std::size_t i = 0; i < from.Count(); ++i) {
        const auto number = [&](std::size_t n) {
            return n < numbersInValue ? from.Values[i * numbersInValue + n] : 0;
        };
        track.T.push_back(Seconds(from.Times[i]));
        track.V.push_back({number(0), number(1), number(2), number(3)});
    }
    return track;
}

// Converts a track that consists of three tracks, one for each axis. The result has a key wherever one of
// them has a key. It changes linearly between its keys, so a curve gets seven more keys between two of its
// own. An axis without keys keeps its value in `restValue`.
EffectKeys KeysOfAxes(const FxTrack& from, const Vec3& restValue) {
    const EffectKeys axes[] = {KeysOf(from.Axes[0]), KeysOf(from.Axes[1]), KeysOf(from.Axes[2])};
    EffectKeys track;
    track.Euler = from.Row == 2;
    for (const EffectKeys& axis : axes) {
        track.T.insert(track.T.end(), axis.T.begin(), axis.T.end());
        // Without the extra keys, the merged track would turn a curve into straight lines, as it
        // has no tangents itself. Keys at 0 and 0.8 get more at 0.1, 0.2 and so on up to 0.7. The
        // flag is read during the conversion, so changing it later does not add keys to finished
        // tracks.
        if (axis.TanOut.empty() || !EffectFlags::Current().PcHermite) continue;
        for (std::size_t i = 0; i + 1 < axis.T.size(); ++i)
            for (int k = 1; k < 8; ++k)
                track.T.push_back(axis.T[i] + static_cast<float>(k) / 8 * (axis.T[i + 1] - axis.T[i]));
    }
    // EffectKeys::At searches for the time and needs ascending keys. Axes often have keys at the
    // same time, of which one is enough, because its value is calculated for all three axes.
    std::sort(track.T.begin(), track.T.end());
    track.T.erase(std::unique(track.T.begin(), track.T.end()), track.T.end());
    const auto valueAt = [&](std::size_t axis, float t, float fallback) {
        return axes[axis].T.empty() ? fallback : axes[axis].At(t).X;
    };
    // Each axis is evaluated at every time of the merged track, also where it has no key of its
    // own. That is why all times must be complete before this loop.
    for (const float t : track.T)
        track.V.push_back(
            {valueAt(0, t, restValue.X), valueAt(1, t, restValue.Y), valueAt(2, t, restValue.Z), 0});
    return track;
}

// Makes a curve of keys whose values are read by decode(bits).
template <class Curve, class F> Curve DecodedCurve(const FxKeyList& keys, F decode) {
    Curve curve;
    for (std::size_t i = 0; i < keys.Count(); ++i) {
        curve.T.push_back(static_cast<int>(keys.Times[i]));
        curve.V.push_back(decode(keys.Values[i]));
    }
    return curve;
}
FxCurve CurveOf(const FxKeyList& keys) {
    // The keys store a float as its 32 bits, so these are reinterpreted and not converted:
    // 0x3F800000 becomes 1. In lists of colours, the same field contains 0xAARRGGBB.
    return DecodedCurve<FxCurve>(keys, [](std::uint32_t bits) { return std::bit_cast<float>(bits); });
}
FxColorCurve ColourCurveOf(const FxKeyList& keys) { return DecodedCurve<FxColorCurve>(keys, ColourOf); }

// ---- Particles

World::FxEmitter EmitterOf(const FxEmitterDef& d) {
    const auto number = [](std::uint32_t value) { return static_cast<int>(value); };
    World::FxEmitter e;
    e.Name = d.Name;
    e.Life = number(d.Life);
    e.LifeRand = number(d.LifeRandom);
    e.Interval = number(d.Interval);
    e.IntervalRand = number(d.IntervalRandom);
    e.Count = number(d.Count);
    e.MaxEmits = number(d.MostEmissions);
    e.World = d.StaysInWorld;
    e.Shape = static_cast<int>(d.Shape);
    e.ShapeAxis = d.AxisOrder;
    e.ShapeSize = d.ShapeSize;
    e.ShapeInner = d.ShapeInner;
    e.Offset = d.Offset;
    e.DirFromShape = d.FliesOutwards;
    e.Dir = d.Direction;
    e.Cone = d.Cone;
    e.SpeedMin = d.Speed;
    e.SpeedRand = d.SpeedRandom;
    e.SizeMin = d.Size;
    e.SizeRand = d.SizeRandom;
    e.CurveW = CurveOf(d.WidthKeys);
    e.CurveH = CurveOf(d.HeightKeys);
    e.CurveS = CurveOf(d.SizeKeys);
    e.RotMin = d.Angle;
    e.RotRand = d.AngleRandom;
    e.RotSpdMin = d.Spin;
    e.RotSpdRand = d.SpinRandom;
    e.NegRot = d.ReversedTurns;
    e.Accel = d.Acceleration;
    e.Homing = d.IsHoming;
    e.Color0 = d.Colour0;
    e.Color1 = d.Colour1;
    e.Color = ColourCurveOf(d.ColourKeys);
    e.Alpha = CurveOf(d.AlphaKeys);
    e.Blend = d.Blend;
    e.Src = d.SourceFactor;
    e.Dst = d.DestinationFactor;
    // This is derived from Dst, so it must come after it.
    e.Additive = e.Dst == 2;
    // The plain texture takes precedence, and the volume texture counts only if there is none.
    e.Texture = d.PlainTexture.empty() ? d.VolumeTexture : d.PlainTexture;
    e.HasAni = d.HasSliceAnimation;
    e.AniMin = d.SliceStart;
    e.AniRand = d.SliceStartRandom;
    e.AniSpdMin = d.SliceSpeed;
    e.AniSpdRand = d.SliceSpeedRandom;
    e.AniNeg = d.ReversedSlices;
    e.Align = d.Alignment;
    e.Pivot = d.Pivot;
    e.ExtraVel = d.Scatter;
    return e;
}

void SetParticles(const FxLayerDef& d, EffectNode& node) {
    node.LayerStart = static_cast<int>(d.EmitsFrom);
    node.LayerEnd = static_cast<int>(d.EmitsUntil);
    node.LayerWorld = d.StaysInWorld;
    node.LayerColor = ColourCurveOf(d.ColourKeys);
    node.LayerAlpha = CurveOf(d.AlphaKeys);
    for (const auto& emitter : d.Emitters) node.Emitters.push_back(EmitterOf(*emitter));
}

// ---- Geometry

void SetTriangles(const FxTriData& d, EffectNode& node) {
    node.Verts = d.Positions;
    node.Colors = d.Colours;
    node.Uv = d.Uv;
    node.Uv2 = d.Uv2;
    node.Idx.assign(d.Indices.begin(), d.Indices.end());
}

XrefPart PartOf(const FxXrefDef::Part& d) {
    XrefPart part;
    part.First = d.First;
    part.End = d.End;
    part.M = d.Pose;
    // Without an area, the part keeps the defaults of XrefPart. Col is then false, so it cannot
    // break off.
    if (!d.Area) return part;
    constexpr std::string_view collision = "XRefCol";
    const AreaNode& area = d.Area->Root;
    // The collision data may be the root itself or a node below it. If there is neither, the
    // defaults stay as well.
    if (const AreaNode* found = area.A == collision ? &area : area.Sub(collision)) part.ReadCol(*found);
    return part;
}

}  // namespace

// ---- Nodes

std::shared_ptr<const EffectNode> EffectReader::ReadNode() {
    // The cast gives nullptr if the object is not a node, and the caller gets that instead of a
    // node. The pointer also keeps the definition alive during the conversion.
    const auto definition = std::dynamic_pointer_cast<const FxNodeDef>(_file.ReadObject());
    return definition ? NodeFrom(*definition) : nullptr;
}

std::shared_ptr<const EffectNode> EffectReader::NodeFrom(const FxNodeDef& d) {
    const auto node = std::make_shared<EffectNode>();
    node->Name = d.Name;
    node->Class = "Relement";
    for (const auto& child : d.Children) node->Children.push_back(NodeFrom(*child));
    const auto& r = d.Rotation;
    node->X = {r[0], r[1], r[2]};
    node->Y = {r[3], r[4], r[5]};
    node->Z = {r[6], r[7], r[8]};
    node->Pos = d.Position;
    node->Scale = d.Scale;
    // The properties must come after the pose, because ApplyProperty uses Pos and Scale for axes
    // without keys.
    for (const auto& property : d.Properties) ApplyProperty(*property, *node);

    // The checks do not exclude each other. A definition that matches several of them gets the
    // content of each, and the last match that sets Class decides it. The check for xrefs only
    // adds parts and leaves Class as it is.
    if (const auto* shape = dynamic_cast<const FxShapeDef*>(&d)) {
        node->Class = "ReTriList";
        if (shape->Triangles) SetTriangles(*shape->Triangles, *node);
    }
    if (const auto* xref = dynamic_cast<const FxXrefDef*>(&d))
        for (const auto& part : xref->Parts) node->XrefParts.push_back(PartOf(part));
    if (const auto* billboard = dynamic_cast<const FxBillboardDef*>(&d)) {
        node->Class = "ReBillboard";
        node->Billboard = true;
        node->BillboardMode = billboard->Mode;
    }
    if (const auto* layer = dynamic_cast<const FxLayerDef*>(&d)) {
        node->Class = "ReParticle";
        SetParticles(*layer, *node);
    }
    if (const auto* effect = dynamic_cast<const FxFxDef*>(&d)) {
        node->Class = "ReFx";
        node->FxLength = static_cast<float>(effect->Length);
    }
    if (const auto* camera = dynamic_cast<const FxCameraDef*>(&d)) {
        node->Class = "ReCamera";
        node->CamVals = camera->Values;
    }
    return node;
}

void EffectReader::ApplyProperty(const FxDef& property, EffectNode& node) {
    // Several properties can bring an alpha track. The last one that exists wins, while a missing
    // one leaves the earlier track in place: a texture without alpha does not remove the alpha of
    // a material before it.
    const auto setAlpha = [&](const FxFloatDef* controller) {
        if (const EffectTrack track = Converted(controller)) node.AlphaKeys = track;
    };
    if (const auto* blend = dynamic_cast<const FxAlphaDef*>(&property)) {
        node.Src = static_cast<int>(blend->SourceFactor);
        node.Dst = static_cast<int>(blend->DestinationFactor);
        node.Additive = node.Dst == 2;
    } else if (const auto* back = dynamic_cast<const FxBackDef*>(&property)) {
        // The property makes the node two-sided whatever its mode is. The mode is kept separately,
        // since BackMode 3 hides the back again.
        node.TwoSided = true;
        node.BackMode = static_cast<int>(back->Mode);
    } else if (const auto* texture = dynamic_cast<const FxTexDef*>(&property)) {
        node.Texture = texture->File;
        node.Textures.push_back(texture->File);
        setAlpha(texture->Alpha.get());
        std::array<EffectTrack, 5> uv;
        std::ranges::transform(texture->Uv, uv.begin(),
                               [this](const auto& slot) { return Converted(slot.get()); });
        // EffectPlayer::MoveTexture reads all five tracks without checking them, so an incomplete
        // set is not used. UvKeys then keeps its previous state.
        if (std::ranges::find(uv, nullptr) == uv.end()) node.UvKeys = uv;
    } else if (const auto* placement = dynamic_cast<const FxPrsDef*>(&property)) {
        // The pose at rest fills in for axes without keys. If Pos is (1, 2, 3) and only x has
        // keys, y stays 2 and z stays 3.
        node.PosKeys = Converted(placement->Position, node.Pos);
        node.RotKeys = Converted(placement->Rotation);
        node.SclKeys = Converted(placement->Scale, node.Scale);
    } else if (const auto* alpha = dynamic_cast<const FxFloatDef*>(&property)) {
        setAlpha(alpha);
    } else if (const auto* material = dynamic_cast<const FxMtlDef*>(&property)) {
        // Each controller can replace the track of the one before it, so the last one with a track
        // counts.
        for (const auto& slot : material->Controllers) setAlpha(slot.get());
    } else if (const auto* visibility = dynamic_cast<const FxVisDef*>(&property)) {
        // A later visibility property replaces an earlier one instead of adding to it, even if it
        // has no keys.
        node.Vis.clear();
        if (const auto& keys = visibility->Keys)
            for (std::size_t i = 0; i < keys->Times.size(); ++i)
                node.Vis.emplace_back(Seconds(keys->Times[i]), keys->Shown[i] != 0);
    }
}

EffectTrack EffectReader::Converted(const Track& track, const Vec3& restValue) {
    if (!track) return nullptr;
    // The reference points to the entry in the map, which is empty at the first request. Assigning
    // to it below therefore also stores the result for the next node with this track.
    EffectTrack& converted = _tracks[track];
    if (!converted)
        converted = std::make_shared<EffectKeys>(track->Axes.empty() ? KeysOf(*track)
                                                                     : KeysOfAxes(*track, restValue));
    return converted;
}

}  // namespace Velmora::World
