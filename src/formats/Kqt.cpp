#include "formats/Kqt.h"

#include <fmt/format.h>

#include <algorithm>
#include <bit>
#include <map>
#include <memory>
#include <mutex>
#include <string_view>
#include <utility>

#include "base/ByteReader.h"
#include "base/Forever.h"
#include "base/Log.h"
#include "data/GameData.h"
#include "data/StartWords.h"
#include "formats/ReadOrNothing.h"
#include "platform/device/Device.h"

namespace Velmora::World {

using Platform::Texture;
using Platform::Texture2D;
using Platform::TextureFormat;

bool Kqt::Supported() {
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
    if (path.ends_with(ending)) path.replace(path.size() - ending.size(), ending.size(), ".kqt");
    return GameData::Exists(path) ? std::optional(path) : std::nullopt;
}

// The head alone, whatever follows it.
static std::optional<Texture::Shape> ReadHead(std::span<const std::uint8_t> bytes) {
    constexpr std::string_view magic = "KQT1";
    if (bytes.size() < Kqt::HeadSize || !std::ranges::equal(bytes.first(magic.size()), magic)) return {};
    ByteReader in(bytes.subspan(magic.size()));
    const int width = in.U16(), height = in.U16(), format = in.I32();
    const bool isAstc = format >= int(TextureFormat::Astc4x4) && format <= int(TextureFormat::Astc12x12);
    const Texture::Shape shape{
        .Width = width, .Height = height, .Format = TextureFormat(format), .Levels = in.U8()};
    const int mostLevels = std::bit_width(static_cast<unsigned>(std::max(width, height)));
    if (!isAstc || width == 0 || height == 0 || shape.Levels == 0 || shape.Levels > mostLevels) return {};
    return shape;
}

std::optional<Texture::Shape> Kqt::Head(std::span<const std::uint8_t> bytes) {
    const auto shape = ReadHead(bytes);
    return shape && shape->BytesPerLayer() == bytes.size() - HeadSize ? shape : std::nullopt;
}

// ---- Textures

namespace {

using Picture = std::shared_ptr<Texture2D>;

Picture Repeated(Picture picture) {
    picture->Wrap = Platform::WrapMode::Repeat;
    picture->Filter = Platform::FilterMode::Trilinear;
    picture->Anisotropy = 4;
    return picture;
}

Picture Read(std::span<const std::uint8_t> bytes) {
    const auto shape = ReadHead(bytes);
    if (!shape) return nullptr;
    const auto pixels = bytes.subspan(Kqt::HeadSize);
    if (pixels.size() != shape->BytesPerLayer()) {
        Log::Warning(fmt::format("kqt: size {} of {}", pixels.size(), shape->BytesPerLayer()));
        return nullptr;
    }
    const auto texture = std::make_shared<Texture2D>(*shape);
    texture->SetBytes(pixels);
    texture->UploadAsIs();
    texture->DropPixels();
    return Repeated(texture);
}

// From either file.
Picture ReadFile(const std::string& relPng) {
    if (const auto path = Kqt::For(relPng)) return Read(GameData::Bytes(*path));
    if (!GameData::Exists(relPng)) return nullptr;
    const auto texture = std::make_shared<Texture2D>(1, 1);
    return texture->Fill(GameData::Bytes(relPng)) ? Repeated(texture) : nullptr;
}

// What workers have read, until Png takes it; empty from then on.
struct FetchedPictures {
    std::mutex Gate;
    std::map<std::string, Picture> ByPng;
};
FetchedPictures& Fetched() {
    static auto& pictures = Forever<FetchedPictures>();
    return pictures;
}

}  // namespace

Kqt::TextureAsset Kqt::Make(std::span<const std::uint8_t> bytes) {
    Platform::MainThread::Check();
    return TextureAsset(Read(bytes));
}

void Kqt::Fetch(const std::string& relPng) {
    {
        const std::scoped_lock lock(Fetched().Gate);
        if (Fetched().ByPng.contains(relPng)) return;
    }
    auto picture = ReadOrNothing(relPng, [&] { return ReadFile(relPng); });
    const std::scoped_lock lock(Fetched().Gate);
    Fetched().ByPng.try_emplace(relPng, std::move(picture));
}

static Kqt::TextureAsset TakeFetched(const std::string& relPng) {
    const std::scoped_lock lock(Fetched().Gate);
    return Kqt::TextureAsset(std::exchange(Fetched().ByPng[relPng], nullptr));
}

Kqt::TextureAsset Kqt::Png(const std::string& relPng) {
    static auto& cache = Forever<std::map<std::string, TextureAsset>>();
    const auto path = For(relPng);
    const TextureAsset fetched = TakeFetched(relPng);
    if (!path) {
        if (fetched) GameData::Textures().try_emplace(relPng, fetched);
        return GameData::Png(relPng);
    }
    if (const auto known = cache.find(*path); known != cache.end() && known->second) return known->second;
    const TextureAsset texture = fetched ? fetched : Make(GameData::Bytes(*path));
    if (texture) texture->Again = [path = *path] { return Make(GameData::Bytes(path)); };
    return cache[*path] = texture ? texture : GameData::Png(relPng);
}

}  // namespace Velmora::World
