/*
 * Turns a PNG file into plain RGBA bytes through PlainPng, with one function that lets exceptions
 * through and one that turns them into an empty result.
 */
#include "data/PngDecode.h"

#include "platform/assets/PlainPng.h"

namespace Velmora::World {

using Platform::PlainPng;

std::int32_t PngDecode::Be(std::span<const std::uint8_t> bytes, std::size_t position) {
    return PlainPng::ReadInt32(bytes, position);
}

std::optional<PngDecode::Image> PngDecode::Decode(std::span<const std::uint8_t> png) try {
    return DecodeOrThrow(png);
} catch (const std::exception&) {
    return std::nullopt;
}

std::optional<PngDecode::Image> PngDecode::DecodeOrThrow(std::span<const std::uint8_t> png) {
    const auto file = PlainPng::Open(png);
    if (!file) return std::nullopt;
    Image image{file->Width(), file->Height(), {}};
    // The sides are widened before multiplying: 40,000 x 40,000 pixels need 6,400,000,000 bytes,
    // which do not fit into 32 bits.
    image.Rgba.resize(static_cast<std::size_t>(image.Width) * static_cast<std::size_t>(image.Height) * 4);
    if (!file->Decode(image.Rgba, PlainPng::CheckSum::Ignored)) return std::nullopt;
    return image;
}

}  // namespace Velmora::World
