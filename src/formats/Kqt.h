// Textures that stand ready for the graphics chip beside the PNG files of the game data, for devices that can
// use them.
#pragma once

#include <optional>
#include <span>
#include <string>

#include "platform/assets/Texture.h"

namespace Velmora::World {

class Kqt {
  public:
    using TextureAsset = Platform::Asset<Platform::Texture2D>;

    // Decided once, on the main thread.
    static bool Supported();
    // The file that stands for a PNG file, if it is there and can be used.
    static std::optional<std::string> For(const std::string& relPng);
    // None for what is no such file.
    static TextureAsset Make(std::span<const std::uint8_t> bytes);
    // From either file; kept for good, unless the disk does not give it.
    static TextureAsset Png(const std::string& relPng);
    // On a worker, ahead of Png: it reads the file, so that no frame waits for that.
    static void Fetch(const std::string& relPng);

    // What a whole file says of itself: none for a damaged one, or one that cannot be a layer of a texture
    // array.
    static constexpr std::size_t HeaderSize = 13;
    static std::optional<Platform::Texture::Shape> ReadHeader(std::span<const std::uint8_t> bytes);
};

}  // namespace Velmora::World
