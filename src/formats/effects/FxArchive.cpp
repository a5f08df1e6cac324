/*
 * Turns the bytes of one object stream into a tree of definitions in a single forward pass. Load
 * finds the file and starts at ReadObject, which leaves the choice of layout to ReadBody; the body
 * readers call ReadObject again for children and properties, and ReadRecord for data such as
 * tracks and names. They share one stream position, so each must consume exactly its own bytes,
 * even those it drops, or what follows is misread. Two tables by key let later parts of the file
 * refer to earlier objects and records. An exception ends the whole read, and Load turns it into a
 * log line and null.
 */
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

// The tags of records inside the bodies of objects: a new record, and a reference to an earlier one.
constexpr std::uint16_t newRecord = 0x27AA, recordReference = 0x27BB;

// Derives from FxDef because the table of records holds bodies as FxDef and ReadRecord casts them
// back with dynamic_pointer_cast.
struct Text : FxDef {
    std::string Value;
};

// The slice animation of an emitter (FxEmitterDef).
struct SliceAnimation : FxDef {
    // ReadEmitter copies these values into the emitter, so code outside can do without this type.
    float Start = 0, StartRandom = 0, Speed = 0, SpeedRandom = 0;
    std::uint16_t Reversed = 0;
};

}  // namespace

std::shared_ptr<const FxNodeDef> FxArchive::Load(std::string_view file) {
    // The table is shared by all callers and compares names without case, so "Fire" and "FIRE" are
    // one entry, just as ToLower gives both the same path.
    static auto& known = Forever<ReadOnce<Held<FxNodeDef>, LessIgnoringCase>>("FxPc: ");
    return known.Get(file, [file]() -> Held<FxNodeDef> {
        // The first folder wins if both have the file: "Fire" is looked for as
        // effect/relement/fire.0m, then as effect/fire.0m.
        for (const char* folder : {"effect/relement/", "effect/"}) {
            const std::string path = folder + ToLower(file) + ".0m";
            if (!GameData::Exists(path)) continue;
            // The archive gets only a span of this buffer, so the buffer must live until the read
            // is over. The definitions own their data and outlive both.
            const ByteBuffer bytes = GameData::Bytes(path);
            try {
                return FxArchive(bytes).ReadObjectAs<FxNodeDef>();
            } catch (const std::exception& error) {
                Log::Info("FxPc: " + path + ": " + error.what());
                // A file that fails to read in the first folder does not lead to the second one:
                // the result is null.
                break;
            }
        }
        return nullptr;
    });
}

// ---- Records

std::shared_ptr<const FxDef> FxArchive::ReadObject() {
    constexpr std::uint16_t newObject = 0x47AA, objectReference = 0x47BB;
    const std::size_t start = _stream.Position();
    const std::uint16_t tag = _stream.U16();
    // A reference is just this tag and a key. Scenes never fill the table, so there it yields
    // null.
    if (tag == objectReference) {
        const auto known = _objects.find(_stream.U16());
        return known == _objects.end() ? nullptr : known->second;
    }
    if (tag != newObject)
        throw InvalidDataException(fmt::format("object tag {:x}", tag) +
                                   (_isScene ? fmt::format(" at {}", start) : ""));
    // The guard lives until the body is read, so it spans the recursion through ReadBody into
    // children and properties.
    const ObjectStream::NestingGuard guard(_stream);
    const std::uint32_t classId = _stream.U32();
    const std::uint16_t key = _stream.U16();
    auto object = ReadBody(classId);
    // The object is entered only when its body is complete, so its own body cannot refer to it and
    // the tree cannot contain a cycle. If a key occurs twice, it stands for the later object from
    // then on.
    if (!_isScene) _objects[key] = object;
    return object;
}

