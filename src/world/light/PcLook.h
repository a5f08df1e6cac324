// How a scene looks: its light, fog, sky and exposure, at first and by time of day and region.
#pragma once

#include <array>
#include <future>
#include <optional>
#include <string>
#include <utility>

#include "data/GameData.h"
#include "platform/drawing/SceneEnvironment.h"
#include "world/light/Bloom.h"

namespace Velmora::World {

struct PcLook {
    static constexpr float FogStart = 500, FogEnd = 600;
    static constexpr Platform::Colour FogColor{151.0f / 255, 165.0f / 255, 165.0f / 255, 1};
    static constexpr Platform::Colour SunDiffuse{0.4f, 0.4f, 0.4f, 1}, Ambient{0.6f, 0.6f, 0.6f, 1};
    static constexpr Platform::Vec3 SunDirGame{0.4619f, 0.636f, -0.6182f};  // its way, in game space

    // For a new scene. Gives the sun that it makes, which is the caller's.
    static Platform::Ref<Platform::Sun> Apply();
    static void Camera(const Platform::Ref<Platform::Camera>& camera);
    // All in which the time of day and the graphics level both have a say: how far one sees, and whether
    // bright places glow. Whatever changes one of them calls it.
    static void Refresh(const Platform::Ref<Platform::Camera>& camera = Platform::Camera::Main());
};

class EnvPreset {
  public:
    struct Env {
        std::string Name, Skydome;
        std::string Sky() const { return Skydome.empty() ? "day" : Skydome; }
        Platform::Colour Lightmap = Platform::Colour::White(), Weather = Platform::Colour::White();
        std::optional<Platform::Colour> Fog;
        std::optional<std::pair<float, float>> FogRange;  // start and end, in metres
        float Exposure = 1;
        std::array<float, 5> Hdr{1, 2, 0.12f, 0.25f, 2};
    };
    struct RegionFog {
        std::string Preset = "default";
        std::optional<Platform::Colour> Fog;
        std::optional<std::pair<float, float>> FogRange;
    };

    static std::string ForPhase(int phase);  // of the server's day
    // Both are kept as ReadOnce does it, and any thread may ask. What is missing or cannot be read is as
    // above.
    static const Env& Load(const std::string& name);
    static const RegionFog& Region(const std::string& area);
    // Reads in the background what Apply needs, which else lets a frame wait for the disk. Applying one phase
    // of the day prepares the next.
    static std::future<void> Prepare(std::string name, std::string area);
    static void Apply(const std::string& name, const std::string& area);

    static inline std::string Current;
    static inline Platform::Ref<Platform::Sun> Sun;
    static inline Platform::Ref<World::Bloom> Bloom;
};

}  // namespace Velmora::World
