// The files that are packaged with the app. They are found by their path without the extension:
// "Materials/Sky" for Materials/Sky.shader. Functions return nothing if there is no such file. Main thread
// only.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/Bytes.h"
#include "platform/core/Thing.h"

namespace Velmora::Platform {

// Reads the packaged files. This class reads them from App::ResourceFolder. On a phone, the package is not a
// folder, so the phone's native app derives its own class (Resources::SetFiles). If the package cannot be
// read for the moment, both functions must throw an IoException; the app then tries again.
class PackagedFiles {
  public:
    virtual ~PackagedFiles() = default;
    virtual std::vector<std::string> List();  // the paths of all files, such as "Materials/Sky.shader"
    virtual ByteBuffer Read(const std::string& path);
};

class Resources {
  public:
    // For the native app of a phone. Call it before any other function of this class.
    static void SetFiles(std::unique_ptr<PackagedFiles> files);

    static std::optional<std::string> Text(std::string_view name);
    static std::optional<ByteBuffer> Bytes(std::string_view name);
    // The sorted names of all files in the folder and its subfolders.
    static std::vector<std::string> NamesBelow(std::string_view folder);

    // Loads a texture, material, shader, font, sound or video. Further calls return the same asset until it
    // is destroyed.
    template <class T> static Asset<T> Load(std::string_view name) {
        if (Asset<T> kept = Kept(name).As<T>()) return kept;
        const auto bytes = Bytes(name);
        if (!bytes) return {};
        Asset<T> loaded = T::FromPackage(std::string(name), *bytes);
        Keep(name, loaded);
        return loaded;
    }

    // ---- For tests

    // Replaces or adds a packaged file.
    static void Put(std::string_view name, std::string_view bytes);
    static void Put(std::string_view name, const Asset<AssetThing>& asset) { Keep(name, asset); }
    static void Remove(std::string_view name);
    // Undoes all changes by Put and Remove.
    static void Restore();

  private:
    static Asset<AssetThing> Kept(std::string_view name);
    static void Keep(std::string_view name, const Asset<AssetThing>& asset);
};

}  // namespace Velmora::Platform