// Tag and key come first in both cases; a body follows only for a new record. The caller's read
// must consume exactly that body.
template <class T, class F> std::shared_ptr<const T> FxArchive::ReadRecord(F read, bool isShared) {
    const std::uint16_t tag = _stream.U16();
    const std::uint16_t key = _stream.U16();
    if (tag == recordReference) {
        const auto known = _records.find(key);
        if (known == _records.end()) return nullptr;
        // Readers may copy a record for each reference to it (a texture's name, for example), so a small file
        // could fill the memory.
        constexpr std::uint64_t most = 256 << 20;
        // With a record of 1 MiB, 256 references reach the limit exactly and the next one throws.
        // The size is added before the cast, so references of the wrong type count too.
        _repeatedBytes += known->second.Size;
        if (_repeatedBytes > most)
            throw InvalidDataException(fmt::format("more than {} bytes named again", most));
        return std::dynamic_pointer_cast<const T>(known->second.Body);
    }
    if (tag != newRecord) throw InvalidDataException(fmt::format("ref tag {:x}", tag));
    const auto record = std::make_shared<T>();
    const std::size_t start = _stream.Position();
    read(*record);
    // The size is known only after read has moved the stream. A record that is not shared leaves
    // the table alone, including an older record with the same key.
    if (isShared) _records[key] = {record, _stream.Position() - start};
    return record;
}

// An unknown class has to throw: without its layout there is no telling where the next object
// begins.
std::shared_ptr<const FxDef> FxArchive::ReadBody(std::uint32_t classId) {
    switch (classId) {
        case ObjectStream::ClassId("Relement"): {
            const auto node = std::make_shared<FxNodeDef>();
            ReadNode(*node);
            return node;
        }
        case ObjectStream::ClassId("ReTriList"): {
            const auto node = std::make_shared<FxTriDef>();
            ReadShape(*node);
            return node;
        }
        case ObjectStream::ClassId("ReBillboard"): {
            const auto node = std::make_shared<FxBillboardDef>();
            ReadNode(*node);
            node->Mode = _stream.I32();
            return node;
        }
        case ObjectStream::ClassId("ReFx"): return ReadEffect();
        case ObjectStream::ClassId("ReParticle"): return ReadLayer();
        case ObjectStream::ClassId("ReCamera"): return ReadCamera();
        case ObjectStream::ClassId("ReEmitter"): return ReadEmitter();
        case ObjectStream::ClassId("ParticleTexAniVol"): {
            const auto animation = std::make_shared<SliceAnimation>();
            animation->Start = _stream.F32();
            animation->StartRandom = _stream.F32();
            animation->Speed = _stream.F32();
            animation->SpeedRandom = _stream.F32();
            animation->Reversed = _stream.U16();
            return animation;
        }
        // Only the stream position matters here. The plain FxDef shows that an object was present,
        // but it fits none of the typed fields.
        case ObjectStream::ClassId("ParticleTexAniSeq"):
            _stream.Skip(4);
            ReadKeyList();
            return std::make_shared<FxDef>();
        case ObjectStream::ClassId("AlphaProperty"): {
            const auto alpha = std::make_shared<FxAlphaDef>();
            alpha->Blends = _stream.U8();
            alpha->SourceFactor = _stream.U32();
            alpha->DestinationFactor = _stream.U32();
            alpha->TestsAlpha = _stream.U8();
            alpha->CompareFunction = _stream.U32();
            alpha->AlphaReference = _stream.U8();
            return alpha;
        }
        case ObjectStream::ClassId("BackFaceProperty"): {
            const auto back = std::make_shared<FxBackDef>();
            back->Mode = _stream.U32();
            return back;
        }
        case ObjectStream::ClassId("ZBufProperty"): {
            const auto depth = std::make_shared<FxZBufDef>();
            depth->CompareFunction = _stream.U32();
            depth->WritesDepth = _stream.U8();
            return depth;
        }
        case ObjectStream::ClassId("TexProperty"): return ReadTexture();
        case ObjectStream::ClassId("FloatTontroller"): return ReadFloatController();
        case ObjectStream::ClassId("PRSTontroller"): return ReadPlacement();
        case ObjectStream::ClassId("VisTontroller"): return ReadVisibility();
        case ObjectStream::ClassId("MtlProperty"): return ReadMaterial();
        // In an effect this class ends in the exception below, so the whole effect fails to load.
        case ObjectStream::ClassId("ReXRefObj"):
            if (_isScene) return ReadXref();
            [[fallthrough]];
        default: throw NotSupportedException(fmt::format("class {:08x}", classId));
    }
}

