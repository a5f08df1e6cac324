#include "scenes/EffectReader.h"

#include <bit>

#include "scenes/EffectFlags.h"

namespace Velmora::World {

using namespace FxPcSys;
using Platform::Vec3;

namespace {

float Seconds(std::uint32_t milliseconds) {
    return static_cast<float>(static_cast<std::int32_t>(milliseconds)) / 1000;
}

// ---- Keys

EffectKeys KeysOf(const FxTrack& from) {
    constexpr std::uint32_t tangents = 0, steps = 3;
    EffectKeys track;
    track.Step = from.Row == 0 && from.Type == steps;
    if (from.Row == 0 && from.Type == tangents) track.TanIn = from.InSlopes, track.TanOut = from.OutSlopes;
    const std::size_t parts = from.Row == 0 ? 1 : static_cast<std::size_t>(from.Row) + 2;
    for (std::size_t i = 0; i < from.Count(); ++i) {
        const auto value = [&](std::size_t part) { return part < parts ? from.Values[i * parts + part] : 0; };
        track.T.push_back(Seconds(from.Times[i]));
        track.V.push_back({value(0), value(1), value(2), value(3)});
    }
    return track;
}

// Three tracks as one, with a key wherever one of them has its own.
EffectKeys KeysOfAxes(const FxTrack& from, const Vec3& otherwise) {
    const EffectKeys axes[] = {KeysOf(from.Axes[0]), KeysOf(from.Axes[1]), KeysOf(from.Axes[2])};
    EffectKeys track;
    track.Euler = from.Row == 2;
    for (const EffectKeys& axis : axes) {
        track.T.insert(track.T.end(), axis.T.begin(), axis.T.end());
        if (axis.TanOut.empty() || !EffectFlags::Current().PcHermite) continue;
        for (std::size_t i = 0; i + 1 < axis.T.size(); ++i)  // what is between them is curved
            for (int k = 1; k < 8; ++k)
                track.T.push_back(axis.T[i] + static_cast<float>(k) / 8 * (axis.T[i + 1] - axis.T[i]));
    }
    std::sort(track.T.begin(), track.T.end());
    track.T.erase(std::unique(track.T.begin(), track.T.end()), track.T.end());
    const auto at = [&](std::size_t axis, float t, float value) {
        return axes[axis].T.empty() ? value : axes[axis].At(t).X;
    };
    for (const float t : track.T)
        track.V.push_back({at(0, t, otherwise.X), at(1, t, otherwise.Y), at(2, t, otherwise.Z), 0});
    return track;
}

template <class Curve, class F> Curve CurveOf(const FxKeyList& keys, F value) {
    Curve curve;
    for (std::size_t i = 0; i < keys.Count(); ++i) {
        curve.T.push_back(static_cast<int>(keys.Times[i]));
        curve.V.push_back(value(keys.Values[i]));
    }
    return curve;
}
FxCurve CurveOf(const FxKeyList& keys) {
    return CurveOf<FxCurve>(keys, [](std::uint32_t bits) { return std::bit_cast<float>(bits); });
}
FxColorCurve ColoursOf(const FxKeyList& keys) { return CurveOf<FxColorCurve>(keys, ColourOf); }

// ---- Particles

World::FxEmitter EmitterOf(const FxEmitterDef& d) {
    const auto number = [](std::uint32_t value) { return static_cast<int>(value); };
    World::FxEmitter e;
    e.Name = d.Name;
    e.Life = number(d.Life), e.LifeRand = number(d.LifeRandom);
    e.Interval = number(d.Interval), e.IntervalRand = number(d.IntervalRandom);
    e.Count = number(d.Count), e.MaxEmits = number(d.MostEmissions);
    e.World = d.StaysInWorld;
    e.Shape = static_cast<int>(d.Shape), e.ShapeAxis = d.AxisOrder;
    e.ShapeSize = d.ShapeSize, e.ShapeInner = d.ShapeInner, e.Offset = d.Offset;
    e.DirFromShape = d.FliesOutwards, e.Dir = d.Direction, e.Cone = d.Cone;
    e.SpeedMin = d.Speed, e.SpeedRand = d.SpeedRandom;
    e.SizeMin = d.Size, e.SizeRand = d.SizeRandom;
    e.CurveW = CurveOf(d.WidthKeys), e.CurveH = CurveOf(d.HeightKeys), e.CurveS = CurveOf(d.SizeKeys);
    e.RotMin = d.Angle, e.RotRand = d.AngleRandom, e.RotSpdMin = d.Spin, e.RotSpdRand = d.SpinRandom;
    e.NegRot = d.ReversedTurns;
    e.Accel = d.Acceleration, e.Homing = d.IsHoming;
    e.Color0 = d.Colour0, e.Color1 = d.Colour1;
    e.Color = ColoursOf(d.ColourKeys), e.Alpha = CurveOf(d.AlphaKeys);
    e.Blend = d.Blend, e.Src = d.SourceFactor, e.Dst = d.DestinationFactor;
    e.Additive = e.Dst == 2;
    e.Texture = d.PlainTexture.empty() ? d.VolumeTexture : d.PlainTexture;
    e.HasAni = d.HasSliceAnimation;
    e.AniMin = d.SliceStart, e.AniRand = d.SliceStartRandom, e.AniSpdMin = d.SliceSpeed,
    e.AniSpdRand = d.SliceSpeedRandom;
    e.AniNeg = d.ReversedSlices;
    e.Align = d.Alignment, e.Pivot = d.Pivot, e.ExtraVel = d.Scatter;
    return e;
}

void SetParticles(const FxLayerDef& d, EffectNode& node) {
    node.LayerStart = static_cast<int>(d.EmitsFrom), node.LayerEnd = static_cast<int>(d.EmitsUntil);
    node.LayerWorld = d.StaysInWorld;
    node.LayerColor = ColoursOf(d.ColourKeys), node.LayerAlpha = CurveOf(d.AlphaKeys);
    for (const auto& emitter : d.Emitters) node.Emitters.push_back(EmitterOf(*emitter));
}

// ---- Geometry

void SetTriangles(const FxTriData& d, EffectNode& node) {
    node.Verts = d.Positions, node.Colors = d.Colours;
    node.Uv = d.Uv, node.Uv2 = d.Uv2;
    node.Idx.assign(d.Indices.begin(), d.Indices.end());
}

XrefPart PartOf(const FxXrefDef::Part& d) {
    XrefPart part;
    part.First = d.First, part.End = d.End, part.M = d.Pose;
    if (!d.Area) return part;
    constexpr std::string_view collision = "XRefCol";
    const AreaNode& area = d.Area->Root;
    if (const AreaNode* found = area.A == collision ? &area : area.Sub(collision)) part.ReadCol(*found);
    return part;
}

}  // namespace

// ---- Nodes

std::shared_ptr<const EffectNode> EffectReader::ReadNode() {
    const auto definition = std::dynamic_pointer_cast<const FxNodeDef>(_file.ReadObject());
    return definition ? NodeOf(*definition) : nullptr;
}

std::shared_ptr<const EffectNode> EffectReader::NodeOf(const FxNodeDef& d) {
    const auto node = std::make_shared<EffectNode>();
    node->Name = d.Name;
    node->Class = "Relement";
    for (const auto& child : d.Children) node->Children.push_back(NodeOf(*child));
    const auto& r = d.Rotation;
    node->X = {r[0], r[1], r[2]}, node->Y = {r[3], r[4], r[5]}, node->Z = {r[6], r[7], r[8]};
    node->Pos = d.Position, node->Scale = d.Scale;
    for (const auto& property : d.Properties) Apply(*property, *node);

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

// A later property takes the place of an earlier one.
void EffectReader::Apply(const FxDef& property, EffectNode& node) {
    const auto fade = [&](const FxFloatDef* controller) {
        if (const EffectTrack track = TrackOf(controller)) node.AlphaKeys = track;
    };
    if (const auto* blend = dynamic_cast<const FxAlphaDef*>(&property)) {
        node.Src = static_cast<int>(blend->SourceFactor),
        node.Dst = static_cast<int>(blend->DestinationFactor);
        node.Additive = node.Dst == 2;
    } else if (const auto* back = dynamic_cast<const FxBackDef*>(&property)) {
        node.TwoSided = true;
        node.BackMode = static_cast<int>(back->Mode);
    } else if (const auto* texture = dynamic_cast<const FxTexDef*>(&property)) {
        node.Texture = texture->File;
        node.Textures.push_back(texture->File);
        fade(texture->Alpha.get());
        std::array<EffectTrack, 5> uv;
        std::ranges::transform(texture->Uv, uv.begin(),
                               [this](const auto& slot) { return TrackOf(slot.get()); });
        if (std::ranges::find(uv, nullptr) == uv.end()) node.UvKeys = uv;
    } else if (const auto* placement = dynamic_cast<const FxPrsDef*>(&property)) {
        node.PosKeys = TrackOf(placement->Position, node.Pos);
        node.RotKeys = TrackOf(placement->Rotation);
        node.SclKeys = TrackOf(placement->Scale, node.Scale);
    } else if (const auto* alpha = dynamic_cast<const FxFloatDef*>(&property)) {
        fade(alpha);
    } else if (const auto* material = dynamic_cast<const FxMtlDef*>(&property)) {
        for (const auto& slot : material->Controllers) fade(slot.get());
    } else if (const auto* visibility = dynamic_cast<const FxVisDef*>(&property)) {
        node.Vis.clear();
        if (const auto& keys = visibility->Keys)
            for (std::size_t i = 0; i < keys->Times.size(); ++i)
                node.Vis.emplace_back(Seconds(keys->Times[i]), keys->Shown[i] != 0);
    }
}

EffectTrack EffectReader::TrackOf(const Track& track, const Vec3& otherwise) {
    if (!track) return nullptr;
    EffectTrack& made = _tracks[track];
    if (!made)
        made = std::make_shared<EffectKeys>(track->Axes.empty() ? KeysOf(*track)
                                                                : KeysOfAxes(*track, otherwise));
    return made;
}

}  // namespace Velmora::World
