#include "world/city/TileMaterials.h"

#include <algorithm>
#include <set>
#include <utility>

#include "base/Errors.h"
#include "base/Files.h"
#include "base/Futures.h"
#include "base/Log.h"
#include "base/Text.h"
#include "base/WorkerPool.h"
#include "data/GameData.h"
#include "data/store/DataPak.h"
#include "formats/Kqt.h"
#include "formats/Mats.h"
#include "platform/core/Perf.h"

namespace Velmora::World {

using namespace Platform;

static std::string PathOf(const std::string& file) { return "field/tex/" + file; }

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
    SharedTexture& texture = _textures[name];
    ++texture.Uses;
    if (texture.IsKnown) {
        if (texture.Texture) material->Set(property, Asset<Texture>(texture.Texture));
        return;
    }
    texture.Waiting.emplace_back(material, property);
    if (!texture.IsLoading) StartLoading(name);
}

void TileMaterials::StartLoading(const std::string& name) {
    const bool hasKqt = HasFile(name + ".kqt");
    if (hasKqt && Kqt::Supported()) {
        StartLoading(name, false);
    } else if (hasKqt || HasFile(name + ".png")) {
        StartLoading(name, true);
    } else {
        _textures[name].IsKnown = true;
        _textures[name].Waiting.clear();
    }
}

void TileMaterials::ReleaseTexture(const std::string& name) {
    const auto texture = _textures.find(name);
    if (texture == _textures.end() || texture->second.Uses == 0 || --texture->second.Uses > 0) return;
    if (texture->second.IsLoading) return;  // FinishLoading will destroy it
    Destroy(texture->second.Texture);
    _textures.erase(texture);
}

std::size_t TileMaterials::TextureCount() const {
    return static_cast<std::size_t>(
        std::ranges::count_if(_textures, [](const auto& entry) { return entry.second.IsKnown; }));
}

// A worker makes a list of all texture files at the first call. Until it is ready, each call asks the disk.
bool TileMaterials::HasFile(const std::string& file) {
    static const std::shared_future<std::set<std::string>> allFiles = WorkerPool::Shared().Run([] {
        std::set<std::string> names;
        for (const auto& name : Files::NamesIn(GameData::Path("field/tex"))) names.insert(ToLower(name));
        for (const auto& path : DataPak::Names("field_tex"))
            names.insert(ToLower(path.substr(path.rfind('/') + 1)));
        return names;
    });
    if (!IsReady(allFiles)) return GameData::Exists(PathOf(file));
    try {
        return allFiles.get().contains(ToLower(file));
    } catch (const std::exception&) {
        return GameData::Exists(PathOf(file));
    }
}

void TileMaterials::StartLoading(const std::string& name, bool isPng) {
    _textures[name].IsLoading = true;
    const auto read = [name, isPng]() -> File {
        if (!isPng) return GameData::Bytes(PathOf(name + ".kqt"));
        auto image = std::make_shared<Texture2D>(1, 1);
        if (!image->LoadPng(GameData::Bytes(PathOf(name + ".png"))))
            throw InvalidDataException("no PNG file");
        return image;
    };
    _loads.push_back({name, isPng, WorkerPool::Shared().Run(read)});
}

void TileMaterials::FinishTextures(float budgetMs) {
    if (Perf::T() >= _readAgainAt)
        for (const std::string& name : std::exchange(_unread, {})) {
            const auto texture = _textures.find(name);
            const bool isWanted =
                texture != _textures.end() && !texture->second.IsKnown && !texture->second.IsLoading;
            if (isWanted) StartLoading(name);
        }
    const double end = Perf::T() + budgetMs;
    for (std::size_t i = _loads.size(); i-- > 0 && Perf::T() < end;) {
        if (!IsReady(_loads[i].Reading)) continue;
        Load load = std::move(_loads[i]);
        _loads.erase(_loads.begin() + static_cast<std::ptrdiff_t>(i));
        FinishLoading(load);
    }
}

void TileMaterials::FinishLoading(Load& load) {
    Asset<Texture2D> image;
    bool isUnread = false;
    try {
        const File file = load.Reading.get();
        if (const auto* png = std::get_if<std::shared_ptr<Texture2D>>(&file)) {
            image = Asset<Texture2D>(*png);
            image->Name = load.Name;
            image->Wrap = WrapMode::Repeat;
            image->Filter = FilterMode::Trilinear;
            image->Anisotropy = 4;
            image->DropPixels();
        } else {
            image = Kqt::Make(std::get<ByteBuffer>(file));
        }
        if (image)
            image->Recreate = [name = load.Name, isPng = load.IsPng] {
                if (!isPng) return Kqt::Make(GameData::Bytes(PathOf(name + ".kqt")));
                const auto again = Make<Texture2D>(1, 1);
                again->LoadPng(GameData::Bytes(PathOf(name + ".png")));
                return again;
            };
    } catch (const std::exception& error) {
        Log::Warning("city: texture " + load.Name + ": " + error.what());
        // If the file exists but could not be read, the disk may be able to read it later.
        isUnread = dynamic_cast<const IoException*>(&error) &&
                   GameData::Exists(PathOf(load.Name + (load.IsPng ? ".png" : ".kqt")));
    }

    SharedTexture& texture = _textures[load.Name];
    texture.IsLoading = false;
    if (texture.Uses == 0) {
        Destroy(image);
        _textures.erase(load.Name);
        return;
    }
    // If the ".kqt" file cannot be used, try the PNG file. If there is none, the next material that needs the
    // texture tries the ".kqt" file again.
    if (!image && !load.IsPng && HasFile(load.Name + ".png")) return StartLoading(load.Name, true);
    if (isUnread) {
        _unread.push_back(load.Name);
        _readAgainAt = Perf::T() + 1000;
        return;
    }
    texture.IsKnown = image || load.IsPng;
    texture.Texture = image;
    for (const auto& [material, property] : std::exchange(texture.Waiting, {}))
        if (material && image) material->Set(property, Asset<Texture>(image));
}

}  // namespace Velmora::World
