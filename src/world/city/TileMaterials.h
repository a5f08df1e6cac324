// Materials and textures that city tiles share: each is made for the first surface that needs it and goes
// with the last one. Textures come later than their materials. For the main thread.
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
    struct Look {
        std::string Texture, Light;
        bool Cut = false;   // cut out; needs no light map
        bool Sign = false;  // shines at night
        auto operator<=>(const Look&) const = default;
    };

    // Each use is to be released once.
    MaterialAsset Use(Look look);
    void Release(Look look);
    // Sets a texture now, or once it is there.
    void UseTexture(const std::string& name, const MaterialAsset& material, Platform::Property property);
    void ReleaseTexture(const std::string& name);

    // Takes what has been loaded, until the time is over.
    void FinishTextures(float budgetMs);
    bool IsLoading() const { return !_loads.empty(); }

    std::size_t MaterialCount() const { return _materials.size(); }
    std::size_t TextureCount() const;  // missing ones included

  private:
    struct Shared {
        MaterialAsset Made;
        int Uses = 0;
    };
    struct Texture {
        int Uses = 0;
        bool IsKnown = false;  // here, or missing for good
        bool IsLoading = false;
        Platform::Asset<Platform::Texture2D> Picture;
        std::vector<std::pair<Platform::Ref<Platform::Material>, Platform::Property>> Waiting;
    };
    // Ready for the graphics chip, or out of a PNG file, with its smaller levels.
    using File = std::variant<ByteBuffer, std::shared_ptr<Platform::Texture2D>>;
    struct Load {
        std::string Name;
        bool IsPng;
        std::future<File> Work;
    };

    void Start(const std::string& name, bool isPng);
    void Finish(Load& load);
    static bool HasFile(const std::string& file);

    std::map<Look, Shared> _materials;
    std::map<std::string, Texture> _textures;
    std::vector<Load> _loads;
};

}  // namespace Velmora::World
