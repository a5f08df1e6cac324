// Finds the models of cars, and reads them on worker threads or when a build needs them.
#include <fmt/format.h>

#include <algorithm>
#include <mutex>
#include <set>
#include <unordered_map>

#include "base/Errors.h"
#include "base/Forever.h"
#include "base/Once.h"
#include "car/building/CarBuilder.h"
#include "formats/MeshBuild.h"
#include "platform/assets/MeshCache.h"

namespace Velmora::World {

namespace {

using PreparedModel = Once<CarBuilder::ModelRef>;
// The keys are paths of model files.
struct ModelStore {
    std::mutex Mutex;
    // Preparations own these models, and then the builds for which they were prepared.
    std::unordered_map<std::string, std::weak_ptr<PreparedModel>> Prepared;
    std::set<std::string> Damaged;
};
ModelStore& Store() {
    static ModelStore& store = Forever<ModelStore>();
    return store;
}

}  // namespace

static bool IsDamaged(const std::string& path) {
    const std::scoped_lock lock(Store().Mutex);
    return Store().Damaged.contains(path);
}

std::optional<std::string> CarBuilder::ModelFile(const std::string& dir, const std::string& name, int lod) {
    for (; lod >= 0; --lod)
        if (std::string path = fmt::format("{}/{}_{}.0m", dir, name, lod);
            GameData::Exists(path) && !IsDamaged(path))
            return path;
    return {};
}

// Returns an empty PreparedModel if the model was not prepared.
static std::shared_ptr<PreparedModel> FindPrepared(const std::string& path) {
    const std::scoped_lock lock(Store().Mutex);
    const auto found = Store().Prepared.find(path);
    const auto prepared = found == Store().Prepared.end() ? nullptr : found->second.lock();
    return prepared ? prepared : std::make_shared<PreparedModel>();
}

static std::shared_ptr<PreparedModel> AddPrepared(const std::string& path) {
    const std::scoped_lock lock(Store().Mutex);
    std::erase_if(Store().Prepared, [](const auto& known) { return known.second.expired(); });
    std::weak_ptr<PreparedModel>& known = Store().Prepared[path];
    auto prepared = known.lock();
    if (!prepared) known = prepared = std::make_shared<PreparedModel>();
    return prepared;
}

static CarBuilder::ModelRef Read(PreparedModel& prepared, const std::string& path) {
    return prepared.Get([&path] {
        const auto model = std::make_shared<KqModel>(KqModel::Load(GameData::Bytes(path)));
        model->Path = path;
        return model;
    });
}

CarBuilder::ModelRef CarBuilder::Model(const std::string& path) {
    try {
        return Read(*FindPrepared(path), path);
    } catch (const IoException& error) {
        // The file is not marked as damaged, because the disk may be able to read it for the next car.
        throw IoException(path + ": " + error.what());
    } catch (const Exception& error) {
        const std::scoped_lock lock(Store().Mutex);
        Store().Damaged.insert(path);
        throw InvalidDataException(path + ": " + error.what());
    }
}

void CarBuilder::ReadModels(FilesInMemory& files, const std::vector<std::string>& paths,
                            const std::string& body, const std::string& fullBody) {
    const auto read = [&files](const std::string& path) -> ModelRef {
        const auto prepared = AddPrepared(path);
        files.push_back(prepared);
        try {
            return Read(*prepared, path);
        } catch (const Exception&) {
            return nullptr;  // The build reads the file again and logs the error.
        }
    };
    bool lacksMounts = false;
    for (const std::string& path : paths) {
        const auto model = read(path);
        if (model && path == body) lacksMounts = model->Mounts.empty();
    }
    if (lacksMounts && std::ranges::find(paths, fullBody) == paths.end()) read(fullBody);
}

Platform::Asset<Platform::Mesh> CarBuilder::MeshOf(const KqModel& model, const Filter& keep,
                                                   const Platform::Vec3& pivot) {
    static auto& cache = Forever<Platform::MeshCache>();
    std::string key = fmt::format("{} {} {} {} ", model.Path, pivot.X, pivot.Y, pivot.Z);
    for (const KqModel::Submesh& submesh : model.Submeshes) key += keep(submesh) ? '+' : '-';
    return cache.Get(key, [&] { return MeshBuild::FromModel(model, keep, pivot); });
}

}  // namespace Velmora::World
