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

struct PreparedModel {
    int Builds = 0;  // the number of prepared builds that have not used the model yet
    Once<CarBuilder::ModelRef> Model;

    CarBuilder::ModelRef Read(const std::string& path) {
        return Model.Get([&path] {
            const auto model = std::make_shared<KqModel>(KqModel::Load(GameData::Bytes(path)));
            model->Path = path;
            return model;
        });
    }
};
// The keys are paths of model files.
struct ModelStore {
    std::mutex Mutex;
    std::unordered_map<std::string, std::shared_ptr<PreparedModel>> Prepared;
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

// Returns a prepared model for one build, and forgets it after the last build for which it was prepared. If
// the model was not prepared, returns an empty PreparedModel, which will read the file.
static std::shared_ptr<PreparedModel> TakePrepared(const std::string& path) {
    const std::scoped_lock lock(Store().Mutex);
    const auto found = Store().Prepared.find(path);
    if (found == Store().Prepared.end()) return std::make_shared<PreparedModel>();
    const auto prepared = found->second;
    if (--prepared->Builds == 0) Store().Prepared.erase(found);
    return prepared;
}

static std::shared_ptr<PreparedModel> AddPrepared(const std::string& path) {
    const std::scoped_lock lock(Store().Mutex);
    auto& prepared = Store().Prepared[path];
    if (!prepared) prepared = std::make_shared<PreparedModel>();
    ++prepared->Builds;
    return prepared;
}

CarBuilder::ModelRef CarBuilder::Model(const std::string& path) {
    try {
        return TakePrepared(path)->Read(path);
    } catch (const IoException& error) {
        // The file is not marked as damaged, because the disk may be able to read it for the next car.
        throw IoException(path + ": " + error.what());
    } catch (const Exception& error) {
        const std::scoped_lock lock(Store().Mutex);
        Store().Damaged.insert(path);
        throw InvalidDataException(path + ": " + error.what());
    }
}

CarBuilder::ReservedFiles::~ReservedFiles() {
    for (const std::string& path : Paths) TakePrepared(path);
}

void CarBuilder::ReadModels(ReservedFiles& reserved, const std::vector<std::string>& paths,
                            const std::string& body, const std::string& fullBody) {
    const auto read = [&reserved](const std::string& path) -> ModelRef {
        reserved.Paths.push_back(path);
        const auto prepared = AddPrepared(path);
        try {
            return prepared->Read(path);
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
