// Materials and textures that the tiles of a city share. Each one is made when the first surface needs it,
// and destroyed when the last one releases it. Textures are loaded on worker threads: a material is shown
// without them until they are ready. Use it on the main thread only.
#pragma once

#include <future>
#include <map>
#include <memory>
#include <string>
#include <tuple>
#include <variant>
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
    bool IsLoading() const { return !_loads.empty(); }

    std::size_t MaterialCount() const { return _materials.size(); }
    // The number of textures that have been loaded or cannot be loaded.
    std::size_t TextureCount() const;

  private:
    struct SharedMaterial {
        MaterialAsset Material;
        int Uses = 0;
    };
    struct SharedTexture {
        int Uses = 0;
        bool IsKnown = false;  // has been loaded, or cannot be loaded: then Texture is nullptr
        bool IsLoading = false;
        Platform::Asset<Platform::Texture2D> Texture;
        // Materials that get the texture when it has been loaded, and the property in which they need it.
        std::vector<std::pair<Platform::Ref<Platform::Material>, Platform::Property>> Waiting;
    };
    // The content of a ".kqt" file, or a decoded PNG file with its mip levels.
    using File = std::variant<ByteBuffer, std::shared_ptr<Platform::Texture2D>>;
    struct Load {
        std::string Name;
        bool IsPng;
        std::future<File> Reading;
    };

    // Lets a worker read the texture, if it has a file.
    void StartLoading(const std::string& name);
    // Lets a worker read the ".kqt" or the PNG file of a texture.
    void StartLoading(const std::string& name, bool isPng);
    // Makes the texture from the file that a worker has read, and sets it in the materials that wait for it.
    void FinishLoading(Load& load);
    // Whether there is a texture file with this name, such as "road.png".
    static bool HasFile(const std::string& file);

    std::map<MaterialKey, SharedMaterial> _materials;
    std::map<std::string, SharedTexture> _textures;
    std::vector<Load> _loads;
    std::vector<std::string> _unread;  // textures that the disk could not read, but may be able to read later
    double _readAgainAt = 0;           // when to load them again, as Perf::T
};

}  // namespace Velmora::World
