/*
 * Turns the files of baked traffic cars into models that can be drawn, in steps that spread over
 * several frames. RowOf looks a car up in the index, Ready has a worker read and parse the row's
 * file, and Make builds the meshes, textures and materials from the result. On the way a file
 * moves from Pending to Made. Both are keyed by file name, so cars with the same file share one
 * model. Pixels and mesh data are dropped once they are handed over, so Make also gives each mesh
 * and texture a way to read the file again.
 */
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

// The maps and the set contain names of model files, as in Row::File.
struct State {
    bool Off = StartWords::Has("-nobakedai");
    std::map<std::string, std::future<AibFile>> Pending;  // files that workers are reading
    // Finished models. Missing and damaged files have nullptr.
    std::map<std::string, std::shared_ptr<const AiBakedCars::Model>> Made;
    std::set<std::string> Unreadable;  // files that the disk has failed to read at least once
    Asset<Material> Shadow;
};
// The state is created by the first call, which is also when the start word is read.
State& CurrentState() {
    static State& state = Forever<State>();
    return state;
}

// ---- The index

constexpr const char* indexFile = "ai/baked/index.txt";

struct RowPaint {
    Colour Tint;
    float Gloss;
};
// Reads a field such as "200,255,0,0": gloss, red, green and blue.
RowPaint PaintIn(std::string_view field) {
    const Fields numbers = Split(field, ',');
    // ForEachRow catches this, so a bad paint costs the index one row and not the whole table.
    if (numbers.size() < 4) throw InvalidDataException("not a paint: \"" + std::string(field) + "\"");
    const Colour tint{ByteAsFraction(numbers[1]), ByteAsFraction(numbers[2]), ByteAsFraction(numbers[3]), 1};
    // The gloss comes first in the field: "200,255,0,0" is pure red with a gloss of 200 / 255,
    // about 0.78.
    return {tint, ByteAsFraction(numbers[0])};
}

using Index = std::map<int, AiBakedCars::Row>;
// An empty index is a normal result. RowOf then returns nullptr for every car, and none of the
// other steps start.
Index ReadIndex() {
    Index index;
    if (CurrentState().Off || !Device::HasTextureArrays || !Device::HasInstancing ||
        !Resources::Load<Material>("Materials/AiCar") || !GameData::Exists(indexFile)) {
        Log::Info("ai cars: built at run time");
        return index;
    }
    ForEachRow(indexFile, '\t', [&index](const Fields& row) {
        // The id is in field 0, the three paints are in fields 2 to 4 and the file name is in
        // field 8. The other fields are not used here.
        if (row.size() < 9 || row[0].starts_with('#')) return;
        const auto id = ToNumber<int>(row[0]);
        if (!id) return;
        const RowPaint first = PaintIn(row[2]);
        // The file name is copied because the row is only a view of the text. If an id occurs
        // twice, the later row replaces the earlier one.
        index[*id] = {std::string(row[8]), first.Tint, PaintIn(row[3]).Tint, PaintIn(row[4]).Tint,
                      first.Gloss};
    });
    Log::Info(fmt::format("ai cars: {} ids baked", index.size()));
    return index;
}

// ---- From a file to a model

Asset<Mesh> ReadMesh(ByteReader& in, const AibFile::MeshHeader& header) {
    constexpr std::array<VertexPart, 4> layout{{{VertexField::Position, 3},
                                                {VertexField::Normal, 3},
                                                {VertexField::Colour, 4, true},
                                                {VertexField::Uv0, 2}}};
    // The layout adds up to 12 bytes for the position, 12 for the normal, 4 for the colour and 8
    // for the texture coordinates.
    constexpr std::uint64_t vertexSize = 36;
    // A negative count would turn into a huge size in the casts below.
    if (header.Vertices < 0 || header.Indices < 0) throw InvalidDataException("a mesh of less than nothing");
    const auto vertices = in.ReadBytes(vertexSize * static_cast<std::uint64_t>(header.Vertices));
    const int indexSize = header.HasShortIndices ? 2 : 4;
    const auto indices =
        in.ReadBytes(static_cast<std::uint64_t>(indexSize) * static_cast<std::uint64_t>(header.Indices));
    // This comes after both reads, so that `in` stands at the start of the next mesh even if this
    // one is empty.
    if (header.Vertices == 0) return nullptr;
    auto mesh = Make<Mesh>("aibaked");
    mesh->SetVertexLayout(header.Vertices, layout);
    mesh->WriteVertices(0, vertices);
    mesh->SetIndexLayout(header.Indices, indexSize);
    mesh->WriteIndices(0, indices);
    const SubMesh all{.IndexCount = header.Indices, .VertexCount = header.Vertices, .Box = header.Box};
    mesh->SetSubMeshes({&all, 1});
    mesh->Box = header.Box;
    mesh->DropData();
    return mesh;
}

