// The scene objects of one city tile, and the meshes, materials and textures that only this tile uses. The
// destructor destroys them, and releases the materials and textures that the tile shares with others.
#pragma once

#include <string>
#include <vector>

#include "platform/assets/Mesh.h"
#include "platform/scene/SceneObject.h"
#include "world/city/TileMaterials.h"

namespace Velmora::World {

struct CityTile {
    // `materials` must outlive the tile.
    CityTile(std::string name, const Platform::Ref<Platform::SceneObject>& city, TileMaterials& materials);
    ~CityTile();
    CityTile(const CityTile&) = delete;
    CityTile& operator=(const CityTile&) = delete;

    const std::string Name;  // such as "kr_1000_1000"
    const Platform::Ref<Platform::SceneObject> Root;
    TileMaterials& Materials;
    // What to release in Materials. Something that was used twice is in the list twice.
    std::vector<TileMaterials::MaterialKey> UsedMaterials;
    std::vector<std::string> UsedTextures;
    // Meshes, materials and textures that belong to this tile alone.
    std::vector<Platform::Asset<Platform::AssetThing>> OwnAssets;
};

}  // namespace Velmora::World
