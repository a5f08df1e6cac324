#include "scenes/EffectScene.h"

#include "base/Forever.h"
#include "base/Log.h"
#include "base/Text.h"
#include "data/GameData.h"
#include "platform/core/Perf.h"
#include "scenes/EffectReader.h"

namespace Velmora::World {

using namespace Platform;

namespace {

struct Known {
    std::map<std::string, std::shared_ptr<EffectScene>> Scenes;
    std::map<std::string, Asset<Texture2D>> Textures;
};
Known& Cache() {
    static Known& known = Forever<Known>();
    return known;
}

// The longest of all tracks, of its particles and of its children, in seconds.
float MaxLength(const EffectNode& node) {
    float length = node.FxLength / 1000;
    for (const EffectTrack& track : {node.PosKeys, node.RotKeys, node.SclKeys, node.AlphaKeys})
        if (track) length = std::max(length, track->Length());
    if (node.Class == "ReParticle") {
        double life = 0;
        for (const FxEmitter& e : node.Emitters) life = std::max(life, 1.0 * e.Life + e.LifeRand);
        length = std::max(length, static_cast<float>((life + node.LayerEnd) / 1000));
    }
    if (!node.Vis.empty()) length = std::max(length, node.Vis.back().first);
    for (const auto& child : node.Children) length = std::max(length, MaxLength(*child));
    return length;
}

// One level is enough for effects, and keeps them sharp.
Asset<Texture2D> SingleLevel(const Asset<Texture2D>& texture) {
    if (texture->Form().Levels == 1 || !texture->IsReadable()) return texture;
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
    const auto [entry, isNew] = Cache().Scenes.try_emplace(rel);
    if (!isNew || !GameData::Exists(rel)) return entry->second;
    try {
        const ByteBuffer bytes = GameData::Bytes(rel);
        const auto scene = std::make_shared<EffectScene>();
        scene->Root = EffectReader(bytes).ReadNode();
        if (!scene->Root) throw InvalidDataException("no scene root");
        scene->Name = rel;
        scene->Length = std::max(0.3f, MaxLength(*scene->Root));
        scene->_texDir = texDir;
        entry->second = scene;
    } catch (const std::exception& error) {
        Log::Warning("effect " + rel + ": " + error.what());
    }
    return entry->second;
}

EffectScene::Library EffectScene::LoadLibrary(const std::string& rel) {
    Library library;
    if (!GameData::Exists(rel)) return library;
    const ByteBuffer bytes = GameData::Bytes(rel);
    EffectReader reader(bytes);
    for (std::uint32_t left = reader.U32(); left > 0; --left)
        if (auto node = reader.ReadNode()) library.insert_or_assign(node->Name, node);
    return library;
}

int EffectScene::SceneCount() { return static_cast<int>(Cache().Scenes.size()); }

// ---- Textures

int EffectScene::TextureCount() { return static_cast<int>(Cache().Textures.size()); }

Asset<Texture2D> EffectScene::TextureIn(const std::string& name, const std::string& dir) {
    if (name.empty()) return Texture2D::White();
    const std::string file = "/" + ToLower(name);
    Asset<Texture2D>& texture = Cache().Textures[dir + file];
    if (texture) return texture;
    const Perf::Span span(Perf::Load);
    Asset<Texture2D> found;
    if (!dir.empty()) found = GameData::Png(dir + file + ".png");
    for (const char* folder : {"effect/relement", "effect"})
        if (!found) found = GameData::Png(folder + file + ".png");
    if (!found) return texture = Texture2D::White();
    texture = SingleLevel(found);
    texture->Wrap = WrapMode::Clamp;
    texture->Filter = FilterMode::Bilinear;
    return texture;
}

}  // namespace Velmora::World
