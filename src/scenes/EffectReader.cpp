#include "scenes/EffectReader.h"

#include <fmt/format.h>

#include "base/Errors.h"
#include "base/Numbers.h"
#include "scenes/EffectFlags.h"

namespace Velmora::World {

using Platform::Vec2, Platform::Vec3, Platform::Vec4, Platform::Colour;

namespace {

float Seconds(std::int32_t milliseconds) { return static_cast<float>(milliseconds) / 1000; }

}  // namespace

// ---- Objects

std::shared_ptr<const EffectNode> EffectReader::ReadNode() {
    Object object = ReadObject();
    const auto* node = std::get_if<Node>(&object);
    return node ? *node : nullptr;
}

EffectReader::Object EffectReader::ReadObject() {
    const Level level(*this);
    const std::size_t start = Position();
    const std::uint16_t tag = U16();
    if (tag != newTag && tag != backTag)
        throw InvalidDataException(fmt::format("object tag {:x} at {}", tag, start));
    const std::uint32_t classId = tag == newTag ? U32() : 0;
    U16();  // its key: whole objects are not shared
    return tag == newTag ? ReadBody(classId) : Object();
}

EffectReader::Object EffectReader::ReadBody(std::uint32_t classId) {
    const auto node = [&](const char* name, auto... rest) {
        const auto made = ReadNodeBody(name);
        ((this->*rest)(*made), ...);
        return Node(made);
    };
    const auto number = [this] { return static_cast<int>(U32()); };
    constexpr std::size_t controllerHead = 32;
    switch (classId) {
        case ClassId("Relement"): return node("Relement");
        case ClassId("ReTriList"): return node("ReTriList", &EffectReader::ReadTriangles);
        case ClassId("ReXRefObj"):
            return node("ReTriList", &EffectReader::ReadTriangles, &EffectReader::ReadParts);
        case ClassId("ReParticle"): return node("ReParticle", &EffectReader::ReadParticles);
        case ClassId("ReCamera"): return node("ReCamera", &EffectReader::ReadCamera);
        case ClassId("ReFx"): {
            const auto made = ReadNodeBody("ReFx");
            Skip(16);
            made->FxLength = static_cast<float>(U32());
            Skip(1);
            ReadRemarks();
            return Node(made);
        }
        case ClassId("ReBillboard"): {
            const auto made = ReadNodeBody("ReBillboard");
            made->Billboard = true;
            made->BillboardMode = number();
            return Node(made);
        }
        case ClassId("ReEmitter"): return ReadEmitter();
        case ClassId("AlphaProperty"): {
            Skip(1);
            const Blend blend{number(), number()};
            Skip(6);
            return blend;
        }
        case ClassId("BackFaceProperty"): return BackFace{number()};
        case ClassId("ZBufProperty"): return Skip(5), Object();
        case ClassId("TexProperty"): return ReadTexture();
        case ClassId("FloatTontroller"): Skip(controllerHead); return Inline([this] { return ReadTrack(0); });
        case ClassId("PRSTontroller"): Skip(controllerHead); return ReadPlacement();
        case ClassId("VisTontroller"):
            Skip(controllerHead);
            return Inline([this] { return ReadVisibility(); });
        case ClassId("MtlProperty"): return ReadMaterial();
        case ClassId("ParticleTexAniVol"): return Slices{F32(), F32(), F32(), F32(), U16()};
        case ClassId("ParticleTexAniSeq"): Skip(4); return ReadCurve(), Object();
        default: throw NotSupportedException(fmt::format("class {:08x}", classId));
    }
}

std::shared_ptr<EffectNode> EffectReader::ReadNodeBody(const char* className) {
    const auto node = std::make_shared<EffectNode>();
    node->Class = className;
    node->Name = Str();
    for (std::uint32_t left = U32(); left > 0; --left)
        if (auto child = ReadNode()) node->Children.push_back(std::move(child));
    for (Vec3* part : {&node->X, &node->Y, &node->Z, &node->Pos, &node->Scale}) *part = V3();
    Skip(54);
    constexpr int properties = 10;
    for (int i = 0; i < properties; ++i)
        if (U8()) Apply(ReadObject(), *node);
    ReadRemarks();
    SkipObject();
    return node;
}

void EffectReader::Apply(Object property, EffectNode& node) {
    if (const auto* blend = std::get_if<Blend>(&property)) {
        node.Src = blend->Src;
        node.Dst = blend->Dst;
        node.Additive = blend->Dst == 2;
    } else if (const auto* back = std::get_if<BackFace>(&property)) {
        node.TwoSided = true;
        node.BackMode = back->Mode;
    } else if (auto* texture = std::get_if<TexProperty>(&property)) {
        node.Texture = texture->File;
        node.Textures.push_back(texture->File);
        if (texture->AlphaKeys) node.AlphaKeys = texture->AlphaKeys;
        const auto& uv = texture->Uv;
        if (std::all_of(uv.begin(), uv.end(), [](const EffectTrack& track) { return track != nullptr; }))
            node.UvKeys = uv;
    } else if (const auto* placement = std::get_if<Placement>(&property)) {
        node.PosKeys = placement->Pos;
        node.RotKeys = placement->Rot;
        node.SclKeys = placement->Scl;
    } else if (const auto* alpha = std::get_if<EffectTrack>(&property)) {
        if (*alpha) node.AlphaKeys = *alpha;
    } else if (auto* visibility = std::get_if<Visibility>(&property)) {
        node.Vis = std::move(*visibility);
    }
}

// ---- Geometry

void EffectReader::ReadTriangles(EffectNode& node) {
    Skip(12);
    // A reference to another node's geometry leaves this one without any.
    Inline([&] { return ReadGeometry(node), std::monostate(); });
}

void EffectReader::ReadGeometry(EffectNode& node) {
    const std::size_t count = U16();
    const auto read = [this](std::size_t size, auto& list, auto one) {
        list.reserve(std::min(size, Remaining()));
        for (std::size_t i = 0; i < size; ++i) list.push_back(one());
    };
    if (U8()) read(count, node.Verts, [this] { return V3(); });
    if (U8()) Skip(count * 12);  // normals
    if (U8()) read(count, node.Colors, [this] { return U32(); });
    const int sets = U16();
    for (int set = 0; set < sets; ++set) {
        std::vector<Vec2> uv;
        read(count, uv, [this] {
            const float u = F32();
            return Vec2{u, F32()};
        });
        if (set < 2) (set == 0 ? node.Uv : node.Uv2) = std::move(uv);
    }
    read(U16(), node.Idx, [this] { return int{U16()}; });
}

void EffectReader::ReadParts(EffectNode& node) {
    for (std::uint32_t left = U32(); left > 0; --left) {
        XrefPart part;
        part.First = U16();
        part.End = U16();
        Skip(2);
        for (float& value : part.M) value = F32();
        Skip(72);
        if (U8()) {
            const AreaNode area = Inline([this] { return ReadArea(); });
            constexpr std::string_view collision = "XRefCol";
            if (const AreaNode* found = area.A == collision ? &area : area.Sub(collision))
                part.ReadCol(*found);
        }
        node.XrefParts.push_back(std::move(part));
    }
}

void EffectReader::ReadCamera(EffectNode& node) {
    Skip(1);
    node.CamVals.emplace();
    for (float* value : {&node.CamVals->X, &node.CamVals->Y, &node.CamVals->Z}) {
        *value = F32();
        SkipObject();
    }
}

// ---- Particles

void EffectReader::ReadParticles(EffectNode& node) {
    node.LayerStart = I32();
    node.LayerEnd = I32();
    node.LayerWorld = U8();
    Skip(2);
    node.LayerColor = ReadColours();
    node.LayerAlpha = ReadCurve();
    for (std::uint32_t left = U32(); left > 0; --left) {
        Object object = ReadObject();
        if (auto* emitter = std::get_if<FxEmitter>(&object)) node.Emitters.push_back(std::move(*emitter));
    }
    ReadRemarks();
}

FxEmitter EffectReader::ReadEmitter() {
    FxEmitter e;
    e.Name = Str();
    for (int* value : {&e.Life, &e.LifeRand, &e.Interval, &e.IntervalRand, &e.Count, &e.MaxEmits})
        *value = I32();
    e.World = U8();
    const int shape = U8();
    e.Shape = shape & 15;
    e.ShapeAxis = shape >> 4;
    for (Vec3* value : {&e.ShapeSize, &e.ShapeInner, &e.Offset}) *value = V3();
    e.DirFromShape = U8();
    e.Dir = V3();
    for (float* value : {&e.Cone, &e.SpeedMin, &e.SpeedRand}) *value = F32();
    for (Vec3* value : {&e.SizeMin, &e.SizeRand}) *value = V3();
    for (FxCurve* value : {&e.CurveW, &e.CurveH, &e.CurveS}) *value = ReadCurve();
    for (float* value : {&e.RotMin, &e.RotRand, &e.RotSpdMin, &e.RotSpdRand}) *value = F32();
    e.NegRot = U16();
    e.Accel = V3();
    e.Homing = U8();
    e.Color0 = U32();
    e.Color1 = U32();
    e.Color = ReadColours();
    e.Alpha = ReadCurve();
    for (int* value : {&e.Blend, &e.Src, &e.Dst}) *value = U8();
    e.Additive = e.Dst == 2;
    e.Texture = ReadText();
    const std::string second = ReadText();
    if (e.Texture.empty()) e.Texture = second;
    Skip(16);
    Skip(std::uint64_t{U16()} * 12);
    SkipObject();
    const Object animation = U8() ? ReadObject() : Object();
    if (const auto* slices = std::get_if<Slices>(&animation)) {
        e.HasAni = true;
        e.AniMin = slices->Start;
        e.AniRand = slices->StartRand;
        e.AniSpdMin = slices->Speed;
        e.AniSpdRand = slices->SpeedRand;
        e.AniNeg = slices->Negative;
    }
    e.Align = U8();
    SkipObject();
    if (!U8()) return e;
    const std::string version = Inline([this] { return ReadArea().B; });
    e.Pivot = U8();
    Skip(1);
    if (ToNumber<std::int64_t>(version) == 1) {
        e.ExtraVel = F32();
        Skip(1);
    }
    return e;
}

// ---- Looks and movements

EffectReader::TexProperty EffectReader::ReadTexture() {
    TexProperty texture;
    texture.File = ReadText();
    ReadText();
    Skip(38);
    for (EffectTrack& track : texture.Uv) track = ReadFloats();
    Skip(8);
    texture.AlphaKeys = ReadFloats();
    ReadRemarks();
    return texture;
}

EffectReader::Placement EffectReader::ReadPlacement() {
    const auto track = [this](int row) -> EffectTrack {
        if (!U8()) return nullptr;
        const std::uint16_t tag = U16();
        U16();  // tracks of placements are not shared
        return tag == backInlineTag ? nullptr : ReadTrack(row);
    };
    Placement placement;
    placement.Pos = track(1);
    placement.Rot = track(2);
    placement.Scl = track(1);
    Skip(24);
    return placement;
}

EffectTrack EffectReader::ReadMaterial() {
    Skip(25);
    EffectTrack last;
    for (int i = 0; i < 4; ++i)
        if (const EffectTrack track = ReadFloats()) last = track;
    return last;
}

EffectTrack EffectReader::ReadFloats() {
    const Object object = U8() ? ReadObject() : Object();
    const auto* track = std::get_if<EffectTrack>(&object);
    return track ? *track : nullptr;
}

EffectTrack EffectReader::ReadTrack(int row) {
    const std::uint32_t type = U32(), count = U32();
    if (KeySize(row, type) == Compound) return std::make_shared<EffectKeys>(ReadAxes(row));
    const KeyTrack keys = ReadKeys(row, type, count);
    EffectKeys track;
    constexpr std::uint32_t tangents = 0, steps = 3;
    track.Step = row == 0 && type == steps;
    for (std::size_t i = 0; i < keys.Count(); ++i) {
        const auto value = [&](int part) {
            return part < (row == 0 ? 1 : row + 2) ? keys.Value(i, static_cast<std::size_t>(part)) : 0;
        };
        track.T.push_back(Seconds(keys.Time(i)));
        track.V.push_back({value(0), value(1), value(2), value(3)});
        if (row != 0 || type != tangents) continue;
        track.TanIn.push_back(keys.Value(i, 1));
        track.TanOut.push_back(keys.Value(i, 2));
    }
    return std::make_shared<EffectKeys>(std::move(track));
}

// Three tracks as one, with a key wherever one of them has its own.
EffectKeys EffectReader::ReadAxes(int row) {
    Skip(row == 2 ? 20 : 16);
    const EffectTrack axes[] = {ReadTrack(0), ReadTrack(0), ReadTrack(0)};
    EffectKeys track;
    track.Euler = row == 2;
    for (const EffectTrack& axis : axes) {
        track.T.insert(track.T.end(), axis->T.begin(), axis->T.end());
        if (axis->TanOut.empty() || !EffectFlags::Now().PcHermite) continue;
        for (std::size_t i = 0; i + 1 < axis->T.size(); ++i)  // what is between them is curved
            for (int k = 1; k < 8; ++k)
                track.T.push_back(axis->T[i] + static_cast<float>(k) / 8 * (axis->T[i + 1] - axis->T[i]));
    }
    std::sort(track.T.begin(), track.T.end());
    track.T.erase(std::unique(track.T.begin(), track.T.end()), track.T.end());
    for (const float t : track.T)
        track.V.push_back({axes[0]->At(t).X, axes[1]->At(t).X, axes[2]->At(t).X, 0});
    return track;
}

EffectReader::Visibility EffectReader::ReadVisibility() {
    const std::uint32_t type = U32();
    if (type != 3) throw NotSupportedException(fmt::format("vis key type {}", type));
    Visibility keys;
    for (std::uint32_t left = U32(); left > 0; --left) {
        const float time = Seconds(I32());
        keys.emplace_back(time, U8() != 0);
    }
    return keys;
}

template <class Curve, class F> Curve EffectReader::ReadPairs(F value) {
    Curve curve;
    for (int left = U16(); left > 0; --left) {
        curve.T.push_back(I32());
        curve.V.push_back(value());
    }
    return curve;
}

FxCurve EffectReader::ReadCurve() {
    return ReadPairs<FxCurve>([this] { return F32(); });
}

FxColorCurve EffectReader::ReadColours() {
    return ReadPairs<FxColorCurve>([this] { return ColourOf(U32()); });
}

// ---- Records within bodies

template <class F> auto EffectReader::Inline(F read) -> decltype(read()) {
    using Record = decltype(read());
    const std::uint16_t tag = U16(), key = U16();
    if (tag == backInlineTag) {
        const auto* known = std::any_cast<Record>(&_refs[key]);
        return known ? *known : Record();
    }
    if (tag != newInlineTag) throw InvalidDataException(fmt::format("ref tag {:x}", tag));
    Record record = read();
    _refs[key] = record;
    return record;
}

std::string EffectReader::ReadText() {
    return U8() ? Inline([this] { return Str(); }) : "";
}

std::string EffectReader::ReadRemarks() {
    return U8() ? Inline([this] { return ReadArea().B; }) : "";
}

AreaNode EffectReader::ReadArea() {
    const Level level(*this);
    AreaNode area;
    area.A = Str();
    area.B = Str();
    for (std::uint32_t left = U32(); left > 0; --left) {
        std::string key = Str();
        area.Props.emplace_back(std::move(key), Str());
    }
    for (std::uint32_t left = U32(); left > 0; --left) area.Subs.push_back(ReadArea());
    return area;
}

}  // namespace Velmora::World
