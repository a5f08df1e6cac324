/*
 * Writes a tree of scene objects, with their meshes and materials, as indented text with rounded
 * numbers. Describe makes one Description, which walks the tree from parent to children and
 * appends to a single text. On the way, each material that is met for the first time gets the next
 * number, and the lines of the meshes refer to it by that number. The list of materials is written
 * last, because only the finished walk knows them all. The functions for places, textures and
 * vertices serve this walk, but can also be called alone.
 */
#include "tests/support/SceneText.h"

#include <algorithm>
#include <array>
#include <span>
#include <vector>

#include "base/Errors.h"
#include "base/Numbers.h"
#include "platform/drawing/MeshRenderer.h"

namespace Velmora::Testing {

using namespace Platform;

namespace {

// These overloads give every kind of vertex data the same form, so that MeanOf and
// DescribeVertices need only one version.
std::array<float, 2> ToNumbers(const Vec2& v) { return {v.X, v.Y}; }
std::array<float, 3> ToNumbers(const Vec3& v) { return {v.X, v.Y, v.Z}; }
std::array<float, 4> ToNumbers(const Colour& c) { return {c.R, c.G, c.B, c.A}; }

std::string NameOr(const std::string& name) { return name.empty() ? "(no name)" : name; }

// Puts a space before each number, so callers append the result directly to a word and add no
// space of their own.
std::string TextOf(std::span<const float> numbers) {
    std::string text;
    for (const float number : numbers) text += " " + ShortFixed(number, 3);
    return text;
}
std::string TextOf(const Vec3& v) { return TextOf(ToNumbers(v)); }

// Returns a weighted mean of vertex data, which also changes if vertices are swapped.
template <class T> std::string MeanOf(const std::vector<T>& values) {
    // Takes only the type of an element, without reading one. The array thus has as many numbers
    // as the type: 2 for Vec2, 3 for Vec3, 4 for Colour.
    decltype(ToNumbers(values[0])) sum{};
    float weights = 0;
    for (std::size_t i = 0; i < values.size(); ++i) {
        // The weights run from 1 to 7 and start again, so late vertices of a large mesh do not
        // outweigh the others. For the values 0 and 10 the mean is 20 / 3 = 6.667, and for 10 and
        // 0 it is 10 / 3 = 3.333.
        const float weight = 1 + static_cast<float>(i % 7);
        const auto numbers = ToNumbers(values[i]);
        for (std::size_t n = 0; n < sum.size(); ++n) sum[n] += weight * numbers[n];
        weights += weight;
    }
    // Needs at least one value, or this would divide 0 by 0. The caller leaves out empty fields.
    for (float& number : sum) number /= weights;
    return TextOf(sum);
}

// A texture takes precedence over numbers. Without either, the text is empty, which AddValues
// shows as "not set".
std::string TextOf(const PropertyValue& value) {
    if (value.Texture) return " " + DescribeTexture(*value.Texture);
    std::string text;
    for (const Vec4& v : value.Numbers) text += TextOf(std::array{v.X, v.Y, v.Z, v.W});
    return text;
}

// Calls `use` for all five fields, also for empty ones, and in a fixed order that the texts rely
// on. The element types differ, so `use` has to be generic.
template <class F> void ForEachField(const Mesh& mesh, F use) {
    use("position", mesh.Positions());
    use("normal", mesh.Normals());
    use("colour", mesh.Colours());
    use("uv0", mesh.Uv0());
    use("uv1", mesh.Uv1());
}

// Gathers the text and the numbered materials of one tree. Add comes first, then AddMaterials
// once.
class Description {
  public:
    explicit Description(int listedVertices) : _listedVertices(listedVertices) {}

    std::string Text;

    void Add(const SceneObject& object, const std::string& indent) {
        Text += indent + DescribePlace(object);
        if (object.Layer != 0) Text += ", layer " + std::to_string(object.Layer);
        if (!object.IsActive()) Text += ", inactive";
        object.ForEachComponent<Component>([&](const Component& component) {
            // Renderers of meshes are skipped here, because they get lines of their own below.
            if (!dynamic_cast<const MeshRenderer*>(&component))
                Text += ", " + TypeNameOf(typeid(component)) + (component.IsEnabled() ? "" : " (disabled)");
        });
        Text += '\n';
        // The bar tells these lines from those of the children, which are indented by two more
        // spaces as well.
        object.ForEachComponent<MeshRenderer>(
            [&](const MeshRenderer& shown) { Add(shown, indent + "  | "); });
        for (std::size_t i = 0; i < object.ChildCount(); ++i) Add(*object.Child(i), indent + "  ");
    }

