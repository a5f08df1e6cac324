// Reads a car's models and images on worker threads, and keeps them for the build.
#include <algorithm>
#include <deque>
#include <iterator>

#include "base/Forever.h"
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

namespace {

// What finished preparations have read for cars that have not been built yet. The oldest comes first.
std::deque<CarBuilder::Reservation>& Reservations() {
    static auto& reservations = Forever<std::deque<CarBuilder::Reservation>>();
    return reservations;
}

// The textures that workers are still reading for preparations that were destroyed.
auto& Abandoned() {
    static auto& textures = Forever<decltype(CarBuilder::Prep::Loads)>();
    return textures;
}

}  // namespace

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
    std::vector<std::string> textures;
    std::vector<std::string> paint{dir + "/" + folder + "_base.png", dir + "/" + folder + "_color.png"};
    addLevels(dir, "body");
    for (const std::string& part : PartDirs(dir)) {
        const auto row = DefaultPart(dir + "/" + part, idOf(part));
        if (!row) continue;
        if (!row->Tex.empty()) textures.push_back(dir + "/" + part + "/" + row->Tex + ".png");
        if (!row->Tex.empty() && PaintAtlas::HasSlot(part)) paint.push_back(textures.back());
        addLevels(dir + "/" + part, row->Mesh);
    }
    if (const auto plate = PlateTex(idOf("plate"))) paint.push_back("plates/" + *plate + ".png");
    if (const auto glass = GlassPath(idOf("glass"))) textures.push_back(*glass);
    for (const int id : decals)
        if (const auto decal = DecalFilesOf(id)) {
            paint.push_back("decals/" + decal->Tex + ".png");
            DecalDefinition(*decal);  // keeps the text for the build
        }
    if (const int lamp = idOf("lamp"); lamp > 0)
        if (const auto row = DefaultPart("lamps", lamp)) {
            textures.push_back("lamps/" + ToLower(row->Tex) + ".png");
            addModel(ModelFile("lamps", ToLower(row->Mesh), 2));
        }
    const WheelFiles wheels = WheelFilesOf(wheel);
    textures.push_back(wheels.Folder + "/" + wheels.Names.Tex + ".png");
    textures.push_back("wheels/default/default.png");
    addModel(ModelFile(wheels.Folder, wheels.Names.Mesh, 2));
    std::erase_if(textures, [](const std::string& path) { return !GameData::Exists(path); });

    const std::string body = ModelFile(dir, "body", lod).value_or("");
    const std::string fullBody = ModelFile(dir, "body", 0).value_or(body);
    const auto files = std::make_shared<FilesInMemory>();
    auto reading = WorkerPool::Shared().Run([=] {
        for (const std::string& path : paint) files->push_back(PaintFiles::Read(path));
        ReadModels(*files, models, body, fullBody);
        CarCubes::FetchImages();
    });
    // These functions keep what they read, so that the build does not wait for the disk when it calls them
    // again.
    Text(DoorTimesFile(dir));
    CarInfo::Of(folder).DefaultPaint();
    if (points || lod > 1) EffectScene::Fetch(DriverFile, DriverFolder);
    return {{textures.begin(), textures.end()}, std::move(reading), files};
}

std::unique_ptr<CarBuilder::Prep> CarBuilder::Prepare(const std::string& folder, int lod,
                                                      const PartIds& parts, int wheel, bool points,
                                                      std::optional<std::vector<int>> decals) {
    if (folder.empty()) return nullptr;
    CarFlags::Current();  // The main thread must be the first to read the start words.
    std::erase_if(Abandoned(), [](const auto& texture) {
        const auto& [reading, path] = texture;
        if (!IsReady(reading)) return false;
        // Take the image that the worker has decoded. Otherwise, it would stay in memory.
        GameData::TemporaryPng(path);
        return true;
    });
    auto preparation = std::make_unique<Prep>();
    preparation->_reservation.Car = {folder, lod, parts, wheel};
    if (!decals) decals = {IdOf(parts, "decal")};
    preparation->_files =
        WorkerPool::Shared().Run([=] { return FindFiles(folder, lod, parts, wheel, points, *decals); });
    return preparation;
}

CarBuilder::Prep::~Prep() {
    for (auto* textures : {&Decodes, &Loads}) std::ranges::move(*textures, std::back_inserter(Abandoned()));
}

void CarBuilder::Prep::ReadTextures(NeededFiles files) {
    Models = std::move(files.Models);
    _reservation.Files = std::move(files.Files);
    for (const std::string& path : files.Textures) {
        if (PngCache().contains(path)) {
            _reservation.Textures.push_back(GameData::TemporaryPng(path));
            continue;
        }
        auto& textures = DataPak::Has(path) ? Decodes : Loads;
        textures.emplace_back(WorkerPool::Shared().Run([path] { GameData::FetchPng(path); }), path);
    }
}

bool CarBuilder::Prep::Done() {
    if (_files.valid()) {
        if (!IsReady(_files)) return false;
        try {
            ReadTextures(_files.get());
        } catch (const std::exception& error) {
            // The preparation ends here. The build will read the files itself.
            Log::Warning(std::string("car prep: ") + error.what());
        }
    }
    for (auto* textures : {&Decodes, &Loads})
        for (; !textures->empty(); textures->pop_back()) {
            const auto& [reading, path] = textures->back();
            if (!IsReady(reading)) return false;
            _reservation.Textures.push_back(GameData::TemporaryPng(path));
        }
    if (Models.valid() && !IsReady(Models)) return false;
    Models = {};  // The future keeps its task in memory, and the task keeps the files.
    if (!_reservation.Files) return true;
    // The player may never see the car, so old reservations are dropped.
    constexpr std::size_t mostReservations = 100;
    Reservations().push_back(std::move(_reservation));
    if (Reservations().size() > mostReservations) Reservations().pop_front();
    return true;
}

CarBuilder::Reservation CarBuilder::TakeReservation(const std::string& folder, int lod, const PartIds& parts,
                                                    int wheel) {
    std::deque<Reservation>& all = Reservations();
    auto found = std::ranges::find(all, std::tuple(folder, lod, parts, wheel), &Reservation::Car);
    if (found == all.end())
        found =
            std::ranges::find_if(all, [&](const auto& other) { return std::get<0>(other.Car) == folder; });
    if (found == all.end()) return {};
    Reservation reservation = std::move(*found);
    all.erase(found);
    return reservation;
}

}  // namespace Velmora::World
