#include "car/building/CarCatalog.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/Forever.h"
#include "base/Log.h"
#include "car/building/CarBuilder.h"
#include "car/tables/TextTable.h"
#include "data/GameData.h"

namespace Velmora::World {

using namespace Platform;

namespace {

std::vector<CarCatalog::Entry> Load() {
    std::vector<CarCatalog::Entry> entries;
    ForEachRow("cars.txt", '\t', [&](const Fields& row) {
        const auto id = ToNumber<int>(row[0]);
        if (row.size() < 3 || !id) return;
        const std::string body = fmt::format("cars/{}/body_", row[1]);
        if (!GameData::Exists(body + "0.0m") && !GameData::Exists(body + "2.0m")) return;
        const int carClass = row.size() > 3 ? ToNumber<int>(row[3]).value_or(0) : 0;
        entries.push_back({*id, carClass, std::string(row[1]), std::string(row[2])});
    });
    if (GameData::Exists("cars.txt")) Log::Info(fmt::format("cars: {} with a model", entries.size()));
    return entries;
}

}  // namespace

const std::vector<CarCatalog::Entry>& CarCatalog::All() {
    static auto& all = Forever<ReadOnce<std::vector<Entry>>>("cars: ");
    return all.Get("cars.txt", Load);
}

// All() returns an empty list until the disk can read "cars.txt", and another list afterwards. Each search
// therefore calls it only once.

const CarCatalog::Entry* CarCatalog::ById(int carId) {
    const auto& cars = All();
    const auto found = std::ranges::find(cars, carId, &Entry::Id);
    return found == cars.end() ? nullptr : &*found;
}

int CarCatalog::IndexOf(std::string_view folder) {
    const auto& cars = All();
    const auto found = std::ranges::find(cars, folder, &Entry::Folder);
    return found == cars.end() ? -1 : static_cast<int>(found - cars.begin());
}

Ref<SceneObject> CarCatalog::Clone(const std::string& folder, const Colour& paint,
                                   const Ref<SceneObject>& parent) {
    // Hidden cars, by folder and colour.
    static auto& prototypes = Forever<std::map<std::string, ReadOnce<Ref<SceneObject>>>>();
    const Colour32 rgb = ToBytes(paint);
    const std::string key = fmt::format("{}/{:02X}{:02X}{:02X}", folder, rgb.R, rgb.G, rgb.B);
    const Ref<SceneObject> prototype = prototypes.try_emplace(key, "car ").first->second.Get(folder, [&] {
        try {
            const Ref<SceneObject> root = CarBuilder::Build(folder, paint, paint, 0).Root;
            root->SetActive(false);
            root->SurviveLoads();
            return root;
        } catch (const IoException& error) {
            // If the body's file exists, the disk could not read it just now, and ReadOnce tries again later.
            // Otherwise there is no such car, which an InvalidDataException tells ReadOnce to remember.
            if (CarBuilder::ModelFile("cars/" + folder, "body", 0)) throw;
            throw InvalidDataException(error.what());
        }
    });
    const bool wasDestroyed = !prototype && prototype.Id() != 0;
    if (wasDestroyed) {
        prototypes.erase(key);
        return Clone(folder, paint, parent);
    }
    if (!prototype) return {};
    const Ref<SceneObject> copy = prototype->Copy(parent);
    copy->SetActive(true);
    return copy;
}

}  // namespace Velmora::World
