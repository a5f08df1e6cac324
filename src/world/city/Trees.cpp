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

constexpr const char* picture = "tree/treetex.png";  // of all trees

struct Leaf {
    Vec3 Centre;
    Vec2 Size;
    Vec2 Uv[4];
    Colour32 Tint;
};

struct Model {
    // The trunk: three vertices a triangle.
    std::vector<Vec3> V;
    std::vector<Colour32> C;
    std::vector<Vec2> Uv;
    std::vector<Leaf> Leaves;
};

Vec3 Place(ByteReader& in) {
    const auto p = in.Read<std::array<float, 3>>();
    return GameData::ToEngine(p[0], p[1], p[2]);
}
Vec2 Uv(ByteReader& in) {
    const float u = in.F32();
    return {u, 1 - in.F32()};
}
Colour32 Tint(ByteReader& in) {
    const std::uint32_t c = in.U32();
    return {static_cast<std::uint8_t>(c >> 16), static_cast<std::uint8_t>(c >> 8),
            static_cast<std::uint8_t>(c), 255};
}

Model ReadModel(std::span<const std::uint8_t> file) {
    ByteReader in(file);
    in.Skip(8);
    Model model;
    for (std::uint32_t count = in.U32(); count > 0; --count) {
        model.V.push_back(Place(in));
        model.C.push_back(Tint(in));
        model.Uv.push_back(Uv(in));
    }
    for (std::uint32_t count = in.U32(); count > 0; --count) {
        Leaf& leaf = model.Leaves.emplace_back();
        leaf.Centre = Place(in);
        leaf.Size = in.Read<Vec2>();
        for (Vec2& corner : leaf.Uv) corner = Uv(in);
        leaf.Tint = Tint(in);
    }
    return model;
}

// By their numbers, none for those that are missing. What cannot be read is tried again by the next who asks.
class ModelLibrary {
  public:
    const Model* Get(std::uint32_t number) {
        const std::scoped_lock lock(_gate);
        if (const auto known = _models.find(number); known != _models.end()) return known->second.get();
        if (!_names) _names = ReadOrNothing("tree/tree.xml", ReadNames);
        if (!_names) return nullptr;
        std::unique_ptr<const Model> model;
        if (number < _names->size())
            if (const std::string path = "tree/" + (*_names)[number] + ".0m"; GameData::Exists(path)) {
                model = ReadOrNothing(
                    path, [&] { return std::make_unique<Model>(ReadModel(GameData::Bytes(path))); });
                if (!model) return nullptr;
            }
        return (_models[number] = std::move(model)).get();
    }

  private:
    static std::optional<std::vector<std::string>> ReadNames() {
        std::vector<std::string> names;
        const std::string text = GameData::Text("tree/tree.xml");
        for (std::size_t at = 0; const auto name = Scan(text, at, "name='+'");)
            names.push_back(ToLower((*name)[0]));
        return names;
    }

    std::mutex _gate;
    std::optional<std::vector<std::string>> _names;
    std::map<std::uint32_t, std::unique_ptr<const Model>> _models;
};

struct Vertices {
    std::vector<Vec3> V;
    std::vector<Colour32> C;
    std::vector<Vec2> Uv;
    std::vector<Vec2> Corner;  // of a leaf, from its middle
    std::vector<std::uint32_t> Idx;
};

void Add(Vertices& all, const Model& model, const Vec3& place, float scale) {
    const auto vertex = [&all](const Vec3& v, const Colour32& tint, const Vec2& uv, const Vec2& corner) {
        all.V.push_back(v);
        all.C.push_back(tint);
        all.Uv.push_back(uv);
        all.Corner.push_back(corner);
    };
    const auto triangle = [&all](std::size_t a, std::size_t b, std::size_t c) {
        for (const std::size_t index : {a, b, c}) all.Idx.push_back(static_cast<std::uint32_t>(index));
    };
    const std::size_t trunk = all.V.size();
    for (std::size_t i = 0; i < model.V.size(); ++i)
        vertex(place + model.V[i] * scale, model.C[i], model.Uv[i], {});
    for (std::size_t i = trunk; i + 2 < trunk + model.V.size(); i += 3) triangle(i, i + 2, i + 1);
    for (const Leaf& leaf : model.Leaves) {
        const std::size_t first = all.V.size();
        const Vec2 half = leaf.Size * (0.5f * scale);
        const Vec2 corners[] = {{-half.X, -half.Y}, {half.X, -half.Y}, half, {-half.X, half.Y}};
        for (int i = 0; i < 4; ++i) vertex(place + leaf.Centre * scale, leaf.Tint, leaf.Uv[i], corners[i]);
        triangle(first, first + 1, first + 2);
        triangle(first, first + 2, first + 3);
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
        Vec3 Place;
        float Scale;
        const Model* Of;
    };
    std::vector<Tree> trees;
    std::map<std::uint32_t, const Model*> models;  // a damaged one is read once for each tile
    std::size_t size = 0;
    for (std::uint32_t count = in.U32(); count > 0; --count) {
        const Vec3 place = Place(in);
        const float scale = in.F32();
        const auto [model, isNew] = models.try_emplace(in.U32());
        in.Skip(4);
        if (isNew) model->second = library.Get(model->first);
        if (!model->second) continue;
        trees.push_back({place, scale, model->second});
        // A few bytes place a tree of any size.
        constexpr std::size_t largest = 20'000'000;
        size += model->second->V.size() + 4 * model->second->Leaves.size();
        if (size > largest) throw InvalidDataException("more trees than can be");
    }
    if (size == 0) return nullptr;
    Kqt::Fetch(picture);
    Vertices all;
    for (const Tree& tree : trees) Add(all, *tree.Of, tree.Place, tree.Scale);
    const auto mesh = std::make_shared<Mesh>("trees");
    mesh->SetPositions(all.V);
    mesh->SetColours(all.C);
    mesh->SetUv0(all.Uv);
    mesh->SetUv1(all.Corner);
    mesh->SetTriangles(all.Idx);
    mesh->ComputeBounds();
    mesh->Box.Half = mesh->Box.Half + Vec3::One() * 10;  // the leaves spread from their middles
    return mesh;
}

void Trees::Apply(const Ref<SceneObject>& root, const Prepared& prepared) {
    if (!prepared) return;
    static auto& look = Forever<Asset<Material>>();
    if (!look) {
        const auto base = Resources::Load<Material>("Materials/Tree");
        if (!base) return;
        look = Make<Material>(*base);
    }
    if (!look->MainTexture()) look->SetMainTexture(Kqt::Png(picture));
    const auto object = SceneObject::Create("trees", root);
    object->Layer = 2;
    object->Add<MeshRenderer>(Asset<Mesh>(prepared), look)->CastsShadow = false;
}

}  // namespace Velmora::World
