// Makes the nodes of scenes out of their files. Works on any thread.
#pragma once

#include <map>

#include "formats/effects/FxArchive.h"
#include "scenes/EffectNode.h"

namespace Velmora::World {

class EffectReader {
  public:
    explicit EffectReader(std::span<const std::uint8_t> bytes)
        : _file(bytes, FxPcSys::FxArchive::Kind::Scene) {}

    // None where something else stands than a node. Throws for a damaged file.
    std::shared_ptr<const EffectNode> ReadNode();
    // A number between nodes.
    std::uint32_t U32() { return _file.U32(); }

  private:
    using Track = std::shared_ptr<const FxPcSys::FxTrack>;

    std::shared_ptr<const EffectNode> NodeOf(const FxPcSys::FxNodeDef& d);
    void Apply(const FxPcSys::FxDef& property, EffectNode& node);
    // Axes without keys have the value that is given for them.
    EffectTrack TrackOf(const Track& track, const Platform::Vec3& otherwise = {});
    EffectTrack TrackOf(const FxPcSys::FxFloatDef* controller) {
        return controller ? TrackOf(controller->Keys) : nullptr;
    }

    FxPcSys::FxArchive _file;
    std::map<Track, EffectTrack> _tracks;  // so that nodes share them as the file says
};

}  // namespace Velmora::World
