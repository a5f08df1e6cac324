// Reads a car's models and pictures in the background, into the caches from which it is then built.
#include <algorithm>

#include "base/Futures.h"
#include "base/Log.h"
#include "base/Text.h"
#include "base/WorkerPool.h"
#include "car/building/CarBuilder.h"
#include "car/paint/CarCubes.h"
#include "car/tables/CarFlags.h"
#include "data/store/DataPak.h"
#include "scenes/EffectScene.h"

namespace Velmora::World {

using namespace Platform;

// On a worker: finds what a build will ask for. Tables and small things are known from then on, models on
// their way.
CarBuilder::Prep::Found CarBuilder::Find(const std::string& folder, int lod, const PartIds& parts, int wheel,
                                         bool points, const std::vector<int>& decals) {
    const auto idOf = [&parts](const std::string& part) { return IdOf(parts, part); };
    std::vector<std::string> models;
    const auto addModel = [&models](const std::optional<std::string>& path) {
        if (path && std::ranges::find(models, *path) == models.end()) models.push_back(*path);
    };
    // Besides the level itself, the finest for what is shown in its place, and the coarse one for its mounts.
    const auto addLevels = [&](const std::string& dir, const std::string& mesh) {
        addModel(ModelFile(dir, mesh, lod));
        if (lod == 1) addModel(ModelFile(dir, mesh, 0));
        if (points && lod < 2) addModel(ModelFile(dir, mesh, 2));
    };

    const std::string dir = "cars/" + folder;
    std::vector<std::string> pictures{dir + "/" + folder + "_base.png", dir + "/" + folder + "_color.png"};
    addLevels(dir, "body");
    for (const std::string& part : PartDirs(dir)) {
        const auto row = DefaultPart(dir + "/" + part, idOf(part));
        if (!row) continue;
        if (!row->Tex.empty()) pictures.push_back(dir + "/" + part + "/" + row->Tex + ".png");
        addLevels(dir + "/" + part, row->Mesh);
    }
    if (const auto plate = PlateTex(idOf("plate"))) pictures.push_back("plates/" + *plate + ".png");
    if (const auto glass = GlassPath(idOf("glass"))) pictures.push_back(*glass);
    for (const int id : decals)
        if (const auto decal = DecalOf(id)) {
            pictures.push_back("decals/" + decal->Tex + ".png");
            Definition(*decal);
        }
    if (const int lamp = idOf("lamp"); lamp > 0)
        if (const auto row = DefaultPart("lamps", lamp)) {
            pictures.push_back("lamps/" + ToLower(row->Tex) + ".png");
            addModel(ModelFile("lamps", ToLower(row->Mesh), 2));
        }
    const WheelFiles wheels = WheelOf(wheel);
    pictures.push_back(wheels.Folder + "/" + wheels.Names.Tex + ".png");
    pictures.push_back("wheels/default/default.png");
    addModel(ModelFile(wheels.Folder, wheels.Names.Mesh, 2));
    std::erase_if(pictures, [](const std::string& path) { return !GameData::Exists(path); });

    const std::string body = ModelFile(dir, "body", lod).value_or(""),
                      fullBody = ModelFile(dir, "body", 0).value_or(body);
    const auto waiting = std::make_shared<WaitingModels>();
    auto reading = WorkerPool::Shared().Run([=] {
        ReadModels(*waiting, models, body, fullBody);
        CarCubes::Fetch();
    });
    Text(DoorTimes(dir));
    CarInfo::Of(folder).DefaultPaint();
    if (points || lod > 1) EffectScene::Fetch(DriverFile, DriverFolder);
    return {{pictures.begin(), pictures.end()}, std::move(reading), waiting};
}

std::unique_ptr<CarBuilder::Prep> CarBuilder::Prepare(const std::string& folder, int lod,
                                                      const PartIds& parts, int wheel, bool points,
                                                      std::optional<std::vector<int>> decals) {
    if (folder.empty()) return nullptr;
    CarFlags::Current();  // start words are the main thread's
    auto prep = std::make_unique<Prep>();
    if (!decals) decals = {IdOf(parts, "decal")};
    prep->_found = WorkerPool::Shared().Run([=] { return Find(folder, lod, parts, wheel, points, *decals); });
    return prep;
}

void CarBuilder::Prep::Load(Found found) {
    Models = std::move(found.Models);
    _waiting = std::move(found.Waiting);
    for (const std::string& path : found.Pictures)
        if (!PngCache().contains(path))
            (DataPak::Has(path) ? Decodes : Loads)
                .emplace_back(WorkerPool::Shared().Run([path] { GameData::FetchPng(path); }), path);
}

bool CarBuilder::Prep::Done() {
    if (_found.valid()) {
        if (!IsReady(_found)) return false;
        try {
            Load(_found.get());
        } catch (const std::exception& error) {  // the build will meet it, too
            Log::Warning(std::string("car prep: ") + error.what());
        }
    }
    for (auto* pictures : {&Decodes, &Loads})
        for (; !pictures->empty(); pictures->pop_back()) {
            const auto& [work, path] = pictures->back();
            if (!IsReady(work)) return false;
            GameData::Png(path);
        }
    if (Models.valid() && !IsReady(Models)) return false;
    if (_waiting) _waiting->Files.clear();  // for the build
    return true;
}

}  // namespace Velmora::World