// The tree is stored depth first: two texts, the counted properties, then the counted subtrees,
// each read by a further call under its own guard.
AreaNode FxArchive::ReadAreaTree() {
    const ObjectStream::NestingGuard guard(_stream);
    AreaNode area;
    area.A = _stream.Str();
    area.B = _stream.Str();
    for (std::uint32_t left = _stream.U32(); left > 0; --left) {
        // The key needs a statement of its own, because C++ does not fix the order in which
        // arguments are evaluated, and key and value could be swapped.
        std::string key = _stream.Str();
        area.Props.emplace_back(std::move(key), _stream.Str());
    }
    for (std::uint32_t left = _stream.U32(); left > 0; --left) area.Subs.push_back(ReadAreaTree());
    return area;
}
// Only the tree as a whole has a key, so parts can share an area but not a branch of one.
std::shared_ptr<const FxAreaDef> FxArchive::ReadArea() {
    return ReadRecord<FxAreaDef>([this](FxAreaDef& area) { area.Root = ReadAreaTree(); });
}
// The name is copied out of the shared record. A reference that leads nowhere gives an empty name,
// not an exception.
std::string FxArchive::ReadTextureName() {
    const auto name = ReadRecord<Text>([this](Text& text) { text.Value = _stream.Str(); });
    return name ? name->Value : "";
}

FxKeyList FxArchive::ReadKeyList() {
    FxKeyList keys;
    // Each pair takes 8 bytes, so a count of 3 reads 24. The values stay raw bits, since only the
    // user of a list knows whether they are colours or floats.
    ByteReader pairs(_stream.ReadBytes(std::size_t{_stream.U16()} * 8));
    while (pairs.Remaining() > 0) {
        keys.Times.push_back(pairs.U32());
        keys.Values.push_back(pairs.U32());
    }
    return keys;
}

// ---- Nodes

// The limit is needed because a small file can describe a huge tree by referring to the same nodes again and
// again.
void FxArchive::AddToTree(FxNodeDef& node, std::uint64_t count) const {
    constexpr std::uint64_t most = 4096;
    // A child counts again for each reference to it. If each node names the one below it twice,
    // the sizes run 1, 3, 7 and so on to 4095 at the twelfth node; the thirteenth would reach 8191
    // and throws.
    node.TreeSize += count;
    if (node.TreeSize > most && !_isScene)
        throw InvalidDataException(fmt::format("more than {} nodes and emitters", most));
}

// Children are stored before the node's own fields, so each child has its final TreeSize when it
// is added here. Null references and objects that are not nodes are dropped and leave no gap in
// Children.
void FxArchive::ReadNode(FxNodeDef& node) {
    node.Name = _stream.Str();
    for (std::uint32_t left = _stream.U32(); left > 0; --left)
        if (auto child = ReadObjectAs<FxNodeDef>()) {
            AddToTree(node, child->TreeSize);
            node.Children.push_back(std::move(child));
        }
    for (float& element : node.Rotation) element = _stream.F32();
    node.Position = _stream.V3();
    node.Scale = _stream.V3();
    node.BoxLow = _stream.V3();
    node.BoxHigh = _stream.V3();
    _stream.Skip(29);
    node.IsActive = _stream.U8();
    // Each of the ten slots has a flag byte even when it is empty, so the loop must not stop
    // early.
    for (int slot = 0; slot < 10; ++slot)
        if (const auto property = ReadObjectIfSet<FxDef>()) KeepProperty(node, property);
    SkipArea();
    // The object is dropped, but reading it moves the stream past it and, in effects, enters it in
    // the table for later references.
    ReadObjectIfSet<FxDef>();
}

