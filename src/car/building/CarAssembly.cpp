/*
 * Builds one car as a tree of scene objects from the files in its folder. CarBuilder::Build
 * collects the settings for this car and hands them to a CarAssembly, whose constructor chooses
 * the parts and whose Build makes paint, glass, models, moving pieces and wheels, in this order.
 * The order matters: the parts' materials copy the shared paint when they are created, and the
 * fixed meshes can only be cut once the moving pieces are known. All parts share one
 * SharedMaterials, so that the painted surfaces of the whole car use the same atlas.
 */
#include "car/building/CarAssembly.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>

#include "car/paint/CarCubes.h"
#include "car/tables/CarFlags.h"
#include "car/tables/TextTable.h"
#include "formats/Mats.h"
#include "platform/core/Perf.h"

namespace Velmora::World {

using namespace Platform;

namespace {

using MaterialAsset = CarBuilder::MaterialAsset;
using TextureAsset = CarBuilder::TextureAsset;

// The material ids in model files. All other ids stand for the part's own material, which shows its image.
enum MaterialId { Painted = 0, Window = 1, PartWindow = 2, BrakeLight = 3, BackLight = 4 };

// Returns the beginning of a moving object's name, such as "door" for "door0".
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
    // Submesh i of the mesh gets the material of submesh i of the model, so a mesh made with a
    // filter must keep the model's numbering. Submeshes beyond the model's list are painted.
    for (std::size_t i = 0; i < mesh.SubMeshes().size(); ++i)
        materials.push_back(material(i < model.Submeshes.size() ? model.Submeshes[i].Material : Painted));
    return materials;
}

}  // namespace

// There is one of these for each car. MakePaint and MakeGlass must fill Paint and Glass before a
// PartMaterials hands them out.
struct CarAssembly::SharedMaterials {
    MaterialAsset Paint, Glass;
    // By the id of the source material and the MaterialId.
    std::map<std::pair<std::uint64_t, int>, MaterialAsset> Lights;

    // Returns a copy of the source material. Lights need their own, because the game switches them on and off
    // by changing their material.
    MaterialAsset Light(const MaterialAsset& source, int id) {
        // A new key creates a null entry, which the reference then fills. Submeshes with the same
        // source and id share one copy, while the brake light and the back light of one source are
        // two materials that can change independently.
        MaterialAsset& light = Lights[{source.Id(), id}];
        if (!light) {
            light = Make<Material>(*source);
            light->Name = id == BrakeLight ? "BrakeLight" : "BackLight";
        }
        return light;
    }
};

// Turns the material ids of one part into materials. All parts without an image share a single
// instance.
class CarAssembly::PartMaterials {
  public:
    // Without an image, the part's own material is the shared paint. It is copied here, so
    // MakePaint must have run before.
    PartMaterials(const std::shared_ptr<SharedMaterials>& shared, const TextureAsset& image)
        : _shared(shared), _image(image), _own(image ? CarCubes::Paint(image, 0) : shared->Paint) {}

    MaterialAsset Get(int id) {
        switch (id) {
            case Painted: return _shared->Paint;
            case Window: return _shared->Glass;
            case PartWindow: return PartWindowMaterial();
            case BrakeLight:
            case BackLight: return _shared->Light(_own, id);
            default: return _own;
        }
    }

  private:
    MaterialAsset PartWindowMaterial() {
        // PartGlass may return null, so a null _window does not show whether it has been asked.
        // The flag prevents a new attempt for each window submesh; without glass, the window shows
        // the part's own material.
        if (_image && !_hasAskedForWindow) {
            _window = CarBuilder::PartGlass(_image);
            _hasAskedForWindow = true;
        }
        return _window ? _window : _own;
    }

    std::shared_ptr<SharedMaterials> _shared;
    TextureAsset _image;
    MaterialAsset _own, _window;
    bool _hasAskedForWindow = false;  // whether _window was set, perhaps to null
};

CarAssembly::CarAssembly(Order order)
    : _order(std::move(order)), _dir("cars/" + _order.Car), _materials(std::make_shared<SharedMaterials>()) {
    // The body must stay the first part, because Build and AddModels read it as _parts[0].
    _parts.push_back({"body", _dir, {"body", ""}});
    for (const std::string& name : CarBuilder::PartDirs(_dir)) {
        const std::string folder = _dir + "/" + name;
        // A folder for which DefaultPart finds nothing adds no part to the car.
        if (const auto row = CarBuilder::DefaultPart(folder, IdOf(name)))
            _parts.push_back({name, folder, *row});
    }
}

