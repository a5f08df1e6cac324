// Reads a car's models and images on worker threads, and keeps them for the build.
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

CarBuilder::Prep::NeededFiles CarBuilder::FindFiles(const std::string& folder, int lod, const PartIds& parts,
                                                    int wheel, bool points, const std::vector<int>& decals) {
    const auto idOf = [&parts](const std::string& part) { return IdOf(parts, part); };
    std::vector<std::string> models;
    const auto addModel = [&models](const std::optional<std::string>& path) {
        if (path && std::ranges::find(models, *path) == models.end()) models.push_back(*path);
    };
    // A car of level 1 also needs the finest models, for Built::Far. With `points`, the build uses the mounts
    // of the models of level 2.
    const auto addLevels = [&](const std::string& dir, const std::string& mesh) {
        addModel(ModelFile(dir, mesh, lod));
        if (lod == 1) addModel(ModelFile(dir, mesh, 0));
        if (points && lod < 2) addModel(ModelFile(dir, mesh, 2));
    };

    const std::string dir = "cars/" + folder;
    std::vector<std::string> images{dir + "/" + folder + "_base.png", dir + "/" + folder + "_color.png"};
    addLevels(dir, "body");
    for (const std::string& part : PartDirs(dir)) {
        const auto row = DefaultPart(dir + "/" + part, idOf(part));
        if (!row) continue;
        if (!row->Tex.empty()) images.push_back(dir + "/" + part + "/" + row->Tex + ".png");
        addLevels(dir + "/" + part, row->Mesh);
    }
    if (const auto plate = PlateTex(idOf("plate"))) images.push_back("plates/" + *plate + ".png");
    if (const auto glass = GlassPath(idOf("glass"))) images.push_back(*glass);
    for (const int id : decals)
        if (const auto decal = DecalFilesOf(id)) {
            images.push_back("decals/" + decal->Tex + ".png");
            DecalDefinition(*decal);  // keeps the text for the build
        }
    if (const int lamp = idOf("lamp"); lamp > 0)
        if (const auto row = DefaultPart("lamps", lamp)) {
            images.push_back("lamps/" + ToLower(row->Tex) + ".png");
            addModel(ModelFile("lamps", ToLower(row->Mesh), 2));
        }
    const WheelFiles wheels = WheelFilesOf(wheel);
    images.push_back(wheels.Folder + "/" + wheels.Names.Tex + ".png");
    images.push_back("wheels/default/default.png");
    addModel(ModelFile(wheels.Folder, wheels.Names.Mesh, 2));
    std::erase_if(images, [](const std::string& path) { return !GameData::Exists(path); });

    const std::string body = ModelFile(dir, "body", lod).value_or("");
    const std::string fullBody = ModelFile(dir, "body", 0).value_or(body);
    const auto reserved = std::make_shared<ReservedModels>();
    auto reading = WorkerPool::Shared().Run([=] {
        ReadModels(*reserved, models, body, fullBody);
        CarCubes::FetchImages();
    });
    // These functions keep what they read, so that the build does not wait for the disk when it calls them
    // again.
    Text(DoorTimesFile(dir));
    CarInfo::Of(folder).DefaultPaint();
    if (points || lod > 1) EffectScene::Fetch(DriverFile, DriverFolder);
    return {{images.begin(), images.end()}, std::move(reading), reserved};
}

std::unique_ptr<CarBuilder::Prep> CarBuilder::Prepare(const std::string& folder, int lod,
                                                      const PartIds& parts, int wheel, bool points,
                                                      std::optional<std::vector<int>> decals) {
    if (folder.empty()) return nullptr;
    CarFlags::Current();  // The main thread must be the first to read the start words.
    auto preparation = std::make_unique<Prep>();
    if (!decals) decals = {IdOf(parts, "decal")};
    preparation->_files =
        WorkerPool::Shared().Run([=] { return FindFiles(folder, lod, parts, wheel, points, *decals); });
    return preparation;
}

void CarBuilder::Prep::ReadImages(NeededFiles files) {
    Models = std::move(files.Models);
    _reserved = std::move(files.Reserved);
    for (const std::string& path : files.Images) {
        if (PngCache().contains(path)) continue;
        auto& images = DataPak::Has(path) ? Decodes : Loads;
        images.emplace_back(WorkerPool::Shared().Run([path] { GameData::FetchPng(path); }), path);
    }
}

bool CarBuilder::Prep::Done() {
    if (_files.valid()) {
        if (!IsReady(_files)) return false;
        try {
            ReadImages(_files.get());
        } catch (const std::exception& error) {
            // The preparation ends here. The build will read the files itself.
            Log::Warning(std::string("car prep: ") + error.what());
        }
    }
    for (auto* images : {&Decodes, &Loads})
        for (; !images->empty(); images->pop_back()) {
            const auto& [reading, path] = images->back();
            if (!IsReady(reading)) return false;
            GameData::Png(path);  // makes a texture from the decoded image
        }
    if (Models.valid() && !IsReady(Models)) return false;
    if (_reserved) _reserved->Paths.clear();  // Now the models belong to the next build.
    return true;
}

}  // namespace Velmora::World