// Sorts a property by its actual type, not by its slot in the file. A later one of the same type
// replaces the earlier one in its field.
void FxArchive::KeepProperty(FxNodeDef& node, const Held<FxDef>& property) {
    const auto fits = [&]<class T>(Held<T>& slot) {
        auto own = std::dynamic_pointer_cast<const T>(property);
        if (!own) return false;
        slot = std::move(own);
        return true;
    };
    if (property) node.Properties.push_back(property);
    // The chain stops at the first field that accepts the property. One that fits nowhere stays
    // only in Properties.
    static_cast<void>(fits(node.Placement) || fits(node.Visibility) || fits(node.Texture) ||
                      fits(node.Alpha) || fits(node.BackFaces) || fits(node.Depth) || fits(node.Material) ||
                      fits(node.Fade));
}

void FxArchive::ReadShape(FxShapeDef& node) {
    ReadNode(node);
    _stream.Skip(12);
    // Scenes leave triangles out of the table, so a later reference to them yields null. Other
    // records, such as texture names and float tracks, are shared in scenes too.
    node.Triangles = ReadRecord<FxTriData>([this](FxTriData& data) { ReadTriangles(data); }, !_isScene);
}

std::shared_ptr<const FxDef> FxArchive::ReadXref() {
    const auto node = std::make_shared<FxXrefDef>();
    ReadShape(*node);
    // A part takes 127 bytes up to and including its flag: 6 for the range and the skipped number,
    // 48 for the pose, 72 skipped and 1 for the flag. An area follows only if the flag is set.
    for (std::uint32_t left = _stream.U32(); left > 0; --left) {
        FxXrefDef::Part part;
        part.First = _stream.U16();
        part.End = _stream.U16();
        _stream.Skip(2);
        for (float& value : part.Pose) value = _stream.F32();
        _stream.Skip(72);
        if (_stream.U8()) part.Area = ReadArea();
        node->Parts.push_back(std::move(part));
    }
    return node;
}

void FxArchive::ReadTriangles(FxTriData& data) {
    const std::size_t vertices = _stream.U16();
    // Copies the bytes as they are, so T must be trivially copyable and have the same size and
    // byte order in memory as in the file. The check of count keeps memcpy away from the null
    // pointer that an empty vector may return.
    const auto fill = [&]<class T>(std::vector<T>& values, std::size_t count) {
        const auto bytes = _stream.ReadBytes(count * sizeof(T));
        values.resize(count);
        if (count) std::memcpy(values.data(), bytes.data(), bytes.size());
    };
    // An array whose flag is 0 takes no space in the file, and its vector stays empty instead of
    // having one entry per vertex.
    if (_stream.U8()) fill(data.Positions, vertices);
    if (_stream.U8()) _stream.Skip(vertices * 12);  // normals
    if (_stream.U8()) fill(data.Colours, vertices);
    const std::size_t uvSets = _stream.U16();
    if (uvSets > 0) fill(data.Uv, vertices);
    // Only two sets are kept. With 3 sets and 100 vertices, the last 800 bytes are skipped; the
    // condition also keeps uvSets - 2 from wrapping around.
    if (uvSets > 1) {
        fill(data.Uv2, vertices);
        _stream.Skip((uvSets - 2) * vertices * 8);
    }
    fill(data.Indices, _stream.U16());
}

std::shared_ptr<const FxDef> FxArchive::ReadEffect() {
    const auto node = std::make_shared<FxFxDef>();
    ReadNode(*node);
    _stream.Skip(12);
    node->WaitsForParticles = _stream.U32();
    node->Length = _stream.U32();
    node->OutlivesLength = _stream.U8();
    // The area comes last and must be consumed although it is dropped, because a sibling node may
    // follow directly.
    SkipArea();
    return node;
}

std::shared_ptr<const FxDef> FxArchive::ReadLayer() {
    const auto node = std::make_shared<FxLayerDef>();
    ReadNode(*node);
    node->EmitsFrom = _stream.U32();
    node->EmitsUntil = _stream.U32();
    node->StaysInWorld = _stream.U8();
    node->KeepsEmitting = _stream.U8();
    node->DisappearsAtEnd = _stream.U8();
    node->ColourKeys = ReadKeyList();
    node->AlphaKeys = ReadKeyList();
    for (std::uint32_t left = _stream.U32(); left > 0; --left)
        if (auto emitter = ReadObjectAs<FxEmitterDef>()) {
            // An emitter counts as one and has no tree below it: a layer with five emitters and no
            // children has a TreeSize of 6. Anything else in the list is read and dropped.
            AddToTree(*node, 1);
            node->Emitters.push_back(std::move(emitter));
        }
    SkipArea();
    return node;
}

