#include "world/city/Trees.h"

#include <map>
#include <mutex>
#include <optional>
#include <vector>

#include "base/ByteReader.h"
#include "base/Errors.h"
#include "base/Forever.h"
#include "base/Scan.h"
#include "base/Text.h"
#include "data/GameData.h"
#include "formats/Kqt.h"
#include "formats/ReadOrNothing.h"
#include "platform/assets/Resources.h"
#include "platform/drawing/MeshRenderer.h"

namespace Velmora::World {

using namespace Platform;

namespace {

constexpr const char* imagePath = "tree/treetex.png";  // contains the bark and the leaves of all trees

// A rectangle that shows some leaves, and always faces the camera.
struct Leaf {
    Vec3 Centre;
    Vec2 Size;
    Vec2 Uv[4];
    Colour32 Tint;
};

// The model of one kind of tree, in engine space.
struct Model {
    // The vertices of the trunk: three for each triangle.
    std::vector<Vec3> Positions;
    std::vector<Colour32> Tints;
    std::vector<Vec2> Uvs;
    std::vector<Leaf> Leaves;
};

// These functions read one value and convert it from the conventions of the game files to those of the
// engine.
Vec3 ReadPosition(ByteReader& in) {
    const auto p = in.Read<std::array<float, 3>>();
    return GameData::ToEngine(p[0], p[1], p[2]);
}
Vec2 ReadUv(ByteReader& in) {
    const float u = in.F32();
    return {u, 1 - in.F32()};
}
Colour32 ReadTint(ByteReader& in) {
    const std::uint32_t c = in.U32();
    return {static_cast<std::uint8_t>(c >> 16), static_cast<std::uint8_t>(c >> 8),
            static_cast<std::uint8_t>(c), 255};
}

Model ReadModel(std::span<const std::uint8_t> file) {
    ByteReader in(file);
    in.Skip(8);
    Model model;
    for (std::uint32_t count = in.U32(); count > 0; --count) {
        model.Positions.push_back(ReadPosition(in));
        model.Tints.push_back(ReadTint(in));
        model.Uvs.push_back(ReadUv(in));
    }
    for (std::uint32_t count = in.U32(); count > 0; --count) {
        Leaf& leaf = model.Leaves.emplace_back();
        leaf.Centre = ReadPosition(in);
        leaf.Size = in.Read<Vec2>();
        for (Vec2& corner : leaf.Uv) corner = ReadUv(in);
        leaf.Tint = ReadTint(in);
    }
    return model;
}

class ModelLibrary {
  public:
    // Returns the model of a kind of tree, by its index in "tree/tree.xml". Returns nullptr if its file is
    // missing or cannot be read. In the second case, the next call tries again.
    const Model* Get(std::uint32_t index) {
        const std::scoped_lock lock(_mutex);
        if (const auto known = _models.find(index); known != _models.end()) return known->second.get();
        if (!_names) _names = ReadOrNothing("tree/tree.xml", ReadNames);
        if (!_names) return nullptr;
        std::unique_ptr<const Model> model;
        if (index < _names->size())
            if (const std::string path = "tree/" + (*_names)[index] + ".0m"; GameData::Exists(path)) {
                model = ReadOrNothing(
                    path, [&] { return std::make_unique<Model>(ReadModel(GameData::Bytes(path))); });
                if (!model) return nullptr;
            }
        return (_models[index] = std::move(model)).get();
    }

  private:
    static std::optional<std::vector<std::string>> ReadNames() {
        std::vector<std::string> names;
        const std::string text = GameData::Text("tree/tree.xml");
        for (std::size_t offset = 0; const auto name = Scan(text, offset, "name='+'");)
            names.push_back(ToLower((*name)[0]));
        return names;
    }

