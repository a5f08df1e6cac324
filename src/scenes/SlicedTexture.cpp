#include "scenes/SlicedTexture.h"

#include <algorithm>

#include "base/Forever.h"
#include "base/Numbers.h"
#include "base/ReadOnce.h"
#include "base/Text.h"
#include "data/GameData.h"

namespace Velmora::World {

using namespace Platform;

static constexpr const char* folders[] = {"effect/relement/", "effect/"};

// What the text beside a picture says. Any thread may ask.
static int SlicesIn(const std::string& path) {
    static auto& known = Forever<ReadOnce<int>>();
    const auto read = [&path] {
        constexpr int most = 4096;
        if (!GameData::Exists(path)) return 1;
        const ByteBuffer text = GameData::Bytes(path);
        const auto count = ToNumber<int>({reinterpret_cast<const char*>(text.data()), text.size()});
        return std::clamp(count.value_or(1), 1, most);
    };
    return known.Get(path, read, 1);
}

const SlicedTexture& SlicedTexture::Of(std::string_view name) {
    static const SlicedTexture none;
    static auto& textures = Forever<ReadOnce<SlicedTexture, LessIgnoringCase>>("effect texture ");
    if (name.empty()) return none;
    return textures.Get(name, [name] {
        for (const char* folder : folders) {
            const std::string path = folder + ToLower(name);
            const auto texture = GameData::PngOrThrow(path + ".png");
            if (!texture) continue;
            texture->Wrap = WrapMode::Clamp;
            texture->Filter = FilterMode::Bilinear;
            return SlicedTexture{texture, SlicesIn(path + ".vol")};
        }
        return SlicedTexture();
    });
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
