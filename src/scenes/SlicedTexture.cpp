#include "scenes/SlicedTexture.h"

#include <algorithm>
#include <map>

#include "base/Errors.h"
#include "base/Forever.h"
#include "base/MadeOnce.h"
#include "base/Numbers.h"
#include "base/Text.h"
#include "data/GameData.h"

namespace Velmora::World {

using namespace Platform;

static constexpr const char* folders[] = {"effect/relement/", "effect/"};

// What the text beside a picture says. Any thread may ask.
static int SlicesIn(const std::string& path) {
    static auto& known = Forever<MadeOnce<int>>();
    return known.Get(path, [&path] {
        constexpr int most = 4096;
        try {
            if (!GameData::Exists(path)) return 1;
            const ByteBuffer text = GameData::Bytes(path);
            const auto count = ToNumber<int>({reinterpret_cast<const char*>(text.data()), text.size()});
            return std::clamp(count.value_or(1), 1, most);
        } catch (const IoException&) {
            return 1;
        }
    });
}

const SlicedTexture& SlicedTexture::Of(std::string_view name) {
    static const SlicedTexture none;
    static auto& textures = Forever<std::map<std::string, SlicedTexture, LessIgnoringCase>>();
    if (name.empty()) return none;
    if (const auto known = textures.find(name); known != textures.end()) return known->second;
    SlicedTexture found;
    for (const char* folder : folders) {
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

void SlicedTexture::Fetch(std::string_view name) {
    if (name.empty()) return;
    for (const char* folder : folders) {
        const std::string path = folder + ToLower(name);
        GameData::FetchPng(path + ".png");
        if (!GameData::Exists(path + ".png")) continue;
        SlicesIn(path + ".vol");
        return;
    }
}

}  // namespace Velmora::World