CarBuilder::Built CarAssembly::Build(PaintFiles paint) try {
    const double start = Perf::T();
    _result.Root = SceneObject::Create(_order.Car);
    paint.Mask = PaintFiles::Read(_dir + "/" + _order.Car + "_base.png");
    // MakePaint moves the paint files away and may start composing at once, so the mask, the
    // decals and the images must all be in place before it.
    AddDecals(paint);
    AddImages(paint);
    const double gathered = Perf::T();
    MakePaint(std::move(paint));
    const double painted = Perf::T();
    MakeGlass();
    const double glazed = Perf::T();
    AddModels();
    AddMovingPieces();
    const CarBuilder::ModelRef bodyWithMounts = BodyWithMounts();
    const double assembled = Perf::T();
    CarBuilder::AddWheels(_result, *bodyWithMounts, _order.Wheel);
    const double end = Perf::T();
    if (end - start > 20)
        Log::Info(
            fmt::format("build {}: pixels {:.1f} apply {:.1f} glass {:.1f} models {:.1f} wheels "
                        "{:.1f} ms",
                        _order.Car, gathered - start, painted - gathered, glazed - painted,
                        assembled - glazed, end - assembled));
    Perf::Add(Perf::Load, Perf::T() - start);
    AddMountedObjects(bodyWithMounts);
    // This cannot be null, because AddModels throws if the body has no model.
    const KqModel& body = *_parts[0].Model;
    _result.Bounds = BoundsOf(GameData::ToEngine(body.BoundsMin), GameData::ToEngine(body.BoundsMax));
    // The result is moved out of the member, so Build can only be used once for each CarAssembly.
    return std::move(_result);
} catch (...) {
    Destroy(_result.Root);  // The caller cannot do it without the result.
    throw;
}

// Returns the part's model at this level of detail, or at the next finer one that can be read. If
// the file for level 2 is damaged, for example, it logs a warning and tries level 1, then 0. The
// search ends as soon as ModelFile names no file. The result may be null.
CarBuilder::ModelRef CarAssembly::Model(const Part& part, int lod) {
    for (; lod >= 0; --lod) {
        const auto path = CarBuilder::ModelFile(part.Folder, part.Files.Mesh, lod);
        if (!path) break;
        try {
            // Each file is loaded once, so equal paths give the same model, which AddModels relies
            // on when it compares pointers. If loading throws, the entry stays null, and a later
            // call tries again.
            CarBuilder::ModelRef& model = _models[*path];
            return model ? model : model = CarBuilder::Model(*path);
        } catch (const Exception& error) {
            Log::Warning(_order.Car + "/" + part.Name + ": " + error.what());
        }
    }
    return nullptr;
}

// ---- Paint and glass

void CarAssembly::AddDecals(PaintFiles& paint) const {
    // This stands in only if the order has no decal list. An empty list is a choice too, and gives
    // a car without decals.
    const std::vector decalOfParts{CarBuilder::ChosenDecal{IdOf("decal"), {}}};
    for (const auto& chosen : _order.Decals.value_or(decalOfParts)) {
        auto decal = CarBuilder::DecalForPaint(chosen.Id);
        if (!decal) continue;
        // Only the colours that were chosen replace those of the decal. If just Colours[1] is set,
        // paints 0 and 2 stay as they are.
        for (std::size_t k = 0; decal->Paints && k < 3; ++k)
            (*decal->Paints)[k] = chosen.Colours[k].value_or((*decal->Paints)[k]);
        paint.Decals.push_back(std::move(*decal));
    }
}

void CarAssembly::AddImages(PaintFiles& paint) {
    // The keys do not own their text: they point to the names in _parts and to literals, so _parts
    // must not change while this map is used.
    std::map<std::string_view, PngFileRef> images;  // by the name of their slot
    const auto add = [&images](std::string_view slot, const std::string& path) {
        if (const PngFileRef image = PaintFiles::Read(path)) images[slot] = image;
    };
    for (Part& part : _parts) {
        if (part.Files.Tex.empty()) continue;
        const std::string path = part.Folder + "/" + part.Files.Tex + ".png";
        part.Image = GameData::TemporaryPng(path);
        if (PaintAtlas::HasSlot(part.Name)) add(part.Name, path);
    }
    add("color", _dir + "/" + _order.Car + "_color.png");
    if (const auto plate = CarBuilder::PlateTex(IdOf("plate"))) add("plate", "plates/" + *plate + ".png");
    // The images are pasted in the order of the slots, whatever the order of the parts. Slots
    // without an image are left out.
    for (const PaintAtlas::Slot& slot : PaintAtlas::Slots)
        if (const auto image = images.find(slot.Name); image != images.end())
            paint.Pastes.push_back({slot.X, slot.Y, image->second});
}

