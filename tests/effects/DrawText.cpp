/*
 * Turns meshes, materials and recorded draw commands into text that can be compared with a
 * recording. Each draw gets a head line with the mesh name and the shader values that differ from
 * their defaults, followed by its geometry. Pairs of triangles that form a square are shortened to
 * one line, and other triangles list their corners. Numbers go through ShortFixed with 3 as its
 * second argument, so its rounding decides which small differences the text can show.
 */
#include "tests/effects/DrawText.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <span>
#include <vector>

#include "base/Numbers.h"
#include "data/GameData.h"

namespace Velmora::Testing {

using namespace Platform;

namespace {

std::string TextOf(std::span<const float> numbers) {
    std::string text;
    for (const float number : numbers) text += (text.empty() ? "" : " ") + ShortFixed(number, 3);
    return text;
}
std::string TextOf(const Vec2& v) { return TextOf(std::array{v.X, v.Y}); }
std::string TextOf(const Vec3& v) { return TextOf(std::array{v.X, v.Y, v.Z}); }
std::string TextOf(const Colour& c) { return TextOf(std::array{c.R, c.G, c.B, c.A}); }

std::string TextOf(const PropertyValue& value, int numbers) {
    if (value.Texture) {
        // Textures are compared by id, but the text gets the path under which the game data lists
        // them, or their own name if it does not.
        for (const auto& [path, texture] : World::GameData::Textures())
            if (texture.Id() == value.Texture.Id()) return path;
        return value.Texture->Name;
    }
    std::string text;
    for (const Vec4& v : value.Numbers) {
        // A value is stored as four numbers, but only as many as the shader declares are written.
        const std::array all{v.X, v.Y, v.Z, v.W};
        text += (text.empty() ? "" : ", ") + TextOf(std::span(all).first(static_cast<std::size_t>(numbers)));
    }
    return text;
}

// Whether two triangles form a square of four successive vertices.
bool IsSquare(std::span<const std::uint32_t> corners) {
    // Needs exactly six corners. Sorting makes the order of the corners irrelevant: 4 5 6 4 6 7
    // becomes 4 4 5 6 6 7, which fits. The vertices shared by both triangles must be the first and
    // the third, so 0 1 2 2 1 3 is not a square here.
    std::array<std::uint32_t, 6> sorted;
    std::ranges::copy(corners, sorted.begin());
    std::ranges::sort(sorted);
    const std::uint32_t first = sorted[0];
    return first % 4 == 0 && sorted == std::array{first, first, first + 1, first + 2, first + 2, first + 3};
}

// Describes a square from the data of its four vertices. `colours` may be null.
std::string SquareText(const Vec3* positions, const Vec3* uv, const Colour* colours) {
    const Vec3& corner = positions[0];
    const Vec3& opposite = positions[2];
    std::string text = fmt::format("  at {}, sides {} and {}", TextOf((corner + opposite) * 0.5f),
                                   TextOf(positions[1] - corner), TextOf(positions[3] - corner));
    // In a parallelogram both pairs of opposite corners have the same sum. Otherwise the middle
    // and two sides do not describe the shape fully, and the text says so.
    if (Length(corner + opposite - positions[1] - positions[3]) > 0.001f) text += ", crooked";
    if (colours) {
        text += ", colour " + TextOf(colours[0]);
        if (std::count(colours, colours + 4, colours[0]) != 4) text += " and others";
    }
    const float slice = uv[0].Z;
    text += fmt::format(", uv {} to {}", TextOf(Vec2{uv[0].X, uv[0].Y}), TextOf(Vec2{uv[2].X, uv[2].Y}));
    if (slice != 0) text += ", slice " + TextOf({&slice, 1});
    // The text names the uv of two opposite vertices only. The other two must be the remaining
    // corners of that rectangle in the same slice, or the text mentions it.
    if (uv[1] != Vec3{uv[2].X, uv[0].Y, slice} || uv[3] != Vec3{uv[0].X, uv[2].Y, slice})
        text += ", crooked texture";
    return text + '\n';
}

std::string TrianglesOf(const Mesh& mesh, std::size_t subMesh) {
    // These local copies must outlive the loop, because the span and the pointers passed to
    // SquareText point into them.
    const std::vector<std::uint32_t> corners = mesh.Triangles(subMesh);
    const std::vector<Vec3> positions = mesh.Positions(), uv = mesh.Uv0();
    const std::vector<Colour> colours = mesh.Colours();
    std::string text;
    // Takes six corners for a square or three for a triangle, so the number of corners must be a
    // multiple of three.
    for (auto left = std::span(corners); !left.empty();) {
        if (left.size() >= 6 && IsSquare(left.first(6))) {
            const std::size_t first = left[0];
            text += SquareText(&positions[first], &uv.at(first), colours.empty() ? nullptr : &colours[first]);
            left = left.subspan(6);
            continue;
        }
        text += "  triangle";
        for (const std::uint32_t corner : left.first(3))
            text += fmt::format(" ({}, uv {})", TextOf(positions[corner]), TextOf(uv.at(corner)));
        text += '\n';
        left = left.subspan(3);
    }
    return text;
}

std::string HeadOf(const Mesh& mesh, const Material& material, const PropertyBlock& block = {}) {
    std::string text = mesh.Name;
    for (const auto& [name, kind, numbers] : material.GetShader()->Declarations()) {
        // A value in the block of a draw command takes precedence over the material's own.
        const PropertyValue value = block.Has(name) ? block.Get(name) : material.OwnValues().Get(name);
        const Vec4 usual = material.GetShader()->Default(name).Vector();
        // Defaults are left out to keep recordings short, so a missing property means its default
        // value. Textures are always written, and one differing entry is enough to write a whole
        // array.
        if (value.Texture || std::ranges::any_of(value.Numbers, [&](const Vec4& v) { return v != usual; }))
            text += ", " + name.Name() + " " + TextOf(value, numbers);
    }
    return text + '\n';
}

}  // namespace

std::string Describe(const Mesh& mesh, const Material& material) {
    return HeadOf(mesh, material) + TrianglesOf(mesh, 0);
}

std::string Describe(const CommandBuffer& commands) {
    std::string text;
    std::uint64_t lastMesh = 0;
    for (const CommandBuffer::Command& draw : commands.Recorded()) {
        text += HeadOf(*draw.Shape, *draw.Material, draw.Block);
        // An identity matrix adds no line. For others, the images of the three axes show rotation
        // and scale together.
        for (const Mat4& m : draw.Transforms)
            if (m != Mat4())
                text += fmt::format("  moved to {}, axes {}, {}, {}\n", TextOf(m.Translation()),
                                    TextOf(m.TransformVector(Vec3::Right())),
                                    TextOf(m.TransformVector(Vec3::Up())),
                                    TextOf(m.TransformVector(Vec3::Forward())));
        // Successive draws of the same mesh, such as one mesh with several materials, list the
        // triangles of submesh 0 only once. Later submeshes are always written.
        if (draw.SubMesh > 0 || draw.Shape.Id() != lastMesh) text += TrianglesOf(*draw.Shape, draw.SubMesh);
        lastMesh = draw.Shape.Id();
    }
    return text;
}

}  // namespace Velmora::Testing
