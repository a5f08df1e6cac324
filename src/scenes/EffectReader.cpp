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
    if (from.Row == 0 && from.Type == tangents) track.TanIn = from.A, track.TanOut = from.B;
    const std::size_t parts = from.Row == 0 ? 1 : static_cast<std::size_t>(from.Row) + 2;
    for (std::size_t i = 0; i < from.N(); ++i) {
        const auto value = [&](std::size_t part) { return part < parts ? from.V[i * parts + part] : 0; };
        track.T.push_back(Seconds(from.T[i]));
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
        if (axis.TanOut.empty() || !EffectFlags::Now().PcHermite) continue;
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

template <class Curve, class F> Curve CurveOf(const FxKeys8& keys, F value) {
    Curve curve;
    for (std::size_t i = 0; i < keys.N(); ++i) {
        curve.T.push_back(static_cast<int>(keys.T[i]));
        curve.V.push_back(value(keys.V[i]));
    }
    return curve;
}
FxCurve CurveOf(const FxKeys8& keys) {
    return CurveOf<FxCurve>(keys, [](std::uint32_t bits) { return std::bit_cast<float>(bits); });
}
FxColorCurve ColoursOf(const FxKeys8& keys) { return CurveOf<FxColorCurve>(keys, ColourOf); }

// ---- Particles

World::FxEmitter EmitterOf(const FxEmitterDef& d) {
    const auto number = [](std::uint32_t value) { return static_cast<int>(value); };
    World::FxEmitter e;
    e.Name = d.Name;
    e.Life = number(d.Life10), e.LifeRand = number(d.LifeRand14);
    e.Interval = number(d.Int18), e.IntervalRand = number(d.IntRand1C);
    e.Count = number(d.Count20), e.MaxEmits = number(d.MaxEmit24);
    e.World = d.World28;
    e.Shape = d.Shape29 & 15, e.ShapeAxis = d.Shape29 >> 4;
    e.ShapeSize = d.Size2C, e.ShapeInner = d.In38, e.Offset = d.Offset44;
    e.DirFromShape = d.DirShape50, e.Dir = d.Dir54, e.Cone = d.Cone60;
    e.SpeedMin = d.Speed64, e.SpeedRand = d.SpeedR68;
    e.SizeMin = d.SizeMin6C, e.SizeRand = d.SizeR78;
    e.CurveW = CurveOf(d.W84), e.CurveH = CurveOf(d.H90), e.CurveS = CurveOf(d.S9C);
    e.RotMin = d.RotA8, e.RotRand = d.RotRAC, e.RotSpdMin = d.SpinB0, e.RotSpdRand = d.SpinRB4;
    e.NegRot = d.NegB8;
    e.Accel = d.AccBC, e.Homing = d.HomingC8;
    e.Color0 = d.ColCC, e.Color1 = d.ColD0;
    e.Color = ColoursOf(d.ColD4), e.Alpha = CurveOf(d.AlphaE0);
    e.Blend = d.BlendEC, e.Src = d.SrcED, e.Dst = d.DstEE;
    e.Additive = e.Dst == 2;
    e.Texture = d.TexF0.empty() ? d.VolF4 : d.TexF0;
    e.HasAni = d.HasAni118;
    e.AniMin = d.Ani0C, e.AniRand = d.AniR10, e.AniSpdMin = d.Spd14, e.AniSpdRand = d.SpdR18;
    e.AniNeg = d.Neg1C;
    e.Align = d.Align11C, e.Pivot = d.Pivot11D, e.ExtraVel = d.Extra120;
    return e;
}

void SetParticles(const FxLayerDef& d, EffectNode& node) {
    node.LayerStart = static_cast<int>(d.S19C), node.LayerEnd = static_cast<int>(d.E1A0);
    node.LayerWorld = d.World1BC;
    node.LayerColor = ColoursOf(d.Col1A4), node.LayerAlpha = CurveOf(d.Alpha1B0);
    for (const auto& emitter : d.Emitters1C0) node.Emitters.push_back(EmitterOf(*emitter));
}

// ---- Geometry

void SetTriangles(const FxTriData& d, EffectNode& node) {
    node.Verts = d.Pos, node.Colors = d.Col;
    node.Uv = d.Uv, node.Uv2 = d.Uv2;
    node.Idx.assign(d.Idx.begin(), d.Idx.end());
}

XrefPart PartOf(const FxXrefDef::Part& d) {
    XrefPart part;
    part.First = d.First, part.End = d.End, part.M = d.M;
    if (!d.Area) return part;
    constexpr std::string_view collision = "XRefCol";
    const AreaNode& area = d.Area->Root;
    if (const AreaNode* found = area.A == collision ? &area : area.Sub(collision)) part.ReadCol(*found);
    return part;
}

}  // namespace