Asset<Texture> ReadTextureArray(ByteReader& in, const Texture::Shape& shape) {
    // Check the size before any memory is allocated for the texture.
    const auto area = static_cast<std::uint64_t>(std::max(shape.Width, 0)) *
                      static_cast<std::uint64_t>(std::max(shape.Height, 0));
    // A pixel takes 4 bytes, so 8 layers of 256 x 256 need at least 2,097,152 remaining bytes.
    // Dividing the remaining size, instead of multiplying the area, can't overflow. The test for
    // layers comes first because it also prevents a division by zero.
    if (shape.Layers < 1 || area > in.Remaining() / 4 / static_cast<std::uint64_t>(shape.Layers))
        throw InvalidDataException(
            fmt::format("{} pictures of {} x {}", shape.Layers, shape.Width, shape.Height));
    auto array = Make<TextureArray>(shape);
    // The array works out its own number of levels from the shape. The loops below rely on the
    // file having the same number, or the reads would run out of step with the pixels.
    if (array->GetShape().Levels != shape.Levels)
        throw InvalidDataException(
            fmt::format("{} levels for {} x {}", shape.Levels, shape.Width, shape.Height));
    for (int layer = 0; layer < shape.Layers; ++layer)
        for (int level = 0; level < shape.Levels; ++level)
            array->SetLevel(layer, level, in.ReadBytes(shape.BytesOfLevel(level)));
    return array;
}

void UploadAndDropPixels(Texture& array, FilterMode filter, int anisotropy) {
    array.Name = "aibaked";
    array.Filter = filter;
    array.Anisotropy = anisotropy;
    array.UploadAsIs();
    array.DropPixels();
}

// Each call makes a new material, so that a model can set its own textures without changing those
// of another.
Asset<Material> InstancedCopy(const char* name) {
    const auto base = Resources::Load<Material>(name);
    if (!base) throw InvalidOperationException(std::string("no material ") + name);
    auto material = Make<Material>(*base);
    material->IsInstanced = true;
    return material;
}

std::shared_ptr<const AiBakedCars::Model> MakeModel(const AibFile& file) {
    auto model = std::make_shared<AiBakedCars::Model>();
    model->Lift = file.Lift;
    model->HasFar = file.HasFar;
    model->Bottoms = file.Bottoms;
    // Bottoms has one entry for each wheel, whereas file.Pivots always has four, with zeros after
    // the last wheel.
    for (std::size_t i = 0; i < file.Bottoms.size(); ++i)
        model->Pivots.push_back({file.Pivots[i].X, file.Pivots[i].Y, file.Pivots[i].Z});

    // Data has no offsets inside. The reads must keep this order, four meshes, then the atlas,
    // then the parts, because each one starts where the last one ended.
    ByteReader in(file.Data);
    model->NearBody = ReadMesh(in, file.Meshes[0]);
    model->NearGlass = ReadMesh(in, file.Meshes[1]);
    model->FarBody = ReadMesh(in, file.Meshes[2]);
    model->FarGlass = ReadMesh(in, file.Meshes[3]);
    const auto atlas = ReadTextureArray(in, file.Atlas);
    UploadAndDropPixels(*atlas, FilterMode::Bilinear, 1);
    Asset<Texture> parts;
    if (file.Part.Layers > 0) {
        parts = ReadTextureArray(in, file.Part);
        UploadAndDropPixels(*parts, FilterMode::Trilinear, 4);
    } else {
        // A car without part pictures still gets a texture, as SetRecreate uses "_PartArr" without
        // a test for null.
        parts = Make<TextureArray>(Texture::Shape{});
        UploadAndDropPixels(*parts, FilterMode::Point, 1);
    }

    model->Body = InstancedCopy("Materials/AiCar");
    CarCubes::SetLight(*model->Body, 1, Colour::White());
    model->Body->Set("_AtlasArr", atlas);
    model->Body->Set("_PartArr", parts);
    model->Body->Set("_AiPivot", std::span<const Vec4>(file.Pivots));
    model->Glass = InstancedCopy("Materials/AiCarGlass");
    // The glass takes its light and textures from the body's material, so the body must be
    // complete before this.
    for (const Property property : {Property("_SunDir"), Property("_SunRot")})
        model->Glass->Set(property, model->Body->Get(property).Numbers);
    for (const Property property : {Property("_EnvCube"), Property("_SunCube"), Property("_AtlasArr")})
        if (const auto texture = model->Body->Get(property).Texture) model->Glass->Set(property, texture);
    return model;
}

}  // namespace