    void AddMaterials() {
        for (std::size_t i = 0; i < _materials.size(); ++i) {
            const Material& material = *_materials[i];
            Text += "\nmaterial " + std::to_string(i) + ": " + material.Name + ", shader " +
                    material.GetShader()->Name + ", order " + std::to_string(material.Order);
            for (const std::string& keyword : material.Keywords()) Text += ", " + keyword;
            const Material* similar = nullptr;
            // Stops at the first material with the same shader, so later ones are all compared
            // with the same one. If materials 0, 1 and 2 have the shaders S, T and S, then 2 lists
            // only what differs from 0, and 1 lists all its values.
            for (std::size_t k = 0; !similar && k < i; ++k)
                if (_materials[k]->GetShader() == material.GetShader()) {
                    similar = &*_materials[k];
                    Text += ", otherwise like material " + std::to_string(k);
                }
            Text += '\n';
            AddValues(material, material.OwnValues(), "  ",
                      similar ? similar->OwnValues() : PropertyValues());
        }
    }

  private:
    void Add(const MeshRenderer& shown, const std::string& indent) {
        Text += indent;
        if (!shown.IsEnabled()) Text += "disabled, ";
        if (!shown.CastsShadow) Text += "casts no shadow, ";
        if (!shown.ReceivesShadow) Text += "receives no shadow, ";
        if (!shown.Shape) {
            Text += "no mesh\n";
            return;
        }
        const Mesh& mesh = *shown.Shape;
        Text += "mesh " + NameOr(mesh.Name) + ", " + std::to_string(mesh.VertexCount()) + " vertices, from" +
                TextOf(mesh.Box.Min()) + " to" + TextOf(mesh.Box.Max()) + '\n';
        // With the default of 0, only a mesh without vertices takes this branch.
        if (mesh.VertexCount() <= _listedVertices)
            Text += DescribeVertices(mesh, indent + "  ");
        else
            ForEachField(mesh, [&](const char* field, const auto& values) {
                if (!values.empty()) Text += indent + "  mean " + field + MeanOf(values) + '\n';
            });
        std::string lastMaterial;
        for (std::size_t i = 0; i < mesh.SubMeshes().size(); ++i) {
            // A single material serves all parts of the mesh. Otherwise part i takes material i,
            // and a part without an entry, or with an empty one, shows "no material".
            const std::size_t index = shown.Materials.size() == 1 ? 0 : i;
            const bool isVisible = index < shown.Materials.size() && shown.Materials[index];
            const std::string material =
                isVisible ? "material " + std::to_string(NumberOf(shown.Materials[index])) : "no material";
            // Neighbouring parts with the same material share one heading. Parts with 36, 12 and 6
            // indices and the materials 0, 0 and 1 give "material 0, triangles: 12 4; material 1,
            // triangles: 2".
            if (material != lastMaterial) Text += (i == 0 ? indent + "  " : "; ") + material + ", triangles:";
            lastMaterial = material;
            Text += " " + std::to_string(mesh.SubMeshes()[i].IndexCount / 3);
        }
        if (!mesh.SubMeshes().empty()) Text += '\n';
        // The names of the block's values come from the shader of the main material, so without
        // that material they cannot be listed.
        if (shown.Block && shown.MainMaterial())
            AddValues(*shown.MainMaterial(), *shown.Block, indent + "  ");
    }

    // Returns the place of the material in the list, and appends it if it is new. Numbers follow
    // the first appearance in the tree, so they do not depend on addresses in memory.
    std::size_t NumberOf(const Asset<Material>& material) {
        const auto found = std::ranges::find(_materials, material);
        if (found != _materials.end()) return static_cast<std::size_t>(found - _materials.begin());
        _materials.push_back(material);
        return _materials.size() - 1;
    }