// ---- Nodes

std::shared_ptr<const EffectNode> EffectReader::ReadNode() {
    const auto definition = std::dynamic_pointer_cast<const FxNodeDef>(_file.Obj());
    return definition ? NodeOf(*definition) : nullptr;
}

std::shared_ptr<const EffectNode> EffectReader::NodeOf(const FxNodeDef& d) {
    const auto node = std::make_shared<EffectNode>();
    node->Name = d.Name;
    node->Class = "Relement";
    for (const auto& child : d.Children) node->Children.push_back(NodeOf(*child));
    const auto& r = d.R2C;
    node->X = {r[0], r[1], r[2]}, node->Y = {r[3], r[4], r[5]}, node->Z = {r[6], r[7], r[8]};
    node->Pos = d.T50, node->Scale = d.S5C;
    for (const auto& property : d.Properties) Apply(*property, *node);

    if (const auto* shape = dynamic_cast<const FxShapeDef*>(&d)) {
        node->Class = "ReTriList";
        if (shape->Tri) SetTriangles(*shape->Tri, *node);
    }
    if (const auto* xref = dynamic_cast<const FxXrefDef*>(&d))
        for (const auto& part : xref->Parts) node->XrefParts.push_back(PartOf(part));
    if (const auto* billboard = dynamic_cast<const FxBillboardDef*>(&d)) {
        node->Class = "ReBillboard";
        node->Billboard = true;
        node->BillboardMode = billboard->Mode190;
    }
    if (const auto* layer = dynamic_cast<const FxLayerDef*>(&d)) {
        node->Class = "ReParticle";
        SetParticles(*layer, *node);
    }
    if (const auto* effect = dynamic_cast<const FxFxDef*>(&d)) {
        node->Class = "ReFx";
        node->FxLength = static_cast<float>(effect->Length1C8);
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
        node.Src = static_cast<int>(blend->Src10), node.Dst = static_cast<int>(blend->Dst14);
        node.Additive = node.Dst == 2;
    } else if (const auto* back = dynamic_cast<const FxBackDef*>(&property)) {
        node.TwoSided = true;
        node.BackMode = static_cast<int>(back->Mode0C);
    } else if (const auto* texture = dynamic_cast<const FxTexDef*>(&property)) {
        node.Texture = texture->File;
        node.Textures.push_back(texture->File);
        fade(texture->Alpha15C.get());
        std::array<EffectTrack, 5> uv;
        std::ranges::transform(texture->Uv40, uv.begin(),
                               [this](const auto& slot) { return TrackOf(slot.get()); });
        if (std::ranges::find(uv, nullptr) == uv.end()) node.UvKeys = uv;
    } else if (const auto* placement = dynamic_cast<const FxPrsDef*>(&property)) {
        node.PosKeys = TrackOf(placement->Pos40, node.Pos);
        node.RotKeys = TrackOf(placement->Rot44);
        node.SclKeys = TrackOf(placement->Scl48, node.Scale);
    } else if (const auto* alpha = dynamic_cast<const FxFloatDef*>(&property)) {
        fade(alpha);
    } else if (const auto* material = dynamic_cast<const FxMtlDef*>(&property)) {
        for (const auto& slot : material->Ctl) fade(slot.get());
    } else if (const auto* visibility = dynamic_cast<const FxVisDef*>(&property)) {
        node.Vis.clear();
        if (const auto& keys = visibility->Keys)
            for (std::size_t i = 0; i < keys->T.size(); ++i)
                node.Vis.emplace_back(Seconds(keys->T[i]), keys->On[i] != 0);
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
