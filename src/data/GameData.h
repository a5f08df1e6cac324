// The way to the game data and the start words, for every other library.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "base/Bytes.h"
#include "data/store/DataStream.h"
#include "platform/assets/Texture.h"
#include "platform/core/Math.h"

namespace Velmora::World {

// Paths are relative to the data root, with "/" between the parts, and compared exactly. A file of the pack
// store comes before a loose one. Any thread may ask.
class GameData {
  public:
    static std::string Root();
    static void SetRoot(std::string root);
    static std::string Path(std::string_view path);

    static bool Exists(std::string_view path);
    // Both throw an IoException for a file that is not there.
    static ByteBuffer Bytes(std::string_view path);
    static DataStream Open(std::string_view path);
    // Decoded; empty for a file that is not there.
    static std::string Text(std::string_view path);

    // Whether the base data is there.
    static bool Ready();

    // The program's path, then the words of the packaged text "config". They stay as they are until the next
    // ReloadArgs. Before the main thread has asked, other threads get the program's path alone.
    static std::vector<std::string> Args();
    static std::vector<std::string> StoreArgs();
    static void ReloadArgs();
    // Sources of start words that were there and not read.
    static std::vector<std::string> StoreIgnored();
    static void SetStoreIgnored(std::vector<std::string> sources);

    // On a worker, ahead of Png: reads and decodes the file, so that no frame waits for that.
    static void FetchPng(const std::string& path);

    // ---- For the main thread

    // The texture of a PNG file, none for a file that is missing or damaged. Both answers are kept for good.
    // One that the disk refuses has none until the disk gives it.
    static Platform::Asset<Platform::Texture2D> Png(const std::string& path, bool isLinear = false);
    // The same, but throws an IoException for one that the disk refuses.
    static Platform::Asset<Platform::Texture2D> PngOrThrow(const std::string& path);
    // All answers that are kept.
    using TextureMap = std::unordered_map<std::string, Platform::Asset<Platform::Texture2D>>;
    static TextureMap& Textures();
    // A picture of the user interface by its name, in its finest size; UiScale tells how much finer that is.
    static Platform::Asset<Platform::Texture2D> UiPng(const std::string& name);
    static float UiScale(const Platform::Asset<Platform::Texture2D>& texture);

    // ---- Game space has z up, engine space y

    static Platform::Vec3 ToEngine(const Platform::Vec3& p) { return {p.X, p.Z, p.Y}; }
    static Platform::Vec3 ToEngine(float x, float y, float z) { return {x, z, y}; }
    static Platform::Vec3 ToGame(const Platform::Vec3& p) { return {p.X, p.Z, p.Y}; }
};

}  // namespace Velmora::World
