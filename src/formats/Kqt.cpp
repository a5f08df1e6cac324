/*
 * Supplies map textures from ".kqt" files with ASTC data and falls back to the PNG where such a
 * file can't be used. Fetch and Png both ask For which file applies. Fetch prepares the texture
 * ahead under the path of that file; Png takes it from there or reads it itself, then keeps it for
 * later calls.
 */
#include "formats/Kqt.h"

#include <fmt/format.h>

#include <algorithm>
#include <bit>
#include <memory>
#include <string_view>

#include "base/ByteReader.h"
#include "base/Forever.h"
#include "base/Log.h"
#include "base/MadeAhead.h"
#include "base/ReadOnce.h"
#include "data/GameData.h"
#include "data/StartWords.h"
#include "platform/device/Device.h"

namespace Velmora::World {

using Platform::Texture;
using Platform::Texture2D;
using Platform::TextureFormat;

bool Kqt::Supported() {
    // Decided and logged once, at the first call; later calls return the same answer.
    static const bool isOn = [] {
        const bool on = !StartWords::Has("-nokqt") && Platform::Device::HasAstc;
        Log::Info(std::string("kqt: compressed map textures ") + (on ? "on" : "off (PNG)"));
        return on;
    }();
    return isOn;
}

std::optional<std::string> Kqt::For(const std::string& relPng) {
    constexpr std::string_view ending = ".png";
    if (!Supported()) return {};
    std::string path = relPng;
    // "a/b.png" becomes "a/b.kqt"; a path with another ending is looked up as it is.
    if (path.ends_with(ending)) path.replace(path.size() - ending.size(), ending.size(), ".kqt");
    return GameData::Exists(path) ? std::optional(path) : std::nullopt;
}

// Reads the header of a ".kqt" file without checking the length of the file.
static std::optional<Texture::Shape> ShapeInHeader(std::span<const std::uint8_t> bytes) {
    constexpr std::string_view magic = "KQT1";
    if (bytes.size() < Kqt::HeaderSize || !std::ranges::equal(bytes.first(magic.size()), magic)) return {};
    ByteReader in(bytes.subspan(magic.size()));
    const int width = in.U16();
    const int height = in.U16();
    const int format = in.I32();
    const bool isAstc = format >= int(TextureFormat::Astc4x4) && format <= int(TextureFormat::Astc12x12);
    // Initializers run in the order written, so the byte for Levels is read after the format. The
    // cast value is used only if isAstc holds.
    const Texture::Shape shape{
        .Width = width, .Height = height, .Format = TextureFormat(format), .Levels = in.U8()};
    // The longer side limits the levels: 256 allows 9, from 256 down to 1.
    const int mostLevels = std::bit_width(static_cast<unsigned>(std::max(width, height)));
    if (!isAstc || width == 0 || height == 0 || shape.Levels == 0 || shape.Levels > mostLevels) return {};
    return shape;
}

std::optional<Texture::Shape> Kqt::ReadHeader(std::span<const std::uint8_t> bytes) {
    const auto shape = ShapeInHeader(bytes);
    // The subtraction can't wrap, because a shape is returned only for at least HeaderSize bytes.
    // Both missing and surplus bytes fail.
    return shape && shape->BytesPerLayer() == bytes.size() - HeaderSize ? shape : std::nullopt;
}

// ---- Textures

namespace {

using TexturePointer = std::shared_ptr<Texture2D>;

// The textures that Kqt::Fetch has made and Kqt::Png has not used yet.
MadeAhead<TexturePointer>& Fetched() {
    static auto& textures = Forever<MadeAhead<TexturePointer>>();
    return textures;
}

}  // namespace

std::shared_ptr<Texture2D> Kqt::Read(std::span<const std::uint8_t> bytes) {
    const auto shape = ShapeInHeader(bytes);
    if (!shape) return nullptr;
    const auto pixels = bytes.subspan(HeaderSize);
    // Checked before a texture is created; unlike a bad header, a wrong length is logged.
    if (pixels.size() != shape->BytesPerLayer()) {
        Log::Warning(fmt::format("kqt: size {} of {}", pixels.size(), shape->BytesPerLayer()));
        return nullptr;
    }
    const auto texture = std::make_shared<Texture2D>(*shape);
    texture->SetBytes(pixels);
    texture->UploadAsIs();
    // Must follow the upload, which needs the pixels. Recreate in Png therefore reads the file
    // again.
    texture->DropPixels();
    texture->Wrap = Platform::WrapMode::Repeat;
    texture->Filter = Platform::FilterMode::Trilinear;
    texture->Anisotropy = 4;
    return texture;
}

Kqt::TextureAsset Kqt::Make(std::span<const std::uint8_t> bytes) {
    Platform::MainThread::Check();
    return TextureAsset(Read(bytes));
}

void Kqt::Fetch(const std::string& relPng) try {
    const auto path = For(relPng);
    if (!path) return GameData::FetchPng(relPng);
    // The key must be the same path that Png passes to TakeOrMake. The function refers to the
    // local path, so it must not be kept beyond this call.
    Fetched().Prepare(*path, [&path] { return Read(GameData::Bytes(*path)); });
} catch (const std::exception& error) {
    Log::Warning(relPng + ": " + error.what());
}

Kqt::TextureAsset Kqt::Png(const std::string& relPng) {
    static auto& known = Forever<ReadOnce<TextureAsset>>();
    const auto path = For(relPng);
    if (!path) return GameData::Png(relPng);
    const TextureAsset& texture = known.Get(*path, [&path] {
        const auto read = [&path] { return Read(GameData::Bytes(*path)); };
        const TextureAsset made(Fetched().TakeOrMake(*path, read));
        // Without this, the next line would dereference null for a file that Read rejects.
        if (!made) throw InvalidDataException("damaged");
        // Copies the path, since this function stays with the texture after the call ends. It uses
        // Read instead of Make, which checks for the main thread.
        made->Recreate = [path = *path] { return TextureAsset(Read(GameData::Bytes(path))); };
        made->IsRecreateThreadSafe = true;
        return made;
    });
    // An empty entry leads to the PNG of the same name.
    return texture ? texture : GameData::Png(relPng);
}

}  // namespace Velmora::World
