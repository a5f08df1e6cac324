// Puts one car together for CarBuilder::Build: body, parts, paint, windows, moving pieces, and the objects at
// the mounts. Each build has a CarAssembly of its own.
#pragma once

#include <ranges>

#include "base/Log.h"
#include "car/building/CarBuilder.h"
#include "car/building/CarParts.h"

namespace Velmora::World {

class CarAssembly {
  public:
    struct Order {
        std::string Car;  // its folder below "cars/"
        int Lod;
        CarBuilder::PartIds Parts;
        int Wheel;
        bool HasPoints;  // whether to add exhaust pipes, lamps and the driver even at levels 0 and 1
        std::optional<std::vector<CarBuilder::ChosenDecal>> Decals;  // in place of the decal in Parts
    };
    explicit CarAssembly(Order order);
    // `paint` has only the car's paints and glosses; its images are added here. Throws an IoException if
    // there is no body model. All other errors are logged, and the car lacks what is damaged. Call this once.
    CarBuilder::Built Build(PaintFiles paint);

  private:
    struct SharedMaterials;  // the materials that the body and the parts share
    class PartMaterials;     // chooses the materials of the body or of one part
    struct Part {            // the body, or the chosen part of a part folder
        std::string Name, Folder;
        CarBuilder::Row Files;
        CarBuilder::TextureAsset Image = nullptr;
        CarBuilder::ModelRef Model = nullptr;  // null if no model of this or a finer level can be read
        CarBuilder::MaterialOf Material = nullptr;
    };

    int IdOf(const std::string& part) const { return CarBuilder::IdOf(_order.Parts, part); }
    // Calls work() and logs its exceptions, with `what` as the name of the part that fails.
    template <class F> void Try(const std::string& what, F work) const try {
        work();
    } catch (const std::exception& error) {
        Log::Warning(_order.Car + "/" + what + ": " + error.what());
    }
    // Returns a part's model with this level of detail, or the next finer one that can be read, or null. Each
    // file is read only once for the whole car.
    CarBuilder::ModelRef Model(const Part& part, int lod);
    auto PartsWithModel() const {
        return _parts | std::views::filter([](const Part& part) { return part.Model != nullptr; });
    }

    // ---- Paint and windows (CarAssembly.cpp)

    void AddDecals(PaintFiles& paint) const;
    // Adds the images that fill PaintAtlas::Slots. Also sets the images of the parts.
    void AddImages(PaintFiles& paint);
    void MakePaint(PaintFiles files);  // makes the material of painted surfaces
    void MakeGlass();                  // makes the material of the windows
    // Returns the function that chooses the materials of a part with this image, which may be null.
    CarBuilder::MaterialOf MaterialsFor(const CarBuilder::TextureAsset& image) const;

    // ---- Models (CarAssembly.cpp)

    // Adds an object for the body and for each part, without their moving pieces. Also fills Built::Far.
    void AddModels();
    void FindMovingPieces();  // sets _moving and _doors
    // Adds an object for each moving piece, and the component CarParts, which moves them.
    void AddMovingPieces();

    // ---- Mounts (CarMounts.cpp)

    // Returns the body's model, or the finest one if the body's model has no mounts.
    CarBuilder::ModelRef BodyWithMounts();
    // Adds markers for the seats. With HasPoints, or from level 2 on, also adds the lamps, the driver, and
    // markers for the exhaust pipes and the lamp mount.
    void AddMountedObjects(const CarBuilder::ModelRef& body);

    const Order _order;
    const std::string _dir;
    std::vector<Part> _parts;  // The first one is the body.
    CarBuilder::Built _result;
    std::shared_ptr<SharedMaterials> _materials;
    std::map<std::string, CarBuilder::ModelRef> _models;  // by path
    CarParts::Picked _moving;
    std::set<int> _doors;  // the numbers of all doors, including those that do not move
};

}  // namespace Velmora::World
