// Cars as scene objects, from the models and pictures of the game data. For the main thread.
//
//     auto prep = CarBuilder::Prepare(folder, 0, parts, wheel);
//     ...                                    // frames later, when prep->Done()
//     auto car = CarBuilder::Build(folder, paint, paint2, 0, info, parts, wheel);
//     car.Root->SetPosition(there);
//
// Building works without the preparation, too, but then the frame waits for all files.
#pragma once

#include <array>
#include <functional>
#include <future>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "car/paint/PaintAtlas.h"
#include "car/tables/CarInfo.h"
#include "data/GameData.h"
#include "formats/KqModel.h"
#include "platform/drawing/MeshRenderer.h"

namespace Velmora::World {

class CarBuilder {
  public:
    using Object = Platform::Ref<Platform::SceneObject>;
    using MaterialAsset = Platform::Asset<Platform::Material>;
    using TextureAsset = Platform::Asset<Platform::Texture2D>;
    using ModelRef = std::shared_ptr<const KqModel>;
    // By folder ("frontbumper") or kind ("decal", "glass", "lamp", "plate"). What is missing has the number
    // 0, the usual one.
    using PartIds = std::map<std::string, int>;

    // ---- Preparation

    struct WaitingModels;
    // One that goes before it was done keeps no models.
    class Prep {
      public:
        // To be asked once a frame until it is.
        bool Done();

        // Work and path of each picture that is on its way: loose ones, and those of packs.
        std::vector<std::pair<std::future<void>, std::string>> Loads, Decodes;
        std::future<void> Models;

      private:
        friend class CarBuilder;
        struct Found {
            std::set<std::string> Pictures;
            std::future<void> Models;
            std::shared_ptr<WaitingModels> Waiting;
        };
        void Load(Found found);

        std::future<Found> _found;  // until Done has taken it
        std::shared_ptr<WaitingModels> _waiting;
    };
    // None without a folder. Points: also what a detailed car needs for its pipes, lamps and driver. Decals:
    // in place of the one of the parts.
    static std::unique_ptr<Prep> Prepare(const std::string& folder, int lod, const PartIds& parts, int wheel,
                                         bool points = false, std::optional<std::vector<int>> decals = {});

    // ---- Building. A level of detail of 0 is the finest

    struct FarModel {
        std::string Name;
        Platform::Asset<Platform::Mesh> Mesh;
        std::vector<MaterialAsset> Materials;
    };
    struct Built {
        Object Root;                              // the caller's, as is all below it
        std::vector<Object> Wheels;               // those of one side first
        std::vector<Platform::Vec3> WheelScales;  // in game space
        float WheelRadius = 0.32f;
        Platform::Bounds Bounds;    // of the body
        std::vector<FarModel> Far;  // the finest models, for a car of level 1
    };
    // Throws where there is no body.
    static Built Build(const std::string& car, const Platform::Colour& paint, const Platform::Colour& paint2,
                       int lod, const std::optional<CarInfo::Paint>& paintInfo = {},
                       const PartIds& parts = {}, int wheel = 0,
                       const std::optional<Platform::Colour>& paint3 = {});

    // For the next build alone.
    struct ChosenDecal {
        int Id = 0;
        std::array<std::optional<Platform::Colour>, 3> Colours;  // in place of its own
    };
    static inline std::optional<std::vector<ChosenDecal>> NextDecals;  // else the one of the parts
    static inline std::optional<std::pair<float, float>> NextGloss;    // of the second and third paint
    static inline bool NextPoints = false;  // pipes, lamps and driver also on a detailed car

    // ---- Traffic cars, by their number in the catalogue; none for an unknown one

    static std::unique_ptr<Prep> PrepareAi(int carId, int wheel, int rearlight);
    static std::optional<Built> BuildAi(int carId, const Platform::Colour& paint1,
                                        const Platform::Colour& paint2, const Platform::Colour& paint3,
                                        float gloss, int wheel, int rearlight);

    // ---- Files

    // The next finer one where that level has none, or was found damaged; none without any.
    static std::optional<std::string> ModelFile(const std::string& dir, const std::string& name, int lod);
    static std::vector<std::string> PartDirs(const std::string& dir);
    static const std::string& Text(const std::string& rel);  // kept for good; empty for a missing file
    // A prepared one, which it hands out once for each preparation, or else read now. Throws for a damaged
    // one.
    static ModelRef Model(const std::string& rel);

    struct Row {
        std::string Mesh, Tex;
    };
    static std::optional<Row> DefaultPart(const std::string& partDir, int id);
    static std::optional<std::string> PartName(const std::string& partDir, int id);
    static std::optional<std::string> PlateTex(int id);
    static std::optional<std::string> PlateName(int id) { return PlateTex(id); }
    static TextureAsset GlassTex(int id);
    static std::optional<PaintAtlas::Decal> Decal(int id);

    // Textures of the game data that are known, or known to be missing.
    static GameData::TextureMap& PngCache() { return GameData::Textures(); }
    static int PngCacheCount() { return static_cast<int>(PngCache().size()); }

    // ---- The atlas

    // Whether cars show a plain colour until their atlas is composed, which then takes place beside them.
    static bool AsyncAtlas();
    static void ComposeLater(const std::string& car, const TextureAsset& atlas, std::function<Pixels()> work);
    static void FinishAtlases();  // once a frame

    // ---- Pieces of a build

    using MaterialOf = std::function<MaterialAsset(int id)>;  // by the number that a model's piece names
    static void Add(const Object& root, const std::string& name, const Platform::Asset<Platform::Mesh>& mesh,
                    const KqModel& model, const MaterialOf& material);
    static MaterialAsset PartGlass(const TextureAsset& tex);  // or none

    static void AddWheels(Built& b, const KqModel& body, int wheelId);
    static void AddLamp(const Built& b, const std::vector<ModelRef>& models, int lampId);
    static void AddDriver(const Built& b, const KqModel& body);
    static TextureAsset WheelAtlas(const TextureAsset& img);
    static TextureAsset LampAtlas(const TextureAsset& img, const std::vector<Platform::Vec3>& uv);

    enum MountKind { LeftWheel = 0, RightWheel = 1, Seat = 3, Port = 4, Lamp = 7 };

  private:
    friend class CarAssembly;
    static void ComposeNow(const TextureAsset& atlas, PaintAtlas& from);
    struct WheelFiles {
        std::string Folder;
        Row Names;
    };
    static WheelFiles WheelOf(int id);
    static std::optional<std::string> GlassPath(int id);
    struct DecalFiles {
        std::string Name, Tex;  // in lower case
    };
    static std::optional<DecalFiles> DecalOf(int id);
    static std::string Definition(const DecalFiles& decal);  // empty for one without

    static constexpr const char *DriverFile = "person/driver/driver_man.0m", *DriverFolder = "person/driver";
    static std::string DoorTimes(const std::string& dir) { return dir + "/dooropen/default.xml"; }

    static int IdOf(const PartIds& parts, const std::string& name);
    static Prep::Found Find(const std::string& folder, int lod, const PartIds& parts, int wheel, bool points,
                            const std::vector<int>& decals);
    // On any thread; the full body where the body has no mounts.
    static void ReadModels(WaitingModels& waiting, const std::vector<std::string>& files,
                           const std::string& body, const std::string& fullBody);
};

// Read for a build to come. They go with this, unless it is emptied before.
struct CarBuilder::WaitingModels {
    std::vector<std::string> Files;
    ~WaitingModels();
};

}  // namespace Velmora::World
