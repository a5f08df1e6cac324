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

TileMaterials::MaterialAsset TileMaterials::Use(Look look) {
    if (look.Cut) look.Light.clear();
    Shared& shared = _materials[look];
    if (shared.Uses++ == 0) {
        shared.Made = look.Cut ? Mats::FieldCutout() : Mats::Field();
        if (look.Sign) shared.Made->Set("_KqSign", 1.0f);
        UseTexture(look.Texture, shared.Made, "_MainTex");
        UseTexture(look.Light, shared.Made, "_LightMap");
    }
    return shared.Made;
}

void TileMaterials::Release(Look look) {
    if (look.Cut) look.Light.clear();
    const auto shared = _materials.find(look);
    if (shared == _materials.end() || --shared->second.Uses > 0) return;
    Destroy(shared->second.Made);
    _materials.erase(shared);
    ReleaseTexture(look.Texture);
    ReleaseTexture(look.Light);
}

// ---- Textures

void TileMaterials::UseTexture(const std::string& name, const MaterialAsset& material, Property property) {
    if (name.empty()) return;
    Texture& texture = _textures[name];
    ++texture.Uses;
    if (texture.IsKnown) {
        if (texture.Picture) material->Set(property, Asset<Platform::Texture>(texture.Picture));
        return;
    }
    texture.Waiting.emplace_back(material, property);
    if (texture.IsLoading) return;
    const bool hasKqt = HasFile(name + ".kqt");
    if (hasKqt && Kqt::Supported()) {
        Start(name, false);
    } else if (hasKqt || HasFile(name + ".png")) {
        Start(name, true);
    } else {
        texture.IsKnown = true;
        texture.Waiting.clear();
    }
}

void TileMaterials::ReleaseTexture(const std::string& name) {
    const auto texture = _textures.find(name);
    if (texture == _textures.end() || texture->second.Uses == 0 || --texture->second.Uses > 0) return;
    if (texture->second.IsLoading) return;  // goes when it comes
    Destroy(texture->second.Picture);
    _textures.erase(texture);
}

std::size_t TileMaterials::TextureCount() const {
    return static_cast<std::size_t>(
        std::ranges::count_if(_textures, [](const auto& entry) { return entry.second.IsKnown; }));
}

// The names of all texture files, gathered beside the frame; until then each is looked up.
bool TileMaterials::HasFile(const std::string& file) {
    static const std::shared_future<std::set<std::string>> index = WorkerPool::Shared().Run([] {
        std::set<std::string> names;
        for (const auto& name : Files::FilesIn(GameData::Path("field/tex"))) names.insert(ToLower(name));
        for (const auto& path : DataPak::Names("field_tex"))
            names.insert(ToLower(path.substr(path.rfind('/') + 1)));
        return names;
    });
    if (!IsReady(index)) return GameData::Exists(PathOf(file));
    try {
        return index.get().contains(ToLower(file));
    } catch (const std::exception&) {
        return GameData::Exists(PathOf(file));
    }
}

void TileMaterials::Start(const std::string& name, bool isPng) {
    _textures[name].IsLoading = true;
    _loads.push_back({name, isPng, WorkerPool::Shared().Run([name, isPng]() -> File {
                          if (!isPng) return GameData::Bytes(PathOf(name + ".kqt"));
                          auto picture = std::make_shared<Texture2D>(1, 1);
                          if (!picture->LoadPng(GameData::Bytes(PathOf(name + ".png"))))
                              throw InvalidDataException("no PNG file");
                          return picture;
                      })});
}

void TileMaterials::FinishTextures(float budgetMs) {
    const double end = Perf::T() + budgetMs;
    for (std::size_t i = _loads.size(); i-- > 0 && Perf::T() < end;) {
        if (!IsReady(_loads[i].Work)) continue;
        Load load = std::move(_loads[i]);
        _loads.erase(_loads.begin() + static_cast<std::ptrdiff_t>(i));
        Finish(load);
    }
}

void TileMaterials::Finish(Load& load) {
    Asset<Texture2D> picture;
    try {
        const File file = load.Work.get();
        if (const auto* png = std::get_if<std::shared_ptr<Texture2D>>(&file)) {
            picture = Asset<Texture2D>(*png);
            picture->Name = load.Name;
            picture->Wrap = WrapMode::Repeat;
            picture->Filter = FilterMode::Trilinear;
            picture->Anisotropy = 4;
            picture->DropPixels();
        } else {
            picture = Kqt::Make(std::get<ByteBuffer>(file));
        }
        if (picture)
            picture->Recreate = [name = load.Name, isPng = load.IsPng] {
                if (!isPng) return Kqt::Make(GameData::Bytes(PathOf(name + ".kqt")));
                const auto again = Make<Texture2D>(1, 1);
                again->LoadPng(GameData::Bytes(PathOf(name + ".png")));
                return again;
            };
    } catch (const std::exception& error) {
        Log::Warning("city: texture " + load.Name + ": " + error.what());
    }

    Texture& texture = _textures[load.Name];
    texture.IsLoading = false;
    if (texture.Uses == 0) {
        Destroy(picture);
        _textures.erase(load.Name);
        return;
    }
    if (!picture && !load.IsPng && HasFile(load.Name + ".png")) return Start(load.Name, true);
    texture.IsKnown = picture || load.IsPng;  // else the next material tries again
    texture.Picture = picture;
    for (const auto& [material, property] : std::exchange(texture.Waiting, {}))
        if (material && picture) material->Set(property, Asset<Platform::Texture>(picture));
}

}  // namespace Velmora::World