    std::mutex _mutex;
    std::optional<std::vector<std::string>> _names;
    std::map<std::uint32_t, std::unique_ptr<const Model>> _models;
};

// The mesh of all trees of a tile.
struct Vertices {
    std::vector<Vec3> Positions;
    std::vector<Colour32> Tints;
    std::vector<Vec2> Uvs;
    // All corners of a leaf have its centre as their position. This is how far the material then moves each
    // corner to the right and up, as the camera sees it.
    std::vector<Vec2> CornerOffsets;
    std::vector<std::uint32_t> Indices;
};

void AddTree(Vertices& all, const Model& model, const Vec3& position, float scale) {
    const auto addVertex = [&all](const Vec3& v, const Colour32& tint, const Vec2& uv, const Vec2& offset) {
        all.Positions.push_back(v);
        all.Tints.push_back(tint);
        all.Uvs.push_back(uv);
        all.CornerOffsets.push_back(offset);
    };
    const auto addTriangle = [&all](std::size_t a, std::size_t b, std::size_t c) {
        for (const std::size_t index : {a, b, c}) all.Indices.push_back(static_cast<std::uint32_t>(index));
    };
    const std::size_t trunk = all.Positions.size();
    const std::size_t trunkEnd = trunk + model.Positions.size();
    for (std::size_t i = 0; i < model.Positions.size(); ++i)
        addVertex(position + model.Positions[i] * scale, model.Tints[i], model.Uvs[i], {});
    // The order is reversed because the conversion to engine space mirrors the triangles.
    for (std::size_t i = trunk; i + 2 < trunkEnd; i += 3) addTriangle(i, i + 2, i + 1);
    for (const Leaf& leaf : model.Leaves) {
        const std::size_t first = all.Positions.size();
        const Vec2 half = leaf.Size * (0.5f * scale);
        const Vec2 offsets[] = {{-half.X, -half.Y}, {half.X, -half.Y}, half, {-half.X, half.Y}};
        for (int i = 0; i < 4; ++i)
            addVertex(position + leaf.Centre * scale, leaf.Tint, leaf.Uv[i], offsets[i]);
        addTriangle(first, first + 1, first + 2);
        addTriangle(first, first + 2, first + 3);
    }
}

}  // namespace

Trees::Prepared Trees::Prepare(const std::string& area, const std::string& tile) {
    const std::string path = "field/" + area + "/" + tile + ".trees";
    if (!GameData::Exists(path)) return {};
    const ByteBuffer file = GameData::Bytes(path);
    ByteReader in(file);
    static ModelLibrary& library = Forever<ModelLibrary>();
    struct Tree {
        Vec3 Position;
        float Scale;
        const Model* Kind;
    };
    std::vector<Tree> trees;
    std::map<std::uint32_t, const Model*> models;  // so that a damaged model is only read once for each tile
    std::size_t vertexCount = 0;
    for (std::uint32_t count = in.U32(); count > 0; --count) {
        const Vec3 position = ReadPosition(in);
        const float scale = in.F32();
        const auto [model, isNew] = models.try_emplace(in.U32());
        in.Skip(4);
        if (isNew) model->second = library.Get(model->first);
        if (!model->second) continue;
        trees.push_back({position, scale, model->second});
        // A small damaged file can name a large model so often that the memory would not suffice.
        constexpr std::size_t most = 20'000'000;
        vertexCount += model->second->Positions.size() + 4 * model->second->Leaves.size();
        if (vertexCount > most) throw InvalidDataException("more trees than can be");
    }
    if (vertexCount == 0) return nullptr;
    Kqt::Fetch(imagePath);
    Vertices all;
    for (const Tree& tree : trees) AddTree(all, *tree.Kind, tree.Position, tree.Scale);
    const auto mesh = std::make_shared<Mesh>("trees");
    mesh->SetPositions(all.Positions);
    mesh->SetColours(all.Tints);
    mesh->SetUv0(all.Uvs);
    mesh->SetUv1(all.CornerOffsets);
    mesh->SetTriangles(all.Indices);
    mesh->ComputeBounds();
    mesh->Box.Half = mesh->Box.Half + Vec3::One() * 10;  // leaves reach farther than their centres
    return mesh;
}

void Trees::Apply(const Ref<SceneObject>& root, const Prepared& prepared) {
    if (!prepared) return;
    static auto& material = Forever<Asset<Material>>();  // shared by all trees
    if (!material) {
        const auto base = Resources::Load<Material>("Materials/Tree");
        if (!base) return;
        material = Make<Material>(*base);
    }
    if (!material->MainTexture()) material->SetMainTexture(Kqt::Png(imagePath));
    const auto object = SceneObject::Create("trees", root);
    object->Layer = 2;
    object->Add<MeshRenderer>(Asset<Mesh>(prepared), material)->CastsShadow = false;
}

}  // namespace Velmora::World
