// Finds and reads the models of cars, in the background or when they are wanted.
#include <fmt/format.h>

#include <algorithm>
#include <mutex>
#include <set>
#include <unordered_map>

#include "base/Errors.h"
#include "base/Forever.h"
#include "base/Once.h"
#include "car/building/CarBuilder.h"

namespace Velmora::World {

namespace {

// On its way into builds.
struct Coming {
    int Builds = 0;  // that were prepared with it
    Once<CarBuilder::ModelRef> Model;

    CarBuilder::ModelRef Read(const std::string& rel) {
        return Model.Get([&rel] { return std::make_shared<KqModel>(KqModel::Load(GameData::Bytes(rel))); });
    }
};
struct ModelStore {
    std::mutex Gate;
    std::unordered_map<std::string, std::shared_ptr<Coming>> Prepared;
    std::set<std::string> Damaged;  // known to whoever wanted to build with them
};
ModelStore& Store() {
    static ModelStore& store = Forever<ModelStore>();
    return store;
}

}  // namespace

static bool IsDamaged(const std::string& path) {
    const std::scoped_lock lock(Store().Gate);
    return Store().Damaged.contains(path);
}

std::optional<std::string> CarBuilder::ModelFile(const std::string& dir, const std::string& name, int lod) {
    for (; lod >= 0; --lod)
        if (std::string path = fmt::format("{}/{}_{}.0m", dir, name, lod);
            GameData::Exists(path) && !IsDamaged(path))
            return path;
    return {};
}

static std::shared_ptr<Coming> TakePrepared(const std::string& rel) {
    const std::scoped_lock lock(Store().Gate);
    const auto found = Store().Prepared.find(rel);
    if (found == Store().Prepared.end()) return std::make_shared<Coming>();
    const auto coming = found->second;
    if (--coming->Builds == 0) Store().Prepared.erase(found);
    return coming;
}

CarBuilder::ModelRef CarBuilder::Model(const std::string& rel) try {
    return TakePrepared(rel)->Read(rel);
} catch (const IoException& error) {  // the disk may give it to the next car
    throw IoException(rel + ": " + error.what());
} catch (const Exception& error) {
    const std::scoped_lock lock(Store().Gate);
    Store().Damaged.insert(rel);
    throw InvalidDataException(rel + ": " + error.what());
}

CarBuilder::WaitingModels::~WaitingModels() {
    for (const std::string& rel : Files) TakePrepared(rel);
}

void CarBuilder::ReadModels(WaitingModels& waiting, const std::vector<std::string>& files,
                            const std::string& body, const std::string& fullBody) {
    const auto read = [&waiting](const std::string& rel) -> ModelRef {
        waiting.Files.push_back(rel);
        const auto coming = [&rel] {
            const std::scoped_lock lock(Store().Gate);
            auto& prepared = Store().Prepared[rel];
            if (!prepared) prepared = std::make_shared<Coming>();
            ++prepared->Builds;
            return prepared;
        }();
        try {
            return coming->Read(rel);
        } catch (const Exception&) {
            return nullptr;  // the build tries again, and tells
        }
    };
    bool lacksMounts = false;
    for (const std::string& rel : files)
        if (const auto model = read(rel)) lacksMounts |= rel == body && model->Mounts.empty();
    if (lacksMounts && std::ranges::find(files, fullBody) == files.end()) read(fullBody);
}

}  // namespace Velmora::World
