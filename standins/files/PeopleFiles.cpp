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

// A part of the body with a bone of its own. Persons stand on the ground of game space, and look along -y.
struct Limb {
    Vec3 Joint;         // the point around which the limb turns
    Vec3 Middle, Half;  // the centre of the limb, and half of its size
    float Row;          // position in the texture, from 0 (bottom) to 1
    float Swing;        // the angle in radians by which the limb turns while the person walks
};
// The trunk, the head, two legs and two arms.
constexpr Limb limbs[] = {{{0, 0, 1}, {0, 0, 1.2f}, {0.19f, 0.11f, 0.3f}, 0.5f, 0},
                          {{0, 0, 1.5f}, {0, 0, 1.64f}, {0.09f, 0.1f, 0.13f}, 0.9f, 0},
                          {{-0.09f, 0, 0.95f}, {-0.09f, 0, 0.47f}, {0.08f, 0.09f, 0.47f}, 0.1f, 0.5f},
                          {{0.09f, 0, 0.95f}, {0.09f, 0, 0.47f}, {0.08f, 0.09f, 0.47f}, 0.1f, -0.5f},
                          {{-0.24f, 0, 1.45f}, {-0.24f, 0, 1.14f}, {0.05f, 0.06f, 0.33f}, 0.5f, -0.4f},
                          {{0.24f, 0, 1.45f}, {0.24f, 0, 1.14f}, {0.05f, 0.06f, 0.33f}, 0.5f, 0.4f}};

// Turns a ball into a box with round edges. Applied to the sines and cosines from which the points of a ball
// are computed.
float TowardsBox(float part) { return std::copysign(std::pow(std::abs(part), 0.55f), part); }

// Returns the JSON file of the model: a rounded box for each limb.
std::string Model() {
    constexpr int columns = 10, rows = 8;
    constexpr float pi = std::numbers::pi_v<float>;
    nlohmann::json model;
    int bone = 0, first = 0;
    for (const Limb& limb : limbs) {
        for (int j = 0; j <= rows; ++j)
            for (int i = 0; i <= columns; ++i) {
                const float a = 2 * pi * static_cast<float>(i) / columns;
                const float b = pi * (static_cast<float>(j) / rows - 0.5f);
                const Vec3 direction{TowardsBox(std::cos(a)) * TowardsBox(std::cos(b)),
                                     TowardsBox(std::sin(a)) * TowardsBox(std::cos(b)),
                                     TowardsBox(std::sin(b))};
                const Vec3 position = limb.Middle + limb.Half * direction;
                for (const float value : {position.X, position.Y, position.Z}) model["v"].push_back(value);
                for (const float value : {0.5f, 1 - limb.Row}) model["uv"].push_back(value);
                for (const float value : {static_cast<float>(bone), 65535.0f, 1.0f, 0.0f})
                    model["vw"].push_back(value);
            }
        for (int j = 0; j < rows; ++j)
            for (int i = 0; i < columns; ++i) {
                const int a = first + j * (columns + 1) + i;
                const int b = a + columns + 1;
                for (const int corner : {a, a + 1, b, b, a + 1, b + 1}) model["i"].push_back(corner);
            }
        first += (columns + 1) * (rows + 1);
        const Vec3& joint = limb.Joint;
        model["bones"].push_back({{"a", {1, 0, 0, -joint.X, 0, 1, 0, -joint.Y, 0, 0, 1, -joint.Z}}});
        ++bone;
    }
    return model.dump();
}

// Returns the file of an animation that lasts for one step with each foot. `strength` is 1 for walking, and
// less for smaller movements.
ByteBuffer Animation(float strength) {
    constexpr std::uint32_t poses = 20, millisecondsPerPose = 50;
    Testing::StreamWriter rotations, positions;
    for (const Limb& limb : limbs)
        for (std::uint32_t pose = 0; pose < poses; ++pose) {
            const float phase = static_cast<float>(pose) / (poses - 1) * 2 * std::numbers::pi_v<float>;
            const float halfAngle = std::sin(phase) * limb.Swing * strength / 2;
            rotations(std::cos(halfAngle), std::sin(halfAngle), 0.0f, 0.0f);
            positions(limb.Joint.X, limb.Joint.Y, limb.Joint.Z);
        }
    return Testing::StreamWriter()
        .Zeros(8)(static_cast<std::uint16_t>(std::size(limbs)), std::uint16_t{0}, poses * millisecondsPerPose,
                  millisecondsPerPose, poses)
        .Append(rotations)
        .Append(positions)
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
    // The persons only differ in the colour of their shirts. The texture is one column of pixels: the
    // trousers at the bottom, the shirt, and the skin at the top.
    constexpr std::array<Colour32, 3> shirts{{{190, 60, 50, 255}, {60, 110, 170, 255}, {220, 190, 90, 255}}};
    std::string table = "<persons>";
    for (std::size_t i = 0; i < shirts.size(); ++i) {
        Bitmap image{1, 8, {}};
        image.Pixels.assign(8, shirts[i]);
        image.Pixels[0] = {40, 44, 60, 255};
        image.Pixels[7] = {214, 168, 130, 255};
        const std::string name = fmt::format("look{}", i + 1);
        put("tex/" + name + ".png", EncodePng(image));
        table += fmt::format("<person id='{}' model='figure' tex='{}' ani='figure' sex='m' age='30'/>", i + 1,
                             name);
    }
    put("person.xml", table + "</persons>");
}

}  // namespace Velmora::Demo
