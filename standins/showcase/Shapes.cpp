/*
 * Computes meshes, textures and noise, and puts meshes into the scene. MakeSurface and MakeTexture
 * call the given function at the points of a grid with coordinates from 0 to 1, and don't keep it
 * afterwards. CopyMaterial and AddMesh provide what is needed to show the results.
 */
#include "standins/showcase/Shapes.h"

#include <cmath>

#include "platform/assets/Resources.h"

namespace Velmora::Demo {

// There is one more point than cells in both directions: 24 columns and 4 rows give 25 * 5 = 125
// points and 192 triangles. Both counts must be at least 1, since the coordinates are divided by
// them.
Asset<Mesh> MakeSurface(const std::string& name, int columns, int rows,
                        const std::function<Vec3(float, float)>& point) {
    std::vector<Vec3> positions;
    std::vector<Vec2> uv;
    std::vector<std::uint32_t> triangles;
    for (int y = 0; y <= rows; ++y)
        for (int x = 0; x <= columns; ++x) {
            const Vec2 coordinate{static_cast<float>(x) / static_cast<float>(columns),
                                  static_cast<float>(y) / static_cast<float>(rows)};
            positions.push_back(point(coordinate.X, coordinate.Y));
            uv.push_back(coordinate);
            // The last column and row only close the cells before them and start none of their
            // own.
            if (x == columns || y == rows) continue;
            const auto corner = static_cast<std::uint32_t>(y * (columns + 1) + x);
            const auto above = corner + static_cast<std::uint32_t>(columns) + 1;
            // With 24 columns, the cell at x = 0, y = 1 has the corners 25, 26, 50 and 51, and
            // gives the triangles 25, 50, 51 and 25, 51, 26. Both turn the same way; another order
            // would swap the front and the back of the surface.
            for (const std::uint32_t index : {corner, above, above + 1, corner, above + 1, corner + 1})
                triangles.push_back(index);
        }
    const auto mesh = Make<Mesh>(name);
    mesh->SetPositions(positions);
    mesh->SetUv0(uv);
    mesh->SetUv1(uv);
    mesh->SetTriangles(triangles);
    // Normals follow from the positions and triangles, so these have to be set first.
    mesh->ComputeNormals();
    mesh->ComputeBounds();
    return mesh;
}

Asset<Texture2D> MakeTexture(const std::string& name, int size,
                             const std::function<Colour(float, float)>& colour) {
    const auto texture =
        Make<Texture2D>(Texture::Shape{.Width = size, .Height = size, .Levels = Texture::AllLevels});
    texture->Name = name;
    texture->Filter = FilterMode::Trilinear;
    texture->Anisotropy = 8;
    const auto pixels = texture->Pixels();
    const auto byte = [](float part) {
        // Clamped first, since a value such as 1.2 would not fit into a byte. 0.5 becomes 127.5
        // and is rounded to 128.
        return static_cast<std::uint8_t>(std::lround(std::clamp(part, 0.0f, 1.0f) * 255));
    };
    for (int y = 0; y < size; ++y)
        for (int x = 0; x < size; ++x) {
            // Takes the middle of the pixel: with a size of 4, the coordinates are 0.125, 0.375,
            // 0.625 and 0.875.
            const auto [r, g, b, a] = colour((static_cast<float>(x) + 0.5f) / static_cast<float>(size),
                                             (static_cast<float>(y) + 0.5f) / static_cast<float>(size));
            pixels[static_cast<std::size_t>(y * size + x)] = {byte(r), byte(g), byte(b), byte(a)};
        }
    texture->Upload();
    return texture;
}

// Callers change the copy, and the loaded material stays as it was for its other users.
Asset<Material> CopyMaterial(const char* name) { return Make<Material>(*Resources::Load<Material>(name)); }

Ref<MeshRenderer> AddMesh(const std::string& name, const Ref<SceneObject>& parent, const Vec3& position,
                          const Asset<Mesh>& mesh, const Asset<Material>& material) {
    const auto object = SceneObject::Create(name, parent);
    object->SetLocalPosition(position);
    return object->Add<MeshRenderer>(mesh, material);
}

// Gives values from 0 to 1 that repeat without a seam: with 4 waves, grid point 4 has the value of
// point 0. u and v must not be negative, and waves must be at least 1.
float Noise(float u, float v, int waves) {
    // Returns the random value at a point of the grid. The values between these points are interpolated.
    const auto valueAt = [waves](int x, int y) {
        const auto seed =
            static_cast<unsigned>(x % waves) * 374761393u + static_cast<unsigned>(y % waves) * 668265263u;
        // The product wraps around as an unsigned number. The shift comes before the mask, which
        // leaves ten bits, 0 to 1023.
        return static_cast<float>((seed ^ seed >> 13) * 1274126177 >> 16 & 1023) / 1023;
    };
    const float x = u * static_cast<float>(waves);
    const float y = v * static_cast<float>(waves);
    const int i = static_cast<int>(x);
    const int j = static_cast<int>(y);
    // Is flat at 0 and 1, so no creases show along the grid lines. For example, 0.25 becomes about
    // 0.156.
    const auto smooth = [](float t) { return t * t * (3 - 2 * t); };
    const float a = smooth(x - static_cast<float>(i));
    const float b = smooth(y - static_cast<float>(j));
    return std::lerp(std::lerp(valueAt(i, j), valueAt(i + 1, j), a),
                     std::lerp(valueAt(i, j + 1), valueAt(i + 1, j + 1), a), b);
}

}  // namespace Velmora::Demo
