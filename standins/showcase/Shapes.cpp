#include "standins/showcase/Shapes.h"

#include <cmath>

#include "platform/assets/Resources.h"

namespace Velmora::Demo {

Asset<Mesh> Surface(const std::string& name, int across, int up,
                    const std::function<Vec3(float, float)>& point) {
    std::vector<Vec3> positions;
    std::vector<Vec2> uv;
    std::vector<std::uint32_t> triangles;
    for (int y = 0; y <= up; ++y)
        for (int x = 0; x <= across; ++x) {
            const Vec2 at{static_cast<float>(x) / static_cast<float>(across),
                          static_cast<float>(y) / static_cast<float>(up)};
            positions.push_back(point(at.X, at.Y));
            uv.push_back(at);
            if (x == across || y == up) continue;
            const auto corner = static_cast<std::uint32_t>(y * (across + 1) + x);
            const auto above = corner + static_cast<std::uint32_t>(across) + 1;
            for (const std::uint32_t index : {corner, above, above + 1, corner, above + 1, corner + 1})
                triangles.push_back(index);
        }
    const auto mesh = Make<Mesh>(name);
    mesh->SetPositions(positions);
    mesh->SetUv0(uv);
    mesh->SetUv1(uv);
    mesh->SetTriangles(triangles);
    mesh->ComputeNormals();
    mesh->ComputeBounds();
    return mesh;
}

Asset<Texture2D> Paint(const std::string& name, int edge, const std::function<Colour(float, float)>& colour) {
    const auto texture =
        Make<Texture2D>(Texture::Shape{.Width = edge, .Height = edge, .Levels = Texture::AllLevels});
    texture->Name = name;
    texture->Filter = FilterMode::Trilinear;
    texture->Anisotropy = 8;
    const auto pixels = texture->Pixels();
    const auto byte = [](float part) {
        return static_cast<std::uint8_t>(std::lround(std::clamp(part, 0.0f, 1.0f) * 255));
    };
    for (int y = 0; y < edge; ++y)
        for (int x = 0; x < edge; ++x) {
            const auto [r, g, b, a] = colour((static_cast<float>(x) + 0.5f) / static_cast<float>(edge),
                                             (static_cast<float>(y) + 0.5f) / static_cast<float>(edge));
            pixels[static_cast<std::size_t>(y * edge + x)] = {byte(r), byte(g), byte(b), byte(a)};
        }
    texture->Upload();
    return texture;
}

Asset<Material> Look(const char* name) { return Make<Material>(*Resources::Load<Material>(name)); }

Ref<MeshRenderer> Show(const std::string& name, const Ref<SceneObject>& parent, const Vec3& at,
                       const Asset<Mesh>& mesh, const Asset<Material>& look) {
    const auto object = SceneObject::Create(name, parent);
    object->SetLocalPosition(at);
    return object->Add<MeshRenderer>(mesh, look);
}

float Noise(float u, float v, int waves) {
    const auto at = [waves](int x, int y) {
        const auto seed =
            static_cast<unsigned>(x % waves) * 374761393u + static_cast<unsigned>(y % waves) * 668265263u;
        return static_cast<float>((seed ^ seed >> 13) * 1274126177 >> 16 & 1023) / 1023;
    };
    const float x = u * static_cast<float>(waves), y = v * static_cast<float>(waves);
    const int i = static_cast<int>(x), j = static_cast<int>(y);
    const auto smooth = [](float t) { return t * t * (3 - 2 * t); };
    const float a = smooth(x - static_cast<float>(i)), b = smooth(y - static_cast<float>(j));
    return std::lerp(std::lerp(at(i, j), at(i + 1, j), a), std::lerp(at(i, j + 1), at(i + 1, j + 1), a), b);
}

}  // namespace Velmora::Demo
