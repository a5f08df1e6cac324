// Reads the files of effect scenes. Works on any thread.
#pragma once

#include <any>
#include <map>
#include <variant>

#include "formats/ObjectStream.h"
#include "scenes/EffectNode.h"

namespace Velmora::World {

class EffectReader : private ObjectStream {
  public:
    using ObjectStream::ObjectStream;
    using ObjectStream::U32;

    // None where something else stands than a node. Throws for a damaged file.
    std::shared_ptr<const EffectNode> ReadNode();

  private:
    using Node = std::shared_ptr<const EffectNode>;
    struct Blend {
        int Src, Dst;
    };
    struct BackFace {
        int Mode;
    };
    struct TexProperty {
        std::string File;
        EffectTrack AlphaKeys;
        std::array<EffectTrack, 5> Uv;
    };
    struct Placement {
        EffectTrack Pos, Rot, Scl;
    };
    using Visibility = std::vector<std::pair<float, bool>>;
    struct Slices {
        float Start, StartRand, Speed, SpeedRand;
        int Negative;
    };
    // A track alone is that of a float controller.
    using Object = std::variant<std::monostate, Node, FxEmitter, Blend, BackFace, TexProperty, EffectTrack,
                                Placement, Visibility, Slices>;

    Object ReadObject();
    Object ReadBody(std::uint32_t classId);
    void SkipObject() {
        if (U8()) ReadObject();
    }

    std::shared_ptr<EffectNode> ReadNodeBody(const char* className);
    static void Apply(Object property, EffectNode& node);
    void ReadTriangles(EffectNode& node);
    void ReadGeometry(EffectNode& node);
    void ReadParts(EffectNode& node);
    void ReadParticles(EffectNode& node);
    void ReadCamera(EffectNode& node);
    FxEmitter ReadEmitter();
    TexProperty ReadTexture();
    Placement ReadPlacement();
    EffectTrack ReadMaterial();

    EffectTrack ReadFloats();  // of an object, if one stands there
    EffectTrack ReadTrack(int row);
    EffectKeys ReadAxes(int row);
    Visibility ReadVisibility();
    FxCurve ReadCurve();
    FxColorCurve ReadColours();
    template <class Curve, class F> Curve ReadPairs(F value);

    std::string ReadText();     // a record, if one stands there
    std::string ReadRemarks();  // the same for an area, of which its B is left
    AreaNode ReadArea();

    // A record within a body. One that is given by its key alone is the earlier one of that key and type, or
    // empty.
    template <class F> auto Inline(F read) -> decltype(read());

    std::map<std::uint16_t, std::any> _refs;
};

}  // namespace Velmora::World
