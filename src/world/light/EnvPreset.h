// Environment presets: the light, fog, sky and exposure of a time of day, read from "etc/env/" in the game
// data.
#pragma once

#include <array>
#include <future>
#include <optional>
#include <string>
#include <utility>

#include "platform/drawing/SceneEnvironment.h"
#include "world/light/Bloom.h"

namespace Velmora::World {

class EnvPreset {
  public:
    struct Env {
        std::string Name, Skydome;
        std::string Sky() const { return Skydome.empty() ? "day" : Skydome; }
        Platform::Colour Lightmap = Platform::Colour::White(), Weather = Platform::Colour::White();
        std::optional<Platform::Colour> Fog;
        std::optional<std::pair<float, float>> FogRange;  // start and end, in metres
        float Exposure = 1;
        std::array<float, 5> Hdr{1, 2, 0.12f, 0.25f, 2};  // the arguments of Bloom::SetHdr
    };
    // The fog of an area. It counts for presets that have no fog of their own.
    struct RegionFog {
        std::string Preset = "default";
        std::optional<Platform::Colour> Fog;
        std::optional<std::pair<float, float>> FogRange;
    };

    // Returns the name of the preset for a phase of the server's day: 1 day ("day"), 2 sunset ("sunset"),
    // 3 night ("night_kr"), 4 sunrise ("sunrise"). Any other number means day.
    static std::string ForPhase(int phase);
    // Load and Region read their file on the first call and keep the result. Any thread may call them.
    // Values that are missing or malformed keep the defaults above.
    static const Env& Load(const std::string& name);
    static const RegionFog& Region(const std::string& area);
    // Reads in the background the files that Apply needs; otherwise Apply reads them itself, which can take
    // longer than a frame. Apply prepares the next phase of the day by itself.
    static std::future<void> Prepare(std::string name, std::string area);
    // Changes the scene to this preset: light, fog, sky and bloom.
    static void Apply(const std::string& name, const std::string& area);

    static inline std::string Current;                // the name of the preset that was applied last
    static inline Platform::Ref<Platform::Sun> Sun;   // set by PcLook::Apply
    static inline Platform::Ref<World::Bloom> Bloom;  // set by PcLook::Camera
};

}  // namespace Velmora::World