void CarAssembly::MakePaint(PaintFiles files) {
    // The files are shared and const, because the worker and the texture's Recreate function may
    // both need them after this CarAssembly is gone.
    const auto paint = std::make_shared<const PaintFiles>(std::move(files));
    const auto texture = Make<Texture2D>(1, 1);
    // Gives `plain` the colour of the first paint, and lets a worker compose the atlas that replaces it.
    const auto compose = [car = _order.Car, paint, shown = Ref<Texture2D>(texture)](const auto& plain) {
        plain->Pixels()[0] = ToBytes(paint->Paints[0]);
        plain->Upload();
        // ComposeLater only queues the work, and the single pixel is visible until FinishAtlases
        // shows the atlas. ComposeNow returns when the atlas is in the texture.
        if (CarBuilder::AsyncAtlas())
            CarBuilder::ComposeLater(car, shown, [paint] { return paint->Compose(); });
        else
            CarBuilder::ComposeNow(plain, *paint);
    };
    compose(texture);
    // The function keeps the paint files in memory as long as the texture holds it, so that the
    // atlas can be composed again without reading them anew.
    texture->Recreate = [compose] {
        const auto plain = Make<Texture2D>(1, 1);
        compose(plain);
        return plain;
    };
    _materials->Paint = CarCubes::Paint(texture, 0);
}

void CarAssembly::MakeGlass() {
    _materials->Glass = Mats::Glass();
    _materials->Glass->SetMainColour({0.04f, 0.06f, 0.08f, 0.6f});
    _materials->Glass->Set("_Glossiness", 0.95f);
    const TextureAsset image = CarBuilder::GlassTex(IdOf("glass"));
    // Without a glass image, the windows keep the plain dark tint set above.
    if (!image) return;
    const TextureAsset texture = PaintAtlas::TextureWithImageAt(image, 0, 128);
    _materials->Glass->SetMainTexture(texture);
    // White takes the place of the dark tint, which was meant for glass without an image.
    _materials->Glass->SetMainColour(Colour::White());
    // If PartGlass has nothing to offer, the standard glass with the image stays in use.
    if (const MaterialAsset reflectingGlass = CarBuilder::PartGlass(texture)) {
        reflectingGlass->Name = reflectingGlass->GetShader()->Name;
        _materials->Glass = reflectingGlass;
    }
}

CarBuilder::MaterialOf CarAssembly::MaterialsFor(const TextureAsset& image) const {
    // Copies of the returned function share this object, so the fixed meshes, the moving pieces
    // and the far meshes of a part get the same window and light materials.
    const auto materials = std::make_shared<PartMaterials>(_materials, image);
    return [materials](int id) { return materials->Get(id); };
}

// ---- Models

void CarAssembly::AddModels() {
    const CarBuilder::MaterialOf withoutImage = MaterialsFor(nullptr);
    for (Part& part : _parts) {
        part.Model = Model(part, _order.Lod);
        part.Material = part.Image ? MaterialsFor(part.Image) : withoutImage;
    }
    // Only the body is required. Other parts without a model are left out by PartsWithModel.
    if (!_parts[0].Model) throw IoException("no body model in " + _dir);
    // This must come before the loop below, whose filter reads _moving. With an empty _moving, a
    // door would become part of the fixed mesh and then appear a second time as a moving piece.
    FindMovingPieces();
    for (const Part& part : PartsWithModel()) {
        const auto isFixed = [this](const KqModel::Submesh& submesh) {
            return !_moving.contains({submesh.Slot, submesh.Part});
        };
        CarBuilder::Add(_result.Root, part.Name, CarBuilder::MeshOf(*part.Model, isFixed), *part.Model,
                        part.Material);
    }
    // A car built at level 1 also carries its finest meshes in Far. A part is skipped if Model has
    // already fallen back to level 0 for it, because both calls then return the same model.
    if (_order.Lod != 1) return;
    for (const Part& part : PartsWithModel())
        if (const auto finest = Model(part, 0); finest && finest != part.Model) {
            // No filter is given here, so this mesh is not divided into fixed and moving pieces.
            const auto mesh = CarBuilder::MeshOf(*finest);
            _result.Far.push_back({part.Name, mesh, MaterialsOf(*mesh, *finest, part.Material)});
        }
}

