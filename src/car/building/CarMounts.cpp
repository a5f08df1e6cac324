// What a car gets at the mounts of its models: wheels, markers, lamps and the driver.
#include <fmt/format.h>

#include <algorithm>

#include "base/Text.h"
#include "car/building/CarAssembly.h"
#include "car/paint/CarCubes.h"
#include "car/tables/CarFlags.h"
#include "effects/PortPoint.h"
#include "formats/Mats.h"
#include "formats/MeshBuild.h"
#include "scenes/EffectScene.h"

namespace Velmora::World {

using namespace Platform;

namespace {

std::optional<Vec3> ScaleOf(const KqModel& model, std::size_t mount) {
    return mount < model.MountScales.size() ? std::optional(model.MountScales[mount]) : std::nullopt;
}

// Calls use(position, scale or none) for each mount of that kind.
template <class F> void ForEachMount(const KqModel& model, int kind, F use) {
    for (std::size_t i = 0; i < model.Mounts.size(); ++i)
        if (model.Mounts[i].first == kind) use(model.Mounts[i].second, ScaleOf(model, i));
}

Ref<SceneObject> Marker(const std::string& name, const Ref<SceneObject>& root, const Vec3& gamePosition) {
    const auto marker = SceneObject::Create(name, root);
    marker->SetLocalPosition(GameData::ToEngine(gamePosition));
    return marker;
}

}  // namespace

// ---- Wheels

CarBuilder::TextureAsset CarBuilder::WheelAtlas(const TextureAsset& img) {
    return img ? PaintAtlas::Sheet(img, 0, 384) : nullptr;
}

void CarBuilder::AddWheels(Built& b, const KqModel& body, int wheelId) {
    const WheelFiles files = WheelOf(wheelId);
    const auto rel = ModelFile(files.Folder, files.Names.Mesh, 2);
    if (!rel) return;
    ModelRef model;
    try {
        model = Model(*rel);
    } catch (const IoException& error) {
        Log::Warning(fmt::format("wheel {}: {}", wheelId, error.what()));
        if (wheelId != 0) AddWheels(b, body, 0);  // the disk may give its own to the next car
        return;
    } catch (const Exception& error) {
        Log::Warning(fmt::format("wheel {}: {}", wheelId, error.what()));
        return AddWheels(b, body, wheelId);  // the usual ones, now that it is known
    }
    const auto mesh = MeshBuild::FromModel(*model);
    TextureAsset picture = GameData::Png(files.Folder + "/" + files.Names.Tex + ".png");
    if (!picture) picture = GameData::Png("wheels/default/default.png");
    const MaterialAsset material = CarCubes::Paint(WheelAtlas(picture), 0);
    const float radius = std::max(model->BoundsMax.Z, 0.01f);
    for (const int kind : {LeftWheel, RightWheel})
        ForEachMount(body, kind, [&](const Vec3& at, const std::optional<Vec3>& mountScale) {
            const Vec3 s = mountScale.value_or(Vec3::One());
            b.WheelRadius = at.Z;
            b.WheelScales.push_back(s);
            const auto wheel = Marker("wheel" + std::to_string(b.Wheels.size()), b.Root, at);
            const auto shown = SceneObject::Create("mesh", wheel);
            shown->Add<MeshRenderer>(mesh, material);
            if (CarFlags::Current().OldWheelSize) {
                const float f = s.Y * 0.34f / radius;
                shown->SetLocalScale({s.X * f / std::max(s.Y, 0.01f), f, f});
            } else {
                shown->SetLocalScale(GameData::ToEngine(s));
            }
            if (at.X > 0) shown->SetLocalRotation(Quat::AngleAxis(180, Vec3::Up()));
            b.Wheels.push_back(wheel);
        });
}

// ---- Markers

// Coarse bodies may lack the mounts.
CarBuilder::ModelRef CarAssembly::MountBody() {
    const CarBuilder::ModelRef body = _parts[0].Model;
    const CarBuilder::ModelRef finest = body->Mounts.empty() ? Model(_parts[0], 0) : nullptr;
    return finest ? finest : body;
}

void CarAssembly::AddPoints(const CarBuilder::ModelRef& body) {
    constexpr int level = 2;  // whose mounts count
    const Ref<SceneObject>& root = _result.Root;
    int seats = 0, ports = 0;
    ForEachMount(*body, CarBuilder::Seat,
                 [&](const Vec3& at, const auto&) { Marker("seat" + std::to_string(seats++), root, at); });
    if (_order.Lod < level && !_order.HasPoints) return;

    std::vector<CarBuilder::ModelRef> models;
    for (const Part& part : _parts)
        if (const auto model = Model(part, std::max(_order.Lod, level))) models.push_back(model);
    if (models[0]->Mounts.empty()) models[0] = body;

    std::string log = "mounts " + _order.Car + ":";
    for (const auto& model : models) {
        ForEachMount(*model, CarBuilder::Port, [&](const Vec3& at, const std::optional<Vec3>& scale) {
            const auto port = Marker("port" + std::to_string(ports++), root, at)->Add<PortPoint>();
            port->Scale = scale && scale->Y > 0 ? scale->Y : 1;
        });
        ForEachMount(*model, CarBuilder::Lamp, [&](const Vec3& at, const auto&) {
            if (!root->Child("lampmount")) Marker("lampmount", root, at);
        });
        for (const auto& [kind, at] : model->Mounts)
            log += fmt::format(" {}:{:.2f},{:.2f},{:.2f}", kind, at.X, at.Y, at.Z);
    }
    if (CarFlags::Current().MountLog) Log::Info(log);
    Try("lamp", [&] { CarBuilder::AddLamp(_result, models, IdOf("lamp")); });
    Try("driver", [&] { CarBuilder::AddDriver(_result, *models[0]); });
}

// ---- Lamps

CarBuilder::TextureAsset CarBuilder::LampAtlas(const TextureAsset& img, const std::vector<Vec3>& uv) {
    Vec3 low{1, 1, 0}, high;
    for (const Vec3& at : uv) {
        low = {std::min(low.X, at.X), std::min(low.Y, at.Y), 0};
        high = {std::max(high.X, at.X), std::max(high.Y, at.Y), 0};
    }
    const int width = img->Width(), height = img->Height();
    if (uv.empty() || high.X - low.X > 0.5f || high.Y - low.Y > 0.5f || width > 256 || height > 256)
        return img;
    const auto cell = [](float share, int size) {
        constexpr auto edge = static_cast<float>(PaintAtlas::Edge);
        return static_cast<int>(std::floor(edge * share / static_cast<float>(size))) * size;
    };
    return PaintAtlas::Sheet(img, cell(low.X, width), cell(1 - high.Y, height));
}

void CarBuilder::AddLamp(const Built& b, const std::vector<ModelRef>& models, int lampId) {
    const auto row = lampId > 0 ? DefaultPart("lamps", lampId) : std::nullopt;
    if (!row) return;
    const auto rel = ModelFile("lamps", ToLower(row->Mesh), 2);
    if (!rel) return Log::Info(fmt::format("lamp {}: no model {}", lampId, row->Mesh));
    ModelRef model;
    try {
        model = Model(*rel);
    } catch (const std::exception& error) {
        return Log::Warning(fmt::format("lamp {}: {}", lampId, error.what()));
    }
    const auto mesh = MeshBuild::FromModel(*model);
    const TextureAsset picture = GameData::Png("lamps/" + ToLower(row->Tex) + ".png");
    const MaterialAsset material =
        picture ? CarCubes::Paint(LampAtlas(picture, mesh->Uv0()), 0) : Mats::Standard();
    int count = 0;
    for (const ModelRef& mounts : models)
        ForEachMount(*mounts, Lamp, [&](const Vec3& at, const auto&) {
            Marker("lamp" + std::to_string(count++), b.Root, at)->Add<MeshRenderer>(mesh, material);
        });
    Log::Info(fmt::format("lamp {} '{}': {} mount(s)", lampId, row->Mesh, count));
}

// ---- The driver

void CarBuilder::AddDriver(const Built& b, const KqModel& body) {
    const auto seat = std::ranges::find(body.Mounts, int{Seat}, &std::pair<int, Vec3>::first);
    if (seat == body.Mounts.end()) return;
    const auto scene = EffectScene::LoadFile(DriverFile, DriverFolder);
    if (!scene) return;
    const auto player = scene->Spawn(b.Root, seat->second, 1, false);
    player->SetEnabled(false);  // he sits still
    player->Object()->Name = "driver";
    const auto s = ScaleOf(body, static_cast<std::size_t>(seat - body.Mounts.begin()));
    const bool hasSize = s && s->X > 0 && s->Y > 0 && s->Z > 0;
    player->Object()->SetLocalScale(hasSize ? GameData::ToEngine(*s) : Vec3::One());
    for (const Ref<MeshRenderer>& shown : player->Object()->GetAll<MeshRenderer>()) {
        const auto material = Mats::Standard();
        if (const auto old = shown->MainMaterial()) material->SetMainTexture(old->MainTexture());
        material->Set("_Glossiness", 0.1f);
        shown->Materials = {material};
        shown->CastsShadow = false;
    }
    for (EffectPlayer::Part& part : player->Parts) part.Mat = nullptr;
}

}  // namespace Velmora::World