std::shared_ptr<const FxDef> FxArchive::ReadCamera() {
    const auto node = std::make_shared<FxCameraDef>();
    ReadNode(*node);
    _stream.Skip(1);
    // Each number is followed at once by its own optional object, so the three cannot be read
    // together as a vector.
    for (float* value : {&node->Values.X, &node->Values.Y, &node->Values.Z}) {
        *value = _stream.F32();
        ReadObjectIfSet<FxDef>();
    }
    return node;
}

// The fields have no tags or lengths, so the order of these reads is the layout itself; moving one
// shifts all that follow.
std::shared_ptr<const FxDef> FxArchive::ReadEmitter() {
    const auto emitter = std::make_shared<FxEmitterDef>();
    FxEmitterDef& e = *emitter;
    e.Name = _stream.Str();
    e.Life = _stream.U32();
    e.LifeRandom = _stream.U32();
    e.Interval = _stream.U32();
    e.IntervalRandom = _stream.U32();
    e.Count = _stream.U32();
    e.MostEmissions = _stream.U32();
    e.StaysInWorld = _stream.U8();
    const std::uint8_t shape = _stream.U8();
    // One byte holds two fields: 0x12 gives shape 2, a ring, and axis order 1. Shapes from 6 to 15
    // are kept as they are, although the enum does not name them.
    e.Shape = static_cast<FxEmitterShape>(shape & 15);
    e.AxisOrder = shape >> 4;
    e.ShapeSize = _stream.V3();
    e.ShapeInner = _stream.V3();
    e.Offset = _stream.V3();
    e.FliesOutwards = _stream.U8();
    e.Direction = _stream.V3();
    e.Cone = _stream.F32();
    e.Speed = _stream.F32();
    e.SpeedRandom = _stream.F32();
    e.Size = _stream.V3();
    e.SizeRandom = _stream.V3();
    e.WidthKeys = ReadKeyList();
    e.HeightKeys = ReadKeyList();
    e.SizeKeys = ReadKeyList();
    e.Angle = _stream.F32();
    e.AngleRandom = _stream.F32();
    e.Spin = _stream.F32();
    e.SpinRandom = _stream.F32();
    e.ReversedTurns = _stream.U16();
    e.Acceleration = _stream.V3();
    e.IsHoming = _stream.U8();
    e.Colour0 = _stream.U32();
    e.Colour1 = _stream.U32();
    e.ColourKeys = ReadKeyList();
    e.AlphaKeys = ReadKeyList();
    e.Blend = _stream.U8();
    e.SourceFactor = _stream.U8();
    e.DestinationFactor = _stream.U8();
    if (_stream.U8()) e.PlainTexture = ReadTextureName();
    if (_stream.U8()) e.VolumeTexture = ReadTextureName();
    e.UvLeft = _stream.F32();
    e.UvTop = _stream.F32();
    e.UvRight = _stream.F32();
    e.UvBottom = _stream.F32();
    // A key takes 12 bytes: a whole number for the time, converted to float here, and two floats.
    ByteReader uvKeys(_stream.ReadBytes(std::size_t{_stream.U16()} * 12));
    while (uvKeys.Remaining() > 0) {
        const auto time = static_cast<float>(uvKeys.U32());
        const float u = uvKeys.F32();
        e.UvKeys.push_back({time, u, uvKeys.F32()});
    }
    e.HasTextureSequence = _stream.U8() != 0;
    // The flag has been read already, hence ReadObject and not ReadObjectIfSet. The result is
    // dropped, but its bytes must be consumed.
    if (e.HasTextureSequence) ReadObject();
    // In effects, several emitters may refer to one animation, and each copies its values. If the
    // object is missing or of another type, HasSliceAnimation stays false and particles show the
    // first slice.
    if (const auto animation = ReadObjectIfSet<SliceAnimation>()) {
        e.HasSliceAnimation = true;
        e.SliceStart = animation->Start;
        e.SliceStartRandom = animation->StartRandom;
        e.SliceSpeed = animation->Speed;
        e.SliceSpeedRandom = animation->SpeedRandom;
        e.ReversedSlices = animation->Reversed;
    }
    e.Alignment = _stream.U8();
    e.HasObject = _stream.U8() != 0;
    if (e.HasObject) ReadObject();
    if (_stream.U8()) {
        const auto remarks = ReadArea();
        e.Pivot = _stream.U8();
        e.SpreadsEvenly = _stream.U8();
        const std::string version = remarks ? remarks->Root.B : "";
        // The version in the area decides whether five more bytes follow, a float and one that is
        // skipped. Effects compare the exact text, so "01" is not version 1 for them; scenes
        // compare the number.
        if (_isScene ? ToNumber<int>(version) == 1 : version == "1") {
            e.Scatter = _stream.F32();
            _stream.Skip(1);
        }
    }
    return emitter;
}

