#include "standins/files/CityTextures.h"

#include <algorithm>
#include <cmath>

#include "base/WorkerPool.h"
#include "standins/files/CityPlan.h"
#include "world/light/PcLook.h"

namespace Velmora::Demo {

namespace {

Colour Grey(float level) { return {level, level, level, 1}; }
Colour operator*(const Colour& c, float light) { return {c.R * light, c.G * light, c.B * light, c.A}; }

// Part of a texture that has `count` x `count` windows: the one that contains the position (u, v).
struct Window {
    float X, Y;  // the position within this part, from 0 to 1
    int Number;

    Window(float u, float v, int count)
        : X(std::fmod(u * static_cast<float>(count), 1.0f)),
          Y(std::fmod(v * static_cast<float>(count), 1.0f)),
          Number(static_cast<int>(u * static_cast<float>(count)) +
                 count * static_cast<int>(v * static_cast<float>(count))) {}
    // Whether the position is in the window itself, and not on its frame, which is `edge` wide.
    bool IsWithin(float edge) const {
        return std::abs(X - 0.5f) < 0.27f - edge && std::abs(Y - 0.55f) < 0.3f - edge;
    }
};

Colour Facade(const Colour& wall, float u, float v) {
    const Window window(u, v, 4);
    if (window.IsWithin(0.04f) && std::abs(window.X - 0.5f) > 0.015f)
        return Colour{0.2f, 0.27f, 0.34f, 1} * (0.7f + 0.7f * window.Y + 0.1f * float(window.Number % 3));
    if (window.IsWithin(0)) return Grey(0.82f);
    const bool isLedge = window.Y < 0.05f;
    return wall * ((isLedge ? 0.8f : 0.92f) + 0.08f * Noise(u, v, 64));
}

// Returns the sunlight at a point of the light map that belongs to the ground and the roofs. Houses and trees
// cast shadows.
float Sunlight(float u, float v) {
    constexpr float shade = 0.6f;
    // The step towards the sun that rises by 1 m.
    const Vec3 toSun = World::PcLook::SunDirGame * (1 / World::PcLook::SunDirGame.Z);
    // All tiles are alike. A position beyond the edge of the tile is therefore looked up at its opposite
    // side.
    const auto wrapped = [](float coordinate) {
        return coordinate - std::floor(coordinate / CityPlan::Size) * CityPlan::Size;
    };
    const auto covers = [](const CityPlan::House& house, float x, float y) {
        return std::abs(x - house.Middle.X) < house.Half && std::abs(y - house.Middle.Y) < house.Half;
    };
    const float x = u * CityPlan::Size;
    const float y = v * CityPlan::Size;
    const auto houseBelow = CityPlan::HouseAt(x, y);
    const float ground = covers(houseBelow, x, y) ? houseBelow.Height : 0;
    // Go towards the sun until a house is in the way.
    for (float z = ground + 0.5f; z < 64; z += 1.5f) {
        const float rayX = wrapped(x + toSun.X * (z - ground));
        const float rayY = wrapped(y + toSun.Y * (z - ground));
        const auto house = CityPlan::HouseAt(rayX, rayY);
        if (house.Height > z && covers(house, rayX, rayY)) return shade;
    }
    // Trees stand along both roads. The point is in their shade if the ray passes through their leaves.
    float light = 1;
    constexpr float leavesHeight = 6.5f, radius = 2.6f, distanceOfTrees = 32;
    const float rayX = x + toSun.X * leavesHeight;
    const float rayY = y + toSun.Y * leavesHeight;
    for (const auto& [across, along] : {std::pair(rayX, rayY), std::pair(rayY, rayX)}) {
        const float toRow = std::abs(std::abs(across - CityPlan::Middle) - CityPlan::Row);
        const float toTree = std::abs(std::fmod(along, distanceOfTrees) - distanceOfTrees / 2);
        light = std::min(light, std::clamp(std::hypot(toRow, toTree) / radius, shade, 1.0f));
    }
    return light;
}

}  // namespace

void PaintCityTextures(const std::function<void(const std::string&, const Bitmap&)>& put) {
    // Makes an image from a function that returns the colour at (u, v), where both go from 0 to 1, and v from
    // the bottom up.
    const auto paint = [&put](const std::string& path, int width, int height, auto colour) {
        Bitmap image{width, height, {}};
        image.Pixels.resize(static_cast<std::size_t>(width) * static_cast<std::size_t>(height));
        const auto byte = [](float part) {
            return static_cast<std::uint8_t>(std::clamp(part, 0.0f, 1.0f) * 255);
        };
        WorkerPool::Shared().ForEach(height, [&](int y) {
            for (int x = 0; x < width; ++x) {
                const Colour c = colour((static_cast<float>(x) + 0.5f) / static_cast<float>(width),
                                        (static_cast<float>(y) + 0.5f) / static_cast<float>(height));
                image.Pixels[static_cast<std::size_t>(y * width + x)] = {byte(c.R), byte(c.G), byte(c.B),
                                                                         byte(c.A)};
            }
        });
        put(path, image);
    };
    const std::string tile = "field/tex/";
    const auto asphalt = [](float u, float v) {
        return Grey(0.3f + 0.04f * Noise(u, v, 128) + 0.03f * Noise(u, v, 9));
    };
    paint(tile + "grass", 256, 256, [](float u, float v) {
        return Colour{0.33f, 0.46f, 0.2f, 1} * (0.72f + 0.2f * Noise(u, v, 90) + 0.1f * Noise(u, v, 7));
    });
    paint(tile + "asphalt", 256, 256, asphalt);
    paint(tile + "road", 256, 256, [&](float u, float v) {
        const bool isLine = std::abs(u - 0.5f) < 0.008f && v < 0.5f;
        const bool isEdge = std::abs(std::abs(u - 0.5f) - 0.465f) < 0.007f;
        return isLine || isEdge ? Grey(0.8f) : asphalt(u, v);
    });
    paint(tile + "zebra", 256, 256, [&](float u, float v) {
        const bool isBar = std::fmod(u * 12, 1.0f) < 0.5f && std::abs(v - 0.5f) < 0.38f;
        return isBar ? Grey(0.78f) : asphalt(u, v);
    });
    paint(tile + "pavement", 128, 128, [](float u, float v) {
        const bool isJoint = std::fmod(u * 4, 1.0f) < 0.05f || std::fmod(v * 4, 1.0f) < 0.05f;
        return Grey((isJoint ? 0.46f : 0.56f) + 0.06f * Noise(u, v, 32));
    });
    constexpr Colour walls[] = {{0.8f, 0.72f, 0.6f}, {0.64f, 0.4f, 0.32f}, {0.66f, 0.7f, 0.74f}};
    for (int kind = 0; kind < 3; ++kind)
        paint(tile + "house" + std::to_string(kind), 256, 256,
              [&](float u, float v) { return Facade(walls[kind], u, v); });
    paint(tile + "roof", 64, 64, [](float u, float v) { return Grey(0.42f + 0.1f * Noise(u, v, 16)); });
    paint(tile + "fence@", 128, 64, [](float u, float v) {
        const bool isPale = std::fmod(u * 12, 1.0f) < 0.6f && v < 0.95f;
        const bool isRail = std::abs(v - 0.75f) < 0.06f || std::abs(v - 0.25f) < 0.06f;
        const float light = isPale ? 0.9f + 0.1f * Noise(u, v, 32) : 0.7f;
        return Colour{0.5f * light, 0.4f * light, 0.3f * light, isPale || isRail ? 1.0f : 0.0f};
    });
    // Two textures that shine in the dark: windows with light behind them, and the bulbs of street lamps.
    paint(tile + "lit@", 256, 256, [](float u, float v) {
        const Window window(u, v, 8);
        const bool isLit = window.Number * 37 % 11 < 2 && window.IsWithin(0.04f);
        return Colour{0.96f, 0.85f, 0.62f, isLit ? 1.0f : 0.0f} * (0.75f + 0.3f * window.Y);
    });
    paint(tile + "lamp", 8, 8, [](float, float) { return Colour{1, 0.95f, 0.8f, 1}; });
    // The light map of the walls: one column for each direction (south, east, north and west). Walls are a
    // little darker at the bottom. Each column is four texels wide, so that the next two mip levels do not
    // mix the columns.
    paint(tile + "walls", 16, 16, [](float u, float v) {
        constexpr float sides[] = {0.95f, 0.7f, 0.62f, 0.88f};
        return Grey(sides[static_cast<int>(u * 4)] * (0.8f + 0.2f * std::min(3 * v, 1.0f)));
    });
    paint(tile + "light", 512, 512, [](float u, float v) { return Grey(Sunlight(u, v)); });

    paint("tree/treetex", 128, 128, [](float u, float v) {
        if (u < 0.25f) return Grey(0.6f + 0.4f * Noise(u, v, 32));  // the bark
        const float x = (u - 0.625f) / 0.375f;
        const float y = 2 * v - 1;
        const float edge = 0.6f + 0.5f * Noise(u, v, 16);
        return Colour{0.9f, 1, 0.8f, x * x + y * y < edge * edge ? 1.0f : 0.0f} * (0.8f + 0.2f * v);
    });
    // The strips at the ends of roads: arrows that point to the right on a transparent red background, and
    // their glow.
    const auto isArrow = [](float u, float v) {
        return std::abs(v - 0.5f) < 0.3f && std::fmod(u + std::abs(v - 0.5f) * 0.7f, 0.5f) < 0.2f;
    };
    paint("effect/roadend_dead", 128, 128, [&](float u, float v) {
        return isArrow(u, v) ? Colour{1, 0.95f, 0.9f, 0.9f} : Colour{0.8f, 0.1f, 0.05f, 0.5f * (1 - v)};
    });
    paint("effect/roadend_dead_glow", 128, 128, [&](float u, float v) {
        return isArrow(u, v) ? Colour{1, 0.4f, 0.2f, 1} : Colour{0, 0, 0, 0};
    });
    paint("city_kr/metal", 8, 8, [](float, float) { return Grey(0.4f); });
    for (const CityTime& time : CityTimes)
        paint(std::string("skydome/") + time.Sky + "/sky", 512, 256, [&time](float u, float v) {
            const float cloud =
                std::clamp(2.2f * Noise(u, v, 8) * (0.6f + 0.4f * Noise(u, v, 32)) - 0.7f, 0.0f, 1.0f) *
                std::clamp(4 * v - 0.4f, 0.0f, 1.0f);
            const bool isStar = time.Zenith.B < 0.1f && v > 0.15f && Noise(u, v, 256) > 0.985f;
            const Colour air =
                Mix(time.Horizon, time.Zenith, std::sqrt(std::clamp(1.2f * v - 0.1f, 0.0f, 1.0f)));
            return isStar ? Grey(0.8f) : Mix(air, time.Cloud, cloud);
        });
}

}  // namespace Velmora::Demo
