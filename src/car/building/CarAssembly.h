// One car on its way together: body, parts, paint, glass, what moves, and what stands at the mounts. For
// CarBuilder, which makes one for each build.
#pragma once

#include <ranges>

#include "base/Log.h"
#include "car/building/CarBuilder.h"
#include "car/building/CarParts.h"

namespace Velmora::World {

class CarAssembly {
  public:
    struct Order {
        std::string Car;
        int Lod;
        CarBuilder::PartIds Parts;
        int Wheel;
        bool HasPoints;
        std::optional<std::vector<CarBuilder::ChosenDecal>> Decals;
    };
    explicit CarAssembly(Order order);
    // The paint comes with its colours alone. Only a car without any body fails.
    CarBuilder::Built Run(const PaintAtlas& colours);

  private:
    struct Looks;    // what the whole car shares
    class PartLook;  // the materials of the body, or of one part
    struct Part {    // the body, or what is chosen of a part folder
        std::string Name, Folder;
        CarBuilder::Row Names;
        CarBuilder::TextureAsset Picture = nullptr;
        CarBuilder::ModelRef Model = nullptr;  // none where it has none for this distance
        CarBuilder::MaterialOf Material = nullptr;
    };

    int IdOf(const std::string& part) const { return CarBuilder::IdOf(_order.Parts, part); }
    // A car does without what fails.
    template <class F> void Try(const std::string& what, F work) const try {
        work();
    } catch (const std::exception& error) {
        Log::Warning(_order.Car + "/" + what + ": " + error.what());
    }
    // Each file is read once a build. A level that cannot be read gives way to the next finer one; none
    // without any.
    CarBuilder::ModelRef Model(const Part& part, int lod);
    auto Shown() const {
        return _parts | std::views::filter([](const Part& part) { return part.Model != nullptr; });
    }

    // ---- Paint and glass

    PaintAtlas Gathered(PaintAtlas colours);  // with all pixels that it is composed of
    void AddMask(PaintAtlas& atlas) const;
    void AddDecals(PaintAtlas& atlas) const;
    void AddPictures(PaintAtlas& atlas);
    void MakePaint(PaintAtlas from, const PaintAtlas& colours);
    void MakeGlass();
    CarBuilder::MaterialOf LookOf(const CarBuilder::TextureAsset& picture) const;

    // ---- Models

    void AddModels();
    void PickMoving();
    void AddMoving();

    // ---- Mounts

    CarBuilder::ModelRef MountBody();
    void AddPoints(const CarBuilder::ModelRef& body);

    const Order _order;
    const std::string _dir;
    std::vector<Part> _parts;  // the body first
    CarBuilder::Built _result;
    std::shared_ptr<Looks> _looks;
    std::map<std::string, CarBuilder::ModelRef> _models;  // by path
    CarParts::Picked _moving;
    std::set<int> _doors;
};

}  // namespace Velmora::World
