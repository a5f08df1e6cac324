// Builds cars as scene objects, from the models and images of the game data. Main thread only.
//
//     auto preparation = CarBuilder::Prepare(folder, 0, parts, wheel);
//     ...                                    // some frames later, when preparation->Done() returns true:
//     auto car = CarBuilder::Build(folder, paint, paint2, 0, info, parts, wheel);
//     car.Root->SetPosition(position);
//
// Build also works without a preparation, but then the frame waits until all files have been read.
//
// A car is described by its folder below "cars/", and by a level of detail: level 0 is the finest.
#pragma once

#include <array>
#include <functional>
#include <future>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <tuple>
#include <utility>
#include <vector>

#include "car/paint/PaintFiles.h"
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
    // The ids of the chosen parts, by part folder ("frontbumper") or by kind ("decal", "glass", "lamp",
    // "plate"). Missing parts have id 0: the standard part, or no decal and no lamp.
    using PartIds = std::map<std::string, int>;

    // ---- Preparation (CarPreparation.cpp)

    using FilesInMemory = std::vector<std::shared_ptr<const void>>;  // models and the images of a paint
    // What a preparation has read for the next build of a car.
    struct Reservation {
        std::tuple<std::string, int, PartIds, int> Car;  // its folder, level of detail, parts and wheel
        std::shared_ptr<FilesInMemory> Files;
        std::vector<TextureAsset> Textures;
    };
    // Reads the files of one car in the background. When Done has returned true, they belong to the next
    // build of this car; if there is none, they are dropped after 100 more preparations. If the preparation
    // is destroyed before, they are dropped, too.
    class Prep {
      public:
        // Returns whether everything has been read. Call this once a frame until it returns true.
        bool Done();

        // The textures that workers are reading, with their paths. Loads are loose files, Decodes are in
        // packs.
        std::vector<std::pair<std::future<void>, std::string>> Loads, Decodes;
        std::future<void> Models;  // ready when all models and the images of the paint have been read

        ~Prep();

      private:
        friend class CarBuilder;
        // The files that a car needs. Its models and the images of its paint are already being read.
        struct NeededFiles {
            std::set<std::string> Textures;
            std::future<void> Models;
            std::shared_ptr<FilesInMemory> Files;
        };
        void ReadTextures(NeededFiles files);  // starts to read the textures that are not in memory yet

        std::future<NeededFiles> _files;  // until Done has passed them to ReadTextures
        Reservation _reservation;         // until Done has passed it to the next build
    };
    // Starts to read everything that Build needs for the same car. Returns null if `folder` is empty.
    // `points` is for builds with NextPoints: it also prepares exhaust pipes, lamps and the driver. `decals`
    // are decal ids, in place of the decal in `parts`.
    static std::unique_ptr<Prep> Prepare(const std::string& folder, int lod, const PartIds& parts, int wheel,
                                         bool points = false, std::optional<std::vector<int>> decals = {});

    // ---- Building (CarAssembly.cpp)

    struct FarModel {
        std::string Name;  // "body" or the part folder
        Platform::Asset<Platform::Mesh> Mesh;
        std::vector<MaterialAsset> Materials;
    };
    struct Built {
        Object Root;                              // belongs to the caller, with all objects below it
        std::vector<Object> Wheels;               // first all wheels of one side, then those of the other
        std::vector<Platform::Vec3> WheelScales;  // for each wheel, in game space
        float WheelRadius = 0.32f;                // in metres: the height of the axles above the ground
        Platform::Bounds Bounds;                  // the bounds of the body, in the space of Root
        // Despite the name, these are the finest models of the body and the parts, if there are finer ones.
        // Only cars of level 1 have them.
        std::vector<FarModel> Far;
    };
    // `paint`, `paint2` and `paint3` are the colours of the three paints; without `paint3`, the third is like
    // the first. Only the gloss of `paintInfo` is used. Wheel 0 is the standard wheel. Throws an IoException
    // if the car has no body model.
    static Built Build(const std::string& car, const Platform::Colour& paint, const Platform::Colour& paint2,
                       int lod, const std::optional<CarInfo::Paint>& paintInfo = {},
                       const PartIds& parts = {}, int wheel = 0,
                       const std::optional<Platform::Colour>& paint3 = {});

    // ---- Further options of Build. They are for its next call, which resets them

    struct ChosenDecal {
        int Id = 0;
        std::array<std::optional<Platform::Colour>, 3> Colours;  // replace the decal's own three paints
    };
    static inline std::optional<std::vector<ChosenDecal>> NextDecals;  // in place of the decal in `parts`
    // The glosses of the second and third paint, which otherwise have that of the first.
    static inline std::optional<std::pair<float, float>> NextGloss;
    // Whether the next car gets exhaust pipes, lamps and the driver. Cars of level 2 and all coarser levels
    // always have them.
    static inline bool NextPoints = false;

    // ---- Traffic cars (TrafficCars.cpp)

    // Prepares the files that BuildAi needs for this car, as Prepare does for Build. Returns null if the id
    // is unknown.
    static std::unique_ptr<Prep> PrepareAi(int carId, int wheel, int rearlight);
    // Builds a car with level of detail 1, by its id in the CarCatalog. Returns nothing if the id is unknown.
    // `gloss` is that of all three paints, and `rearlight` a part id, or 0 for the standard rear lights.
    static std::optional<Built> BuildAi(int carId, const Platform::Colour& paint1,
                                        const Platform::Colour& paint2, const Platform::Colour& paint3,
                                        float gloss, int wheel, int rearlight);

    // ---- Models (CarModels.cpp). All paths are relative to the game data

    // Returns the path of the model with this name and level of detail. If its file is missing or known to be
    // damaged, returns the next finer one, or nothing if there is none.
    static std::optional<std::string> ModelFile(const std::string& dir, const std::string& name, int lod);
    // Returns a model that a preparation has read for a car that has not been built yet, or else reads it
    // now. Throws if the file is damaged, missing or cannot be read.
    static ModelRef Model(const std::string& path);

    // ---- Lists of parts, plates, windows and decals (CarFiles.cpp)

    // Returns the names of the folders in a car's folder, which is listed only once. Most of them contain a
    // kind of part. If the disk cannot list them, logs that and returns none, so the car is built without
    // these parts; a later call tries again.
    static const std::vector<std::string>& PartDirs(const std::string& dir);
    // Returns the text of a file, which is read only once. It is empty if the file is missing.
    static const std::string& Text(const std::string& path);

    // The names of a part's model and texture, without their extensions.
    struct Row {
        std::string Mesh, Tex;
    };
    // Returns the files of the part with this id. If there is no such part, returns those of the standard
    // part (id 0), or nothing if that is missing, too. PartName, PlateTex, PlateName and GlassTex treat
    // unknown ids in the same way.
    static std::optional<Row> DefaultPart(const std::string& partDir, int id);
    // Returns the name of a part, for the player.
    static std::optional<std::string> PartName(const std::string& partDir, int id);
    // Returns the name of a number plate's image in the folder "plates".
    static std::optional<std::string> PlateTex(int id);
    // Returns the name of a number plate, for the player. It is the same as the name of its image.
    static std::optional<std::string> PlateName(int id) { return PlateTex(id); }
    static TextureAsset GlassTex(int id);  // the texture of the windows
    // Returns nothing if the id is unknown, or if the decal has no image of 512 x 512 pixels.
    static std::optional<PaintAtlas::Decal> Decal(int id);

    // The textures that have been read from the game data. Missing and damaged files have a null texture.
    // Textures that only cars need are removed some time after the last car that has them.
    static GameData::TextureMap& PngCache() { return GameData::Textures(); }
    static int PngCacheCount() { return static_cast<int>(PngCache().size()); }

    // ---- The paint atlas (AtlasPump.cpp)

    // Returns whether atlases are composed on worker threads, while the cars already show a plain colour.
    // This is so unless there is the start word "-synccar".
    static bool AsyncAtlas();
    // Calls work() on a worker thread, where it waits for files that a silent disk cannot read. When it has
    // finished, its pixels replace those of the texture `atlas`. The log names `car`. If many older atlases
    // are not shown yet, work() is called later, or never if the texture is destroyed before that.
    static void ComposeLater(const std::string& car, const Platform::Ref<Platform::Texture2D>& atlas,
                             std::function<Pixels()> work);
    // Shows finished atlases for about 4 ms, the oldest first. This happens automatically in each frame.
    static void FinishAtlases();

    // ---- Steps of Build (the first two in CarAssembly.cpp, the others in CarMounts.cpp)

    // Returns the material for a submesh, from the material id that the model file gives it.
    using MaterialOf = std::function<MaterialAsset(int id)>;
    // Adds an object with this mesh, which was made from `model`, below `root`.
    static void Add(const Object& root, const std::string& name, const Platform::Asset<Platform::Mesh>& mesh,
                    const KqModel& model, const MaterialOf& material);
    // Returns a reflecting window material, or null if the app has none or there is the start word
    // "-standardglass".
    static MaterialAsset PartGlass(const TextureAsset& texture);

    // Adds wheels with this id to the car, at the mounts of its body.
    static void AddWheels(Built& car, const KqModel& body, int wheelId);
    // Adds the lamp with this id, such as a beacon, at each lamp mount of the car's models. Does nothing for
    // id 0.
    static void AddLamp(const Built& car, const std::vector<ModelRef>& models, int lampId);
    // Adds a driver at the first seat of the car's body.
    static void AddDriver(const Built& car, const KqModel& body);
    // Returns a texture that has the image of a wheel where the models of wheels expect it.
    static TextureAsset WheelAtlas(const TextureAsset& image);
    // Returns a texture that has the image of a lamp where the lamp's mesh expects it. `uv` are the texture
    // coordinates of the mesh.
    static TextureAsset LampAtlas(const TextureAsset& image, const std::vector<Platform::Vec3>& uv);

    // The kinds of mounts: points of a model where something is attached. The wheels of the car's two sides
    // have different kinds, and Port is an exhaust pipe.
    enum MountKind { FirstSideWheel = 0, SecondSideWheel = 1, Seat = 3, Port = 4, Lamp = 7 };

  private:
    friend class CarAssembly;

    // ---- The paint atlas (AtlasPump.cpp)

    // Composes an atlas on the calling thread, and copies it into the texture.
    static void ComposeNow(const TextureAsset& texture, const PaintFiles& paint);

    // ---- Lists of parts, wheels, windows and decals (CarFiles.cpp)

    struct WheelFiles {
        std::string Folder;
        Row Names;
    };
    static WheelFiles WheelFilesOf(int wheelId);  // Unknown wheels have the files of the standard wheel.
    static std::optional<std::string> GlassPath(int id);  // the path of the windows' image
    struct DecalFiles {
        std::string Name, Tex;  // in lower case
    };
    static std::optional<DecalFiles> DecalFilesOf(int id);
    // Returns the text of the file with the decal's colours, which is read only once. It is empty if the
    // decal has no such file, or if the disk cannot read it right now.
    static const std::string& DecalDefinition(const DecalFiles& decal);
    static std::optional<PaintFiles::Decal> DecalForPaint(int id);   // like Decal, but with the PNG file
    static int IdOf(const PartIds& parts, const std::string& name);  // Returns 0 for a missing part.

    static constexpr const char* DriverFile = "person/driver/driver_man.0m";
    static constexpr const char* DriverFolder = "person/driver";
    static std::string DoorTimesFile(const std::string& dir) { return dir + "/dooropen/default.xml"; }

    // ---- Preparation (CarPreparation.cpp)

    // Finds the files that Build will need, and starts to read the models. Call this on a worker thread.
    static Prep::NeededFiles FindFiles(const std::string& folder, int lod, const PartIds& parts, int wheel,
                                       bool points, const std::vector<int>& decals);
    // Returns what the oldest finished preparation of this car has read. If the car was only prepared with
    // another level of detail, other parts or another wheel, takes that preparation. Returns nothing if there
    // is none. Build keeps the result until it has ended.
    static Reservation TakeReservation(const std::string& folder, int lod, const PartIds& parts, int wheel);

    // ---- Models (CarModels.cpp)

    // Reads models for the next build. If the model `body` has no mounts, also reads `fullBody`, whose mounts
    // are used instead. Call this on a worker thread.
    static void ReadModels(FilesInMemory& files, const std::vector<std::string>& paths,
                           const std::string& body, const std::string& fullBody);

    using Filter = std::function<bool(const KqModel::Submesh&)>;
    // Makes the same mesh as MeshBuild::FromModel. Equal meshes of the same model file use the same memory,
    // until one of them is changed.
    static Platform::Asset<Platform::Mesh> MeshOf(
        const KqModel& model, const Filter& keep = [](const auto&) { return true; },
        const Platform::Vec3& pivot = {});
};

}  // namespace Velmora::World
