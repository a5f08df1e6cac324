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
        for (const auto& [path, texture] : World::GameData::Textures())
            if (texture.Id() == value.Texture.Id()) return path;
        return value.Texture->Name;
    }
    std::string text;
    for (const Vec4& v : value.Numbers) {
        const std::array all{v.X, v.Y, v.Z, v.W};
        text += (text.empty() ? "" : ", ") + TextOf(std::span(all).first(static_cast<std::size_t>(numbers)));
    }
    return text;
}

// Whether two triangles form a square of four successive vertices.
bool IsSquare(std::span<const std::uint32_t> corners) {
    std::array<std::uint32_t, 6> sorted;
    std::ranges::copy(corners, sorted.begin());
    std::ranges::sort(sorted);
    const std::uint32_t first = sorted[0];
    return first % 4 == 0 && sorted == std::array{first, first, first + 1, first + 2, first + 2, first + 3};
}

std::string TrianglesOf(const Mesh& mesh, std::size_t subMesh) {
    const std::vector<std::uint32_t> corners = mesh.Triangles(subMesh);
    const std::vector<Vec3> positions = mesh.Positions(), uv = mesh.Uv0();
    const std::vector<Colour> colours = mesh.Colours();
    std::string text;
    for (std::size_t i = 0; i < corners.size();) {
        const auto left = std::span(corners).subspan(i);
        if (left.size() < 6 || !IsSquare(left.first(6))) {
            text += "  triangle";
            for (const std::uint32_t corner : left.first(3))
                text += fmt::format(" ({}, uv {})", TextOf(positions[corner]), TextOf(uv.at(corner)));
            text += '\n';
            i += 3;
            continue;
        }
        const std::size_t first = left[0];
        const Vec3* p = &positions[first];
        text += fmt::format("  at {}, sides {} and {}", TextOf((p[0] + p[2]) * 0.5f), TextOf(p[1] - p[0]),
                            TextOf(p[3] - p[0]));
        if (Length(p[0] + p[2] - p[1] - p[3]) > 0.001f) text += ", crooked";
        if (!colours.empty()) {
            text += ", colour " + TextOf(colours[first]);
            if (std::count(&colours[first], &colours[first] + 4, colours[first]) != 4) text += " and others";
        }
        const Vec3* t = &uv.at(first);
        text += fmt::format(", uv {} to {}", TextOf(Vec2{t[0].X, t[0].Y}), TextOf(Vec2{t[2].X, t[2].Y}));
        if (t[0].Z != 0) text += ", slice " + TextOf({&t[0].Z, 1});
        if (t[1] != Vec3{t[2].X, t[0].Y, t[0].Z} || t[3] != Vec3{t[0].X, t[2].Y, t[0].Z})
            text += ", crooked texture";
        text += '\n';
        i += 6;
    }
    return text;
}

std::string HeadOf(const Mesh& mesh, const Material& material, const PropertyBlock& block = {}) {
    std::string text = mesh.Name;
    for (const auto& [name, kind, numbers] : material.GetShader()->Declarations()) {
        const PropertyValue value = block.Has(name) ? block.Get(name) : material.OwnValues().Get(name);
        if (value.IsSet && (value.Texture || value.Vector() != material.GetShader()->Default(name).Vector()))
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
        for (const Mat4& m : draw.Transforms)
            if (m != Mat4())
                text += fmt::format("  moved to {}, axes {}, {}, {}\n", TextOf(m.Translation()),
                                    TextOf(m.TransformVector(Vec3::Right())),
                                    TextOf(m.TransformVector(Vec3::Up())),
                                    TextOf(m.TransformVector(Vec3::Forward())));
        if (draw.SubMesh > 0 || draw.Shape.Id() != lastMesh) text += TrianglesOf(*draw.Shape, draw.SubMesh);
        lastMesh = draw.Shape.Id();
    }
    return text;
}

}  // namespace Velmora::Testing
