// Puts a car together: body, parts, paint, glass and what moves.
#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>

#include "base/Log.h"
#include "car/building/CarBuilder.h"
#include "car/building/CarParts.h"
#include "car/paint/CarCubes.h"
#include "car/tables/CarFlags.h"
#include "car/tables/CarTable.h"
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

// What the whole car shares.
struct Looks {
    // Both must be set before AddModels runs: a PartLook copies Paint in its constructor, so one
    // made earlier would keep a null material.
    MaterialAsset Paint, Glass;
    // The key is the id of the source material and the kind of light, so all pieces with the same
    // own material share one brake light and one back light, also between the near and the far
    // models.
    std::map<std::pair<std::uint64_t, int>, MaterialAsset> Lights;

    // The game switches lights on and off by their materials, so they are copies.
    MaterialAsset Light(const MaterialAsset& source, int id) {
        // The reference points into the map, so the assignment below also stores the copy. A
        // missing key gives a null material here, which marks the first use.
        MaterialAsset& light = Lights[{source.Id(), id}];
        if (!light) {
            light = Make<Material>(*source);
            light->Name = id == BrakeLight ? "BrakeLight" : "BackLight";
        }
        return light;
    }
};

// The materials of the body, or of a part, which may have a picture of its own.
class PartLook {
  public:
    // A part without a picture has the car's paint as its own material, and so unknown ids look
    // painted on it. A part with a picture gets a material of its own, made from that picture.
    PartLook(const std::shared_ptr<Looks>& looks, const TextureAsset& picture)
        : _looks(looks), _picture(picture), _own(picture ? CarCubes::Paint(picture, 0) : looks->Paint) {}

