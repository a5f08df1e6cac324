// Reads the files of effects and scenes (".0m"), which are object streams of nodes, into the definitions of
// FxDefs.h. The newer effects and the older scenes share this reader. KqModel.cpp contains the layout of one
// of the classes, PRSTontroller, a second time.
#pragma once

#include <map>
#include <span>
#include <string>
#include <string_view>

#include "formats/ObjectStream.h"
#include "formats/effects/FxDefs.h"

namespace Velmora::World::FxPcSys {

class FxArchive {
  public:
    // Returns the root of an effect, whose name is case-insensitive, or null if its file is missing, damaged
    // or cannot be read for now. ReadOnce keeps the result. Any thread may call this.
    static std::shared_ptr<const FxNodeDef> Load(std::string_view file);

    // In a scene, references to whole objects, triangles and placement tracks yield nothing. Only scenes may
    // contain quaternions and parts that break off.
    enum class Kind { Effect, Scene };
    explicit FxArchive(std::span<const std::uint8_t> bytes, Kind kind = Kind::Effect)
        : _stream(bytes), _isScene(kind == Kind::Scene) {}
    // Reads the next object. Returns null for a reference to an object that does not exist. Throws if the
    // bytes are damaged.
    std::shared_ptr<const FxDef> ReadObject();
    // Reads a number that is not part of an object, such as the number of scenes in a library.
    std::uint32_t U32() { return _stream.U32(); }

  private:
    template <class T> using Held = std::shared_ptr<const T>;

    // ---- Objects and records

    Held<FxDef> ReadBody(std::uint32_t classId);
    // Reads an object and returns null if it has another type.
    template <class T> Held<T> ReadObjectAs() { return std::dynamic_pointer_cast<const T>(ReadObject()); }
    // Reads a flag, and an object if the flag is set.
    template <class T> Held<T> ReadObjectIfSet() { return _stream.U8() ? ReadObjectAs<T>() : nullptr; }
    // Reads a record inside the body of an object by calling read(record). If it is shared, later records may
    // refer to it. Returns null for a reference to a record that does not exist or has another type.
    template <class T, class F> Held<T> ReadRecord(F read, bool isShared = true);

    // ---- The bodies of the classes

    void ReadNode(FxNodeDef& node);
    // Stores a property in the field of its kind, and in FxNodeDef::Properties.
    void KeepProperty(FxNodeDef& node, const Held<FxDef>& property);
    // Counts more nodes or emitters below a node. Throws if an effect has too many.
    void AddToTree(FxNodeDef& node, std::uint64_t count) const;
    void ReadShape(FxShapeDef& node);     // a node with triangles (PC game: 9CBAA)
    void ReadTriangles(FxTriData& data);  // the triangles alone (PC game: DD955B)
    Held<FxDef> ReadXref();               // triangles with parts that can break off
    Held<FxDef> ReadEffect();             // an FxFxDef (PC game: 16CC)
    Held<FxDef> ReadLayer();              // an FxLayerDef (PC game: 391)
    Held<FxDef> ReadCamera();
    Held<FxDef> ReadEmitter();                  // an FxEmitterDef (PC game: E12F17)
    Held<FxDef> ReadTexture();                  // an FxTexDef (PC game: 938DE)
    Held<FxDef> ReadMaterial();                 // an FxMtlDef (PC game: 8698E)
    void ReadController(FxCtlDef& controller);  // the fields that all controllers have in common
    Held<FxDef> ReadFloatController();          // an FxFloatDef (PC game: A549)
    Held<FxDef> ReadPlacement();                // an FxPrsDef (PC game: B7E1)
    Held<FxDef> ReadVisibility();

    // ---- Parts of bodies

    // Returns null if the track has no keys or its values are of another kind than `row` (FxTrack::Row).
    Held<FxTrack> ReadTrack(int row);
    void ReadKeys(FxTrack& track, int row, std::uint32_t type, std::uint32_t count);
    FxKeyList ReadKeyList();
    std::string ReadTextureName();
    // Reads a record with a tree of texts.
    Held<FxAreaDef> ReadArea();
    AreaNode ReadAreaTree();
    // Reads a flag and, if it is set, a tree of texts. Nothing uses these texts.
    void SkipArea() {
        if (_stream.U8()) ReadArea();
    }

    struct Record {
        Held<FxDef> Body;
        std::size_t Size;  // bytes in the file
    };
    ObjectStream _stream;
    const bool _isScene;
    std::map<std::uint16_t, Held<FxDef>> _objects;  // by their keys in the file
    std::map<std::uint16_t, Record> _records;       // the shared records, by their keys in the file
    std::uint64_t _repeatedBytes = 0;               // the sizes of all records that were referred to
};

}  // namespace Velmora::World::FxPcSys
