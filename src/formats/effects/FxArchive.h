// Reads the files of effects and scenes: object streams of nodes. What stands in each class's body is told
// here alone, for both runtimes.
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
    // The root of an effect, by its name without regard to case; none for a missing or damaged file. Kept as
    // ReadOnce does it. Any thread may ask.
    static std::shared_ptr<const FxNodeDef> Load(std::string_view file);

    // The number of a class in the files.
    static constexpr std::uint32_t Adler(std::string_view name) { return ObjectStream::ClassId(name); }

    // Scenes don't share whole objects, triangles and tracks of placements: a reference to one gives nothing.
    // Their rotations may be quaternions, and pieces may break off.
    enum class Kind { Effect, Scene };
    explicit FxArchive(std::span<const std::uint8_t> bytes, Kind kind = Kind::Effect)
        : _r(bytes), _isScene(kind == Kind::Scene) {}
    // The next object, or none for a reference to one that there is not. Throws for damaged bytes.
    std::shared_ptr<const FxDef> Obj();
    // A number between objects.
    std::uint32_t U32() { return _r.U32(); }

    // Bytes of a key, or ObjectStream::Compound.
    static int KeySize(int row, std::uint32_t type) { return ObjectStream::KeySize(row, type); }
    // Fills the track from its keys, which start here.
    void Keys(FxTrack& track, int row, std::uint32_t type, std::uint32_t n);

  private:
    template <class T> using Held = std::shared_ptr<const T>;

    Held<FxDef> Body(std::uint32_t classId);
    template <class T> Held<T> ObjAs() { return std::dynamic_pointer_cast<const T>(Obj()); }
    template <class T> Held<T> ObjIfSet() { return _r.U8() ? ObjAs<T>() : nullptr; }
    // A record within a body, which a later one may name if it is shared.
    template <class T, class F> Held<T> Ref16(F read, bool isShared = true);

    void Grow(FxNodeDef& node, std::uint64_t by) const;
    void Rel(FxNodeDef& node);
    void Keep(FxNodeDef& node, const Held<FxDef>& property);
    void Tri9CBAA(FxShapeDef& node);
    Held<FxDef> Xref();
    Held<FxDef> Fx16CC();
    Held<FxDef> Layer391();
    Held<FxDef> Cam();
    Held<FxDef> EmitterE12F17();
    Held<FxDef> Tex938DE();
    Held<FxDef> Mtl8698E();
    Held<FxDef> FloatA549();
    Held<FxDef> PrsB7E1();
    Held<FxDef> Vis();
    void Base(FxCtlDef& controller);
    void TriDD955B(FxTriData& data);
    FxKeys8 Arr8();
    Held<FxTrack> Track(int row);
    std::string TexName();
    Held<FxAreaDef> Area();
    void SkipArea() {
        if (_r.U8()) Area();
    }
    AreaNode AreaTree();

    struct Record {
        Held<FxDef> Body;
        std::size_t Size;  // in the file
    };
    ObjectStream _r;
    const bool _isScene;
    std::map<std::uint16_t, Held<FxDef>> _objs;
    std::map<std::uint16_t, Record> _refs;
    std::uint64_t _named = 0;  // bytes of all records that were named again
};

}  // namespace Velmora::World::FxPcSys
