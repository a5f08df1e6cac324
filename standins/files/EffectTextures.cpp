#include "standins/files/EffectTextures.h"

#include <cmath>

#include "base/Files.h"
#include "standins/showcase/Shapes.h"

namespace Velmora::Demo {

void SaveTexture(const std::string& root, const std::string& name, int edge,
                 const std::function<Colour(float, float)>& colour) {
    const auto texture = MakeTexture(name, edge, colour);
    const auto pixels = texture->Pixels();
    const std::string folder = Files::Join(root, "effect");
    Files::CreateFolders(folder);
    Files::Replace(Files::Join(folder, name + ".png"),
                   EncodePng({edge, edge, {pixels.begin(), pixels.end()}}));
}

float DistanceFromCentre(float u, float v, int columns, int rows) {
    const auto within = [](float part, int count) {
        const float at = part * static_cast<float>(count);
        return 2 * (at - std::floor(at)) - 1;
    };
    return std::hypot(within(u, columns), within(v, rows));
}

// Of a picture among 8 x 8, from 0 to 1.
static float AgeAt(float u, float v) { return (8 * std::floor((1 - v) * 8) + std::floor(u * 8)) / 64; }

void SaveCarTextures(const std::string& root) {
    // 8 x 8 pictures, in which a puff fades away.
    const auto save = [&root](const char* name, float grey) {
        SaveTexture(root, name, 512, [grey](float u, float v) {
            const float thick =
                std::max(0.0f, 1 - DistanceFromCentre(u, v, 8, 8)) * (0.5f + 0.8f * Noise(u, v, 64));
            return Colour{grey, grey, grey, 0.7f * thick * (1 - AgeAt(u, v))};
        });
    };
    save("driftsmoke", 0.95f);
    save("driftsmokeblack", 0.08f);
    // The same for flames: blue at first, then red. Many lie on one another and add up.
    for (const char* name : {"boostfire", "boostfireflame"})
        SaveTexture(root, name, 512, [](float u, float v) {
            const float age = AgeAt(u, v),
                        light = std::max(0.0f, 1 - DistanceFromCentre(u, v, 8, 8) * (1 + age));
            const Colour colour =
                Mix(Colour{0.3f, 0.45f, 1, 1}, Colour{1, 0.4f, 0.1f, 1}, std::min(2 * age, 1.0f));
            return Colour{colour.R, colour.G, colour.B, 0.4f * light * light * (1 - age)};
        });
    // Two beams, from below up.
    SaveTexture(root, "headlights", 128, [](float u, float v) {
        const auto beam = [&](float middle) {
            const float off = (u - 0.5f - middle) / (0.08f + 0.3f * v);
            return std::exp(-4 * off * off);
        };
        const float far = std::min(1.0f, 12 * v) * (1 - v);
        return Colour{1, 0.95f, 0.8f, 0.5f * far * (beam(-0.1f) + beam(0.1f))};
    });
    // Three bubbles, and one that bursts.
    SaveTexture(root, "bubble_source", 256, [](float u, float v) {
        const float r = DistanceFromCentre(u, v, 4), rim = std::exp(-std::pow((r - 0.8f) * 9, 2.0f));
        return Colour{0.8f, 0.9f, 1, u < 0.75f ? rim + 0.1f * (r < 0.8f) : 0.5f * rim * Noise(u, v, 32)};
    });
}

}  // namespace Velmora::Demo
