/*
 * Creates a tile's root object, and gives up everything the tile holds when it is destroyed.
 */
#include "world/city/CityTile.h"

#include "platform/drawing/MeshRenderer.h"

namespace Velmora::World {

using namespace Platform;

// Root uses the member Name, which is declared first and thus already set.
CityTile::CityTile(std::string name, const Ref<SceneObject>& city, TileMaterials& materials)
    : Name(std::move(name)), Root(SceneObject::Create(Name, city)), Materials(materials) {}

CityTile::~CityTile() {
    if (Root) {
        for (const auto& renderer : Root->GetAll<MeshRenderer>()) Destroy(renderer->Shape);
        for (const auto& collider : Root->GetAll<MeshCollider>()) Destroy(collider->Shape);
    }
    for (const auto& asset : OwnAssets) Destroy(asset);
    for (const auto& key : UsedMaterials) Materials.ReleaseMaterial(key);
    for (const auto& texture : UsedTextures) Materials.ReleaseTexture(texture);
    // This comes last, because the loops above find the meshes through Root.
    Destroy(Root);
}

}  // namespace Velmora::World
