// Reads the nodes of an effect scene from the bytes of its file. Any thread may use a reader of its own.
#pragma once

#include <map>

#include "formats/effects/FxArchive.h"
#include "scenes/EffectNode.h"

namespace Velmora::World {

class EffectReader {
  public:
    explicit EffectReader(std::span<const std::uint8_t> bytes)
        : _file(bytes, FxPcSys::FxArchive::Kind::Scene) {}

    // Reads the next object with all nodes below it. Returns nullptr if the object is not a node. Throws if
    // the file is damaged.
    std::shared_ptr<const EffectNode> ReadNode();
    // Reads a number that is not part of a node, such as the number of nodes in a library.
    std::uint32_t U32() { return _file.U32(); }

  private:
    using Track = std::shared_ptr<const FxPcSys::FxTrack>;

    std::shared_ptr<const EffectNode> NodeFrom(const FxPcSys::FxNodeDef& definition);
    // Sets the fields of the node that belong to a property, such as its texture or its tracks. Properties
    // that are applied later replace earlier ones.
    void ApplyProperty(const FxPcSys::FxDef& property, EffectNode& node);
    // Converts a track. If it has separate keys for each axis, axes without keys keep their value in
    // `restValue`.
    EffectTrack Converted(const Track& track, const Platform::Vec3& restValue = {});
    EffectTrack Converted(const FxPcSys::FxFloatDef* controller) {
        return controller ? Converted(controller->Keys) : nullptr;
    }

    FxPcSys::FxArchive _file;
    std::map<Track, EffectTrack> _tracks;  // the converted tracks, because several nodes may share one
};

}  // namespace Velmora::World
