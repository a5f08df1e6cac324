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
        std::string Name;
        std::string Skydome;  // may be empty: use Sky()
        // The name of the sky for SkyDome.
        std::string Sky() const { return Skydome.empty() ? "day" : Skydome; }
        // Multiplies the colours of surfaces that have a light map.
        Platform::Colour Lightmap = Platform::Colour::White();
        // Multiplies the colours of things without a light map: fences, props, trees, cars and smoke.
        Platform::Colour Weather = Platform::Colour::White();
        std::optional<Platform::Colour> Fog;
        std::optional<std::pair<float, float>> FogRange;  // start and end, in metres
        float Exposure = 1;                               // the same as Hdr[0]
        std::array<float, 5> Hdr{1, 2, 0.12f, 0.25f, 2};  // exposure and glow, for Bloom::SetHdr
    };
    // The fog of an area. Presets that have no fog of their own use it, except "day" and "default".
    struct RegionFog {
        std::string Preset = "default";  // a preset that the file names for the area; Apply ignores it
        std::optional<Platform::Colour> Fog;
        std::optional<std::pair<float, float>> FogRange;
    };

    // Returns the name of the preset for a phase of the server's day: 1 day ("day"), 2 sunset ("sunset"),
    // 3 night ("night_kr"), 4 sunrise ("sunrise"). Any other number means day.
    static std::string ForPhase(int phase);
    // Returns the preset with this name. The first call reads its file, and the result is kept. Values that
    // are missing or malformed are the defaults of Env, but colours with fewer than four numbers are white.
    // Any thread may call it.
    static const Env& Load(const std::string& name);
    // Returns the fog of an area. The first call for an area reads the file, and the result is kept. Any
    // thread may call it.
    static const RegionFog& Region(const std::string& area);
    // Reads in the background the files that Apply needs; otherwise Apply reads them itself, which can take
    // longer than a frame. Apply prepares the next phase of the day by itself.
    static std::future<void> Prepare(std::string name, std::string area);
    // Changes the scene to this preset: light, fog, sky and bloom. "day" and "default" only get their sky
    // from the file: everything else is as PcLook has set it for a new scene.
    static void Apply(const std::string& name, const std::string& area);

    static inline std::string Current;                // the name of the preset that was applied last
    static inline Platform::Ref<Platform::Sun> Sun;   // set by PcLook::Apply
    static inline Platform::Ref<World::Bloom> Bloom;  // set by PcLook::Camera
};

}  // namespace Velmora::World
