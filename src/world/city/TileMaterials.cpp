#include "world/city/TileMaterials.h"

#include <algorithm>
#include <exception>
#include <memory>
#include <utility>

#include "base/Errors.h"
#include "base/Files.h"
#include "base/Futures.h"
#include "base/Log.h"
#include "base/Random.h"
#include "base/WorkerPool.h"
#include "data/GameData.h"
#include "formats/Kqt.h"
#include "formats/Mats.h"
#include "platform/core/Perf.h"
#include "platform/drawing/Drawing.h"

namespace Velmora::World {

using namespace Platform;

// Reads a texture: from its ".kqt" file if the device can use that, or else from its PNG file. Returns
// nullptr if it has no file. Throws an IoException if the disk cannot read it right now, and another
// exception if it is damaged. Any thread may call this.
static std::shared_ptr<Texture2D> Read(const std::string& name) {
    const std::string kqt = "field/tex/" + name + ".kqt";
    const std::string png = "field/tex/" + name + ".png";
    std::exception_ptr kqtError;
    if (Kqt::Supported() && GameData::Exists(kqt)) {
        try {
            if (auto texture = Kqt::Read(GameData::Bytes(kqt))) return texture;
            kqtError = std::make_exception_ptr(InvalidDataException("damaged .kqt file"));
        } catch (const IoException&) {
            kqtError = std::current_exception();
        }
    }
    if (!GameData::Exists(png)) {
        if (kqtError) std::rethrow_exception(kqtError);
        return nullptr;
    }
    auto texture = std::make_shared<Texture2D>(1, 1);
    if (!texture->LoadPng(GameData::Bytes(png))) throw InvalidDataException("no PNG file");
    texture->Wrap = WrapMode::Repeat;
    texture->Filter = FilterMode::Trilinear;
    texture->Anisotropy = 4;
    texture->DropPixels();
    return texture;
}

// ---- Materials

TileMaterials::MaterialAsset TileMaterials::UseMaterial(MaterialKey key) {
    if (key.IsCutOut) key.LightMap.clear();
    SharedMaterial& shared = _materials[key];
    if (shared.Uses++ == 0) {
        shared.Material = key.IsCutOut ? Mats::FieldCutout() : Mats::Field();
        if (key.IsSign) shared.Material->Set("_KqSign", 1.0f);
        UseTexture(key.Texture, shared.Material, "_MainTex");
        UseTexture(key.LightMap, shared.Material, "_LightMap");
    }
    return shared.Material;
}

void TileMaterials::ReleaseMaterial(MaterialKey key) {
    if (key.IsCutOut) key.LightMap.clear();
    const auto shared = _materials.find(key);
    if (shared == _materials.end() || --shared->second.Uses > 0) return;
    Destroy(shared->second.Material);
    _materials.erase(shared);
    ReleaseTexture(key.Texture);
    ReleaseTexture(key.LightMap);
}

// ---- Textures

void TileMaterials::UseTexture(const std::string& name, const MaterialAsset& material, Property property) {
    if (name.empty()) return;
    const auto [entry, isNew] = _textures.try_emplace(name);
    if (isNew) _queue.push_back({.Name = name});
    SharedTexture& texture = entry->second;
    ++texture.Uses;
    if (!texture.IsKnown)
        texture.Waiting.emplace_back(material, property);
    else if (texture.Texture)
        material->Set(property, Asset<Texture>(texture.Texture));
}

void TileMaterials::ReleaseTexture(const std::string& name) {
    const auto texture = _textures.find(name);
    if (texture == _textures.end() || texture->second.Uses == 0 || --texture->second.Uses > 0) return;
    if (!texture->second.IsKnown && !texture->second.IsUnread) return;  // FinishLoading will remove it
    Destroy(texture->second.Texture);
    _textures.erase(texture);
}

std::size_t TileMaterials::TextureCount() const {
    return static_cast<std::size_t>(
        std::ranges::count_if(_textures, [](const auto& entry) { return entry.second.IsKnown; }));
}

bool TileMaterials::IsLoading() const {
    return !std::ranges::all_of(_loads, &Load::IsRepeated) || !std::ranges::all_of(_queue, &Load::IsRepeated);
}

// If the disk fails, each texture can keep a worker busy for long, but other tasks need the workers, too.
// Therefore, this limits how many textures are read at a time. The limit is high enough for the workers to be
// busy until the next frame.
void TileMaterials::StartLoads() {
    Kqt::Supported();  // the workers call this function, too, but the main thread must do so first
    constexpr std::size_t most = 32;
    const std::size_t count = std::min(_queue.size(), most - _loads.size());
    for (std::size_t i = 0; i < count; ++i) {
        Load& load = _loads.emplace_back(std::move(_queue[i]));
        load.Reading = WorkerPool::Shared().Run([name = load.Name] { return Read(name); });
    }
    _queue.erase(_queue.begin(), _queue.begin() + static_cast<std::ptrdiff_t>(count));
}

void TileMaterials::FinishTextures(float budgetMs) {
    const double end = Perf::T() + budgetMs;
    for (std::size_t i = 0; i < _loads.size() && Perf::T() < end;) {
        if (!IsReady(_loads[i].Reading)) {
            ++i;
            continue;
        }
        Load load = std::move(_loads[i]);
        _loads.erase(_loads.begin() + static_cast<std::ptrdiff_t>(i));
        FinishLoading(std::move(load));
    }
    LoadUnreadAgain();
    StartLoads();
}

void TileMaterials::FinishLoading(Load load) {
    Asset<Texture2D> image;
    bool isUnread = false;
    try {
        image = Asset<Texture2D>(load.Reading.get());
        if (image) {
            image->Name = load.Name;
            image->Recreate = [name = load.Name] { return Asset<Texture2D>(Read(name)); };
            image->IsRecreateThreadSafe = true;
            Drawing::Current().Prepare(image);
        }
    } catch (const std::exception& error) {
        Log::Warning("city: texture " + load.Name + ": " + error.what());
        isUnread = dynamic_cast<const IoException*>(&error);
    }

    SharedTexture& texture = _textures[load.Name];
    if (texture.Uses == 0) {
        Destroy(image);
        _textures.erase(load.Name);
        return;
    }
    texture.IsUnread = isUnread;
    if (isUnread) return;
    texture.IsKnown = true;
    texture.Texture = image;
    for (const auto& [material, property] : std::exchange(texture.Waiting, {}))
        if (material && image) material->Set(property, Asset<Texture>(image));
}

// Whether the disk can read at least one of these textures right now. Most of them may be damaged, and a
// failing disk can take long for each. Therefore, this stops after a while, and begins with another texture
// each time.
static bool CanReadAny(std::vector<std::string> names) {
    constexpr double longest = 200;  // milliseconds
    const Files::Impatience impatience;
    const double end = Perf::T() + longest;
    std::ranges::rotate(names, names.begin() + Random::Below(static_cast<int>(names.size())));
    for (const std::string& name : names) {
        if (Perf::T() >= end) return false;
        try {
            Read(name);
        } catch (const IoException&) {
            continue;
        } catch (const std::exception&) {
        }
        return true;
    }
    return false;
}

void TileMaterials::LoadUnreadAgain() {
    constexpr double pause = 1000;
    if (IsReady(_canReadAgain) && _canReadAgain.get())
        for (auto& [name, texture] : _textures)
            if (std::exchange(texture.IsUnread, false)) _queue.push_back({.Name = name, .IsRepeated = true});
    if (_canReadAgain.valid() || Perf::T() < _nextQuestionAt) return;
    _nextQuestionAt = Perf::T() + pause;
    std::vector<std::string> names;
    for (const auto& [name, texture] : _textures)
        if (texture.IsUnread) names.push_back(name);
    if (!names.empty())
        _canReadAgain = WorkerPool::Shared().Run([names = std::move(names)] { return CanReadAny(names); });
}

}  // namespace Velmora::World
