// Paints the textures of the made-up city: the ground, the houses, their light maps, and the sky of each time
// of day.
#pragma once

#include <functional>
#include <string>

#include "platform/assets/Bitmap.h"
#include "platform/core/Math.h"

namespace Velmora::Demo {

// Calls put(path, image) for each texture. The paths are those of the game data, but without ".png" at the
// end.
void PaintCityTextures(
    const std::function<void(const std::string& path, const Platform::Bitmap& image)>& put);

// A time of day: the light in the city, and the colours of the sky. The fog has the colour of the horizon.
struct CityTime {
    const char *Preset, *Sky;  // names of the environment preset, and of the folder with its sky
    Platform::Colour Horizon, Zenith, Cloud;
    Platform::Colour Lightmap, Weather;  // the colours of EnvPreset::Env with these names
    const char* Glow = "";               // more elements for the preset's file, which make bright places glow
};
constexpr CityTime CityTimes[] = {
    {"day", "day", {0.592f, 0.647f, 0.647f}, {0.25f, 0.47f, 0.78f}, {0.95f, 0.96f, 0.97f}},
    {"sunset",
     "dusk",
     {0.85f, 0.56f, 0.4f},
     {0.3f, 0.34f, 0.56f},
     {0.97f, 0.7f, 0.5f},
     {1, 0.78f, 0.64f},
     {1, 0.76f, 0.62f}},
    {"sunrise",
     "dawn",
     {0.8f, 0.66f, 0.58f},
     {0.38f, 0.5f, 0.72f},
     {0.98f, 0.82f, 0.7f},
     {0.96f, 0.84f, 0.76f},
     {0.94f, 0.82f, 0.74f}},
    {"night_kr",
     "night",
     {0.1f, 0.12f, 0.22f},
     {0.015f, 0.02f, 0.06f},
     {0.11f, 0.12f, 0.2f},
     {0.42f, 0.46f, 0.66f},
     {0.36f, 0.4f, 0.58f},
     "<fHighLuminanceMultiply>3.5</fHighLuminanceMultiply><fVeryHighLuminance>0.5</fVeryHighLuminance>"}};

}  // namespace Velmora::Demo
