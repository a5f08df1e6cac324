// Compressed textures (".kqt"), which the graphics chip can use without decoding. The game data has them next
// to the PNG files with the same content. The app uses them if the device supports them, and only for the
// surfaces, trees and props of the city. Unlike in PNG files, the pixels begin with the bottom row.
#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string>

#include "platform/assets/Texture.h"

namespace Velmora::World {

class Kqt {
  public:
    using TextureAsset = Platform::Asset<Platform::Texture2D>;

    // Whether the device can use such textures. The start word "-nokqt" turns them off.
    static bool Supported();
    // Returns the path of the compressed file for a PNG file, or no value if there is none or the device
    // cannot use it.
    static std::optional<std::string> For(const std::string& relPng);
    // Makes a texture from the bytes of a ".kqt" file, or returns nullptr if they are damaged. Any thread may
    // call Read. Make is for the main thread only.
    static std::shared_ptr<Platform::Texture2D> Read(std::span<const std::uint8_t> bytes);
    static TextureAsset Make(std::span<const std::uint8_t> bytes);
    // Returns the texture of a PNG file, made from the compressed file if possible. It is loaded only once.
    // Main thread only.
    static TextureAsset Png(const std::string& relPng);
    // Reads the file of a texture, so that Png need not. Call it on a worker thread.
    static void Fetch(const std::string& relPng);

    static constexpr std::size_t HeaderSize = 13;  // the pixels follow after this number of bytes
    // Returns the size and format of the texture in a ".kqt" file. `bytes` must be the whole file. Returns no
    // value if the file is damaged.
    static std::optional<Platform::Texture::Shape> ReadHeader(std::span<const std::uint8_t> bytes);
};

}  // namespace Velmora::World
