#include "scenes/SlicedTexture.h"

#include <algorithm>
#include <map>

#include "base/Errors.h"
#include "base/Forever.h"
#include "base/Numbers.h"
#include "base/Text.h"
#include "data/GameData.h"

namespace Velmora::World {

using namespace Platform;

// What the text beside a picture says.
static int SlicesIn(const std::string& path) {
    constexpr int most = 4096;
    try {
        if (!GameData::Exists(path)) return 1;
        const ByteBuffer text = GameData::Bytes(path);
        const auto count = ToNumber<int>({reinterpret_cast<const char*>(text.data()), text.size()});
        return std::clamp(count.value_or(1), 1, most);
    } catch (const IoException&) {
        return 1;
    }
}

const SlicedTexture& SlicedTexture::Of(std::string_view name) {
    static const SlicedTexture none;
    static auto& textures = Forever<std::map<std::string, SlicedTexture, LessIgnoringCase>>();
    if (name.empty()) return none;
    if (const auto known = textures.find(name); known != textures.end()) return known->second;
    SlicedTexture found;
    for (const char* folder : {"effect/relement/", "effect/"}) {
        const std::string path = folder + ToLower(name);
        found.Texture = GameData::Png(path + ".png");
        if (!found.Texture) continue;
        found.Texture->Wrap = WrapMode::Clamp;
        found.Texture->Filter = FilterMode::Bilinear;
        found.Depth = SlicesIn(path + ".vol");
        break;
    }
    return textures.emplace(name, found).first->second;
}

}  // namespace Velmora::World
