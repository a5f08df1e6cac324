// What is packaged with the app: by name, without the ending of the file; none when there is no such thing.
// For the main thread.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/Bytes.h"
#include "platform/core/Thing.h"

namespace Velmora::Platform {

// The files of the package. These are a computer's, below App::ResourceFolder; a phone, whose packages are no
// folders, has its own.
class PackagedFiles {
  public:
    virtual ~PackagedFiles() = default;
    virtual std::vector<std::string> List();  // their paths, with "/" between the parts and with endings
    virtual ByteBuffer Read(const std::string& path);
};

class Resources {
  public:
    // For a phone's shell, before anything is asked for.
    static void SetFiles(std::unique_ptr<PackagedFiles> files);

    static std::optional<std::string> Text(std::string_view name);
    static std::optional<ByteBuffer> Bytes(std::string_view name);
    // Names of all that lie below the folder, sorted.
    static std::vector<std::string> NamesBelow(std::string_view folder);

    // A picture, material, shader, font, sound or video. The same one every time, until it is destroyed.
    template <class T> static Asset<T> Load(std::string_view name) {
        if (Asset<T> kept = Kept(name).As<T>()) return kept;
        const auto bytes = Bytes(name);
        if (!bytes) return {};
        Asset<T> loaded = T::FromPackage(std::string(name), *bytes);
        Keep(name, loaded);
        return loaded;
    }

    // ---- For tests

    // In place of a packaged file, or one more.
    static void Put(std::string_view name, std::string_view bytes);
    static void Put(std::string_view name, const Asset<AssetThing>& asset) { Keep(name, asset); }
    // As if it had never been packaged.
    static void Remove(std::string_view name);
    // Everything as it was packaged.
    static void Restore();

  private:
    static Asset<AssetThing> Kept(std::string_view name);
    static void Keep(std::string_view name, const Asset<AssetThing>& asset);
};

}  // namespace Velmora::Platform
