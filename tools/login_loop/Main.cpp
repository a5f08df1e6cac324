// Draws the video behind the login screen, an endless drive along a boulevard at night, and writes its frames
// as raw pixels. With Debian's ffmpeg, these commands create resources/login/bg_loop.webm:
//
//     ninja -C build login_loop
//     build/tools/login_loop | ffmpeg -f rawvideo -pix_fmt rgb24 -s 1280x576 -r 25 -i - -c:v libvpx-vp9
//         -pix_fmt yuv420p -b:v 0 -crf 33 -g 250 -row-mt 1 -cpu-used 2 resources/login/bg_loop.webm
#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdio>
#include <numbers>
#include <thread>
#include <vector>

namespace {

constexpr int Width = 1280, Height = 576, Frames = 250;

struct Light {
    float R = 0, G = 0, B = 0;
    Light operator+(const Light& o) const { return {R + o.R, G + o.G, B + o.B}; }
    Light operator*(float s) const { return {R * s, G * s, B * s}; }
};
Light Mix(const Light& a, const Light& b, float t) { return a * (1 - t) + b * t; }
float Smooth(float from, float to, float x) {
    const float t = std::clamp((x - from) / (to - from), 0.0f, 1.0f);
    return t * t * (3 - 2 * t);
}
// Returns a random number from 0 to 1 that depends only on the arguments.
float RandomPart(int a, int b, int c = 0) {
    auto n = static_cast<std::uint32_t>(a) * 374761393u + static_cast<std::uint32_t>(b) * 668265263u +
             static_cast<std::uint32_t>(c) * 2147483647u;
    n = (n ^ (n >> 13)) * 1274126177u;
    n = (n ^ (n >> 16)) * 2246822519u;
    return static_cast<float>((n ^ (n >> 15)) & 0xFFFF) / 65535;
}

// The scene, in metres. The camera moves along z. The street repeats after LoopLength, so that the video can
// repeat, too.
constexpr float LoopLength = 160, EyeHeight = 2.2f;
constexpr float FocalLength = 620, CentreX = 640, Horizon = 300;  // of the image, in pixels
constexpr float KerbX = 9, WallX = 19;                            // distances from the middle of the street
constexpr float HouseLength = 20, LampDistance = 32, DashLength = 10;
constexpr int HouseCount = static_cast<int>(LoopLength / HouseLength);

constexpr Light Amber{1.0f, 0.62f, 0.28f}, Red{1.0f, 0.09f, 0.13f}, White{0.85f, 0.92f, 1.0f},
    Teal{0.15f, 0.75f, 0.85f};

Light Sky(float y) {
    const float up = std::clamp((Horizon - y) / Horizon, 0.0f, 1.0f);
    return Mix(Mix({0.30f, 0.045f, 0.085f}, {0.085f, 0.028f, 0.085f}, Smooth(0, 0.28f, up)),
               {0.012f, 0.018f, 0.045f}, Smooth(0.12f, 0.85f, up));
}

// How clearly things at this distance are visible through the haze, from 0 to 1.
float Visibility(float z) { return std::exp(-std::pow(z / 130, 1.4f)); }

// Returns the light of the houses along the street at a pixel, or of their reflection in the road. `isHouse`
// tells whether there is a house at this pixel.
Light Houses(float x, float y, float travelled, bool isReflection, bool& isHouse) {
    const int side = x < CentreX ? 0 : 1;
    const float z = FocalLength * WallX / std::max(std::abs(x - CentreX), 0.5f);
    const float height = (EyeHeight + (Horizon - y) * z / FocalLength) * (isReflection ? -1.0f : 1.0f);
    const float along = z + travelled;
    const int house = static_cast<int>(std::floor(along / HouseLength));
    const int index = house % HouseCount;
    const float houseHeight = 12 + 34 * RandomPart(index, side, 1);
    isHouse = height < houseHeight && z < 900;
    if (!isHouse) return {};
    const Light stone = Mix({0.020f, 0.022f, 0.036f}, {0.040f, 0.030f, 0.045f}, RandomPart(index, side, 2));
    Light light = stone * (1 + 1.6f * Smooth(9, 0, height));  // lit from the street
    // Distant windows are too small to be drawn, so the whole wall gets their average light.
    const float column = (along - HouseLength * static_cast<float>(house)) / 2.5f;
    const float floor = height / 3.4f;
    const int c = static_cast<int>(column);
    const int f = static_cast<int>(std::floor(floor));
    const float u = column - static_cast<float>(c);
    const float v = floor - static_cast<float>(f);
    const float frame =
        Smooth(0.18f, 0.26f, u) * Smooth(0.82f, 0.74f, u) * Smooth(0.25f, 0.33f, v) * Smooth(0.85f, 0.77f, v);
    const float sharp = Smooth(150, 60, z);
    const float isLit = RandomPart(index * 64 + c, f, side) < 0.3f;
    const Light glow = RandomPart(index * 64 + c, f, side + 7) < 0.72f ? Amber : White;
    const float bright = 0.12f + 0.5f * RandomPart(c, f, index + 3);
    if (f > 0) light = light + glow * (bright * (sharp * isLit * frame + (1 - sharp) * 0.09f));
    if (f == 0) {  // shops
        const float shop = (along - HouseLength * static_cast<float>(house)) / 5;
        const float w = shop - std::floor(shop);
        const int number = index * 8 + static_cast<int>(shop);
        const Light sign = RandomPart(number, side, 4) < 0.6f   ? Amber
                           : RandomPart(number, side, 5) < 0.5f ? Teal
                                                                : Red;
        const float pane = Smooth(0.05f, 0.09f, w) * Smooth(0.95f, 0.91f, w) * Smooth(0.08f, 0.14f, v);
        light = light + sign * (0.34f * RandomPart(number, side, 6) * pane * Smooth(0.78f, 0.70f, v));
        light = light + sign * (0.6f * pane * Smooth(0.8f, 0.83f, v) * Smooth(0.95f, 0.92f, v));
    }
    return light * Visibility(z) + Sky(Horizon - 12) * (1 - Visibility(z)) * 0.55f;
}

Light Ground(float x, float y, float travelled) {
    const float z = FocalLength * EyeHeight / std::max(y - Horizon, 0.5f);
    const float across = (x - CentreX) * z / FocalLength;
    const float width = std::max(0.07f, 1.2f * z / FocalLength);  // the width of a line: at least one pixel
    const auto line = [&](float x0) { return Smooth(width, 0, std::abs(across - x0)) * 0.07f / width; };
    const float step = std::fmod(z + travelled, DashLength) / DashLength;
    const float dashes =
        std::lerp(0.4f, Smooth(0, 0.04f, step) * Smooth(0.44f, 0.4f, step), Smooth(90, 40, z));
    // The wet asphalt reflects the sky, most strongly at flat angles.
    Light light = Light{0.012f, 0.013f, 0.02f} + Sky(2 * Horizon - y) * (0.10f + 0.5f * Smooth(15, 120, z));
    bool isHouse = false;
    const Light mirrored = Houses(x, y, travelled, true, isHouse);
    if (isHouse) light = light * 0.75f + mirrored * 0.2f;
    if (std::abs(across) > KerbX) light = light * 0.7f + Light{0.012f, 0.010f, 0.014f};
    light =
        light + Light{0.40f, 0.37f, 0.34f} * (line(-KerbX + 0.5f) + line(KerbX - 0.5f) +
                                              dashes * (line(-3.2f) + line(3.2f)) + line(-0.2f) + line(0.2f));
    return light * Visibility(z) + Sky(Horizon - 12) * (1 - Visibility(z)) * 0.55f;
}

using Image = std::vector<Light>;

// Adds a soft elliptic spot of light. Its half axes are 3 * `wide` and 3 * `high` pixels long.
void AddGlow(Image& image, float x, float y, float wide, float high, const Light& light) {
    const int left = std::max(0, static_cast<int>(x - 3 * wide));
    const int right = std::min(Width - 1, static_cast<int>(x + 3 * wide));
    const int top = std::max(0, static_cast<int>(y - 3 * high));
    const int bottom = std::min(Height - 1, static_cast<int>(y + 3 * high));
    for (int j = top; j <= bottom; ++j)
        for (int i = left; i <= right; ++i) {
            const float u = (static_cast<float>(i) - x) / wide;
            const float v = (static_cast<float>(j) - y) / high;
            const float far = u * u + v * v;
            if (far < 9) {
                Light& pixel = image[static_cast<std::size_t>(j * Width + i)];
                pixel = pixel + light * (std::exp(-far * 1.6f) * (1 - far / 9));
            }
        }
}

// Draws a lamp with its halo and its reflection in the road.
void AddLamp(Image& image, float x, float height, float z, float size, const Light& light) {
    if (z < 1.5f) return;
    const float scale = FocalLength / z;
    const float imageX = CentreX + x * scale;
    const float seen = Visibility(z) * Smooth(1.5f, 6, z);
    const float radius = std::max(size * scale, 0.9f);
    const float dim = std::min(1.0f, size * scale / 0.9f + 0.25f);
    const float y = Horizon + (EyeHeight - height) * scale;
    const float mirrored = Horizon + (EyeHeight + height) * scale;
    AddGlow(image, imageX, y, radius, radius, light * (2.2f * seen * dim));
    AddGlow(image, imageX, y, radius * 6, radius * 6, light * (0.16f * seen * dim));
    AddGlow(image, imageX, mirrored, radius * 1.8f, radius * 9 + 0.35f * (mirrored - Horizon),
            light * (0.15f * seen * dim));
}

// Draws the front lights of oncoming cars on the left, and the tail lights of other cars on the right. `time`
// goes from 0 to 1 in the course of the video.
void AddTraffic(Image& image, float time) {
    constexpr float stretch = 260;
    for (int i = 0; i < 7; ++i) {
        const float start = stretch * (static_cast<float>(i) + 0.6f * RandomPart(i, 5)) / 7;
        const float coming = std::fmod(start + stretch * (2 - 2 * time), stretch);
        const float going = std::fmod(start + stretch * (1 + time), stretch);
        const float edge = Smooth(stretch, stretch - 60, coming);
        const float fade = Smooth(stretch, stretch - 60, going);
        const float lane = i % 2 ? 1.7f : 5.6f;
        for (const float half : {-0.72f, 0.72f}) {
            AddLamp(image, -lane + half, 0.7f, coming, 0.10f, White * (0.9f * edge));
            AddLamp(image, lane + half, 0.8f, going, 0.09f, Red * (1.1f * fade));
        }
    }
}

void DrawFrame(Image& image, int frame) {
    const float time = static_cast<float>(frame) / Frames;
    const float travelled = LoopLength * time;
    constexpr int fine = 3;  // each pixel is the mean of 3 x 3 points
    for (int j = 0; j < Height; ++j)
        for (int i = 0; i < Width; ++i) {
            Light sum;
            for (int k = 0; k < fine * fine; ++k) {
                const float x = static_cast<float>(i) + (static_cast<float>(k % fine) + 0.5f) / fine;
                const float y = static_cast<float>(j) + (static_cast<float>(k / fine) + 0.5f) / fine;
                // The distance in pixels from the horizon down to the foot of the houses.
                const float footDistance = std::abs(x - CentreX) * EyeHeight / WallX;
                bool isHouse = false;
                Light light;
                if (y < Horizon + footDistance) light = Houses(x, y, travelled, false, isHouse);
                if (!isHouse) light = y < Horizon ? Sky(y) : Ground(x, y, travelled);
                sum = sum + light;
            }
            image[static_cast<std::size_t>(j * Width + i)] = sum * (1.0f / (fine * fine));
        }
    AddGlow(image, CentreX, Horizon, 300, 40, Light{0.20f, 0.025f, 0.045f});
    for (float z = LampDistance - std::fmod(travelled, LampDistance); z < 320; z += LampDistance)
        for (const float side : {-1.0f, 1.0f}) AddLamp(image, side * (KerbX + 0.6f), 7.5f, z, 0.16f, Amber);
    AddTraffic(image, time);
}

}  // namespace

int main() {
    const int threadCount = static_cast<int>(std::max(1u, std::thread::hardware_concurrency()));
    std::vector<Image> images(static_cast<std::size_t>(threadCount), Image(Width * Height));
    std::vector<std::uint8_t> bytes(Width * Height * 3);
    for (int first = 0; first < Frames; first += threadCount) {
        const int count = std::min(threadCount, Frames - first);
        std::vector<std::jthread> threads;
        for (int i = 0; i < count; ++i)
            threads.emplace_back([&, i] { DrawFrame(images[static_cast<std::size_t>(i)], first + i); });
        threads.clear();
        for (int i = 0; i < count; ++i) {
            auto out = bytes.begin();
            for (const Light& light : images[static_cast<std::size_t>(i)])
                for (const float part : {light.R, light.G, light.B})
                    *out++ = static_cast<std::uint8_t>(255 * std::pow(1 - std::exp(-1.6f * part), 1 / 1.45f) +
                                                       0.5f);
            if (std::fwrite(bytes.data(), 1, bytes.size(), stdout) != bytes.size()) return 1;
        }
    }
}
