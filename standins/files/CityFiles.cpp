#include "standins/files/CityFiles.h"

#include <cmath>
#include <functional>
#include <numbers>

#include "base/Files.h"
#include "formats/KqfTile.h"
#include "platform/assets/Picture.h"
#include "standins/files/SceneWriter.h"
#include "standins/showcase/Shapes.h"

namespace Velmora::Demo {

using namespace Testing;
using World::KqfTile;

namespace {

constexpr float size = KqfTile::Size, middle = size / 2;
constexpr float roadHalf = 9;

class Writer {
  public:
    explicit Writer(std::string folder) : _folder(std::move(folder)) {}

    void Put(const std::string& path, const ByteBuffer& bytes) const {
        const std::string whole = Files::Join(_folder, path);
        Files::CreateFolders(Files::Parent(whole));
        Files::Replace(whole, bytes);
    }
    void Put(const std::string& path, std::string_view text) const {
        Put(path, ByteBuffer(text.begin(), text.end()));
    }
    void Paint(const std::string& path, int width, int height,
               const std::function<Colour(float u, float v)>& colour) const {
        Picture picture{width, height, {}};
        const auto byte = [](float part) {
            return static_cast<std::uint8_t>(std::clamp(part, 0.0f, 1.0f) * 255);
        };
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) {
                const Colour c = colour((static_cast<float>(x) + 0.5f) / static_cast<float>(width),
                                        (static_cast<float>(y) + 0.5f) / static_cast<float>(height));
                picture.Pixels.push_back({byte(c.R), byte(c.G), byte(c.B), byte(c.A)});
            }
        Put(path, EncodePng(picture));
    }

  private:
    std::string _folder;
};

Colour Grey(float level) { return {level, level, level, 1}; }

// ---- Pictures

void PaintTextures(const Writer& files) {
    files.Paint("field/tex/grass.png", 256, 256, [](float u, float v) {
        const float n = 0.7f + 0.3f * Noise(u, v, 64) * Noise(u, v, 8);
        return Colour{0.34f * n, 0.5f * n, 0.22f * n, 1};
    });
    files.Paint("field/tex/road.png", 256, 256, [](float u, float v) {
        const bool isLine = std::abs(u - 0.5f) < 0.01f && v < 0.5f,
                   isEdge = std::abs(std::abs(u - 0.5f) - 0.46f) < 0.008f;
        return Grey((isLine || isEdge ? 0.85f : 0.32f) * (0.85f + 0.15f * Noise(u, v, 128)));
    });
    files.Paint("field/tex/house.png", 128, 128, [](float u, float v) {
        const float x = std::fmod(u * 4, 1.0f), y = std::fmod(v * 4, 1.0f);
        const bool isWindow = x > 0.25f && x < 0.75f && y > 0.3f && y < 0.8f;
        const float n = 0.9f + 0.1f * Noise(u, v, 32);
        return isWindow ? Colour{0.25f, 0.33f, 0.42f, 1} : Colour{0.78f * n, 0.7f * n, 0.6f * n, 1};
    });
    files.Paint("field/tex/roof.png", 64, 64,
                [](float u, float v) { return Grey(0.45f + 0.1f * Noise(u, v, 16)); });
    files.Paint("field/tex/fence@.png", 64, 64, [](float u, float v) {
        const bool isBar =
            std::fmod(u * 8, 1.0f) < 0.3f || std::abs(v - 0.8f) < 0.06f || std::abs(v - 0.2f) < 0.06f;
        return Colour{0.35f, 0.28f, 0.2f, isBar ? 1.0f : 0.0f};
    });
    files.Paint("field/tex/light.png", 64, 64,
                [](float u, float v) { return Grey(0.8f + 0.2f * Noise(u, v, 4)); });
    files.Paint("tree/treetex.png", 128, 128, [](float u, float v) {
        if (u < 0.25f) return Grey(0.6f + 0.4f * Noise(u, v, 32));  // the bark
        const float x = (u - 0.625f) / 0.375f, y = 2 * v - 1, edge = 0.6f + 0.5f * Noise(u, v, 16);
        return Colour{0.8f, 1, 0.7f, x * x + y * y < edge * edge ? 1.0f : 0.0f};
    });
    files.Paint("skydome/day/sky.png", 512, 256, [](float u, float v) {
        const float cloud =
            std::clamp(2.2f * Noise(u, v, 8) * (0.6f + 0.4f * Noise(u, v, 32)) - 0.7f, 0.0f, 1.0f) *
            std::clamp(4 * v, 0.0f, 1.0f);
        const Colour air{0.59f - 0.3f * v, 0.66f - 0.15f * v, 0.72f + 0.1f * v, 1};
        return Colour{std::lerp(air.R, 0.95f, cloud), std::lerp(air.G, 0.96f, cloud),
                      std::lerp(air.B, 0.97f, cloud), 1};
    });
    files.Paint("city_kr/metal.png", 8, 8, [](float, float) { return Grey(0.4f); });
}

// ---- Ground and houses of a tile

struct Surface {
    std::vector<Vec3> Corners;
    std::vector<Vec2> Uv;
    std::vector<int> Indices;

