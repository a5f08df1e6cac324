#include "standins/files/PeopleFiles.h"

#include <fmt/format.h>

#include <cmath>
#include <functional>
#include <nlohmann/json.hpp>
#include <numbers>

#include "base/Files.h"
#include "platform/assets/Bitmap.h"
#include "standins/files/StreamWriter.h"

namespace Velmora::Demo {

using namespace Platform;

namespace {

// In game space, on their feet; they look along -y. Each bone turns about its joint.
struct Limb {
    Vec3 Joint, Middle, Half;
    float Row;    // of the texture, from below
    float Swing;  // radians while walking
};
constexpr Limb limbs[] = {{{0, 0, 1}, {0, 0, 1.2f}, {0.19f, 0.11f, 0.3f}, 0.5f, 0},
                          {{0, 0, 1.5f}, {0, 0, 1.64f}, {0.09f, 0.1f, 0.13f}, 0.9f, 0},
                          {{-0.09f, 0, 0.95f}, {-0.09f, 0, 0.47f}, {0.08f, 0.09f, 0.47f}, 0.1f, 0.5f},
                          {{0.09f, 0, 0.95f}, {0.09f, 0, 0.47f}, {0.08f, 0.09f, 0.47f}, 0.1f, -0.5f},
                          {{-0.24f, 0, 1.45f}, {-0.24f, 0, 1.14f}, {0.05f, 0.06f, 0.33f}, 0.5f, -0.4f},
                          {{0.24f, 0, 1.45f}, {0.24f, 0, 1.14f}, {0.05f, 0.06f, 0.33f}, 0.5f, 0.4f}};

// Rounds off a box: between a ball and a box, from -1 to 1.
float Rounded(float part) { return std::copysign(std::pow(std::abs(part), 0.55f), part); }

std::string Model() {
    constexpr int across = 10, up = 8;
    constexpr float pi = std::numbers::pi_v<float>;
    nlohmann::json model;
    int bone = 0, first = 0;
    for (const Limb& limb : limbs) {
        for (int j = 0; j <= up; ++j)
            for (int i = 0; i <= across; ++i) {
                const float a = 2 * pi * static_cast<float>(i) / across,
                            b = pi * (static_cast<float>(j) / up - 0.5f);
                const Vec3 at = limb.Middle + limb.Half * Vec3{Rounded(std::cos(a)) * Rounded(std::cos(b)),
                                                               Rounded(std::sin(a)) * Rounded(std::cos(b)),
                                                               Rounded(std::sin(b))};
                for (const float value : {at.X, at.Y, at.Z}) model["v"].push_back(value);
                for (const float value : {0.5f, 1 - limb.Row}) model["uv"].push_back(value);
                for (const float value : {static_cast<float>(bone), 65535.0f, 1.0f, 0.0f})
                    model["vw"].push_back(value);
            }
        for (int j = 0; j < up; ++j)
            for (int i = 0; i < across; ++i) {
                const int a = first + j * (across + 1) + i, b = a + across + 1;
                for (const int corner : {a, a + 1, b, b, a + 1, b + 1}) model["i"].push_back(corner);
            }
        first += (across + 1) * (up + 1);
        const Vec3& joint = limb.Joint;
        model["bones"].push_back({{"a", {1, 0, 0, -joint.X, 0, 1, 0, -joint.Y, 0, 0, 1, -joint.Z}}});
        ++bone;
    }
    return model.dump();
}

// One step with each foot.
ByteBuffer Animation(float swing) {
    constexpr std::uint32_t frames = 20, milliseconds = 50;
    Testing::StreamWriter turns, places;
    for (const Limb& limb : limbs)
        for (std::uint32_t frame = 0; frame < frames; ++frame) {
            const float at = static_cast<float>(frame) / (frames - 1) * 2 * std::numbers::pi_v<float>;
            const float half = std::sin(at) * limb.Swing * swing / 2;
            turns(std::cos(half), std::sin(half), 0.0f, 0.0f);
            places(limb.Joint.X, limb.Joint.Y, limb.Joint.Z);
        }
    return Testing::StreamWriter()
        .Zeros(8)(static_cast<std::uint16_t>(std::size(limbs)), std::uint16_t{0}, frames * milliseconds,
                  milliseconds, frames)
        .Append(turns)
        .Append(places)
        .Bytes;
}

}  // namespace

void WritePeople(const std::string& root) {
    const auto put = [&root](const std::string& name, const auto& content) {
        const std::string path = Files::Join(root, "person/" + name);
        Files::CreateFolders(Files::Parent(path));
        Files::Replace(path, content);
    };
    put("models/figure.json", Model());
    put("ani/figure_stand.0m", Animation(0.05f));
    put("ani/figure_walk.0m", Animation(1));
    // Hair and face, shirt, trousers.
    constexpr std::array<Colour32, 3> shirts{{{190, 60, 50, 255}, {60, 110, 170, 255}, {220, 190, 90, 255}}};
    std::string table = "<persons>";
    for (std::size_t i = 0; i < shirts.size(); ++i) {
        Bitmap picture{1, 8, {}};
        picture.Pixels.assign(8, shirts[i]);
        picture.Pixels[0] = {40, 44, 60, 255};
        picture.Pixels[7] = {214, 168, 130, 255};
        const std::string look = fmt::format("look{}", i + 1);
        put("tex/" + look + ".png", EncodePng(picture));
        table += fmt::format("<person id='{}' model='figure' tex='{}' ani='figure' sex='m' age='30'/>", i + 1,
                             look);
    }
    put("person.xml", table + "</persons>");
}

}  // namespace Velmora::Demo
