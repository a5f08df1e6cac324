// Materials and textures that the tiles of a city share. Each one is made when the first surface needs it,
// and destroyed when the last one releases it. Textures are loaded on worker threads: a material is shown
// without them until they are ready. Use it on the main thread only.
#pragma once

#include <future>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "platform/assets/Material.h"
#include "platform/assets/Texture.h"

namespace Velmora::World {

class TileMaterials {
  public:
    using MaterialAsset = Platform::Asset<Platform::Material>;
    // Everything in which the materials of surfaces differ. Surfaces with equal keys share one material.
    struct MaterialKey {
        std::string Texture, LightMap;
        bool IsCutOut = false;  // has fully transparent parts; such materials ignore the light map
        bool IsSign = false;    // shines at night
        auto operator<=>(const MaterialKey&) const = default;
    };

    // Returns the material for a key, and makes it if necessary.
    MaterialAsset UseMaterial(MaterialKey key);
    // Call this once for each call of UseMaterial. The last call destroys the material.
    void ReleaseMaterial(MaterialKey key);
    // Sets a texture in a property of the material: immediately if it has been loaded, otherwise later.
    void UseTexture(const std::string& name, const MaterialAsset& material, Platform::Property property);
    // Call this once for each call of UseTexture. The last call destroys the texture.
    void ReleaseTexture(const std::string& name);

    // Passes textures that workers have read on to the materials that wait for them, until the time is up.
    void FinishTextures(float budgetMs);
    // Whether textures are being loaded. Those that the disk could not read do not count, even while they are
    // loaded again.
    bool IsLoading() const;

    std::size_t MaterialCount() const { return _materials.size(); }
    // The number of textures that have been loaded, are missing or are damaged.
    std::size_t TextureCount() const;

  private:
    struct SharedMaterial {
        MaterialAsset Material;
        int Uses = 0;
    };
    struct SharedTexture {
        int Uses = 0;
        bool IsKnown = false;   // has been loaded, or is missing or damaged: then Texture is nullptr
        bool IsUnread = false;  // the disk could not read it; LoadUnreadAgain loads it later
        Platform::Asset<Platform::Texture2D> Texture;
        // Materials that get the texture when it has been loaded, and the property in which they need it.
        std::vector<std::pair<Platform::Ref<Platform::Material>, Platform::Property>> Waiting;
    };
    // A texture that workers have to read.
    struct Load {
        std::string Name;
        std::future<std::shared_ptr<Platform::Texture2D>> Reading;
        bool IsRepeated = false;  // the disk could not read the texture before
    };

    void StartLoads();  // lets workers read the next textures of _queue
    // Sets the texture that a worker has read in the materials that wait for it. If the disk could not read
    // it, they continue to wait until LoadUnreadAgain has loaded it.
    void FinishLoading(Load load);
    void LoadUnreadAgain();  // as soon as the disk can read one of the unread textures

    std::map<MaterialKey, SharedMaterial> _materials;
    std::map<std::string, SharedTexture> _textures;
    std::vector<Load> _queue;         // textures that workers will read later
    std::vector<Load> _loads;         // textures that workers are reading now
    std::future<bool> _canReadAgain;  // finds out whether the disk can read one of the unread textures
    double _nextQuestionAt = 0;       // when to ask that again, as Perf::T
};

}  // namespace Velmora::World
