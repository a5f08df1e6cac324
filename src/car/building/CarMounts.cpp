// Adds objects at the mounts of a car's models: wheels, lamps, the driver, and markers for seats and exhaust
// pipes.
#include <fmt/format.h>

#include <algorithm>

#include "base/Text.h"
#include "car/building/CarAssembly.h"
#include "car/paint/CarCubes.h"
#include "car/tables/CarFlags.h"
#include "effects/PortPoint.h"
#include "formats/Mats.h"
#include "scenes/EffectScene.h"

namespace Velmora::World {

using namespace Platform;

namespace {

// MountScales runs parallel to Mounts but may be shorter. A mount beyond its end has no scale, and
// each caller chooses its own default.
std::optional<Vec3> ScaleOf(const KqModel& model, std::size_t mount) {
    return mount < model.MountScales.size() ? std::optional(model.MountScales[mount]) : std::nullopt;
}

// Calls use(position, scale) for each mount of this kind. The scale is optional.
template <class F> void ForEachMount(const KqModel& model, int kind, F use) {
    for (std::size_t i = 0; i < model.Mounts.size(); ++i)
        if (model.Mounts[i].first == kind) use(model.Mounts[i].second, ScaleOf(model, i));
}

// `gamePosition` uses the axes of the model files. The conversion happens here, so callers must
// pass mount positions unconverted.
Ref<SceneObject> AddMarker(const std::string& name, const Ref<SceneObject>& car, const Vec3& gamePosition) {
    const auto marker = SceneObject::Create(name, car);
    marker->SetLocalPosition(GameData::ToEngine(gamePosition));
    return marker;
}

}  // namespace

// ---- Wheels

CarBuilder::TextureAsset CarBuilder::WheelAtlas(const TextureAsset& image) {
    return image ? PaintAtlas::TextureWithImageAt(image, 0, 384) : nullptr;
}

// Each wheel is a marker at the mount with the mesh as its child. Scale and half turn apply to the
// child, so the marker stays unscaled and unturned. Wheels and WheelScales grow together and share
// their indices, with all wheels of the first side before those of the second.
void CarBuilder::AddWheels(Built& car, const KqModel& body, int wheelId) {
    const WheelFiles files = WheelFilesOf(wheelId);
    // ModelFile starts at level 2 and goes on to finer levels, skipping files that are absent or
    // marked as damaged. Without any such file, this call adds no wheels.
    const auto path = ModelFile(files.Folder, files.Names.Mesh, 2);
    if (!path) return;
    ModelRef model;
    try {
        model = Model(*path);
    } catch (const IoException& error) {
        // This car gets standard wheels. The disk may be able to read the file for the next car.
        Log::Warning(fmt::format("wheel {}: {}", wheelId, error.what()));
        // A failed read does not mark the file, so trying wheel 0 again after its own failure
        // would recurse without end.
        if (wheelId != 0) AddWheels(car, body, 0);
        return;
    } catch (const Exception& error) {
        // Model has marked the file as damaged, so the next call uses a finer model of the wheel, or else the
        // standard wheel.
        Log::Warning(fmt::format("wheel {}: {}", wheelId, error.what()));
        // This recursion ends because each failure takes one more file out of ModelFile's choice,
        // which has at most the levels 2, 1 and 0.
        return AddWheels(car, body, wheelId);
    }
    const auto mesh = MeshOf(*model);
    TextureAsset image = GameData::TemporaryPng(files.Folder + "/" + files.Names.Tex + ".png");
    if (!image) image = GameData::TemporaryPng("wheels/default/default.png");
    const MaterialAsset material = CarCubes::Paint(WheelAtlas(image), 0);
    // The lower limit prevents a division by zero below if the model has no height.
    const float radius = std::max(model->BoundsMax.Z, 0.01f);
    for (const int kind : {FirstSideWheel, SecondSideWheel})
        ForEachMount(body, kind, [&](const Vec3& position, const std::optional<Vec3>& mountScale) {
            const Vec3 scale = mountScale.value_or(Vec3::One());
            // The height of the mount serves as the wheel's radius. Every mount overwrites it, so
            // the last one counts.
            car.WheelRadius = position.Z;
            car.WheelScales.push_back(scale);
            const auto wheel = AddMarker("wheel" + std::to_string(car.Wheels.size()), car.Root, position);
            const auto shape = SceneObject::Create("mesh", wheel);
            shape->Add<MeshRenderer>(mesh, material);
            if (CarFlags::Current().OldWheelSize) {
                // Makes the wheel's radius 0.34 times scale.Y, whatever the size of the model.
                // With a model radius of 0.5 and a scale of (1, 2, 2), f is 1.36, and the factor
                // for the width is 1 * 1.36 / 2 = 0.68, so scale.Y does not widen the wheel.
                const float f = scale.Y * 0.34f / radius;
                shape->SetLocalScale({scale.X * f / std::max(scale.Y, 0.01f), f, f});
            } else {
                shape->SetLocalScale(GameData::ToEngine(scale));
            }
            // Both sides share one mesh, so the wheels at positive X are turned by half a turn to
            // show the same face outwards.
            if (position.X > 0) shape->SetLocalRotation(Quat::AngleAxis(180, Vec3::Up()));
            car.Wheels.push_back(wheel);
        });
}

// ---- Markers

CarBuilder::ModelRef CarAssembly::BodyWithMounts() {
    // The first part is the body. If its model has no mounts, the model of level 0 replaces it,
    // but when that cannot be had, the result is still the body without mounts.
    const CarBuilder::ModelRef body = _parts[0].Model;
    const CarBuilder::ModelRef finest = body->Mounts.empty() ? Model(_parts[0], 0) : nullptr;
    return finest ? finest : body;
}

void CarAssembly::AddMountedObjects(const CarBuilder::ModelRef& body) {
    const Ref<SceneObject>& root = _result.Root;
    int seats = 0;
    ForEachMount(*body, CarBuilder::Seat, [&](const Vec3& position, const auto&) {
        AddMarker("seat" + std::to_string(seats++), root, position);
    });
    // The mounts of exhaust pipes, lamps and the driver are taken from the models of level 2, or from those
    // of the car's own level if it is coarser.
    constexpr int mountLevel = 2;
    // From level 2 on, a car gets these objects even if the order does not ask for points.
    if (_order.Lod < mountLevel && !_order.HasPoints) return;

    std::vector<CarBuilder::ModelRef> models;
    // Levels 0 and 1 become 2 here, while a level of 3 stays 3.
    for (const Part& part : _parts)
        if (const auto model = Model(part, std::max(_order.Lod, mountLevel))) models.push_back(model);
    if (models[0]->Mounts.empty()) models[0] = body;

    int pipes = 0;
    std::string log = "mounts " + _order.Car + ":";
    for (const auto& model : models) {
        ForEachMount(*model, CarBuilder::Port, [&](const Vec3& position, const std::optional<Vec3>& scale) {
            // The number runs on through all models, so pipes of different parts get different
            // names.
            const auto pipe = AddMarker("port" + std::to_string(pipes++), root, position)->Add<PortPoint>();
            pipe->Scale = scale && scale->Y > 0 ? scale->Y : 1;
        });
        ForEachMount(*model, CarBuilder::Lamp, [&](const Vec3& position, const auto&) {
            // Only the first lamp mount of all the models gets this marker, whereas AddLamp puts a
            // lamp at every one.
            if (!root->Child("lampmount")) AddMarker("lampmount", root, position);
        });
        for (const auto& [kind, position] : model->Mounts)
            log += fmt::format(" {}:{:.2f},{:.2f},{:.2f}", kind, position.X, position.Y, position.Z);
    }
    if (CarFlags::Current().MountLog) Log::Info(log);
    Try("lamp", [&] { CarBuilder::AddLamp(_result, models, IdOf("lamp")); });
    Try("driver", [&] { CarBuilder::AddDriver(_result, *models[0]); });
}

// ---- Lamps

CarBuilder::TextureAsset CarBuilder::LampAtlas(const TextureAsset& image, const std::vector<Vec3>& uv) {
    // Finds the box around the mesh's texture coordinates. `low` starts at the far corner so that
    // points inside the texture can pull it down.
    Vec3 low{1, 1, 0}, high;
    for (const Vec3& point : uv) {
        low = {std::min(low.X, point.X), std::min(low.Y, point.Y), 0};
        high = {std::max(high.X, point.X), std::max(high.Y, point.Y), 0};
    }
    // Meshes that use more than half of the texture need no atlas, and neither do large images.
    const int width = image->Width();
    const int height = image->Height();
    // Without any points, `low` would still be (1, 1) and would select a cell at the far edge, so
    // the empty case has to end here.
    if (uv.empty() || high.X - low.X > 0.5f || high.Y - low.Y > 0.5f || width > 256 || height > 256)
        return image;
    // The atlas is divided into cells of the image's size. The image goes into the cell that the mesh uses.
    const auto cellStart = [](float uvFromTopLeft, int cellSize) {
        constexpr auto edge = static_cast<float>(PaintAtlas::Edge);
        // Rounds down to the start of a cell. If edge * uvFromTopLeft is 300 and the cells are 128
        // wide, the result is 2 * 128 = 256.
        return static_cast<int>(std::floor(edge * uvFromTopLeft / static_cast<float>(cellSize))) * cellSize;
    };
    // Texture coordinates count from the bottom, but cells from the top, so the upper edge of the
    // box is at 1 - high.Y.
    return PaintAtlas::TextureWithImageAt(image, cellStart(low.X, width), cellStart(1 - high.Y, height));
}

void CarBuilder::AddLamp(const Built& car, const std::vector<ModelRef>& models, int lampId) {
    const auto row = lampId > 0 ? DefaultPart("lamps", lampId) : std::nullopt;
    if (!row) return;
    const auto path = ModelFile("lamps", ToLower(row->Mesh), 2);
    if (!path) return Log::Info(fmt::format("lamp {}: no model {}", lampId, row->Mesh));
    ModelRef model;
    try {
        model = Model(*path);
    } catch (const std::exception& error) {
        // Unlike AddWheels, this does not try another file, and the car stays without lamps. If
        // Model has marked the file as damaged, the next build takes a finer one.
        return Log::Warning(fmt::format("lamp {}: {}", lampId, error.what()));
    }
    const auto mesh = MeshOf(*model);
    const TextureAsset image = GameData::TemporaryPng("lamps/" + ToLower(row->Tex) + ".png");
    const MaterialAsset material =
        image ? CarCubes::Paint(LampAtlas(image, mesh->Uv0()), 0) : Mats::Standard();
    int count = 0;
    for (const ModelRef& carModel : models)
        ForEachMount(*carModel, Lamp, [&](const Vec3& position, const auto&) {
            const auto lamp = AddMarker("lamp" + std::to_string(count++), car.Root, position);
            lamp->Add<MeshRenderer>(mesh, material);
        });
    Log::Info(fmt::format("lamp {} '{}': {} mount(s)", lampId, row->Mesh, count));
}

// ---- The driver

void CarBuilder::AddDriver(const Built& car, const KqModel& body) {
    const auto seat = std::ranges::find(body.Mounts, int{Seat}, &std::pair<int, Vec3>::first);
    if (seat == body.Mounts.end()) return;
    const auto scene = EffectScene::LoadFile(DriverFile, DriverFolder);
    if (!scene) return;
    const auto player = scene->Spawn(car.Root, seat->second, 1, false);
    player->SetEnabled(false);  // the driver does not move
    player->Object()->Name = "driver";
    // The position of the seat in Mounts is also its index in MountScales.
    const auto scale = ScaleOf(body, static_cast<std::size_t>(seat - body.Mounts.begin()));
    // A factor of zero would flatten the driver and a negative one would mirror it, so such scales
    // count as missing.
    const bool isValid = scale && scale->X > 0 && scale->Y > 0 && scale->Z > 0;
    player->Object()->SetLocalScale(isValid ? GameData::ToEngine(*scale) : Vec3::One());
    for (const Ref<MeshRenderer>& renderer : player->Object()->GetAll<MeshRenderer>()) {
        const auto material = Mats::Standard();
        // The texture has to be taken over before Materials is replaced below, while MainMaterial
        // still returns the old material.
        if (const auto old = renderer->MainMaterial()) material->SetMainTexture(old->MainTexture());
        material->Set("_Glossiness", 0.1f);
        renderer->Materials = {material};
        renderer->CastsShadow = false;
    }
    for (EffectPlayer::Part& part : player->Parts) part.Mat = nullptr;  // frees the old material
}

}  // namespace Velmora::World
