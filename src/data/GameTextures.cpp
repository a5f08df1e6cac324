// The functions of GameData that return textures.
#include <exception>
#include <memory>
#include <optional>
#include <unordered_map>

#include "base/Errors.h"
#include "base/Forever.h"
#include "base/LastUses.h"
#include "base/Log.h"
#include "base/MadeAhead.h"
#include "base/ReadOnce.h"
#include "data/GameData.h"

namespace Velmora::World {

using Platform::Asset;
using Platform::Texture2D;

namespace {

struct Cache {
    GameData::TextureMap Textures;
    LastUses<std::string> Temporary;  // the paths of textures that only TemporaryPng has returned
    std::unordered_map<std::uint64_t, float> UiScales;  // by the id of the texture
};

Cache& TheCache() {
    static Cache& cache = Forever<Cache>();
    return cache;
}

using TexturePtr = std::shared_ptr<Texture2D>;

// Textures that worker threads have prepared for Png.
MadeAhead<TexturePtr>& Fetched() {
    static auto& textures = Forever<MadeAhead<TexturePtr>>();
    return textures;
}

// Returns nullptr if the file is missing or damaged. Throws an IoException if the disk cannot read it.
TexturePtr Read(const std::string& path, bool isLinear) {
    if (!GameData::Exists(path)) return nullptr;
    const auto texture = std::make_shared<Texture2D>(
        Platform::Texture::Shape{.Levels = Platform::Texture::AllLevels, .IsLinear = isLinear});
    if (!texture->LoadPng(GameData::Bytes(path))) {
        Log::Warning(path + ": damaged or unreadable");
        return nullptr;
    }
    texture->Wrap = Platform::WrapMode::Repeat;
    texture->Filter = Platform::FilterMode::Trilinear;
    texture->Anisotropy = 4;
    return texture;
}

// Returns the texture in Textures(), or reads it.
Asset<Texture2D> Find(const std::string& path, bool isLinear) {
    GameData::TextureMap& textures = GameData::Textures();
    if (const auto known = textures.find(path); known != textures.end()) return known->second;
    // No value means that the disk cannot read the file for now. Then nothing is kept in Textures().
    static auto& results = Forever<ReadOnce<std::optional<Asset<Texture2D>>>>();
    const auto result = results.Get(path, [&path, isLinear] {
        const auto read = [&path, isLinear] { return Read(path, isLinear); };
        return Asset<Texture2D>(isLinear ? read() : Fetched().TakeOrMake(path, read));
    });
    if (!result) return {};
    results.Forget(path);  // so that only Textures() keeps the texture
    return textures[path] = *result;
}

// Drops the temporary textures that nobody holds any more, except for the last ones.
void DropUnused() {
    constexpr std::size_t most = 100;
    auto& textures = TheCache().Textures;
    const auto isUnused = [&textures](const std::string& path) {
        const auto known = textures.find(path);
        return known == textures.end() || !known->second || known->second.HasOneOwner();
    };
    TheCache().Temporary.DropUnused(most, isUnused, [&textures](const std::string& path) {
        textures.erase(path);
        Fetched().Forget(path);  // so that FetchPng reads the file again
    });
}

}  // namespace

GameData::TextureMap& GameData::Textures() {
    Platform::MainThread::Check();
    return TheCache().Textures;
}

void GameData::FetchPng(const std::string& path) try {
    Fetched().Prepare(path, [&path] { return Read(path, false); });
} catch (const std::exception& error) {
    Log::Warning(path + ": " + error.what());
}

Asset<Texture2D> GameData::Png(const std::string& path, bool isLinear) {
    Platform::MainThread::Check();
    TheCache().Temporary.Remove(path);
    return Find(path, isLinear);
}

Asset<Texture2D> GameData::TemporaryPng(const std::string& path) {
    const bool isNew = !Textures().contains(path);
    const Asset<Texture2D> texture = Find(path, false);
    LastUses<std::string>& temporary = TheCache().Temporary;
    if (isNew || temporary.Contains(path)) temporary.Add(path);
    if (isNew) DropUnused();
    return texture;
}

Asset<Texture2D> GameData::PngOrThrow(const std::string& path) {
    const auto texture = Png(path);
    if (!texture && !Textures().contains(path)) throw IoException("the disk does not give " + path);
    return texture;
}

Asset<Texture2D> GameData::UiPng(const std::string& name) {
    const std::string largePath = "ui4x/" + name + ".png";
    const bool isLarge = Exists(largePath);
    Asset<Texture2D> texture = Png(isLarge ? largePath : "ui/" + name + ".png");
    if (texture && TheCache().UiScales.try_emplace(texture.Id(), isLarge ? 4.0f : 1.0f).second) {
        texture->Wrap = Platform::WrapMode::Clamp;
        texture->MipBias = -0.5f;
    }
    return texture;
}

float GameData::UiScale(const Asset<Texture2D>& texture) {
    Platform::MainThread::Check();
    const auto scale = TheCache().UiScales.find(texture.Id());
    return scale == TheCache().UiScales.end() ? 1 : scale->second;
}

}  // namespace Velmora::World
