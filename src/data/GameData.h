// Access to the game data and to the start words, for the game logic and for all libraries that use this one.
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

// Reads files that are stored in packs or as loose files. If a file exists as both, the packed one is read.
// Paths are relative to the data root, have "/" between their parts, and are case-sensitive. Any thread may
// call these functions, except the texture functions, which say which thread they are for.
class GameData {
  public:
    // The data root, which is the folder of all loose files.
    static std::string Root();
    static void SetRoot(std::string root);
    // Where a loose file with this path is stored on the disk, whether it exists or not.
    static std::string Path(std::string_view path);

    // Whether the file exists. Also true if the disk cannot tell.
    static bool Exists(std::string_view path);
    // Reads a whole file. Throws an IoException if the file is missing or cannot be read.
    static ByteBuffer Bytes(std::string_view path);
    // Opens a file to read parts of it. Throws an IoException if the file is missing or cannot be opened.
    static DataStream Open(std::string_view path);
    // Reads a text file, which may be UTF-8 or UTF-16, and returns it as UTF-8. Returns an empty text if the
    // file is missing, and throws an IoException if it cannot be read.
    static std::string Text(std::string_view path);

    // Whether the game data has been downloaded: cars.txt and the files of the city exist. Throws an
    // IoException if the disk cannot tell right now.
    static bool Ready();

    // ---- Start words. To look for one of them, StartWords is easier to use.

    // The path of the program, followed by the start words. They are read only once. Until the main thread
    // has read them, other threads get only the path of the program.
    static std::vector<std::string> Args();
    // Reads the start words again, keeps them for Args, and returns them.
    static std::vector<std::string> StoreArgs();
    // Makes the next call of Args read the start words again.
    static void ReloadArgs();
    // Returns the start words that were found outside of the packaged file `config` and therefore ignored: an
    // entry such as "cmd -fxlog" for each option on the command line, and "config.txt (not read)" if that
    // file exists.
    static std::vector<std::string> StoreIgnored();
    // Replaces the list that StoreIgnored returns.
    static void SetStoreIgnored(std::vector<std::string> sources);

    // ---- Textures

    // Reads and decodes a PNG file in advance, so that Png can return its texture without delay. This does
    // not help calls of Png with isLinear. For worker threads.
    static void FetchPng(const std::string& path);

    // The remaining texture functions are for the main thread.

    // Returns the texture of a PNG file, or an empty asset if the file is missing or damaged. Both results
    // are kept until the app is restarted. If the disk cannot read the file for now, returns an empty asset,
    // and a later call tries again. `isLinear` means that the pixels are numbers instead of sRGB colours. It
    // only matters in the first call for a path.
    static Platform::Asset<Platform::Texture2D> Png(const std::string& path, bool isLinear = false);
    // Like Png, for textures that are only needed for a time, such as those of other players' cars. Of the
    // textures that nobody holds any more, only the last 100 are kept. Once Png has returned the same
    // texture, it stays.
    static Platform::Asset<Platform::Texture2D> TemporaryPng(const std::string& path);
    // Like Png, but throws an IoException if the file could not be read.
    static Platform::Asset<Platform::Texture2D> PngOrThrow(const std::string& path);
    using TextureMap = std::unordered_map<std::string, Platform::Asset<Platform::Texture2D>>;
    // The results that Png and TemporaryPng keep, by path. An empty asset means that the file is missing or
    // damaged.
    static TextureMap& Textures();
    // Returns the texture of a user interface image, such as "button": from the folder ui4x, which has images
    // with four times the resolution, or else from the folder ui.
    static Platform::Asset<Platform::Texture2D> UiPng(const std::string& name);
    // Returns 4 for a texture that UiPng found in ui4x, and 1 for any other.
    static float UiScale(const Platform::Asset<Platform::Texture2D>& texture);

    // ---- Conversion between game space, where z points up, and engine space, where y points up

    static Platform::Vec3 ToEngine(const Platform::Vec3& p) { return {p.X, p.Z, p.Y}; }
    static Platform::Vec3 ToEngine(float x, float y, float z) { return {x, z, y}; }
    static Platform::Vec3 ToGame(const Platform::Vec3& p) { return {p.X, p.Z, p.Y}; }
};

}  // namespace Velmora::World