// ---- Properties

std::shared_ptr<const FxDef> FxArchive::ReadTexture() {
    const auto texture = std::make_shared<FxTexDef>();
    if (_stream.U8()) texture->File = ReadTextureName();
    if (_stream.U8()) ReadTextureName();  // a second texture, which is not used
    _stream.Skip(38);
    // Each slot has its own flag, so all five are read even if one turns out null. An object other
    // than a float controller also leaves its slot null.
    for (auto& slot : texture->Uv) slot = ReadObjectIfSet<FxFloatDef>();
    _stream.Skip(8);
    texture->Alpha = ReadObjectIfSet<FxFloatDef>();
    SkipArea();
    return texture;
}

std::shared_ptr<const FxDef> FxArchive::ReadMaterial() {
    const auto material = std::make_shared<FxMtlDef>();
    _stream.Skip(25);
    // The position in the array is the only thing that tells the four controllers apart, so an
    // empty one stays as null.
    for (auto& slot : material->Controllers) slot = ReadObjectIfSet<FxFloatDef>();
    return material;
}

// ---- Controllers

void FxArchive::ReadController(FxCtlDef& controller) {
    // Takes 32 bytes at the start of each controller's body, before any tracks. An unknown cycle
    // is kept as its number and not rejected.
    _stream.Skip(4);
    controller.Cycle = static_cast<FxCycle>(_stream.U32());
    _stream.Skip(8);
    controller.Frequency = _stream.F32();
    controller.Phase = _stream.U32();
    controller.Begin = _stream.U32();
    controller.End = _stream.U32();
}

std::shared_ptr<const FxDef> FxArchive::ReadFloatController() {
    const auto controller = std::make_shared<FxFloatDef>();
    ReadController(*controller);
    controller->Keys = ReadTrack(0);
    return controller;
}

std::shared_ptr<const FxDef> FxArchive::ReadPlacement() {
    const auto controller = std::make_shared<FxPrsDef>();
    ReadController(*controller);
    // The flags are interleaved with the tracks, so each can be read only after the track before
    // it. A track that comes back null looks the same as one whose flag is 0.
    if (_stream.U8()) controller->Position = ReadTrack(1);
    if (_stream.U8()) controller->Rotation = ReadTrack(2);
    if (_stream.U8()) controller->Scale = ReadTrack(1);
    _stream.Skip(24);
    return controller;
}

