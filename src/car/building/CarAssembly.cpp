#include "car/building/CarAssembly.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>

#include "car/paint/CarCubes.h"
#include "car/tables/CarFlags.h"
#include "car/tables/TextTable.h"
#include "formats/Mats.h"
#include "formats/MeshBuild.h"
#include "platform/core/Perf.h"

namespace Velmora::World {

using namespace Platform;

namespace {

using MaterialAsset = CarBuilder::MaterialAsset;
using TextureAsset = CarBuilder::TextureAsset;

// What a piece of a model says that it is made of; all else has its part's own material.
enum PieceMaterial { Painted = 0, Window = 1, PartWindow = 2, BrakeLight = 3, BackLight = 4 };

const char* NameOf(int slot) {
    switch (slot) {
        case CarParts::Door: return "door";
        case CarParts::Roof: return "roof";
        case CarParts::Head: return "head";
        default: return "aero";
    }
}

std::vector<MaterialAsset> MaterialsOf(const Mesh& mesh, const KqModel& model,
                                       const CarBuilder::MaterialOf& material) {
    std::vector<MaterialAsset> materials;
    for (std::size_t i = 0; i < mesh.SubMeshes().size(); ++i)
        materials.push_back(material(i < model.Submeshes.size() ? model.Submeshes[i].Material : Painted));
    return materials;
}

}  // namespace

struct CarAssembly::Looks {
    MaterialAsset Paint, Glass;
    std::map<std::pair<std::uint64_t, int>, MaterialAsset> Lights;

    // The game switches lights on and off by their materials, so they are copies.
    MaterialAsset Light(const MaterialAsset& source, int id) {
        MaterialAsset& light = Lights[{source.Id(), id}];
        if (!light) {
            light = Make<Material>(*source);
            light->Name = id == BrakeLight ? "BrakeLight" : "BackLight";
        }
        return light;
    }
};

class CarAssembly::PartLook {
  public:
    PartLook(const std::shared_ptr<Looks>& looks, const TextureAsset& picture)
        : _looks(looks), _picture(picture), _own(picture ? CarCubes::Paint(picture, 0) : looks->Paint) {}

    MaterialAsset For(int id) {
        switch (id) {
            case Painted: return _looks->Paint;
            case Window: return _looks->Glass;
            case PartWindow:
                if (_picture && !_hasAsked) _window = CarBuilder::PartGlass(_picture), _hasAsked = true;
                return _window ? _window : _own;
            case BrakeLight:
            case BackLight: return _looks->Light(_own, id);
            default: return _own;
        }
    }

