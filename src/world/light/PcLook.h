// The light, fog and sky of a new scene. EnvPreset then changes them by time of day and area.
#pragma once

#include <utility>

#include "platform/drawing/Camera.h"
#include "platform/drawing/SceneEnvironment.h"

namespace Velmora::World {

struct PcLook {
    static constexpr float FogStart = 500, FogEnd = 600;  // metres from the camera
    static constexpr Platform::Colour FogColor{151.0f / 255, 165.0f / 255, 165.0f / 255, 1};
    static constexpr Platform::Colour SunDiffuse{0.4f, 0.4f, 0.4f, 1}, Ambient{0.6f, 0.6f, 0.6f, 1};
    // The direction of the sunlight, in game space.
    static constexpr Platform::Vec3 SunDirGame{0.4619f, 0.636f, -0.6182f};
    static constexpr const char* FirstSky = "day";  // the sky of a new scene

    // The start and end of the fog in metres, before the graphics level shortens the view. Call Refresh()
    // after a change.
    static inline std::pair<float, float> FogRange{FogStart, FogEnd};

    // Sets the light, fog and sky material of the scene. Creates and returns its sun. If the scene already
    // has one from an earlier call, destroy the object of the old sun.
    static Platform::Ref<Platform::Sun> Apply();
    // Prepares the main camera of a new scene: background colour, bloom, view distance and sky.
    static void Camera(const Platform::Ref<Platform::Camera>& camera);
    // Sets the distance of the fog and the view distance, which depend on both the time of day and the
    // graphics level, and switches bloom on or off. EnvPreset and GraphicsQuality call it after each change.
    static void Refresh(const Platform::Ref<Platform::Camera>& camera = Platform::Camera::Main());
    // Sets the colours by which the shaders multiply what they draw: `lightmap` for surfaces with a light
    // map, `weather` for everything else, such as fences, trees and cars.
    static void SetTints(const Platform::Colour& lightmap, const Platform::Colour& weather);
};

}  // namespace Velmora::World
