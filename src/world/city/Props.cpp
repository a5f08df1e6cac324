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
#include "platform/drawing/Drawing.h"
#include "platform/drawing/MeshRenderer.h"
#include "world/city/Breakables.h"
#include "world/city/FieldTriangles.h"

namespace Velmora::World {

using namespace Platform;

namespace {

// Reads the prop libraries and keeps them. If a library cannot be read, In() throws, so that the current tile
// appears without props. The next call tries again.
class Libraries {
  public:
    std::string FolderOf(const std::string& area) {
        const std::scoped_lock lock(_mutex);
        if (!_folders) _folders = ReadFolders();
        const auto folder = _folders->find(area);
        return folder == _folders->end() ? "xref" : folder->second;
    }
    const EffectScene::Library& In(const std::string& folder) {
        const std::scoped_lock lock(_mutex);
        if (const auto known = _libraries.find(folder); known != _libraries.end()) return known->second;
        const std::string path = folder + "/q9x_xref.0m";
        try {
            return _libraries[folder] = EffectScene::LoadLibrary(path);
        } catch (const std::exception& error) {
            throw InvalidDataException(path + ": " + error.what());
        }
    }

  private:
    // Each line of the file contains the name of an area and its folder.
    static std::map<std::string, std::string> ReadFolders() {
        std::map<std::string, std::string> folders;
        const std::string text = GameData::Text("xref/maps.txt");
        for (const std::string_view line : Split(text, '\n'))
            if (const auto names = Split(Trim(line), ' '); names.size() == 2)
                folders[std::string(names[0])] = names[1];
        return folders;
    }

