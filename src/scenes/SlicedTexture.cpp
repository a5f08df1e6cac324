#include "scenes/SlicedTexture.h"

#include <algorithm>
#include <map>
#include <optional>

#include "base/Forever.h"
#include "base/Numbers.h"
#include "base/ReadOnce.h"
#include "base/Text.h"
#include "data/GameData.h"

namespace Velmora::World {

using namespace Platform;

static constexpr const char* folders[] = {"effect/relement/", "effect/"};

// Returns the number in a texture's ".vol" file, which is the number of its slices, or 1 if there is no such
// file. Returns no value if the disk cannot read the file right now. Any thread may call this.
static std::optional<int> SlicesIn(const std::string& path) {
    static auto& known = Forever<ReadOnce<std::optional<int>>>();
    const auto read = [&path] {
        constexpr int most = 4096;
        if (!GameData::Exists(path)) return 1;
        const ByteBuffer text = GameData::Bytes(path);
        const auto count = ToNumber<int>({reinterpret_cast<const char*>(text.data()), text.size()});
        return std::clamp(count.value_or(1), 1, most);
    };
    return known.Get(path, read);
}

const SlicedTexture& SlicedTexture::Load(std::string_view name) {
    struct Entry {
        SlicedTexture Found;
        bool IsFinal = false;  // if not, the next call searches again, because the disk could not read a file
    };
    static auto& textures = Forever<std::map<std::string, Entry, LessIgnoringCase>>();
    static const SlicedTexture none;
    if (name.empty()) return none;
    const auto known = textures.find(name);
    Entry& entry = known != textures.end() ? known->second : textures[std::string(name)];
    if (entry.IsFinal) return entry.Found;
    entry = {.IsFinal = true};
    for (const char* folder : folders) {
        const std::string path = folder + ToLower(name);
        const auto texture = GameData::Png(path + ".png");
        if (!texture) {
            entry.IsFinal &= GameData::Textures().contains(path + ".png");
            continue;
        }
        texture->Wrap = WrapMode::Clamp;
        texture->Filter = FilterMode::Bilinear;
        const auto slices = SlicesIn(path + ".vol");
        entry.IsFinal &= slices.has_value();
        entry.Found = {texture, slices.value_or(1)};
        break;
    }
    return entry.Found;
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