std::shared_ptr<const FxDef> FxArchive::ReadVisibility() {
    const auto controller = std::make_shared<FxVisDef>();
    ReadController(*controller);
    controller->Keys = ReadRecord<FxVisKeys>([this](FxVisKeys& keys) {
        constexpr std::uint32_t onlyType = 3;
        // Other types throw because the 5 bytes per key assumed below hold only for this one.
        if (const std::uint32_t type = _stream.U32(); type != onlyType)
            throw NotSupportedException(fmt::format("vis key type {}", type));
        // The product needs 64 bits: 858,993,460 keys would take 4,294,967,300 bytes, which wraps
        // around to 4 in 32 bits.
        ByteReader pairs(_stream.ReadBytes(std::uint64_t{_stream.U32()} * 5));
        while (pairs.Remaining() > 0) {
            keys.Times.push_back(pairs.U32());
            keys.Shown.push_back(pairs.U8());
        }
    });
    return controller;
}

// The caller says which kind of values it expects, as the file gives only a type number. The cast
// in ReadRecord cannot tell a float track from a vector track, so Row is compared at the end.
std::shared_ptr<const FxTrack> FxArchive::ReadTrack(int row) {
    const auto read = [&](FxTrack& keys) {
        // The type is read on its own because it comes before the count, and the order of
        // evaluation within one call is not fixed.
        const std::uint32_t type = _stream.U32();
        ReadKeys(keys, row, type, _stream.U32());
    };
    Held<FxTrack> track;
    if (!_isScene || row == 0) {
        track = ReadRecord<FxTrack>(read);
    } else {
        // In scenes, tracks of positions, rotations and scales may begin with any tag, and references yield
        // nothing.
        const std::uint16_t tag = _stream.U16();
        // Skips the key, which both a new track and a reference have. For a reference nothing more
        // follows.
        _stream.Skip(2);
        if (tag == recordReference) return nullptr;
        const auto unshared = std::make_shared<FxTrack>();
        read(*unshared);
        track = unshared;
    }
    // A reference may lead to a track whose values are of another kind.
    return track && track->Row == row && track->HasKeys() ? track : nullptr;
}

// Fills one track, or calls itself for each axis of a compound one. Times gets one entry per key,
// and each other list that is used grows in step with it.
void FxArchive::ReadKeys(FxTrack& track, int row, std::uint32_t type, std::uint32_t count) {
    const int size = ObjectStream::KeySize(row, type);
    track.Row = row;
    track.Type = type;
    // A compound track leaves Times and Values empty and ignores count. Each axis is a float track
    // with its own type and count, so the three may have different numbers of keys.
    if (size == ObjectStream::Compound) {
        _stream.Skip(row == 2 ? 20 : 16);
        track.Axes.resize(3);
        for (FxTrack& axis : track.Axes) {
            const std::uint32_t axisType = _stream.U32();
            ReadKeys(axis, 0, axisType, _stream.U32());
        }
        return;
    }
    // In effects, rotations must be compound, that is, three angles. Only scenes get further, with
    // four numbers per key.
    if (row == 2 && !_isScene) throw NotSupportedException(fmt::format("rotation key type {}", type));
    const KeyTrack keys = _stream.ReadKeys(row, type, count);
    // Gives 1 number for floats, 3 for vectors and 4 for rotations, so the numbers of key i begin
    // at i * parts in Values.
    const std::size_t parts = row == 0 ? 1 : static_cast<std::size_t>(row) + 2;
    constexpr std::uint32_t hermite = 0, bezier = 6;
    track.Times.reserve(count);
    track.Values.reserve(parts * count);
    for (std::size_t i = 0; i < count; ++i) {
        track.Times.push_back(static_cast<std::uint32_t>(keys.Time(i)));
        for (std::size_t part = 0; part < parts; ++part) track.Values.push_back(keys.Value(i, part));
        // For float keys of these two types, number 0 is the value and 1 and 2 are the slopes;
        // Bezier keys add the handles as 3 and 4. The lists stay empty for other tracks, so their
        // readers must check Type first.
        if (row != 0 || (type != hermite && type != bezier)) continue;
        track.InSlopes.push_back(keys.Value(i, 1));
        track.OutSlopes.push_back(keys.Value(i, 2));
        if (type != bezier) continue;
        track.InHandles.push_back(keys.Value(i, 3));
        track.OutHandles.push_back(keys.Value(i, 4));
    }
}

}  // namespace Velmora::World::FxPcSys