  private:
    std::shared_ptr<Looks> _looks;
    TextureAsset _picture;
    MaterialAsset _own, _window;
    bool _hasAsked = false;
};

CarAssembly::CarAssembly(Order order)
    : _order(std::move(order)), _dir("cars/" + _order.Car), _looks(std::make_shared<Looks>()) {
    _parts.push_back({"body", _dir, {"body", ""}});
    for (const std::string& name : CarBuilder::PartDirs(_dir)) {
        const std::string folder = _dir + "/" + name;
        if (const auto row = CarBuilder::DefaultPart(folder, IdOf(name)))
            _parts.push_back({name, folder, *row});
    }
}

CarBuilder::Built CarAssembly::Run(const PaintAtlas& colours) try {
    const double start = Perf::T();
    _result.Root = SceneObject::Create(_order.Car);
    PaintAtlas paint = Gathered(colours);
    const double gathered = Perf::T();
    MakePaint(std::move(paint), colours);
    const double painted = Perf::T();
    MakeGlass();
    const double glazed = Perf::T();
    AddModels();
    AddMoving();
    const CarBuilder::ModelRef mounts = MountBody();
    const double assembled = Perf::T();
    CarBuilder::AddWheels(_result, *mounts, _order.Wheel);
    const double end = Perf::T();
    if (end - start > 20)
        Log::Info(
            fmt::format("build {}: pixels {:.1f} apply {:.1f} glass {:.1f} models {:.1f} wheels "
                        "{:.1f} ms",
                        _order.Car, gathered - start, painted - gathered, glazed - painted,
                        assembled - glazed, end - assembled));
    Perf::Add(Perf::Load, Perf::T() - start);
    AddPoints(mounts);
    const KqModel& body = *_parts[0].Model;
    _result.Bounds = BoundsOf(GameData::ToEngine(body.BoundsMin), GameData::ToEngine(body.BoundsMax));
    return std::move(_result);
} catch (...) {
    Destroy(_result.Root);  // nobody else knows it
    throw;
}

CarBuilder::ModelRef CarAssembly::Model(const Part& part, int lod) {
    for (; lod >= 0; --lod) {
        const auto path = CarBuilder::ModelFile(part.Folder, part.Names.Mesh, lod);
        if (!path) break;
        try {
            CarBuilder::ModelRef& model = _models[*path];
            return model ? model : model = CarBuilder::Model(*path);
        } catch (const Exception& error) {
            Log::Warning(_order.Car + "/" + part.Name + ": " + error.what());
        }
    }
    return nullptr;
}

// ---- Paint and glass

PaintAtlas CarAssembly::Gathered(PaintAtlas colours) {
    AddMask(colours);
    AddDecals(colours);
    AddPictures(colours);
    return colours;
}

void CarAssembly::AddMask(PaintAtlas& atlas) const {
    const TextureAsset mask = GameData::Png(_dir + "/" + _order.Car + "_base.png");
    if (!mask) return;
    const bool fits = mask->Width() == PaintAtlas::Edge && mask->Height() == PaintAtlas::Edge;
    atlas.Mask = fits ? PaintAtlas::CopyPx(mask) : PaintAtlas::MaskTo512(mask);
}

void CarAssembly::AddDecals(PaintAtlas& atlas) const {
    for (const auto& chosen :
         _order.Decals.value_or(std::vector{CarBuilder::ChosenDecal{IdOf("decal"), {}}})) {
        auto decal = CarBuilder::Decal(chosen.Id);
        if (!decal) continue;
        for (std::size_t k = 0; decal->Paints && k < 3; ++k)
            (*decal->Paints)[k] = chosen.Colours[k].value_or((*decal->Paints)[k]);
        atlas.Decals.push_back(std::move(*decal));
    }
}

void CarAssembly::AddPictures(PaintAtlas& atlas) {
    std::map<std::string_view, TextureAsset> pictures;
    const auto add = [&pictures](std::string_view name, const std::string& path) {
        const TextureAsset picture = GameData::Png(path);
        if (picture) pictures[name] = picture;
        return picture;
    };
    for (Part& part : _parts)
        if (!part.Names.Tex.empty())
            part.Picture = add(part.Name, part.Folder + "/" + part.Names.Tex + ".png");
    add("color", _dir + "/" + _order.Car + "_color.png");
    if (const auto plate = CarBuilder::PlateTex(IdOf("plate"))) add("plate", "plates/" + *plate + ".png");
    for (const PaintAtlas::Slot& slot : PaintAtlas::Slots)
        if (const auto found = pictures.find(slot.Name); found != pictures.end()) {
            const std::span<const Colour32> px = found->second->Pixels();
            atlas.Pastes.push_back(
                {slot.X, slot.Y, found->second->Width(), found->second->Height(), {px.begin(), px.end()}});
        }
}

void CarAssembly::MakePaint(PaintAtlas from, const PaintAtlas& colours) {
    const auto atlas = Make<Texture2D>(1, 1);
    atlas->Pixels()[0] = ToBytes(from.Paints[0]);
    atlas->Upload();
    atlas->Recreate = [order = _order, colours] {
        const auto again = Make<Texture2D>(1, 1);
        PaintAtlas paint = CarAssembly(order).Gathered(colours);
        CarBuilder::ComposeNow(again, paint);
        return again;
    };
    if (CarBuilder::AsyncAtlas()) {
        const auto kept = std::make_shared<PaintAtlas>(std::move(from));
        CarBuilder::ComposeLater(_order.Car, atlas, [kept] { return kept->Compose(); });
    } else {
        CarBuilder::ComposeNow(atlas, from);
    }
    _looks->Paint = CarCubes::Paint(atlas, 0);
}

void CarAssembly::MakeGlass() {
    _looks->Glass = Mats::Glass();
    _looks->Glass->SetMainColour({0.04f, 0.06f, 0.08f, 0.6f});
    _looks->Glass->Set("_Glossiness", 0.95f);
    const TextureAsset picture = CarBuilder::GlassTex(IdOf("glass"));
    if (!picture) return;
    const TextureAsset sheet = PaintAtlas::Sheet(picture, 0, 128);
    _looks->Glass->SetMainTexture(sheet);
    _looks->Glass->SetMainColour(Colour::White());
    if (const MaterialAsset glass = CarBuilder::PartGlass(sheet)) {
        glass->Name = glass->GetShader()->Name;
        _looks->Glass = glass;
    }
}

CarBuilder::MaterialOf CarAssembly::LookOf(const TextureAsset& picture) const {
    const auto look = std::make_shared<PartLook>(_looks, picture);
    return [look](int id) { return look->For(id); };
}

// ---- Models

void CarAssembly::AddModels() {
    const CarBuilder::MaterialOf plain = LookOf(nullptr);
    for (Part& part : _parts) {
        part.Model = Model(part, _order.Lod);
        part.Material = part.Picture ? LookOf(part.Picture) : plain;
    }
    if (!_parts[0].Model) throw IoException("no body model in " + _dir);
    PickMoving();
    for (const Part& part : Shown()) {
        const auto stays = [this](const KqModel::Submesh& m) { return !_moving.contains({m.Slot, m.Part}); };
        CarBuilder::Add(_result.Root, part.Name, MeshBuild::FromModel(*part.Model, stays, {}), *part.Model,
                        part.Material);
    }
    if (_order.Lod != 1) return;
    for (const Part& part : Shown())
        if (const auto finest = Model(part, 0); finest && finest != part.Model) {
            const auto mesh = MeshBuild::FromModel(*finest);
            _result.Far.push_back({part.Name, mesh, MaterialsOf(*mesh, *finest, part.Material)});
        }
}

void CarAssembly::PickMoving() {
    std::vector<CarBuilder::ModelRef> models;
    for (const Part& part : Shown()) models.push_back(part.Model);
    _moving = CarParts::Pick(models, _doors);
    if (!CarFlags::Current().PartLog) return;
    for (const Part& piece : Shown()) {
        std::vector<std::string> parts;
        for (const KqModel::Part& part : piece.Model->Parts) {
            const auto chosen = _moving.find({part.Slot, part.Index});
            parts.push_back(fmt::format("{}:slot{}/keys{}{}", part.Index, part.Slot, part.T.size(),
                                        chosen != _moving.end() && chosen->second == &part ? "*" : ""));
        }
        Log::Info(
            fmt::format("car parts {} {}: {} (lod {})", _dir, piece.Name, fmt::join(parts, " "), _order.Lod));
    }
}

void CarAssembly::AddMoving() {
    const auto parts = _result.Root->Add<CarParts>();
    for (const int door : _doors) parts->AddStill(door);
    for (const auto& [key, part] : _moving) {
        const auto [slot, index] = key;
        const auto object = SceneObject::Create(NameOf(slot) + std::to_string(index), _result.Root);
        object->SetLocalPosition(GameData::ToEngine(part->Pivot));
        const auto belongs = [slot, index](const KqModel::Submesh& m) {
            return m.Slot == slot && m.Part == index;
        };
        for (const Part& piece : Shown())
            if (std::ranges::any_of(piece.Model->Submeshes, belongs))
                CarBuilder::Add(object, piece.Name, MeshBuild::FromModel(*piece.Model, belongs, part->Pivot),
                                *piece.Model, piece.Material);
        parts->Add(slot, index, object, *part);
    }
    parts->LoadTimes(CarBuilder::DoorTimes(_dir));
    const auto& values = CarInfo::Of(_order.Car).Values;
    if (const auto door = values.find("passengerdoor"); door != values.end())
        parts->PassengerSet = ToNumber<int>(door->second).value_or(parts->PassengerSet);
}

// ---- For all builds

CarBuilder::Built CarBuilder::Build(const std::string& car, const Colour& paint, const Colour& paint2,
                                    int lod, const std::optional<CarInfo::Paint>& paintInfo,
                                    const PartIds& parts, int wheel, const std::optional<Colour>& paint3) {
    auto decals = std::exchange(NextDecals, std::nullopt);
    const bool points = std::exchange(NextPoints, false);
    const float gloss = paintInfo ? paintInfo->Gloss : 0.7f;
    const auto [gloss2, gloss3] = std::exchange(NextGloss, std::nullopt).value_or(std::pair(gloss, gloss));
    PaintAtlas atlas;
    atlas.Paints = {paint, paint2, paint3.value_or(paint)};
    atlas.Glosses = {gloss, gloss2, gloss3};
    return CarAssembly({car, lod, parts, wheel, points, std::move(decals)}).Run(atlas);
}

void CarBuilder::Add(const Object& root, const std::string& name, const Asset<Mesh>& mesh,
                     const KqModel& model, const MaterialOf& material) {
    const auto shown = SceneObject::Create(name, root)->Add<MeshRenderer>();
    shown->Shape = mesh;
    shown->Materials = MaterialsOf(*mesh, model, material);
}

CarBuilder::MaterialAsset CarBuilder::PartGlass(const TextureAsset& tex) {
    if (CarFlags::Current().StandardGlass) return nullptr;
    const MaterialAsset glass = Mats::CarGlass();
    if (!glass) return nullptr;
    glass->Name = "PartGlass";
    glass->SetMainTexture(tex);
    CarCubes::Light(*glass, 0.5f, {1, 1, 1, 2});
    return glass;
}

}  // namespace Velmora::World