void CarAssembly::FindMovingPieces() {
    std::vector<CarBuilder::ModelRef> models;
    for (const Part& part : PartsWithModel()) models.push_back(part.Model);
    _moving = CarParts::Pick(models, _doors);
    // The rest only writes the log; the choice of the pieces is complete.
    if (!CarFlags::Current().PartLog) return;
    for (const Part& part : PartsWithModel()) {
        std::vector<std::string> pieces;
        for (const KqModel::Part& piece : part.Model->Parts) {
            const auto chosen = _moving.find({piece.Slot, piece.Index});
            // Several parts can have a piece with the same slot and index. The address tells which
            // of them was picked, and that one gets the star.
            const bool isChosen = chosen != _moving.end() && chosen->second == &piece;
            pieces.push_back(fmt::format("{}:slot{}/keys{}{}", piece.Index, piece.Slot, piece.T.size(),
                                         isChosen ? "*" : ""));
        }
        Log::Info(
            fmt::format("car parts {} {}: {} (lod {})", _dir, part.Name, fmt::join(pieces, " "), _order.Lod));
    }
}

void CarAssembly::AddMovingPieces() {
    const auto carParts = _result.Root->Add<CarParts>();
    for (const int door : _doors) carParts->AddFixedDoor(door);
    for (const auto& [key, piece] : _moving) {
        const auto [slot, index] = key;
        const auto object = SceneObject::Create(NameOf(slot) + std::to_string(index), _result.Root);
        // The object stands at the pivot, and MeshOf gets the same pivot below. Both must agree,
        // or the piece would be shifted from its place on the car.
        object->SetLocalPosition(GameData::ToEngine(piece->Pivot));
        const auto belongsToPiece = [slot, index](const KqModel::Submesh& submesh) {
            return submesh.Slot == slot && submesh.Part == index;
        };
        // One moving piece can have submeshes in several parts. They all go under the same object,
        // so that they move together; parts that contribute nothing get no renderer.
        for (const Part& part : PartsWithModel()) {
            if (std::ranges::none_of(part.Model->Submeshes, belongsToPiece)) continue;
            const auto mesh = CarBuilder::MeshOf(*part.Model, belongsToPiece, piece->Pivot);
            CarBuilder::Add(object, part.Name, mesh, *part.Model, part.Material);
        }
        carParts->Add(slot, index, object, *piece);
    }
    carParts->LoadTimes(CarBuilder::DoorTimesFile(_dir));
    const auto& values = CarInfo::Of(_order.Car).Values;
    // A value that is not a number leaves PassengerSet unchanged.
    if (const auto door = values.find("passengerdoor"); door != values.end())
        carParts->PassengerSet = ToNumber<int>(door->second).value_or(carParts->PassengerSet);
}

// ---- CarBuilder

CarBuilder::Built CarBuilder::Build(const std::string& car, const Colour& paint, const Colour& paint2,
                                    int lod, const std::optional<CarInfo::Paint>& paintInfo,
                                    const PartIds& parts, int wheel, const std::optional<Colour>& paint3) {
    // The Next values apply to one car only. They are taken and cleared before anything is built,
    // so that they cannot reach the following car even if this build throws.
    auto decals = std::exchange(NextDecals, std::nullopt);
    const bool points = std::exchange(NextPoints, false);
    const float gloss = paintInfo ? paintInfo->Gloss : 0.7f;
    // Without separate values, the second and third paint are as glossy as the first: 0.7 for all
    // three if there is no paint info either.
    const auto [gloss2, gloss3] = std::exchange(NextGloss, std::nullopt).value_or(std::pair(gloss, gloss));
    const Reservation reservation = TakeReservation(car, lod, parts, wheel);  // keeps the files in memory
    PaintFiles files;
    files.Paints = {paint, paint2, paint3.value_or(paint)};
    files.Glosses = {gloss, gloss2, gloss3};
    return CarAssembly({car, lod, parts, wheel, points, std::move(decals)}).Build(std::move(files));
}

void CarBuilder::Add(const Object& root, const std::string& name, const Asset<Mesh>& mesh,
                     const KqModel& model, const MaterialOf& material) {
    const auto renderer = SceneObject::Create(name, root)->Add<MeshRenderer>();
    renderer->Shape = mesh;
    renderer->Materials = MaterialsOf(*mesh, model, material);
}

// Returns null if the flag asks for standard glass or if Mats has no car glass. Callers need their
// own fallback.
CarBuilder::MaterialAsset CarBuilder::PartGlass(const TextureAsset& texture) {
    if (CarFlags::Current().StandardGlass) return nullptr;
    const MaterialAsset glass = Mats::CarGlass();
    if (!glass) return nullptr;
    glass->Name = "PartGlass";
    glass->SetMainTexture(texture);
    CarCubes::SetLight(*glass, 0.5f, {1, 1, 1, 2});
    return glass;
}

}  // namespace Velmora::World
