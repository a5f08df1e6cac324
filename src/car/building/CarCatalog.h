// The cars that have a model in the game data. Any thread may ask for them, best before the first frame does;
// the main thread alone copies.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/scene/SceneObject.h"

namespace Velmora::World {

class CarCatalog {
  public:
    struct Entry {
        int Id = 0, Class = 0;
        std::string Folder, Name;  // the folder below "cars/"
    };

    static const std::vector<Entry>& All();
    static const Entry* ById(int carId);          // the first one, or none
    static int IndexOf(std::string_view folder);  // -1 for an unknown one

    // A painted copy of the car in full detail. Each folder and colour is built once, for which
    // CarBuilder::Prepare(folder, 0, {}, 0) reads its files; none where that failed.
    static Platform::Ref<Platform::SceneObject> Clone(const std::string& folder,
                                                      const Platform::Colour& paint,
                                                      const Platform::Ref<Platform::SceneObject>& parent);
};

}  // namespace Velmora::World
