#include "formats/effects/FxArchive.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstring>

#include "base/Errors.h"
#include "base/Forever.h"
#include "base/Log.h"
#include "base/Numbers.h"
#include "base/ReadOnce.h"
#include "base/Text.h"
#include "data/GameData.h"

namespace Velmora::World::FxPcSys {

namespace {

constexpr std::uint16_t newInline = 0x27AA, backInline = 0x27BB;  // tags of records within bodies

struct Text : FxDef {
    std::string Value;
};

// Where a particle starts in the slices of its texture, and how fast it runs through them.
struct AniVol : FxDef {
    float A = 0, B = 0, C = 0, D = 0;
    std::uint16_t N = 0;
};

}  // namespace

std::shared_ptr<const FxNodeDef> FxArchive::Load(std::string_view file) {
    static auto& known = Forever<ReadOnce<Held<FxNodeDef>, LessIgnoringCase>>("FxPc: ");
    return known.Get(file, [file]() -> Held<FxNodeDef> {
        for (const char* folder : {"effect/relement/", "effect/"}) {
            const std::string path = folder + ToLower(file) + ".0m";
            if (!GameData::Exists(path)) continue;
            const ByteBuffer bytes = GameData::Bytes(path);
            try {
                return FxArchive(bytes).ObjAs<FxNodeDef>();
            } catch (const std::exception& error) {
                Log::Info("FxPc: " + path + ": " + error.what());
                break;
            }
        }
        return nullptr;
    });
}

// ---- Records

std::shared_ptr<const FxDef> FxArchive::Obj() {
    constexpr std::uint16_t isNew = 0x47AA, isBack = 0x47BB;
    const std::size_t start = _r.Position();
    const std::uint16_t tag = _r.U16();
    if (tag == isBack) {
        const auto known = _objs.find(_r.U16());
        return known == _objs.end() ? nullptr : known->second;
    }
    if (tag != isNew)
        throw InvalidDataException(fmt::format("object tag {:x}", tag) +
                                   (_isScene ? fmt::format(" at {}", start) : ""));
    const ObjectStream::Level level(_r);
    const std::uint32_t classId = _r.U32();
    const std::uint16_t key = _r.U16();
    auto object = Body(classId);
    if (!_isScene) _objs[key] = object;
    return object;
}

template <class T, class F> std::shared_ptr<const T> FxArchive::Ref16(F read, bool isShared) {
    const std::uint16_t tag = _r.U16(), key = _r.U16();
    if (tag == backInline) {
        const auto known = _refs.find(key);
        if (known == _refs.end()) return nullptr;
        // Who names a record may copy it, and a small file can name a large one over and over.
        constexpr std::uint64_t most = 256 << 20;
        _named += known->second.Size;
        if (_named > most) throw InvalidDataException(fmt::format("more than {} bytes named again", most));
        return std::dynamic_pointer_cast<const T>(known->second.Body);
    }
    if (tag != newInline) throw InvalidDataException(fmt::format("ref tag {:x}", tag));
    const auto record = std::make_shared<T>();
    const std::size_t start = _r.Position();
    read(*record);
    if (isShared) _refs[key] = {record, _r.Position() - start};
    return record;
}

std::shared_ptr<const FxDef> FxArchive::Body(std::uint32_t classId) {
    switch (classId) {
        case Adler("Relement"): {
            const auto node = std::make_shared<FxNodeDef>();
            Rel(*node);
            return node;
        }
        case Adler("ReTriList"): {
            const auto node = std::make_shared<FxTriDef>();
            Tri9CBAA(*node);
            return node;
        }
        case Adler("ReBillboard"): {
            const auto node = std::make_shared<FxBillboardDef>();
            Rel(*node);
            node->Mode190 = _r.I32();
            return node;
        }
        case Adler("ReFx"): return Fx16CC();
        case Adler("ReParticle"): return Layer391();
        case Adler("ReCamera"): return Cam();
        case Adler("ReEmitter"): return EmitterE12F17();
        case Adler("ParticleTexAniVol"): {
            const auto animation = std::make_shared<AniVol>();
            for (float* value : {&animation->A, &animation->B, &animation->C, &animation->D})
                *value = _r.F32();
            animation->N = _r.U16();
            return animation;
        }
        case Adler("ParticleTexAniSeq"):
            _r.Skip(4);
            Arr8();
            return std::make_shared<FxDef>();
        case Adler("AlphaProperty"): {
            const auto alpha = std::make_shared<FxAlphaDef>();
            alpha->Blend0C = _r.U8();
            alpha->Src10 = _r.U32(), alpha->Dst14 = _r.U32();
            alpha->Test18 = _r.U8();
            alpha->Func1C = _r.U32();
            alpha->Ref20 = _r.U8();
            return alpha;
        }
        case Adler("BackFaceProperty"): {
            const auto back = std::make_shared<FxBackDef>();
            back->Mode0C = _r.U32();
            return back;
        }
        case Adler("ZBufProperty"): {
            const auto depth = std::make_shared<FxZBufDef>();
            depth->Func0C = _r.U32();
            depth->Write10 = _r.U8();
            return depth;
        }
        case Adler("TexProperty"): return Tex938DE();
        case Adler("FloatTontroller"): return FloatA549();
        case Adler("PRSTontroller"): return PrsB7E1();
        case Adler("VisTontroller"): return Vis();
        case Adler("MtlProperty"): return Mtl8698E();
        case Adler("ReXRefObj"):
            if (_isScene) return Xref();
            [[fallthrough]];
        default: throw NotSupportedException(fmt::format("class {:08x}", classId));
    }
}

AreaNode FxArchive::AreaTree() {
    const ObjectStream::Level level(_r);
    AreaNode area;
    area.A = _r.Str(), area.B = _r.Str();
    for (std::uint32_t left = _r.U32(); left > 0; --left) {
        std::string key = _r.Str();
        area.Props.emplace_back(std::move(key), _r.Str());
    }
    for (std::uint32_t left = _r.U32(); left > 0; --left) area.Subs.push_back(AreaTree());
    return area;
}
std::shared_ptr<const FxAreaDef> FxArchive::Area() {
    return Ref16<FxAreaDef>([this](FxAreaDef& area) { area.Root = AreaTree(); });
}
std::string FxArchive::TexName() {
    const auto name = Ref16<Text>([this](Text& text) { text.Value = _r.Str(); });
    return name ? name->Value : "";
}

FxKeys8 FxArchive::Arr8() {
    FxKeys8 keys;
    ByteReader pairs(_r.Take(std::size_t{_r.U16()} * 8));
    while (pairs.Remaining() > 0) keys.T.push_back(pairs.U32()), keys.V.push_back(pairs.U32());
    return keys;
}

// ---- Nodes

// References let a small file name one thing over and over, or hang nodes in an endless chain.
void FxArchive::Grow(FxNodeDef& node, std::uint64_t by) const {
    constexpr std::uint64_t most = 4096;
    node.TreeSize += by;
    if (node.TreeSize > most && !_isScene)
        throw InvalidDataException(fmt::format("more than {} nodes and emitters", most));
}

void FxArchive::Rel(FxNodeDef& node) {
    node.Name = _r.Str();
    for (std::uint32_t left = _r.U32(); left > 0; --left)
        if (auto child = ObjAs<FxNodeDef>()) {
            Grow(node, child->TreeSize);
            node.Children.push_back(std::move(child));
        }
    for (float& element : node.R2C) element = _r.F32();
    node.T50 = _r.V3(), node.S5C = _r.V3();
    node.Box68 = _r.V3(), node.Box74 = _r.V3();
    node.B80 = _r.U8();
    _r.Skip(28);
    node.BA0 = _r.U8();
    for (int slot = 0; slot < 10; ++slot)
        if (const auto property = ObjIfSet<FxDef>()) Keep(node, property);
    SkipArea();
    ObjIfSet<FxDef>();
}

void FxArchive::Keep(FxNodeDef& node, const Held<FxDef>& property) {
    const auto fits = [&]<class T>(Held<T>& slot) {
        auto own = std::dynamic_pointer_cast<const T>(property);
        if (!own) return false;
        slot = std::move(own);
        return true;
    };
    if (property) node.Properties.push_back(property);
    static_cast<void>(fits(node.PrsA8) || fits(node.VisA4) || fits(node.TexC0) || fits(node.Alpha) ||
                      fits(node.Back) || fits(node.ZBuf) || fits(node.Mtl) || fits(node.FloatSlot));
}

void FxArchive::Tri9CBAA(FxShapeDef& node) {
    Rel(node);
    _r.Skip(12);
    node.Tri = Ref16<FxTriData>([this](FxTriData& data) { TriDD955B(data); }, !_isScene);
}

std::shared_ptr<const FxDef> FxArchive::Xref() {
    const auto node = std::make_shared<FxXrefDef>();
    Tri9CBAA(*node);
    for (std::uint32_t left = _r.U32(); left > 0; --left) {
        FxXrefDef::Part part;
        part.First = _r.U16(), part.End = _r.U16();
        _r.Skip(2);
        for (float& value : part.M) value = _r.F32();
        _r.Skip(72);
        if (_r.U8()) part.Area = Area();
        node->Parts.push_back(std::move(part));
    }
    return node;
}

void FxArchive::TriDD955B(FxTriData& data) {
    const std::size_t n = _r.U16();
    const auto fill = [&]<class T>(std::vector<T>& values, std::size_t count) {
        const auto bytes = _r.Take(count * sizeof(T));
        values.resize(count);
        if (count) std::memcpy(values.data(), bytes.data(), bytes.size());
    };
    if (_r.U8()) fill(data.Pos, n);
    if (_r.U8()) _r.Skip(n * 12);
    if (_r.U8()) fill(data.Col, n);
    const std::size_t sets = _r.U16();
    if (sets > 0) fill(data.Uv, n);
    if (sets > 1) fill(data.Uv2, n), _r.Skip((sets - 2) * n * 8);
    fill(data.Idx, _r.U16());
}

std::shared_ptr<const FxDef> FxArchive::Fx16CC() {
    const auto node = std::make_shared<FxFxDef>();
    Rel(*node);
    _r.Skip(12);
    node->Layers1B8 = _r.U32();
    node->Length1C8 = _r.U32();
    node->B1BE = _r.U8();
    SkipArea();
    return node;
}

std::shared_ptr<const FxDef> FxArchive::Layer391() {
    const auto node = std::make_shared<FxLayerDef>();
    Rel(*node);
    node->S19C = _r.U32(), node->E1A0 = _r.U32();
    node->World1BC = _r.U8(), node->Keep1BD = _r.U8(), node->Stop1BE = _r.U8();
    node->Col1A4 = Arr8(), node->Alpha1B0 = Arr8();
    for (std::uint32_t left = _r.U32(); left > 0; --left)
        if (auto emitter = ObjAs<FxEmitterDef>()) {
            Grow(*node, 1);
            node->Emitters1C0.push_back(std::move(emitter));
        }
    SkipArea();
    return node;
}

std::shared_ptr<const FxDef> FxArchive::Cam() {
    const auto node = std::make_shared<FxCameraDef>();
    Rel(*node);
    _r.Skip(1);
    for (float* value : {&node->Values.X, &node->Values.Y, &node->Values.Z})
        *value = _r.F32(), ObjIfSet<FxDef>();
    return node;
}

std::shared_ptr<const FxDef> FxArchive::EmitterE12F17() {
    const auto emitter = std::make_shared<FxEmitterDef>();
    FxEmitterDef& e = *emitter;
    e.Name = _r.Str();
    for (auto* value : {&e.Life10, &e.LifeRand14, &e.Int18, &e.IntRand1C, &e.Count20, &e.MaxEmit24})
        *value = _r.U32();
    e.World28 = _r.U8(), e.Shape29 = _r.U8();
    e.Size2C = _r.V3(), e.In38 = _r.V3(), e.Offset44 = _r.V3();
    e.DirShape50 = _r.U8();
    e.Dir54 = _r.V3();
    e.Cone60 = _r.F32(), e.Speed64 = _r.F32(), e.SpeedR68 = _r.F32();
    e.SizeMin6C = _r.V3(), e.SizeR78 = _r.V3();
    e.W84 = Arr8(), e.H90 = Arr8(), e.S9C = Arr8();
    e.RotA8 = _r.F32(), e.RotRAC = _r.F32(), e.SpinB0 = _r.F32(), e.SpinRB4 = _r.F32();
    e.NegB8 = _r.U16();
    e.AccBC = _r.V3();
    e.HomingC8 = _r.U8();
    e.ColCC = _r.U32(), e.ColD0 = _r.U32();
    e.ColD4 = Arr8(), e.AlphaE0 = Arr8();
    e.BlendEC = _r.U8(), e.SrcED = _r.U8(), e.DstEE = _r.U8();
    if (_r.U8()) e.TexF0 = TexName();
    if (_r.U8()) e.VolF4 = TexName();
    e.U0F8 = _r.F32(), e.V0FC = _r.F32(), e.U1100 = _r.F32(), e.V1104 = _r.F32();
    ByteReader uvKeys(_r.Take(std::size_t{_r.U16()} * 12));
    while (uvKeys.Remaining() > 0) {
        const auto time = static_cast<float>(uvKeys.U32());
        const float u = uvKeys.F32();
        e.Uv108.push_back({time, u, uvKeys.F32()});
    }
    if (_r.U8()) Obj(), e.HasSeq114 = true;
    if (const auto animation = ObjIfSet<AniVol>()) {
        e.HasAni118 = true;
        e.Ani0C = animation->A, e.AniR10 = animation->B;
        e.Spd14 = animation->C, e.SpdR18 = animation->D;
        e.Neg1C = animation->N;
    }
    e.Align11C = _r.U8();
    if (_r.U8()) Obj(), e.HasObj128 = true;
    if (_r.U8()) {
        const auto remarks = Area();
        e.Pivot11D = _r.U8(), e.Strat11E = _r.U8();
        const std::string version = remarks ? remarks->Root.B : "";
        if (_isScene ? ToNumber<int>(version) == 1 : version == "1") e.Extra120 = _r.F32(), _r.Skip(1);
    }
    return emitter;
}

// ---- Properties

std::shared_ptr<const FxDef> FxArchive::Tex938DE() {
    const auto texture = std::make_shared<FxTexDef>();
    if (_r.U8()) texture->File = TexName();
    if (_r.U8()) TexName();
    _r.Skip(38);
    for (auto& slot : texture->Uv40) slot = ObjIfSet<FxFloatDef>();
    _r.Skip(8);
    texture->Alpha15C = ObjIfSet<FxFloatDef>();
    SkipArea();
    return texture;
}

std::shared_ptr<const FxDef> FxArchive::Mtl8698E() {
    const auto material = std::make_shared<FxMtlDef>();
    _r.Skip(25);
    for (auto& slot : material->Ctl) slot = ObjIfSet<FxFloatDef>();
    return material;
}

// ---- Controllers

void FxArchive::Base(FxCtlDef& controller) {
    _r.Skip(4);
    controller.Cycle10 = _r.U32();
    _r.Skip(8);
    controller.Freq14 = _r.F32();
    controller.Phase18 = _r.U32(), controller.Begin1C = _r.U32(), controller.End20 = _r.U32();
}

std::shared_ptr<const FxDef> FxArchive::FloatA549() {
    const auto controller = std::make_shared<FxFloatDef>();
    Base(*controller);
    controller->Keys40 = Track(0);
    return controller;
}

std::shared_ptr<const FxDef> FxArchive::PrsB7E1() {
    const auto controller = std::make_shared<FxPrsDef>();
    Base(*controller);
    if (_r.U8()) controller->Pos40 = Track(1);
    if (_r.U8()) controller->Rot44 = Track(2);
    if (_r.U8()) controller->Scl48 = Track(1);
    _r.Skip(24);
    return controller;
}

std::shared_ptr<const FxDef> FxArchive::Vis() {
    const auto controller = std::make_shared<FxVisDef>();
    Base(*controller);
    controller->Keys = Ref16<FxVisKeys>([this](FxVisKeys& keys) {
        constexpr std::uint32_t onlyType = 3;
        if (const std::uint32_t type = _r.U32(); type != onlyType)
            throw NotSupportedException(fmt::format("vis key type {}", type));
        ByteReader pairs(_r.Take(std::uint64_t{_r.U32()} * 5));
        while (pairs.Remaining() > 0) keys.T.push_back(pairs.U32()), keys.On.push_back(pairs.U8());
    });
    return controller;
}

std::shared_ptr<const FxTrack> FxArchive::Track(int row) {
    const auto read = [&](FxTrack& keys) {
        const std::uint32_t type = _r.U32();
        Keys(keys, row, type, _r.U32());
    };
    Held<FxTrack> track;
    if (!_isScene || row == 0) {
        track = Ref16<FxTrack>(read);
    } else {  // a placement's in a scene: behind whatever tag is no reference
        const std::uint16_t tag = _r.U16();
        _r.Skip(2);
        if (tag == backInline) return nullptr;
        const auto own = std::make_shared<FxTrack>();
        read(*own);
        track = own;
    }
    // One that was read before may be of another kind. One without keys moves nothing.
    return track && track->Row == row && track->HasKeys() ? track : nullptr;
}

void FxArchive::Keys(FxTrack& track, int row, std::uint32_t type, std::uint32_t n) {
    const int size = KeySize(row, type);
    track.Row = row, track.Type = type;
    if (size == ObjectStream::Compound) {
        _r.Skip(row == 2 ? 20 : 16);
        track.Axes.resize(3);
        for (FxTrack& axis : track.Axes) {
            const std::uint32_t axisType = _r.U32();
            Keys(axis, 0, axisType, _r.U32());
        }
        return;
    }
    if (row == 2 && !_isScene) throw NotSupportedException(fmt::format("rotation key type {}", type));
    const KeyTrack keys = _r.ReadKeys(row, type, n);
    const std::size_t values = row == 0 ? 1 : static_cast<std::size_t>(row) + 2;
    track.T.reserve(n), track.V.reserve(values * n);
    for (std::size_t i = 0; i < n; ++i) {
        track.T.push_back(static_cast<std::uint32_t>(keys.Time(i)));
        for (std::size_t part = 0; part < values; ++part) track.V.push_back(keys.Value(i, part));
        if (row != 0 || (type != 0 && type != 6)) continue;
        track.A.push_back(keys.Value(i, 1)), track.B.push_back(keys.Value(i, 2));
        if (type == 6) track.C.push_back(keys.Value(i, 3)), track.D.push_back(keys.Value(i, 4));
    }
}

}  // namespace Velmora::World::FxPcSys
