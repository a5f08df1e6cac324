// Finds and reads the models of cars, in the background or when they are wanted.
#include <fmt/format.h>

#include <algorithm>
#include <mutex>
#include <set>
#include <unordered_map>

#include "base/Errors.h"
#include "base/Forever.h"
#include "car/building/CarBuilder.h"

namespace Velmora::World {

namespace {

// Read and not yet built.
struct Parsed {
    CarBuilder::ModelRef Model;  // or none, and why
    std::string Error;
};
struct ModelStore {
    std::mutex Gate;
    std::unordered_map<std::string, Parsed> Ready;
    std::set<std::string> Damaged;  // known to the main thread, which alone uses it
};
ModelStore& Store() {
    static ModelStore& store = Forever<ModelStore>();
    return store;
}

Parsed Read(const std::string& rel) try {
    return {std::make_shared<KqModel>(KqModel::Load(GameData::Bytes(rel))), ""};
} catch (const Exception& error) {
    return {nullptr, rel + ": " + error.what()};
}

}  // namespace

std::optional<std::string> CarBuilder::ModelFile(const std::string& dir, const std::string& name, int lod) {
    for (; lod >= 0; --lod)
        if (std::string path = fmt::format("{}/{}_{}.0m", dir, name, lod);
            GameData::Exists(path) && !Store().Damaged.contains(path))
            return path;
    return {};
}

CarBuilder::ModelRef CarBuilder::Model(const std::string& rel) {
    const auto ready = [&rel] {
        const std::scoped_lock lock(Store().Gate);
        return Store().Ready.extract(rel);
    }();
    const Parsed parsed = ready ? ready.mapped() : Read(rel);
    if (parsed.Model) return parsed.Model;
    Store().Damaged.insert(rel);
    throw InvalidDataException(parsed.Error);
}

void CarBuilder::ReadModels(const std::vector<std::string>& files, const std::string& body,
                            const std::string& fullBody) {
    const auto read = [](const std::string& rel) -> ModelRef {
        {
            const std::scoped_lock lock(Store().Gate);
            if (Store().Ready.contains(rel)) return nullptr;
        }
        const Parsed parsed = Read(rel);
        const std::scoped_lock lock(Store().Gate);
        return Store().Ready.try_emplace(rel, parsed).first->second.Model;
    };
    for (const std::string& rel : files)
        if (const auto model = read(rel); model && rel == body && model->Mounts.empty() && fullBody != body)
            read(fullBody);
}

}  // namespace Velmora::World
