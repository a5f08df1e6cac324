#include "car/traffic/AiBakedCars.h"

#include <fmt/format.h>

#include <future>
#include <map>
#include <optional>
#include <set>

#include "base/ByteReader.h"
#include "base/Forever.h"
#include "base/Futures.h"
#include "base/Log.h"
#include "base/Text.h"
#include "base/WorkerPool.h"
#include "car/paint/CarCubes.h"
#include "car/tables/TextTable.h"
#include "car/traffic/AibFile.h"
#include "data/GameData.h"
#include "data/StartWords.h"
#include "platform/assets/Resources.h"
#include "platform/device/Device.h"

namespace Velmora::World {

using namespace Platform;

namespace {

struct State {
    bool Off = StartWords::Has("-nobakedai");
    std::map<std::string, std::future<AibFile>> Pending;
    std::map<std::string, std::shared_ptr<const AiBakedCars::Model>> Made;  // none where that failed
    std::set<std::string> Unreadable;  // files that the disk has failed to read at least once
    Asset<Material> Shadow;
};
State& Now() {
    static State& state = Forever<State>();
    return state;
}

// ---- The index

constexpr const char* indexFile = "ai/baked/index.txt";

struct Coat {
    Colour Tint;
    float Gloss;
};
Coat CoatIn(std::string_view field) {
    const Fields parts = Split(field, ',');
    if (parts.size() < 4) throw InvalidDataException("not a paint: \"" + std::string(field) + "\"");
    return {{Share(parts[1]), Share(parts[2]), Share(parts[3]), 1}, Share(parts[0])};
}

using Index = std::map<int, AiBakedCars::Row>;
Index ReadIndex() {
    Index index;
    if (Now().Off || !Device::HasTextureArrays || !Device::HasInstancing ||
        !Resources::Load<Material>("Materials/AiCar") || !GameData::Exists(indexFile)) {
        Log::Info("ai cars: built at run time");
        return index;
    }
    ForEachRow(indexFile, '\t', [&index](const Fields& row) {
        if (row.size() < 9 || row[0].starts_with('#')) return;
        const auto id = ToNumber<int>(row[0]);
        if (!id) return;
        const Coat first = CoatIn(row[2]);
        index[*id] = {std::string(row[8]), first.Tint, CoatIn(row[3]).Tint, CoatIn(row[4]).Tint, first.Gloss};
    });
    Log::Info(fmt::format("ai cars: {} ids baked", index.size()));
    return index;
}

// ---- From a file to what is drawn

Asset<Mesh> ReadMesh(ByteReader& in, const AibFile::MeshHead& head) {
    constexpr std::array<VertexPart, 4> layout{{{VertexField::Position, 3},
                                                {VertexField::Normal, 3},
                                                {VertexField::Colour, 4, true},
                                                {VertexField::Uv0, 2}}};
    constexpr std::uint64_t vertexSize = 36;
    if (head.Vertices < 0 || head.Indices < 0) throw InvalidDataException("a mesh of less than nothing");
    const auto vertices = in.Take(vertexSize * static_cast<std::uint64_t>(head.Vertices));
    const int indexSize = head.HasShortIndices ? 2 : 4;
    const auto indices =
        in.Take(static_cast<std::uint64_t>(indexSize) * static_cast<std::uint64_t>(head.Indices));
    if (head.Vertices == 0) return nullptr;
    auto mesh = Make<Mesh>("aibaked");
    mesh->SetVertexLayout(head.Vertices, layout);
    mesh->WriteVertices(0, vertices);
    mesh->SetIndexLayout(head.Indices, indexSize);
    mesh->WriteIndices(0, indices);
    const SubMesh all{.IndexCount = head.Indices, .VertexCount = head.Vertices, .Box = head.Box};
    mesh->SetSubMeshes({&all, 1});
    mesh->Box = head.Box;
    mesh->DropData();
    return mesh;
}

Asset<Texture> ReadArray(ByteReader& in, const Texture::Shape& shape) {
    // Before anything is allocated for it.
    const auto area = static_cast<std::uint64_t>(std::max(shape.Width, 0)) *
                      static_cast<std::uint64_t>(std::max(shape.Height, 0));
    if (shape.Layers < 1 || area > in.Remaining() / 4 / static_cast<std::uint64_t>(shape.Layers))
        throw InvalidDataException(
            fmt::format("{} pictures of {} x {}", shape.Layers, shape.Width, shape.Height));
    auto array = Make<TextureArray>(shape);
    if (array->GetShape().Levels != shape.Levels)
        throw InvalidDataException(
            fmt::format("{} levels for {} x {}", shape.Levels, shape.Width, shape.Height));
    for (int layer = 0; layer < shape.Layers; ++layer)
        for (int level = 0; level < shape.Levels; ++level)
            array->SetLevel(layer, level, in.Take(shape.BytesOfLevel(level)));
    return array;
}

void Finish(Texture& array, FilterMode filter, int anisotropy) {
    array.Name = "aibaked";
    array.Filter = filter;
    array.Anisotropy = anisotropy;
    array.UploadAsIs();
    array.DropPixels();
}

Asset<Material> Instanced(const char* name) {
    const auto base = Resources::Load<Material>(name);
    if (!base) throw InvalidOperationException(std::string("no material ") + name);
    auto material = Make<Material>(*base);
    material->IsInstanced = true;
    return material;
}

std::shared_ptr<const AiBakedCars::Model> ModelOf(const AibFile& file) {
    auto model = std::make_shared<AiBakedCars::Model>();
    model->Lift = file.Lift;
    model->HasFar = file.HasFar;
    model->Bottoms = file.Bottoms;
    for (std::size_t i = 0; i < file.Bottoms.size(); ++i)
        model->Pivots.push_back({file.Pivots[i].X, file.Pivots[i].Y, file.Pivots[i].Z});

    ByteReader in(file.Data);
    model->NearBody = ReadMesh(in, file.Meshes[0]);
    model->NearGlass = ReadMesh(in, file.Meshes[1]);
    model->FarBody = ReadMesh(in, file.Meshes[2]);
    model->FarGlass = ReadMesh(in, file.Meshes[3]);
    const auto atlas = ReadArray(in, file.Atlas);
    Finish(*atlas, FilterMode::Bilinear, 1);
    Asset<Texture> parts;
    if (file.Part.Layers > 0) {
        parts = ReadArray(in, file.Part);
        Finish(*parts, FilterMode::Trilinear, 4);
    } else {
        parts = Make<TextureArray>(Texture::Shape{});
        Finish(*parts, FilterMode::Point, 1);
    }

    model->Body = Instanced("Materials/AiCar");
    CarCubes::Light(*model->Body, 1, Colour::White());
    model->Body->Set("_AtlasArr", atlas);
    model->Body->Set("_PartArr", parts);
    model->Body->Set("_AiPivot", std::span<const Vec4>(file.Pivots));
    model->Glass = Instanced("Materials/AiCarGlass");
    for (const Property property : {Property("_SunDir"), Property("_SunRot")})
        model->Glass->Set(property, model->Body->Get(property).Numbers);
    for (const Property property : {Property("_EnvCube"), Property("_SunCube"), Property("_AtlasArr")})
        if (const auto picture = model->Body->Get(property).Texture) model->Glass->Set(property, picture);
    return model;
}

}  // namespace

const AiBakedCars::Row* AiBakedCars::RowOf(int carId) {
    static auto& known = Forever<ReadOnce<Index>>("ai cars: ");
    const Index& index = known.Get(indexFile, ReadIndex);
    const auto found = index.find(carId);
    return found == index.end() ? nullptr : &found->second;
}

static std::string PathOf(const AiBakedCars::Row& row) { return "ai/baked/" + row.File + ".aib"; }

bool AiBakedCars::Ready(const Row& row) {
    if (Built(row)) return true;
    const auto [pending, isNew] = Now().Pending.try_emplace(row.File);
    if (isNew)
        pending->second =
            WorkerPool::Shared().Run([rel = PathOf(row)] { return AibFile::Parse(GameData::Bytes(rel)); });
    return IsReady(pending->second);
}

bool AiBakedCars::Built(const Row& row) { return Now().Made.contains(row.File); }

// For phones that lose what they draw with.
static void LoadAgain(const AiBakedCars::Model& model, const std::string& path) {
    using Model = AiBakedCars::Model;
    const auto again = [path] { return ModelOf(AibFile::Parse(GameData::Bytes(path))); };
    for (const auto mesh : {&Model::NearBody, &Model::NearGlass, &Model::FarBody, &Model::FarGlass})
        if (model.*mesh) (model.*mesh)->Recreate = [again, mesh] { return (*again()).*mesh; };
    for (const Property name : {Property("_AtlasArr"), Property("_PartArr")})
        model.Body->Get(name).Texture->Recreate = [again, name] { return again()->Body->Get(name).Texture; };
}

std::shared_ptr<const AiBakedCars::Model> AiBakedCars::Make(const Row& row) {
    if (const auto made = Now().Made.find(row.File); made != Now().Made.end()) return made->second;
    const auto pending = Now().Pending.extract(row.File);
    if (!pending && Now().Unreadable.contains(row.File)) return nullptr;
    if (!pending) throw ArgumentException("nobody has asked whether " + row.File + " is ready");
    std::string error;
    bool mayCome = false;
    std::shared_ptr<const Model> model;
    try {
        if (IsReady(pending.mapped())) model = ModelOf(pending.mapped().get());
    } catch (const std::exception& failure) {
        error = failure.what();
        // What is there, and the disk does not give, it may give to the next car.
        mayCome = dynamic_cast<const IoException*>(&failure) && GameData::Exists(PathOf(row));
    }
    if (model)
        LoadAgain(*model, PathOf(row));
    else
        Log::Warning("ai cars: " + row.File + ": " + error);
    if (mayCome) {
        Now().Unreadable.insert(row.File);
        return nullptr;
    }
    return Now().Made[row.File] = model;
}

Asset<Material> AiBakedCars::ShadowMaterial(const Asset<Texture>& tex) {
    Asset<Material>& shadow = Now().Shadow;
    if (!shadow && Resources::Load<Material>("Materials/AiShadow")) {
        shadow = Instanced("Materials/AiShadow");
        shadow->SetMainTexture(tex);
        shadow->Order = 2460;
    }
    return shadow;
}

}  // namespace Velmora::World
