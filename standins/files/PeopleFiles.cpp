#include "standins/files/PeopleFiles.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <nlohmann/json.hpp>
#include <numbers>
#include <vector>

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
    enum { Still, Leg, Arm } Kind = Still;
};
// The trunk, the head, two legs and two arms: first the one on the side of -x, then the other.
constexpr Limb limbs[] = {{{0, 0, 1}, {0, 0, 1.2f}, {0.19f, 0.11f, 0.3f}, 0.5f},
                          {{0, 0, 1.5f}, {0, 0, 1.64f}, {0.09f, 0.1f, 0.13f}, 0.9f},
                          {{-0.09f, 0, 0.95f}, {-0.09f, 0, 0.47f}, {0.08f, 0.09f, 0.47f}, 0.1f, Limb::Leg},
                          {{0.09f, 0, 0.95f}, {0.09f, 0, 0.47f}, {0.08f, 0.09f, 0.47f}, 0.1f, Limb::Leg},
                          {{-0.24f, 0, 1.45f}, {-0.24f, 0, 1.14f}, {0.05f, 0.06f, 0.33f}, 0.5f, Limb::Arm},
                          {{0.24f, 0, 1.45f}, {0.24f, 0, 1.14f}, {0.05f, 0.06f, 0.33f}, 0.5f, Limb::Arm}};
constexpr float pi = std::numbers::pi_v<float>;

// Turns a ball into a box with round edges. Applied to the sines and cosines from which the points of a ball
// are computed.
float TowardsBox(float part) { return std::copysign(std::pow(std::abs(part), 0.55f), part); }

constexpr int columns = 10, rows = 8;

// Returns the vertices of a limb, which is a rounded box.
std::vector<Vec3> VerticesOf(const Limb& limb) {
    std::vector<Vec3> vertices;
    for (int j = 0; j <= rows; ++j)
        for (int i = 0; i <= columns; ++i) {
            const float a = 2 * pi * static_cast<float>(i) / columns;
            const float b = pi * (static_cast<float>(j) / rows - 0.5f);
            const Vec3 direction{TowardsBox(std::cos(a)) * TowardsBox(std::cos(b)),
                                 TowardsBox(std::sin(a)) * TowardsBox(std::cos(b)), TowardsBox(std::sin(b))};
            vertices.push_back(limb.Middle + limb.Half * direction);
        }
    return vertices;
}

// Returns the JSON file of the model.
std::string Model() {
    nlohmann::json model;
    int bone = 0, first = 0;
    for (const Limb& limb : limbs) {
        for (const Vec3& position : VerticesOf(limb)) {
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

// How a limb is turned about its joint, in radians; positive angles move its lower end backwards. `Lift` is
// the height by which the limb is raised, in metres.
struct Turn {
    float Angle = 0, Lift = 0;
};

// Returns the turn of a leg, which makes one step in each second. `time` is between 0 and 1. In the first
// half, the foot stays where it is on the ground, while the body moves on at 1.2 m/s.
Turn LegAt(float time) {
    constexpr float speed = 1.2f, length = 0.95f;
    if (time < 0.5f) return {std::asin(speed * (time - 0.25f) / length)};
    const float part = 2 * time - 1;
    return {std::asin(speed / 4 * std::cos(pi * part) / length), 0.06f * std::sin(pi * part)};
}

// Returns how far the limb reaches below its joint.
float DepthOf(const Limb& limb, const Turn& turn) {
    float depth = 0;
    for (const Vec3& vertex : VerticesOf(limb)) {
        const Vec3 v = vertex - limb.Joint;
        depth = std::max(depth, -v.Y * std::sin(turn.Angle) - v.Z * std::cos(turn.Angle) - turn.Lift);
    }
    return depth;
}

// Returns the file of an animation that lasts for one step with each foot. If the person stands, only the
// arms move a little.
ByteBuffer Animation(bool isWalking) {
    constexpr std::uint32_t poses = 100, millisecondsPerPose = 10;
    std::array<std::vector<Turn>, std::size(limbs)> turns;
    std::vector<float> heights(poses);  // of the hips, so that the lower foot touches the ground
    for (std::size_t i = 0; i < std::size(limbs); ++i)
        for (std::uint32_t pose = 0; pose < poses; ++pose) {
            const float time = static_cast<float>(pose) / poses;
            const bool isSecond = limbs[i].Joint.X > 0;
            Turn turn;
            if (limbs[i].Kind == Limb::Leg) {
                if (isWalking) turn = LegAt(std::fmod(time + (isSecond ? 0.5f : 0), 1.0f));
                heights[pose] = std::max(heights[pose], DepthOf(limbs[i], turn));
            } else if (limbs[i].Kind == Limb::Arm) {
                turn.Angle = std::cos(2 * pi * time) * (isWalking ? 0.4f : 0.02f) * (isSecond ? -1 : 1);
            }
            turns[i].push_back(turn);
        }
    Testing::StreamWriter rotations, positions;
    for (std::size_t i = 0; i < std::size(limbs); ++i)
        for (std::uint32_t pose = 0; pose < poses; ++pose) {
            const auto& [angle, lift] = turns[i][pose];
            const Vec3& joint = limbs[i].Joint;
            constexpr float hips = 0.95f;
            rotations(std::cos(angle / 2), std::sin(angle / 2), 0.0f, 0.0f);
            positions(joint.X, joint.Y, joint.Z - hips + heights[pose] + lift);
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
    put("ani/figure_stand.0m", Animation(false));
    put("ani/figure_walk.0m", Animation(true));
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