    // Lists the values that are not the same in `known`.
    void AddValues(const Material& material, const PropertyValues& values, const std::string& indent,
                   const PropertyValues& known = {}) {
        const auto textIn = [](const PropertyValues& from, Property name) {
            return from.Has(name) ? TextOf(from.Get(name)) : "";
        };
        // Goes by the shader's declarations, which fixes the order of the lines. A value that the
        // shader does not declare is not shown.
        for (const Shader::Declared& declared : material.GetShader()->Declarations()) {
            const std::string text = textIn(values, declared.Name);
            // Compares the rounded texts, so a difference that rounding hides gives no line. "not
            // set" appears where only `known` has a value.
            if (text != textIn(known, declared.Name))
                Text += indent + declared.Name.Name() + (text.empty() ? " not set" : text) + '\n';
        }
    }

    int _listedVertices;
    // The index is the number that the text shows, so entries may be appended, but not moved or
    // removed.
    std::vector<Asset<Material>> _materials;
};

}  // namespace

std::string DescribeTexture(const Texture& texture) {
    const Texture::Shape& shape = texture.GetShape();
    std::string text =
        NameOr(texture.Name) + ", " + std::to_string(shape.Width) + " x " + std::to_string(shape.Height);
    if (shape.Layers > 1) text += " x " + std::to_string(shape.Layers);
    if (shape.Format != TextureFormat::Rgba8)
        text += ", format " + std::to_string(static_cast<int>(shape.Format));
    if (shape.Levels != 1) text += ", " + std::to_string(shape.Levels) + " mip levels";
    if (shape.IsLinear) text += ", linear";
    if (texture.Wrap == WrapMode::Clamp) text += ", clamped";
    const auto bytes = texture.Level(0, 0);
    if (texture.UploadCount() == 0 && !bytes.empty()) text += ", never uploaded";
    // The mean below reads the bytes in groups of four channels, which fits only this format.
    if (shape.Format != TextureFormat::Rgba8 || bytes.empty()) return text;
    std::array<double, 4> sum{};
    for (std::size_t i = 0; i < bytes.size(); ++i) sum[i % 4] += bytes[i];
    text += ", mean colour";
    // There are size / 4 pixels, hence the factor 4. Two pixels with red 200 and 100 have 8 bytes,
    // and give 4 * 300 / 8 = 150.
    for (const double number : sum) text += " " + Fixed(4 * number / static_cast<double>(bytes.size()), 0);
    return text;
}

std::string DescribePlace(const SceneObject& object) {
    std::string text = NameOr(object.Name);
    if (object.LocalPosition() != Vec3()) text += ", at" + TextOf(object.LocalPosition());
    // Two directions fix a rotation completely. They are easier to read than a quaternion, whose
    // numbers can all change sign without changing the rotation.
    if (object.LocalRotation() != Quat())
        text += ", forward is" + TextOf(object.LocalRotation() * Vec3::Forward()) + " and up" +
                TextOf(object.LocalRotation() * Vec3::Up());
    if (object.LocalScale() != Vec3::One()) text += ", scale" + TextOf(object.LocalScale());
    return text;
}

std::string DescribeVertices(const Mesh& mesh, const std::string& indent) {
    // One text for each vertex, because the data come field by field, but are listed vertex by
    // vertex. No field may have more values than the mesh has vertices.
    std::vector<std::string> vertices(static_cast<std::size_t>(mesh.VertexCount()));
    ForEachField(mesh, [&](const char* field, const auto& values) {
        for (std::size_t i = 0; i < values.size(); ++i)
            vertices[i] +=
                (vertices[i].empty() ? " " : ", ") + std::string(field) + TextOf(ToNumbers(values[i]));
    });
    std::string text;
    for (std::size_t i = 0; i < vertices.size(); ++i)
        text += indent + std::to_string(i) + ":" + vertices[i] + '\n';
    for (std::size_t i = 0; i < mesh.SubMeshes().size(); ++i) {
        text += indent + "corners";
        const auto corners = mesh.Triangles(i);
        // A comma parts the triangles: the corners 0, 1, 2, 0, 2, 3 become "corners 0 1 2, 0 2 3".
        for (std::size_t k = 0; k < corners.size(); ++k)
            text += (k > 0 && k % 3 == 0 ? ", " : " ") + std::to_string(corners[k]);
        text += '\n';
    }
    return text;
}

std::string Describe(const Ref<SceneObject>& object, int listedVertices) {
    Description description(listedVertices);
    // The object must not be null.
    description.Add(*object, "");
    description.AddMaterials();
    return description.Text;
}

}  // namespace Velmora::Testing