    std::mutex _mutex;
    std::optional<std::map<std::string, std::string>> _folders;  // by area
    std::map<std::string, EffectScene::Library> _libraries;      // by folder
};
Libraries& AllLibraries() {
    static auto& libraries = Forever<Libraries>();
    return libraries;
}

// Returns the number of vertices, indices and hull points of a model: a measure of the memory that it needs.
std::size_t SizeOf(const EffectScene::Node& node) {
    std::size_t size = node.Verts.size() + node.Idx.size();
    for (const EffectScene::XrefPart& part : node.XrefParts) size += part.Hull.size() + part.HullTris.size();
    for (const auto& child : node.Children) size += SizeOf(*child);
    return size;
}

// Calls use(name, node, placement) for each prop of the tile whose model is in the library. Returns false if
// the tile has no props. Throws if the props are larger than any real tile's: a small damaged file can name
// large models so often that the memory would not suffice.
template <class F> bool ForEachProp(const std::string& area, const std::string& tile, F use) {
    const std::string path = "field/" + area + "/" + tile + ".props";
    if (!GameData::Exists(path)) return false;
    const EffectScene::Library& library = AllLibraries().In(Props::Folder(area));
    const ByteBuffer file = GameData::Bytes(path);
    ByteReader in(file);
    constexpr std::size_t largest = 20'000'000;
    std::size_t size = 0;
    for (std::uint32_t count = in.U32(); count > 0; --count) {
        const std::string name = in.ShortText();
        const auto placement = in.Read<Props::Placement>();
        const auto node = library.find(name);
        if (node == library.end()) continue;
        size += SizeOf(*node->second);
        if (size > largest) throw InvalidDataException("more props than can be");
        use(name, node->second, placement);
    }
    return true;
}

// Whether the triangle that starts at this position in the node's list of indices belongs to a part that can
// break off.
bool IsBreakable(const EffectScene::Node& node, std::size_t position) {
    return std::ranges::any_of(node.XrefParts, [position](const EffectScene::XrefPart& part) {
        return part.Col && part.First <= static_cast<int>(position) && static_cast<int>(position) < part.End;
    });
}

// Calls use(a, b, c) with the vertex indices of each triangle that cannot break off. Skips triangles with
// vertices that do not exist.
template <class F> void ForEachFixedTriangle(const EffectScene::Node& node, F use) {
    for (std::size_t first = 0; first + 2 < node.Idx.size(); first += 3) {
        const auto a = static_cast<std::size_t>(node.Idx[first]);
        const auto b = static_cast<std::size_t>(node.Idx[first + 1]);
        const auto c = static_cast<std::size_t>(node.Idx[first + 2]);
        if (std::max({a, b, c}) < node.Verts.size() && !IsBreakable(node, first)) use(a, b, c);
    }
}

// The vertices and triangles of all props that have the same texture, in engine space.
struct Surface {
    std::string Texture;
    std::vector<Vec3> Positions;
    std::vector<Vec2> Uvs;
    std::vector<std::uint32_t> Indices;
};

std::string ImagePath(const std::string& folder, const std::string& texture) {
    return folder + "/" + texture + ".png";
}

std::shared_ptr<Mesh> MakeMesh(const Surface& surface) {
    const auto mesh = std::make_shared<Mesh>("props " + surface.Texture);
    mesh->SetPositions(surface.Positions);
    mesh->SetUv0(surface.Uvs);
    mesh->SetTriangles(surface.Indices);
    mesh->ComputeNormals();
    mesh->ComputeBounds();
    return mesh;
}

// Adds a prop's model with its children: parts that can break off to `breaks`, and everything else to
// `surfaces`.
void AddProp(const std::string& name, const Props::Node& nodePointer, const Props::Placement& placement,
             std::vector<Surface>& surfaces, std::vector<Props::BreakablePart>& breaks) {
    const EffectScene::Node& node = *nodePointer;
    for (const EffectScene::XrefPart& part : node.XrefParts)
        if (part.Col) breaks.push_back({name, nodePointer, &part, placement});
    if (!node.Verts.empty() && !node.Idx.empty()) {
        const std::string texture = ToLower(node.Texture);
        auto entry = std::ranges::find(surfaces, texture, &Surface::Texture);
        if (entry == surfaces.end()) entry = surfaces.insert(entry, {texture, {}, {}, {}});
        Surface& surface = *entry;
        const std::size_t base = surface.Positions.size();
        for (std::size_t i = 0; i < node.Verts.size(); ++i) {
            surface.Positions.push_back(GameData::ToEngine(Props::Place(node, node.Verts[i], placement)));
            surface.Uvs.push_back(i < node.Uv.size() ? Vec2{node.Uv[i].X, 1 - node.Uv[i].Y} : Vec2{});
        }
        // The order is a, c, b because the conversion to engine space mirrors the triangles.
        ForEachFixedTriangle(node, [&](std::size_t a, std::size_t b, std::size_t c) {
            for (const std::size_t corner : {a, c, b})
                surface.Indices.push_back(static_cast<std::uint32_t>(base + corner));
        });
    }
    for (const auto& child : node.Children) AddProp(name, child, placement, surfaces, breaks);
}

void AddTriangles(const EffectScene::Node& node, const Props::Placement& placement, TriangleList& list) {
    const auto corner = [&](std::size_t i) { return Props::Place(node, node.Verts[i], placement); };
    ForEachFixedTriangle(node, [&](std::size_t a, std::size_t b, std::size_t c) {
        list.Add(corner(a), corner(b), corner(c));
    });
    for (const auto& child : node.Children) AddTriangles(*child, placement, list);
}

}  // namespace

std::string Props::Folder(const std::string& area) { return AllLibraries().FolderOf(area); }

Vec3 Props::Place(const EffectScene::Node& node, const Vec3& vertex, const Placement& placement) {
    const Placement& f = placement;
    const Vec3 s = (vertex * node.Scale + node.Pos) * Vec3{f[12], f[13], f[14]};
    return {f[9] + (s.X * f[0] + s.Y * f[1] + s.Z * f[2]), f[10] + (s.X * f[3] + s.Y * f[4] + s.Z * f[5]),
            f[11] + (s.X * f[6] + s.Y * f[7] + s.Z * f[8])};
}

std::optional<Props::Prepared> Props::Prepare(const std::string& area, const std::string& tile) {
    Prepared prepared;
    std::vector<Surface> surfaces;
    const bool hasProps =
        ForEachProp(area, tile, [&](const std::string& name, const Node& node, const Placement& placement) {
            AddProp(name, node, placement, surfaces, prepared.Breaks);
        });
    if (!hasProps) return {};
    prepared.Folder = Folder(area);
    for (const Surface& surface : surfaces) {
        prepared.ByTex.emplace_back(surface.Texture, MakeMesh(surface));
        Kqt::Fetch(ImagePath(prepared.Folder, surface.Texture));
    }
    return prepared;
}

void Props::Triangles(const std::string& area, const std::string& tile, TriangleList& list) {
    ForEachProp(area, tile, [&](const std::string&, const Node& node, const Placement& placement) {
        AddTriangles(*node, placement, list);
    });
}

Asset<Material> Props::Material(const std::string& folder, const std::string& texture) {
    static auto& materials = Forever<std::map<std::string, Asset<Platform::Material>>>();
    const std::string path = ImagePath(folder, texture);
    auto& material = materials[path];
    if (!material) material = Mats::FieldCutout();
    if (!material->MainTexture())
        if (const auto image = Kqt::Png(path)) {
            material->SetMainTexture(image);
            Drawing::Current().Prepare(image);
        }
    return material;
}

bool Props::Apply(const Ref<SceneObject>& root, std::optional<Prepared>& prepared, double end) {
    if (!prepared) return true;
    const std::size_t breaks = prepared->Breaks.size();
    while (prepared->AppliedCount < breaks + prepared->ByTex.size()) {
        if (Perf::T() >= end) return false;
        const std::size_t next = prepared->AppliedCount++;
        if (next < breaks) {
            const BreakablePart& part = prepared->Breaks[next];
            Breakables::Add(root, part.PropName, *part.Node, *part.Part, part.Place,
                            Material(prepared->Folder, ToLower(part.Node->Texture)));
        } else {
            const auto& [texture, mesh] = prepared->ByTex[next - breaks];
            SceneObject::Create(mesh->Name, root)
                ->Add<MeshRenderer>(Asset<Mesh>(mesh), Material(prepared->Folder, texture));
        }
    }
    return true;
}

}  // namespace Velmora::World
