/*
 * Turns effect files into shared trees of nodes and finds the textures that these nodes name.
 * LoadFile parses a file inside the callback of a cache keyed by path, while LoadLibrary parses
 * anew at each call. Textures have their own map, keyed by folder and lower-case name, which has
 * no lock and so belongs to the main thread. Fetch and FetchTexture go through the same paths
 * beforehand, without touching that map.
 */
#include "scenes/EffectScene.h"

#include <functional>

#include "base/Forever.h"
#include "base/ReadOnce.h"
#include "base/Text.h"
#include "data/GameData.h"
#include "platform/core/Perf.h"
#include "scenes/EffectReader.h"
#include "scenes/SlicedTexture.h"

namespace Velmora::World {

using namespace Platform;

namespace {

ReadOnce<std::shared_ptr<EffectScene>>& Scenes() {
    static auto& scenes = Forever<ReadOnce<std::shared_ptr<EffectScene>>>("effect ");
    return scenes;
}
// An entry with an empty texture stands for a name that was asked for but has nothing stored, so
// TextureIn searches for it again.
std::map<std::string, Asset<Texture2D>>& Textures() {
    static auto& textures = Forever<std::map<std::string, Asset<Texture2D>>>();
    return textures;
}

// Returns the seconds until everything in a node has ended: its tracks (except those that move its texture),
// its particles and the nodes below it.
float MaxLength(const EffectNode& node) {
    float length = node.FxLength / 1000;
    for (const EffectTrack& track : {node.PosKeys, node.RotKeys, node.SclKeys, node.AlphaKeys})
        if (track) length = std::max(length, track->Length());
    // A burst can come as late as LayerEnd, and its particles may live for Life + LifeRand. With
    // 500, 200 and a LayerEnd of 1000 this gives 1.7 seconds. The sum is made in double, so large
    // integers cannot overflow.
    if (node.Class == "ReParticle") {
        double life = 0;
        for (const FxEmitter& e : node.Emitters) life = std::max(life, 1.0 * e.Life + e.LifeRand);
        length = std::max(length, static_cast<float>((life + node.LayerEnd) / 1000));
    }
    // Looking at the last entry is enough only while the entries are in order of time.
    if (!node.Vis.empty()) length = std::max(length, node.Vis.back().first);
    for (const auto& child : node.Children) length = std::max(length, MaxLength(*child));
    return length;
}

// Returns the texture without its smaller mip levels, because those would blur the effects. If its pixels
// were dropped, it stays as it is.
Asset<Texture2D> WithoutMipLevels(const Asset<Texture2D>& texture) {
    if (texture->GetShape().Levels == 1 || !texture->IsReadable()) return texture;
    const auto single = Make<Texture2D>(texture->Width(), texture->Height());
    single->Name = texture->Name;
    std::ranges::copy(texture->Pixels(), single->Pixels().begin());
    single->Upload();
    return single;
}

}  // namespace

// ---- Scenes

std::shared_ptr<EffectScene> EffectScene::Load(const std::string& name) {
    return LoadFile("effect/" + ToLower(name) + ".0m");
}

std::shared_ptr<EffectScene> EffectScene::LoadFile(const std::string& rel, const std::string& texDir) {
    return Scenes().Get(rel, [&]() -> std::shared_ptr<EffectScene> {
        if (!GameData::Exists(rel)) return nullptr;
        const ByteBuffer bytes = GameData::Bytes(rel);
        auto scene = std::make_shared<EffectScene>();
        scene->Root = EffectReader(bytes).ReadNode();
        // A first object that is not a node counts as damage, so code that gets a scene may use
        // Root without a check, as Fetch does.
        if (!scene->Root) throw InvalidDataException("no scene root");
        scene->Name = rel;
        // If nothing in the nodes takes time, MaxLength returns 0 and the scene gets 0.3.
        scene->Length = std::max(0.3f, MaxLength(*scene->Root));
        scene->_texDir = texDir;
        return scene;
    });
}

void EffectScene::Fetch(const std::string& rel, const std::string& texDir) {
    const std::function<void(const Node&)> fetchTextures = [&](const Node& node) {
        // A node without vertices has no triangles to show, so its texture is not read.
        if (!node.Verts.empty()) FetchTexture(node.Texture, texDir);
        for (const FxEmitter& e : node.Emitters) SlicedTexture::Fetch(e.Texture);
        for (const auto& child : node.Children) fetchTextures(*child);
    };
    // This also puts the scene into the cache and thereby fixes its texDir, so pass the folder
    // with which the scene will be shown.
    if (const auto scene = LoadFile(rel, texDir)) fetchTextures(*scene->Root);
}

EffectScene::Library EffectScene::LoadLibrary(const std::string& rel) {
    Library library;
    if (!GameData::Exists(rel)) return library;
    const ByteBuffer bytes = GameData::Bytes(rel);
    EffectReader reader(bytes);
    // The count includes objects that are not nodes: they are skipped but use up a turn. If names
    // differ only in case, the later node replaces the earlier one, under the first spelling.
    for (std::uint32_t left = reader.U32(); left > 0; --left)
        if (auto node = reader.ReadNode()) library.insert_or_assign(node->Name, node);
    return library;
}

int EffectScene::SceneCount() { return Scenes().Count(); }

// ---- Textures

int EffectScene::TextureCount() { return static_cast<int>(Textures().size()); }

// Returns the paths at which a texture may be, the preferred one first.
static std::vector<std::string> PossiblePaths(const std::string& name, const std::string& dir) {
    // "Glow" with the folder "skydome/day" gives skydome/day/glow.png, effect/relement/glow.png
    // and effect/glow.png. Without a folder, the last two remain.
    std::vector<std::string> paths;
    for (const std::string& folder : {dir, std::string("effect/relement"), std::string("effect")})
        if (!folder.empty()) paths.push_back(folder + "/" + ToLower(name) + ".png");
    return paths;
}

Asset<Texture2D> EffectScene::TextureIn(const std::string& name, const std::string& dir) {
    if (name.empty()) return Texture2D::White();
    // The reference stays valid while the map grows, because std::map does not move its elements.
    // The lookup creates the entry, which is why TextureCount includes missing textures.
    Asset<Texture2D>& texture = Textures()[dir + "/" + ToLower(name)];
    if (texture) return texture;
    const Perf::Span span(Perf::Load);
    Asset<Texture2D> found;
    bool isFinal = true;  // if not, the next call searches again, because the disk could not read a file
    for (const std::string& path : PossiblePaths(name, dir)) {
        found = GameData::Png(path);
        if (found) break;
        isFinal &= GameData::Textures().contains(path);
    }
    if (!found) return Texture2D::White();
    found = WithoutMipLevels(found);
    found->Wrap = WrapMode::Clamp;
    found->Filter = FilterMode::Bilinear;
    // If a preferred path could not be read, a texture from a later folder is returned but not
    // stored, so the preferred file can still win at a later call.
    if (isFinal) texture = found;
    return found;
}

void EffectScene::FetchTexture(const std::string& name, const std::string& dir) {
    if (name.empty()) return;
    for (const std::string& path : PossiblePaths(name, dir)) {
        // Paths without a file are fetched too, because TextureIn tries them before it gets to the
        // one that exists.
        GameData::FetchPng(path);
        if (GameData::Exists(path)) return;
    }
}

}  // namespace Velmora::World
