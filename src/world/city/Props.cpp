#include "world/city/Props.h"

#include <algorithm>
#include <mutex>

#include "base/ByteReader.h"
#include "base/Errors.h"
#include "base/Forever.h"
#include "base/Text.h"
#include "data/GameData.h"
#include "formats/Kqt.h"
#include "formats/Mats.h"
#include "platform/core/Perf.h"
#include "platform/drawing/MeshRenderer.h"
#include "world/city/Breakables.h"
#include "world/city/FieldTriangles.h"

namespace Velmora::World {

using namespace Platform;

namespace {

// What an area's props are made of, read once. A library that cannot be read costs the tile that asks its
// props, and is tried again for the next one.
class Libraries {
  public:
    std::string FolderOf(const std::string& area) {
        const std::scoped_lock lock(_gate);
        if (!_folders) _folders = ReadFolders();
        const auto folder = _folders->find(area);
        return folder == _folders->end() ? "xref" : folder->second;
    }
    const EffectScene::Library& In(const std::string& folder) {
        const std::scoped_lock lock(_gate);
        if (const auto known = _libraries.find(folder); known != _libraries.end()) return known->second;
        const std::string path = folder + "/q9x_xref.0m";
        try {
            return _libraries[folder] = EffectScene::LoadLibrary(path);
        } catch (const std::exception& error) {
            throw InvalidDataException(path + ": " + error.what());
        }
    }

  private:
    // Lines of an area and its folder.
    static std::map<std::string, std::string> ReadFolders() {
        std::map<std::string, std::string> folders;
        if (!GameData::Exists("xref/maps.txt")) return folders;
        const ByteBuffer file = GameData::Bytes("xref/maps.txt");
        const std::string text(file.begin(), file.end());
        for (const std::string_view line : Split(text, '\n'))
            if (const auto names = Split(Trim(line), ' '); names.size() == 2)
                folders[std::string(names[0])] = names[1];
        return folders;
    }