const AiBakedCars::Row* AiBakedCars::RowOf(int carId) {
    static auto& indexes = Forever<ReadOnce<Index>>("ai cars: ");
    const Index& index = indexes.Get(indexFile, ReadIndex);
    const auto found = index.find(carId);
    return found == index.end() ? nullptr : &found->second;
}

static std::string PathOf(const AiBakedCars::Row& row) { return "ai/baked/" + row.File + ".aib"; }

bool AiBakedCars::Ready(const Row& row) {
    // A finished file is no longer in Pending, so without this test it would be read a second
    // time.
    if (Built(row)) return true;
    // Adds an empty future only if there is no entry yet. Asking in every frame, or for several
    // cars with the same file, thus starts a single read.
    const auto [pending, isNew] = CurrentState().Pending.try_emplace(row.File);
    if (isNew)
        pending->second =
            WorkerPool::Shared().Run([path = PathOf(row)] { return AibFile::Parse(GameData::Bytes(path)); });
    return IsReady(pending->second);
}

bool AiBakedCars::Built(const Row& row) { return CurrentState().Made.contains(row.File); }

// Lets the model's meshes and textures be read from the file again when the phone has lost their graphics
// memory.
static void SetRecreate(const AiBakedCars::Model& model, const std::string& path) {
    using Model = AiBakedCars::Model;
    // Holds the path by value, since it runs long after Make has returned. Each mesh or texture
    // that is lost reads the whole file and builds a whole model, of which it takes only its own
    // part.
    const auto readAgain = [path] { return MakeModel(AibFile::Parse(GameData::Bytes(path))); };
    for (const auto mesh : {&Model::NearBody, &Model::NearGlass, &Model::FarBody, &Model::FarGlass})
        if (model.*mesh) (model.*mesh)->Recreate = [readAgain, mesh] { return (*readAgain()).*mesh; };
    for (const Property name : {Property("_AtlasArr"), Property("_PartArr")})
        model.Body->Get(name).Texture->Recreate = [readAgain, name] {
            return readAgain()->Body->Get(name).Texture;
        };
}

std::shared_ptr<const AiBakedCars::Model> AiBakedCars::Make(const Row& row) {
    State& state = CurrentState();
    if (const auto made = state.Made.find(row.File); made != state.Made.end()) return made->second;
    // Takes the entry out whatever happens next, because a future gives its result only once.
    // After a failed read, Ready can therefore start a new one.
    const auto pending = state.Pending.extract(row.File);
    // Two cars may share a file and both see Ready return true. If the first call of Make then
    // fails to read it, the second finds nothing pending, and gets nullptr here instead of the
    // exception below.
    if (!pending && state.Unreadable.contains(row.File)) return nullptr;
    if (!pending) throw ArgumentException("nobody has asked whether " + row.File + " is ready");
    std::string error;
    bool canRetry = false;
    std::shared_ptr<const Model> model;
    try {
        // get() would block until the worker is done, hence the test. It also rethrows what went
        // wrong on the worker, so errors in reading, parsing and building all end up in the same
        // catch.
        if (IsReady(pending.mapped())) model = MakeModel(pending.mapped().get());
    } catch (const std::exception& failure) {
        error = failure.what();
        // If the file exists but could not be read, the next car may be able to read it.
        canRetry = dynamic_cast<const IoException*>(&failure) && GameData::Exists(PathOf(row));
    }
    if (model)
        SetRecreate(*model, PathOf(row));
    else
        Log::Warning("ai cars: " + row.File + ": " + error);
    if (canRetry) {
        state.Unreadable.insert(row.File);
        return nullptr;
    }
    // Stores nullptr too, so a missing or damaged file is neither read nor logged again.
    return state.Made[row.File] = model;
}

Asset<Material> AiBakedCars::ShadowMaterial(const Asset<Texture>& texture) {
    Asset<Material>& shadow = CurrentState().Shadow;
    // InstancedCopy throws if the material is missing, so this looks for it first.
    if (!shadow && Resources::Load<Material>("Materials/AiShadow")) {
        shadow = InstancedCopy("Materials/AiShadow");
        shadow->SetMainTexture(texture);
        shadow->Order = 2460;
    }
    return shadow;
}

}  // namespace Velmora::World