    // Seen from where its corners run counter-clockwise; the picture repeats so often.
    void Quad(const std::array<Vec3, 4>& corners, float across, float up) {
        const int first = static_cast<int>(Corners.size());
        Corners.insert(Corners.end(), corners.begin(), corners.end());
        for (const Vec2 uv : {Vec2{0, up}, Vec2{across, up}, Vec2{across, 0}, Vec2{0, 0}}) Uv.push_back(uv);
        for (const int corner : {0, 1, 2, 0, 2, 3}) Indices.push_back(first + corner);
    }
    void Floor(float x0, float y0, float x1, float y1, float z, float across, float up) {
        Quad({{{x0, y0, z}, {x1, y0, z}, {x1, y1, z}, {x0, y1, z}}}, across, up);
    }
    void Walls(float x0, float y0, float x1, float y1, float height, float repeat) {
        const Vec2 ring[] = {{x0, y0}, {x1, y0}, {x1, y1}, {x0, y1}};
        for (int i = 0; i < 4; ++i) {
            const Vec2 &a = ring[i], &b = ring[(i + 1) % 4];
            const float length = std::abs(a.X - b.X) + std::abs(a.Y - b.Y);
            Quad({{{a.X, a.Y, 0}, {b.X, b.Y, 0}, {b.X, b.Y, height}, {a.X, a.Y, height}}}, length / repeat,
                 height / repeat);
        }
    }
};

ByteBuffer TileFile(Vec2 corner) {
    Surface grass, road, house, roof, fence;
    grass.Floor(0, 0, size, size, 0, 32, 32);
    road.Floor(middle - roadHalf, 0, middle + roadHalf, size, 0.05f, 1, 24);
    road.Quad({{{0, middle + roadHalf, 0.06f},
                {0, middle - roadHalf, 0.06f},
                {size, middle - roadHalf, 0.06f},
                {size, middle + roadHalf, 0.06f}}},
              1, 24);
    for (int x = 0; x < 8; ++x)
        for (int y = 0; y < 8; ++y) {
            const float at = static_cast<float>(x) * 64 + 32, up = static_cast<float>(y) * 64 + 32;
            if (std::abs(at - middle) < 40 && std::abs(up - middle) < 40)
                continue;  // a square where the roads cross
            const float half = 14 + 4 * Noise(at / size, up / size, 7);
            const float height = 12 + 50 * std::pow(Noise(at / size, up / size, 5), 3.0f);
            house.Walls(at - half, up - half, at + half, up + half, height, 16);
            roof.Floor(at - half, up - half, at + half, up + half, height, 2, 2);
            fence.Walls(at - half - 6, up - half - 6, at + half + 6, up + half + 6, 1.5f, 3);
        }
    StreamWriter w;
    w('K', 'Q', 'F', '1', 5);
    const std::pair<const char*, const Surface*> surfaces[] = {
        {"grass", &grass}, {"road", &road}, {"house", &house}, {"roof", &roof}, {"fence@", &fence}};
    for (const auto& [texture, surface] : surfaces) {
        w.ShortText(texture).ShortText("light")(std::uint8_t{0}, static_cast<int>(surface->Corners.size()));
        for (std::size_t i = 0; i < surface->Corners.size(); ++i) {
            const Vec3& at = surface->Corners[i];
            w(corner.X + at.X, corner.Y + at.Y, at.Z, surface->Uv[i].X, surface->Uv[i].Y, at.X / size,
              at.Y / size);
        }
        w(static_cast<int>(surface->Indices.size()));
        for (const int index : surface->Indices) w(index);
    }
    return w.Bytes;
}

// ---- Trees and lamps along the roads

constexpr float rowAt = roadHalf + 4;

ByteBuffer TreesFile(Vec2 corner) {
    StreamWriter w;
    unsigned count = 0;
    for (float along = 16; along < size; along += 32)
        for (const float side : {-rowAt, rowAt})
            for (const Vec2 at : {Vec2{middle + side, along}, Vec2{along, middle + side}}) {
                w(corner.X + at.X, corner.Y + at.Y, 0.0f, 0.8f + 0.5f * Noise(at.X / size, at.Y / size, 11),
                  0u, 0u);
                ++count;
            }
    return StreamWriter()(count).Append(w).Bytes;
}

ByteBuffer PropsFile(Vec2 corner) {
    StreamWriter w;
    unsigned count = 0;
    for (float along = 32; along < size; along += 64) {
        w.ShortText("lamp");
        for (const float f : {1.0f, 0.0f, 0.0f, 0.0f, 1.0f, 0.0f, 0.0f, 0.0f, 1.0f, corner.X + middle - rowAt,
                              corner.Y + along, 0.0f, 1.0f, 1.0f, 1.0f})
            w(f);
        ++count;
    }
    return StreamWriter()(count).Append(w).Bytes;
}

// A trunk of six sides under a ball of leaves.
ByteBuffer TreeModel() {
    StreamWriter trunk, leaves;
    unsigned corners = 0, count = 0;
    const auto corner = [&](float angle, float radius, float z) {
        trunk(std::cos(angle) * radius, std::sin(angle) * radius, z, 0xFF6B5138u, 0.12f, 1 - z / 5);
        ++corners;
    };
    constexpr float step = std::numbers::pi_v<float> / 3;
    for (int i = 0; i < 6; ++i) {
        const float a = static_cast<float>(i) * step, b = a + step;
        for (const auto& [angle, radius, z] : {std::tuple(a, 0.35f, 0.0f),
                                               {b, 0.35f, 0.0f},
                                               {b, 0.2f, 5.0f},
                                               {a, 0.35f, 0.0f},
                                               {b, 0.2f, 5.0f},
                                               {a, 0.2f, 5.0f}})
            corner(angle, radius, z);
    }
    for (int i = 0; i < 60; ++i) {
        const float up = 1 - 2 * (static_cast<float>(i) + 0.5f) / 60, turn = static_cast<float>(i) * 2.4f;
        const float across = std::sqrt(1 - up * up) * 2.4f;
        const auto light = static_cast<unsigned>(120 + 60 * up);
        leaves(std::cos(turn) * across, std::sin(turn) * across, 6.5f + 2.2f * up, 2.2f, 2.2f);
        for (const Vec2 uv : {Vec2{0.27f, 0.98f}, Vec2{0.98f, 0.98f}, Vec2{0.98f, 0.02f}, Vec2{0.27f, 0.02f}})
            leaves(uv.X, uv.Y);
        leaves(0xFF000000u | light / 2 << 16 | light << 8 | light / 3);
        ++count;
    }
    return StreamWriter().Zeros(8)(corners).Append(trunk)(count).Append(leaves).Bytes;
}

ByteBuffer LampLibrary() {
    Surface post;
    post.Walls(-0.1f, -0.1f, 0.1f, 0.1f, 7, 1);
    post.Quad({{{0, -0.2f, 7}, {3, -0.2f, 7}, {3, 0.2f, 7}, {0, 0.2f, 7}}}, 1, 1);
    const std::vector<std::uint16_t> indices(post.Indices.begin(), post.Indices.end());
    StreamWriter body = Triangles(post.Corners, post.Uv, indices);
    body(0u);
    return StreamWriter()(1u)
        .Append(SceneNode{.Name = "lamp", .Class = "ReXRefObj", .Properties = {Skin("metal")}, .Body = body}
                    .Written())
        .Bytes;
}

ByteBuffer Sky() {
    constexpr int across = 24, up = 8;
    std::vector<Vec3> corners;
    std::vector<Vec2> uv;
    std::vector<std::uint16_t> indices;
    for (int y = 0; y <= up; ++y)
        for (int x = 0; x <= across; ++x) {
            const Vec2 at{static_cast<float>(x) / across, static_cast<float>(y) / up};
            const float turn = at.X * 2 * std::numbers::pi_v<float>,
                        rise = at.Y * std::numbers::pi_v<float> / 2 - 0.1f;
            corners.push_back(
                Vec3{std::cos(turn) * std::cos(rise), std::sin(turn) * std::cos(rise), std::sin(rise)} *
                1000);
            uv.push_back({at.X, 1 - at.Y});
            if (x == across || y == up) continue;
            const int i = y * (across + 1) + x, above = i + across + 1;
            for (const int corner : {i, i + 1, above + 1, i, above + 1, above})
                indices.push_back(static_cast<std::uint16_t>(corner));
        }
    return SceneNode{.Name = "sky",
                     .Class = "ReTriList",
                     .Properties = {Skin("sky")},
                     .Body = Triangles(corners, uv, indices)}
        .Written()
        .Bytes;
}

}  // namespace

void WriteCity(const std::string& folder, int radius) {
    const Writer files(folder);
    PaintTextures(files);
    files.Put("tree/tree.xml", "<tree name='oak'/>");
    files.Put("tree/oak.0m", TreeModel());
    files.Put("xref/maps.txt", "kr city_kr\n");
    files.Put("city_kr/q9x_xref.0m", LampLibrary());
    files.Put("skydome/day/skydome.0m", Sky());
    for (int x = -radius; x <= radius; ++x)
        for (int y = -radius; y <= radius; ++y) {
            const std::string tile = "field/kr/" + KqfTile::Name("kr", 1000 + x, 1000 + y);
            const Vec2 corner{static_cast<float>(x) * size, static_cast<float>(y) * size};
            files.Put(tile + ".kqf", TileFile(corner));
            files.Put(tile + ".trees", TreesFile(corner));
            files.Put(tile + ".props", PropsFile(corner));
        }
}

}  // namespace Velmora::Demo
