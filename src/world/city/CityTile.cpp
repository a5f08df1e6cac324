#include "world/city/CityTile.h"

#include "platform/drawing/MeshRenderer.h"

namespace Velmora::World {

using namespace Platform;

CityTile::CityTile(std::string name, const Ref<SceneObject>& city, TileMaterials& materials)
    : Name(std::move(name)), Root(SceneObject::Create(Name, city)), Materials(materials) {}

CityTile::~CityTile() {
    if (Root) {
        for (const auto& shown : Root->GetAll<MeshRenderer>()) Destroy(shown->Shape);
        for (const auto& solid : Root->GetAll<MeshCollider>()) Destroy(solid->Shape);
    }
    for (const auto& thing : Own) Destroy(thing);
    for (const auto& look : Looks) Materials.Release(look);
    for (const auto& light : Lights) Materials.ReleaseTexture(light);
    Destroy(Root);
}

}  // namespace Velmora::World
