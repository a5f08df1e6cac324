#include "standins/files/EffectTextures.h"

#include <cmath>

#include "base/Files.h"
#include "standins/showcase/Shapes.h"

namespace Velmora::Demo {

void SaveTexture(const std::string& root, const std::string& name, int size,
                 const std::function<Colour(float, float)>& colour) {
    const auto texture = MakeTexture(name, size, colour);
    const auto pixels = texture->Pixels();
    const std::string folder = Files::Join(root, "effect");
    Files::CreateFolders(folder);
    Files::Replace(Files::Join(folder, name + ".png"),
                   EncodePng({size, size, {pixels.begin(), pixels.end()}}));
}

float DistanceFromCentre(float u, float v, int columns, int rows) {
    // Returns the position within a column or row, from -1 to 1.
    const auto inField = [](float coordinate, int count) {
        const float scaled = coordinate * static_cast<float>(count);
        return 2 * (scaled - std::floor(scaled)) - 1;
    };
    return std::hypot(inField(u, columns), inField(v, rows));
}

// ---- Textures with 8 x 8 images, which show how a particle changes during its life

static constexpr int imagesPerSide = 8;

// Returns the age of the particle in the image at this texture coordinate, from 0 to 1. The first image is in
// the upper left corner.
static float AgeAt(float u, float v) {
    constexpr float count = imagesPerSide;
    return (count * std::floor((1 - v) * count) + std::floor(u * count)) / (count * count);
}

static float DistanceFromParticle(float u, float v) {
    return DistanceFromCentre(u, v, imagesPerSide, imagesPerSide);
}

static void SaveSmoke(const std::string& root, const char* name, float grey) {
    SaveTexture(root, name, 512, [grey](float u, float v) {
        const float density =
            std::max(0.0f, 1 - DistanceFromParticle(u, v)) * (0.5f + 0.8f * Noise(u, v, 64));
        return Colour{grey, grey, grey, 0.7f * density * (1 - AgeAt(u, v))};
    });
}

// Saves a flame that turns from blue to red. It is faint, because many flames are drawn over each other and
// add up.
static void SaveFlame(const std::string& root, const char* name) {
    SaveTexture(root, name, 512, [](float u, float v) {
        constexpr Colour blue{0.3f, 0.45f, 1, 1}, red{1, 0.4f, 0.1f, 1};
        const float age = AgeAt(u, v);
        const float light = std::max(0.0f, 1 - DistanceFromParticle(u, v) * (1 + age));
        const Colour colour = Mix(blue, red, std::min(2 * age, 1.0f));
        return Colour{colour.R, colour.G, colour.B, 0.4f * light * light * (1 - age)};
    });
}

void SaveCarTextures(const std::string& root) {
    SaveSmoke(root, "driftsmoke", 0.95f);
    SaveSmoke(root, "driftsmokeblack", 0.08f);
    SaveFlame(root, "boostfire");
    SaveFlame(root, "boostfireflame");
    // Two beams of light on the street. The car is at the lower edge.
    SaveTexture(root, "headlights", 128, [](float u, float v) {
        const auto beam = [&](float centre) {
            const float offset = (u - 0.5f - centre) / (0.08f + 0.3f * v);
            return std::exp(-4 * offset * offset);
        };
        const float strength = std::min(1.0f, 12 * v) * (1 - v);
        return Colour{1, 0.95f, 0.8f, 0.5f * strength * (beam(-0.1f) + beam(0.1f))};
    });
    // Four images side by side: three bubbles, and one that bursts.
    SaveTexture(root, "bubble_source", 256, [](float u, float v) {
        const float distance = DistanceFromCentre(u, v, 4);
        const float rim = std::exp(-std::pow((distance - 0.8f) * 9, 2.0f));
        const bool isBursting = u >= 0.75f;
        const float alpha = isBursting ? 0.5f * rim * Noise(u, v, 32) : rim + 0.1f * (distance < 0.8f);
        return Colour{0.8f, 0.9f, 1, alpha};
    });
}

}  // namespace Velmora::Demo
