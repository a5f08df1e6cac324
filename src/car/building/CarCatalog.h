// The list of the cars in cars.txt that have a model in the game data. Clone makes such a car in any colour.
// Any thread may read the list. The first call reads files, so it is better made on a worker thread.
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
        std::string Folder;  // the car's folder below "cars/"
        std::string Name;
    };

    static const std::vector<Entry>& All();
    static const Entry* ById(int carId);  // Returns the first car with this id, or nullptr.
    // Returns the index of the car in All(), or -1 for an unknown folder.
    static int IndexOf(std::string_view folder);

    // Returns a copy of the car in full detail and in this colour, or null if the car cannot be built. Each
    // car is built only once for each colour, as a hidden object that is then copied;
    // CarBuilder::Prepare(folder, 0, {}, 0) prepares that. If the hidden object was destroyed, the car is
    // built again. Main thread only.
    //
    // The hidden objects stay in memory until the app ends. So use this for cars with a few colours, such as
    // traffic, and CarLook::Build for the cars of players, who choose any colour.
    static Platform::Ref<Platform::SceneObject> Clone(const std::string& folder,
                                                      const Platform::Colour& paint,
                                                      const Platform::Ref<Platform::SceneObject>& parent);
};

}  // namespace Velmora::World