    MaterialAsset For(int id) {
        switch (id) {
            case Painted: return _looks->Paint;
            case Window: return _looks->Glass;
            case PartWindow:
                // PartGlass may return null, so _window alone cannot tell whether it was asked.
                // The flag keeps it from being called again for each further window; with null,
                // the windows show the part's own material.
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

const char* NameOf(int slot) {
    switch (slot) {
        case CarParts::Door: return "door";
        case CarParts::Roof: return "roof";
        case CarParts::Head: return "head";
        default: return "aero";
    }
}

// Submesh i of the mesh gets the material id of submesh i of the model, so both lists must have
// the same order. If the mesh has more submeshes than the model, the extra ones are painted.
std::vector<MaterialAsset> MaterialsOf(const Mesh& mesh, const KqModel& model,
                                       const CarBuilder::MaterialOf& material) {
    std::vector<MaterialAsset> materials;
    for (std::size_t i = 0; i < mesh.SubMeshes().size(); ++i)
        materials.push_back(material(i < model.Submeshes.size() ? model.Submeshes[i].Material : Painted));
    return materials;
}

}  // namespace

// Holds the state of a single build. The constructor looks up the files of the chosen parts and
// creates the root object; Run does the rest and moves the result out, so it can run only once.
class CarBuild {
  public:
    CarBuild(const std::string& car, int lod, const CarBuilder::PartIds& parts)
        : _car(car), _dir("cars/" + car), _lod(lod), _parts(parts) {
        // Folders for which DefaultPart finds nothing are left out here, and no later step sees
        // them.
        for (const std::string& part : CarBuilder::PartDirs(_dir))
            if (auto row = CarBuilder::DefaultPart(_dir + "/" + part, IdOf(part)))
                _rows.push_back({part, std::move(*row), nullptr});
        // Created last, so that an exception while the parts are looked up leaves no object
        // behind. From here on, Run destroys the root if it fails.
        _result.Root = SceneObject::Create(car);
    }

    // The order of the steps matters. The mask, decals and pictures must be in the atlas before
    // MakePaint moves it away; paint and glass must exist before AddModels chooses materials;
    // AddMoving and MountBody use the pieces, the moving parts and the finest body that AddModels
    // has found.
    CarBuilder::Built Run(PaintAtlas atlas, const std::optional<std::vector<CarBuilder::ChosenDecal>>& decals,
                          int wheel, bool points) {
        try {
            const double start = Perf::T();
            AddMask(atlas);
            AddDecals(atlas, decals);
            AddPictures(atlas);
            const double gathered = Perf::T();
            MakePaint(std::move(atlas));
            const double painted = Perf::T();
            MakeGlass();
            const double glazed = Perf::T();
            AddModels();
            AddMoving();
            const CarBuilder::ModelRef mounts = MountBody();
            const double assembled = Perf::T();
            // A failure here is only logged, and the car is still returned. In contrast, an
            // exception from the steps above, unless they catch it themselves, ends the whole
            // build.
            Try("wheels", [&] { CarBuilder::AddWheels(_result, *mounts, wheel); });
            const double end = Perf::T();
            // Only builds of more than 20 ms are logged. Each figure is the difference of two
            // neighbouring times, so "models" also covers the moving pieces and the search for the
            // mounts.
            if (end - start > 20)
                Log::Info(
                    fmt::format("build {}: pixels {:.1f} apply {:.1f} glass {:.1f} models {:.1f} wheels "
                                "{:.1f} ms",
                                _car, gathered - start, painted - gathered, glazed - painted,
                                assembled - glazed, end - assembled));
            Perf::Add(Perf::Load, Perf::T() - start);
            CarBuilder::AddPoints(_result, _car, _lod, points, _parts, mounts, _partModels);
            // The bounds come from the body at the level of detail that is shown, even if the
            // mounts come from a finer model.
            const KqModel& body = *_pieces[0].Model;
            _result.Bounds = BoundsOf(GameData::ToEngine(body.BoundsMin), GameData::ToEngine(body.BoundsMax));
            // The result is a member, so without std::move it would be copied.
            return std::move(_result);
        } catch (...) {
            Destroy(_result.Root);  // nobody else knows it
            throw;
        }
    }

  private:
    struct PartRow {
        std::string Folder;
        CarBuilder::Row Names;
        TextureAsset Picture;
    };
    struct Piece {  // the body, or a part
        std::string Name;
        CarBuilder::ModelRef Model;
        CarBuilder::MaterialOf Material;
    };

    int IdOf(const std::string& part) const { return CarBuilder::IdOf(_parts, part); }

    // ---- Paint and glass

    void AddMask(PaintAtlas& atlas) const {
        const TextureAsset mask = GameData::Png(_dir + "/" + _car + "_base.png");
        if (!mask) return;
        // A mask with the edge length of the atlas is copied as it is; other sizes go through
        // MaskTo512.
        const bool fits = mask->Width() == PaintAtlas::Edge && mask->Height() == PaintAtlas::Edge;
        atlas.Mask = fits ? CarBuilder::CopyPx(mask) : CarBuilder::MaskTo512(mask);
    }

    void AddDecals(PaintAtlas& atlas,
                   const std::optional<std::vector<CarBuilder::ChosenDecal>>& decals) const {
        // Without a list, the one decal from the part ids is used, with its own colours. An empty
        // list is different: it means no decals at all.
        for (const auto& chosen : decals.value_or(std::vector{CarBuilder::ChosenDecal{IdOf("decal"), {}}})) {
            auto decal = CarBuilder::Decal(chosen.Id);
            if (!decal) continue;
            // Replaces only the colours that were chosen. With {red, none, none}, the first paint
            // becomes red and the other two stay as the decal has them. A decal without paints
            // ignores the chosen colours.
            for (std::size_t k = 0; decal->Paints && k < 3; ++k)
                (*decal->Paints)[k] = chosen.Colours[k].value_or((*decal->Paints)[k]);
            atlas.Decals.push_back(std::move(*decal));
        }
    }

    void AddPictures(PaintAtlas& atlas) {
        // The keys are views, not copies: they point to the Folder strings in _rows or to
        // literals, so _rows must not change while this map is in use.
        std::map<std::string_view, TextureAsset> pictures;
        const auto add = [&pictures](std::string_view name, const std::string& path) {
            const TextureAsset picture = GameData::Png(path);
            // Missing images get no entry, so the loop over the slots below skips them.
            if (picture) pictures[name] = picture;
            return picture;
        };
        for (PartRow& part : _rows)
            part.Picture = add(part.Folder, _dir + "/" + part.Folder + "/" + part.Names.Tex + ".png");
        // "color" and "plate" are added after the parts, so they win over a part folder of the
        // same name.
        add("color", _dir + "/" + _car + "_color.png");
        if (const auto plate = CarBuilder::PlateTex(IdOf("plate"))) add("plate", "plates/" + *plate + ".png");
        for (const PaintAtlas::Slot& slot : PaintAtlas::Slots)
            if (const auto found = pictures.find(slot.Name); found != pictures.end()) {
                const std::span<const Colour32> px = found->second->Pixels();
                // The pixels are copied, so the atlas can be composed later without touching these
                // textures.
                atlas.Pastes.push_back({slot.X,
                                        slot.Y,
                                        found->second->Width(),
                                        found->second->Height(),
                                        {px.begin(), px.end()}});
            }
    }

    void MakePaint(PaintAtlas from) {
        const auto atlas = Make<Texture2D>(1, 1);
        // Until the atlas is composed, the car shows its first paint as a single pixel. This must
        // be read before the atlas is moved away below.
        atlas->Pixels()[0] = ToBytes(from.Paints[0]);
        atlas->Upload();
        if (CarBuilder::AsyncAtlas()) {
            // The job is passed as a std::function, which may be copied; the shared pointer keeps
            // such copies from duplicating all the pixels.
            const auto kept = std::make_shared<PaintAtlas>(std::move(from));
            CarBuilder::ComposeLater(_car, atlas, [kept] { return kept->Compose(); });
        } else {
            CarBuilder::ComposeNow(atlas, from);
        }
        // The material refers to the same texture that the composed pixels go into, so it needs no
        // change when they arrive.
        _looks->Paint = CarCubes::Paint(atlas, 0);
    }

    void MakeGlass() {
        _looks->Glass = Mats::Glass();
        // This dark, partly transparent tint stays only if there is no window image; with an
        // image, the colour becomes white so that it does not darken the image.
        _looks->Glass->SetMainColour({0.04f, 0.06f, 0.08f, 0.6f});
        _looks->Glass->Set("_Glossiness", 0.95f);
        const TextureAsset picture = CarBuilder::GlassTex(IdOf("glass"));
        if (!picture) return;
        const TextureAsset sheet = PaintAtlas::Sheet(picture, 0, 128);
        _looks->Glass->SetMainTexture(sheet);
        _looks->Glass->SetMainColour(Colour::White());
        // If PartGlass returns null, the plain glass stays, which already has the image.
        if (const MaterialAsset glass = CarBuilder::PartGlass(sheet)) {
            glass->Name = glass->ShaderOf()->Name;
            _looks->Glass = glass;
        }
    }

    // ---- Models

    CarBuilder::MaterialOf LookOf(const TextureAsset& picture) const {
        // All copies of the returned function share this one PartLook, so the window material is
        // made once for the body and every part that uses the function.
        const auto look = std::make_shared<PartLook>(_looks, picture);
        return [look](int id) { return look->For(id); };
    }

    void AddModels() {
        const auto path = CarBuilder::ModelFile(_dir, "body", _lod);
        if (!path) throw IoException("no body model in " + _dir);
        const CarBuilder::MaterialOf plain = LookOf(nullptr);
        _pieces.push_back({"body", CarBuilder::Model(*path), plain});
        // Holds copies of the pieces, because _pieces still grows and may move its elements.
        std::vector<std::pair<Piece, std::string>> far;
        const auto addFar = [&](const Piece& piece, const std::string& dir, const std::string& mesh,
                                const std::string& shown) {
            const auto finest = CarBuilder::ModelFile(dir, mesh, 0);
            // Only level 1 gets far models. If ModelFile had to fall back to the finest file for
            // level 1, both paths are equal and a second model would be pointless.
            if (_lod == 1 && finest && *finest != shown) far.emplace_back(piece, *finest);
        };
        addFar(_pieces[0], _dir, "body", *path);
        for (const PartRow& part : _rows) {
            const std::string dir = _dir + "/" + part.Folder;
            const auto file = CarBuilder::ModelFile(dir, part.Names.Mesh, _lod);
            if (!file) continue;
            // A part whose model cannot be read is never added to _pieces, so the later steps need
            // no check for null models.
            Try(part.Folder, [&] {
                const CarBuilder::ModelRef model = CarBuilder::Model(*file);
                _partModels.push_back(model);
                _pieces.push_back({part.Folder, model, part.Picture ? LookOf(part.Picture) : plain});
                addFar(_pieces.back(), dir, part.Names.Mesh, *file);
            });
        }
        // Must come after all pieces are known and before their meshes are made, because the
        // meshes leave out what moves.
        PickMoving();
        for (const Piece& piece : _pieces) {
            const auto stays = [this](const KqModel::Submesh& m) {
                return !_moving.contains({m.Slot, m.Part});
            };
            CarBuilder::Add(_result.Root, piece.Name, MeshBuild::FromModel(*piece.Model, stays, {}),
                            *piece.Model, piece.Material);
        }
        for (const auto& [piece, file] : far)
            Try(piece.Name + " far", [&] {
                const CarBuilder::ModelRef model = CarBuilder::Model(file);
                // Kept for MountBody, which then need not read the file again.
                if (piece.Name == "body") _fullBody = model;
                // No filter here: far models keep their doors and other moving pieces, which do
                // not move in them.
                const auto mesh = MeshBuild::FromModel(*model);
                _result.Far.push_back({piece.Name, mesh, MaterialsOf(*mesh, *model, piece.Material)});
            });
    }

    // A car does without what fails.
    template <class F> void Try(const std::string& what, F work) const {
        try {
            work();
        } catch (const std::exception& error) {
            Log::Warning(_car + "/" + what + ": " + error.what());
        }
    }

    void PickMoving() {
        std::vector<CarBuilder::ModelRef> models;
        for (const Piece& piece : _pieces) models.push_back(piece.Model);
        // The models have the same order as _pieces, the body first. Pick also fills _doors.
        _moving = CarParts::Pick(models, _doors);
        if (!CarFlags::Now().PartLog) return;
        for (const Piece& piece : _pieces) {
            std::vector<std::string> parts;
            for (const KqModel::Part& part : piece.Model->Parts) {
                // The star marks the very part that was picked for its slot and index. For
                // example, "2:slot1/keys5*" is part 2 of slot 1 with 5 keys; the same part in
                // another model has no star.
                const auto chosen = _moving.find({part.Slot, part.Index});
                parts.push_back(fmt::format("{}:slot{}/keys{}{}", part.Index, part.Slot, part.T.size(),
                                            chosen != _moving.end() && chosen->second == &part ? "*" : ""));
            }
            Log::Info(
                fmt::format("car parts {} {}: {} (lod {})", _dir, piece.Name, fmt::join(parts, " "), _lod));
        }
    }

    void AddMoving() {
        const auto parts = _result.Root->Add<CarParts>();
        for (const int door : _doors) parts->AddStill(door);
        for (const auto& [key, part] : _moving) {
            const auto [slot, index] = key;
            const auto object = SceneObject::Create(NameOf(slot) + std::to_string(index), _result.Root);
            // The object sits at the pivot, and its meshes below are built relative to the same
            // pivot, so they stay in place at rest and turn around the right point.
            object->SetLocalPosition(GameData::ToEngine(part->Pivot));
            const auto belongs = [slot, index](const KqModel::Submesh& m) {
                return m.Slot == slot && m.Part == index;
            };
            // Several pieces can have submeshes of the same moving part, such as the body and a
            // chosen part. They all go below one object and so move together.
            for (const Piece& piece : _pieces)
                if (std::ranges::any_of(piece.Model->Submeshes, belongs))
                    CarBuilder::Add(object, piece.Name,
                                    MeshBuild::FromModel(*piece.Model, belongs, part->Pivot), *piece.Model,
                                    piece.Material);
            parts->Add(slot, index, object, *part);
        }
        parts->LoadTimes(_dir + "/dooropen/default.xml");
        const auto& values = CarInfo::Of(_car).Values;
        // A value that is not a number leaves PassengerSet as it was.
        if (const auto door = values.find("passengerdoor"); door != values.end())
            parts->PassengerSet = NumberOrNone<int>(door->second).value_or(parts->PassengerSet);
    }

    // Coarse bodies may lack the mounts.
    CarBuilder::ModelRef MountBody() const {
        // Needs AddModels to have run. The result is never null: if the finest body cannot be
        // read, the coarse one is returned, even without mounts.
        const CarBuilder::ModelRef body = _pieces[0].Model;
        if (_lod == 0 || !body->Mounts.empty()) return body;
        if (_fullBody) return _fullBody;
        CarBuilder::ModelRef mounts = body;
        if (const auto finest = CarBuilder::ModelFile(_dir, "body", 0))
            Try("body mounts", [&] { mounts = CarBuilder::Model(*finest); });
        return mounts;
    }

    const std::string _car, _dir;
    const int _lod;
    // A reference to the caller's map, which must outlive this object.
    const CarBuilder::PartIds& _parts;
    std::vector<PartRow> _rows;
    CarBuilder::Built _result;
    std::shared_ptr<Looks> _looks = std::make_shared<Looks>();
    std::vector<Piece> _pieces;  // the body first
    // Without the body, which AddPoints gets separately.
    std::vector<CarBuilder::ModelRef> _partModels;
    CarBuilder::ModelRef _fullBody;
    // Points to parts inside the models, which _pieces keeps alive.
    CarParts::Picked _moving;
    std::set<int> _doors;
};

CarBuilder::Built CarBuilder::Build(const std::string& car, const Colour& paint, const Colour& paint2,
                                    int lod, const std::optional<CarInfo::Paint>& paintInfo,
                                    const PartIds& parts, int wheel, const std::optional<Colour>& paint3) {
    // Options are taken and reset before anything can throw, so a failed build does not pass them
    // on to the next car.
    const auto decals = std::exchange(NextDecals, std::nullopt);
    const bool points = std::exchange(NextPoints, false);
    const float gloss = paintInfo ? paintInfo->Gloss : 0.7f;
    // With a gloss of 0.9 in paintInfo and no NextGloss, all three paints get 0.9. With NextGloss
    // {0.2, 0.3}, they get 0.9, 0.2 and 0.3.
    const auto [gloss2, gloss3] = std::exchange(NextGloss, std::nullopt).value_or(std::pair(gloss, gloss));
    PaintAtlas atlas;
    atlas.Paints = {paint, paint2, paint3.value_or(paint)};
    atlas.Glosses = {gloss, gloss2, gloss3};
    return CarBuild(car, lod, parts).Run(std::move(atlas), decals, wheel, points);
}

void CarBuilder::Add(const Object& root, const std::string& name, const Asset<Mesh>& mesh,
                     const KqModel& model, const MaterialOf& material) {
    const auto shown = SceneObject::Create(name, root)->Add<MeshRenderer>();
    shown->Shape = mesh;
    shown->Materials = MaterialsOf(*mesh, model, material);
}

CarBuilder::MaterialAsset CarBuilder::PartGlass(const TextureAsset& tex) {
    // Callers must expect null and have their own substitute: MakeGlass keeps the plain glass, and
    // PartLook uses the part's own material.
    if (CarFlags::Now().StandardGlass) return nullptr;
    const MaterialAsset glass = Mats::CarGlass();
    if (!glass) return nullptr;
    glass->Name = "PartGlass";
    glass->SetMainTexture(tex);
    CarCubes::Light(*glass, 0.5f, {1, 1, 1, 2});
    return glass;
}

}  // namespace Velmora::World