    std::mutex _gate;
    std::optional<std::map<std::string, std::string>> _folders;
    std::map<std::string, EffectScene::Library> _libraries;
};
Libraries& All() {
    static auto& libraries = Forever<Libraries>();
    return libraries;
}

// Numbers of vertices and the like that a prop adds to its tile.
std::size_t SizeOf(const EffectScene::Node& node) {
    std::size_t size = node.Verts.size() + node.Idx.size();
    for (const EffectScene::XrefPart& part : node.XrefParts) size += part.Hull.size() + part.HullTris.size();
    for (const auto& child : node.Children) size += SizeOf(*child);
    return size;
}

// Calls use(name, node, placement) for each prop of the tile that the library has; false for a tile without
// props. A few bytes place a prop of any size, so that a damaged file could ask for more than there is.
template <class F> bool ForEachProp(const std::string& area, const std::string& tile, F use) {
    const std::string path = "field/" + area + "/" + tile + ".props";
    if (!GameData::Exists(path)) return false;
    const EffectScene::Library& library = All().In(Props::Folder(area));
    const ByteBuffer file = GameData::Bytes(path);
    ByteReader in(file);
    constexpr std::size_t largest = 20'000'000;
    std::size_t size = 0;
    for (std::uint32_t count = in.U32(); count > 0; --count) {
        const std::string name = in.ShortText();
        const auto placement = in.Read<Props::Placement>();
        const auto node = library.find(name);
        if (node == library.end()) continue;
        if ((size += SizeOf(*node->second)) > largest) throw InvalidDataException("more props than can be");
        use(name, node->second, placement);
    }
    return true;
}

bool IsBreakable(const EffectScene::Node& node, std::size_t index) {
    return std::ranges::any_of(node.XrefParts, [index](const EffectScene::XrefPart& part) {
        return part.Col && part.First <= static_cast<int>(index) && static_cast<int>(index) < part.End;
    });
}

// Calls use(a, b, c) with the vertex numbers of each whole triangle that stays with the prop and whose
// vertices are there.
template <class F> void ForEachTriangle(const EffectScene::Node& node, F use) {
    for (std::size_t k = 0; k + 2 < node.Idx.size(); k += 3) {
        const auto corner = [&](std::size_t i) { return static_cast<std::size_t>(node.Idx[k + i]); };
        const std::size_t a = corner(0), b = corner(1), c = corner(2);
        if (std::max({a, b, c}) < node.Verts.size() && !IsBreakable(node, k)) use(a, b, c);
    }
}

// Vertices and triangles of all that show the same texture, in the engine's space.
struct Surface {
    std::string Texture;
    std::vector<Vec3> Positions;
    std::vector<Vec2> Uvs;
    std::vector<std::uint32_t> Indices;
};

std::string PictureOf(const std::string& folder, const std::string& texture) {
    return folder + "/" + texture + ".png";
}

std::shared_ptr<Mesh> MeshOf(const Surface& surface) {
    const auto mesh = std::make_shared<Mesh>("props " + surface.Texture);
    mesh->SetPositions(surface.Positions);
    mesh->SetUv0(surface.Uvs);
    mesh->SetTriangles(surface.Indices);
    mesh->ComputeNormals();
    mesh->ComputeBounds();
    return mesh;
}

void AddSurfaces(const std::string& name, const Props::Node& of, const Props::Placement& f,
                 std::vector<Surface>& surfaces, std::vector<Props::Break>& breaks) {
    const EffectScene::Node& node = *of;
    for (const EffectScene::XrefPart& part : node.XrefParts)
        if (part.Col) breaks.push_back({name, of, &part, f});
    if (!node.Verts.empty() && !node.Idx.empty()) {
        const std::string texture = ToLower(node.Texture);
        auto entry = std::ranges::find(surfaces, texture, &Surface::Texture);
        if (entry == surfaces.end()) entry = surfaces.insert(entry, {texture, {}, {}, {}});
        Surface& surface = *entry;
        const std::size_t base = surface.Positions.size();
        for (std::size_t i = 0; i < node.Verts.size(); ++i) {
            surface.Positions.push_back(GameData::ToEngine(Props::Place(node, node.Verts[i], f)));
            surface.Uvs.push_back(i < node.Uv.size() ? Vec2{node.Uv[i].X, 1 - node.Uv[i].Y} : Vec2{});
        }
        ForEachTriangle(node, [&](std::size_t a, std::size_t b, std::size_t c) {
            for (const std::size_t corner : {a, c, b})
                surface.Indices.push_back(static_cast<std::uint32_t>(base + corner));
        });
    }
    for (const auto& child : node.Children) AddSurfaces(name, child, f, surfaces, breaks);
}

void AddTriangles(const EffectScene::Node& node, const Props::Placement& f, TriangleList& list) {
    ForEachTriangle(node, [&](std::size_t a, std::size_t b, std::size_t c) {
        list.Add(Props::Place(node, node.Verts[a], f), Props::Place(node, node.Verts[b], f),
                 Props::Place(node, node.Verts[c], f));
    });
    for (const auto& child : node.Children) AddTriangles(*child, f, list);
}

}  // namespace

std::string Props::Folder(const std::string& area) { return All().FolderOf(area); }

Vec3 Props::Place(const EffectScene::Node& node, const Vec3& v, const Placement& f) {
    const Vec3 s = (v * node.Scale + node.Pos) * Vec3{f[12], f[13], f[14]};
    return {f[9] + (s.X * f[0] + s.Y * f[1] + s.Z * f[2]), f[10] + (s.X * f[3] + s.Y * f[4] + s.Z * f[5]),
            f[11] + (s.X * f[6] + s.Y * f[7] + s.Z * f[8])};
}

std::optional<Props::Prepared> Props::Prepare(const std::string& area, const std::string& tile) {
    Prepared prepared;
    std::vector<Surface> surfaces;
    const bool hasProps =
        ForEachProp(area, tile, [&](const std::string& name, const Node& node, const Placement& f) {
            AddSurfaces(name, node, f, surfaces, prepared.Breaks);
        });
    if (!hasProps) return {};
    prepared.Folder = Folder(area);
    for (const Surface& surface : surfaces) {
        prepared.ByTex.emplace_back(surface.Texture, MeshOf(surface));
        Kqt::Fetch(PictureOf(prepared.Folder, surface.Texture));
    }
    return prepared;
}

void Props::Triangles(const std::string& area, const std::string& tile, TriangleList& list) {
    ForEachProp(area, tile, [&](const std::string&, const Node& node, const Placement& f) {
        AddTriangles(*node, f, list);
    });
}

Asset<Material> Props::Material(const std::string& folder, const std::string& tex) {
    static auto& materials = Forever<std::map<std::string, Asset<Platform::Material>>>();
    const std::string picture = PictureOf(folder, tex);
    auto& material = materials[picture];
    if (!material) material = Mats::FieldCutout();
    if (!material->MainTexture())
        if (const auto texture = Kqt::Png(picture)) material->SetMainTexture(texture);
    return material;
}

bool Props::Apply(const Ref<SceneObject>& root, std::optional<Prepared>& prepared, double end) {
    if (!prepared) return true;
    const std::size_t breaks = prepared->Breaks.size();
    while (prepared->Built < breaks + prepared->ByTex.size()) {
        if (Perf::T() >= end) return false;
        const std::size_t next = prepared->Built++;
        if (next < breaks) {
            const Break& piece = prepared->Breaks[next];
            Breakables::Add(root, piece.Name, *piece.Node, *piece.Part, piece.Place,
                            Material(prepared->Folder, ToLower(piece.Node->Texture)));
        } else {
            const auto& [texture, mesh] = prepared->ByTex[next - breaks];
            SceneObject::Create(mesh->Name, root)
                ->Add<MeshRenderer>(Asset<Mesh>(mesh), Material(prepared->Folder, texture));
        }
    }
    return true;
}

}  // namespace Velmora::World
