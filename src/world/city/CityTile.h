// What stands in the scene for a tile of the city: its objects, and what it has of the materials that tiles
// share. All of it goes with it.
#pragma once

#include <string>
#include <vector>

#include "platform/assets/Mesh.h"
#include "platform/scene/SceneObject.h"
#include "world/city/TileMaterials.h"

namespace Velmora::World {

struct CityTile {
    CityTile(std::string name, const Platform::Ref<Platform::SceneObject>& city, TileMaterials& materials);
    ~CityTile();
    CityTile(const CityTile&) = delete;
    CityTile& operator=(const CityTile&) = delete;

    const std::string Name;
    const Platform::Ref<Platform::SceneObject> Root;
    TileMaterials& Materials;
    // One for each use.
    std::vector<TileMaterials::Look> Looks;
    std::vector<std::string> Lights;
    // Meshes, and what it shares with no other tile.
    std::vector<Platform::Asset<Platform::AssetThing>> Own;
};

}  // namespace Velmora::World
