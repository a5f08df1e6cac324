/*
 * Keeps the pixels of textures in main memory and records which rows the renderer still has to
 * copy. Reshape fixes the shape and allocates the bytes; once they are filled, Upload or
 * UploadAsIs marks them through UploadRows. The renderer answers with OnPixelsCopied, which frees
 * the memory of textures that are not readable, and RestoreFrom fills it again for another upload.
 * Render textures for a single frame come from a shared list, which EndFrame tidies.
 */
#include "platform/assets/Texture.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace Velmora::Platform {

namespace {

// Texture formats store square blocks of pixels.
struct Block {
    int Edge;           // the width and height in pixels
    std::size_t Bytes;  // 0 if the format does not exist
};

// A number that matches no case gives 0 bytes, which Reshape rejects. The edge is 1 even then, so
// that BytesOfLevel can divide by it.
Block BlockOf(TextureFormat format) {
    switch (format) {
        case TextureFormat::Rgba8: return {1, 4};
        case TextureFormat::HalfRgba: return {1, 8};
        case TextureFormat::Astc4x4: return {4, 16};
        case TextureFormat::Astc5x5: return {5, 16};
        case TextureFormat::Astc6x6: return {6, 16};
        case TextureFormat::Astc8x8: return {8, 16};
        case TextureFormat::Astc10x10: return {10, 16};
        case TextureFormat::Astc12x12: return {12, 16};
    }
    return {1, 0};
}

// Each level halves the edge, rounded down, but never below 1: 8 x 2 is followed by 4 x 1, 2 x 1
// and 1 x 1.
int EdgeOfLevel(int edge, int level) { return std::max(1, edge >> level); }

// Computes the next smaller mip level: each of its pixels is the mean of four. If the width or height is odd,
// the last column or row is ignored.
void Shrink(std::span<const Colour32> from, int width, int height, std::span<Colour32> into) {
    const int w = EdgeOfLevel(width, 1);
    const int h = EdgeOfLevel(height, 1);
    // If there is no second column or row, the offset is 0, so the same pixel counts twice instead
    // of one beyond the edge being read.
    const int right = width > 1;
    const int above = height > 1 ? width : 0;
    for (int y = 0; y < h; ++y)
        for (int x = 0; x < w; ++x) {
            const Colour32* p =
                &from[static_cast<std::size_t>((height > 1 ? 2 * y : 0) * width + (width > 1 ? 2 * x : 0))];
            const Colour32& a = p[0];
            const Colour32& b = p[right];
            const Colour32& c = p[above];
            const Colour32& d = p[above + right];
            auto mean = [&](auto part) {
                // Adding 2 rounds to the nearest number: 1, 1, 2 and 2 give 8 / 4 = 2, where 6 / 4
                // would give 1.
                return static_cast<std::uint8_t>((a.*part + b.*part + c.*part + d.*part + 2) / 4);
            };
            into[static_cast<std::size_t>(y * w + x)] = {mean(&Colour32::R), mean(&Colour32::G),
                                                         mean(&Colour32::B), mean(&Colour32::A)};
        }
}

Asset<Texture2D> Plain(const char* name, Colour32 colour) {
    const auto texture = Make<Texture2D>(4, 4);
    texture->Name = name;
    std::ranges::fill(texture->Pixels(), colour);
    texture->Upload();
    return texture;
}

struct Temporary {
    Asset<RenderTexture> Target;
    // EndFrame clears this, so an entry that nobody asks for during the next frame is then
    // removed.
    bool WasUsedInThisFrame;
};
std::vector<Temporary> temporaries;

}  // namespace

// ---- All textures

std::size_t Texture::Shape::BytesOfLevel(int level) const {
    const auto [edge, bytes] = BlockOf(Format);
    auto blocks = [&](int length) {
        // Rounds up, because a block that is only partly covered is stored whole: 10 pixels in
        // blocks of 4 take (10 + 3) / 4 = 3 blocks.
        return static_cast<std::size_t>((EdgeOfLevel(length, level) + edge - 1) / edge);
    };
    return blocks(Width) * blocks(Height) * bytes;
}

std::size_t Texture::Shape::BytesPerLayer() const {
    std::size_t sum = 0;
    for (int i = 0; i < Levels; ++i) sum += BytesOfLevel(i);
    return sum;
}

// Reshape runs first, through the other constructor, because it resolves the number of levels that
// BytesPerLayer needs and empties _layers. The texture is not readable, so OnPixelsCopied releases
// the shared buffers.
Texture::Texture(const Shape& shape, Layers layers) : Texture(shape, false) {
    const auto isWhole = [this](const auto& layer) { return layer->size() >= _shape.BytesPerLayer(); };
    if (std::ssize(layers) != _shape.Layers || !std::ranges::all_of(layers, isWhole))
        throw ArgumentException("the layers do not match the shape of the texture");
    _layers = std::move(layers);
}

// Both checks come before the first change, so a shape that is refused leaves the texture as it
// was.
void Texture::Reshape(const Shape& shape, bool hasPixels) {
    constexpr int largest = 16384;
    if (shape.Width < 1 || shape.Height < 1 || shape.Layers < 1 ||
        std::max(shape.Width, shape.Height) > largest)
        throw ArgumentException("a texture of " + std::to_string(shape.Width) + " x " +
                                std::to_string(shape.Height));
    if (BlockOf(shape.Format).Bytes == 0)
        throw NotSupportedException("texture format " + std::to_string(static_cast<int>(shape.Format)));
    _shape = shape;
    // The bit width of the longer edge is the number of halvings down to 1, plus one: 300 gives 9
    // levels (300, 150, 75, 37, 18, 9, 4, 2, 1).
    const int levels = std::bit_width(static_cast<unsigned>(std::max(shape.Width, shape.Height)));
    _shape.Levels = shape.Levels == AllLevels ? levels : std::clamp(shape.Levels, 1, levels);
    FreeData();
    if (hasPixels) _bytes.resize(_shape.BytesPerLayer() * static_cast<std::size_t>(shape.Layers));
    _isReadable = hasPixels;
}

std::span<std::uint8_t> Texture::LevelBytes(int layer, int level) {
    const auto bytes = Level(layer, level);
    if (_bytes.empty()) throw InvalidOperationException("the pixels of " + Name + " cannot be changed");
    // Level has checked the indices and returns a constant view, so its offset is applied to
    // _bytes to get a writable one. Shared buffers never get here, as _bytes is empty for them.
    return {_bytes.data() + (bytes.data() - _bytes.data()), bytes.size()};
}

std::span<const std::uint8_t> Texture::Level(int layer, int level) const {
    if (layer < 0 || layer >= _shape.Layers || level < 0 || level >= _shape.Levels)
        throw IndexException("layer " + std::to_string(layer) + " level " + std::to_string(level) + " of " +
                             Name);
    if (!HasPixels()) return {};
    const auto index = static_cast<std::size_t>(layer);
    const std::size_t size = _shape.BytesPerLayer();
    const std::span<const std::uint8_t> pixels = _layers.empty()
                                                     ? std::span(_bytes).subspan(size * index, size)
                                                     : std::span(*_layers[index]).last(size);
    std::size_t start = 0;
    for (int i = 0; i < level; ++i) start += _shape.BytesOfLevel(i);
    return pixels.subspan(start, _shape.BytesOfLevel(level));
}

std::span<Colour32> Texture::Pixels(int layer) {
    // After DropPixels this throws at once, even while the bytes are still waiting to be copied.
    if (!_isReadable || _shape.Format != TextureFormat::Rgba8)
        throw InvalidOperationException("the pixels of " + Name + " cannot be read");
    const auto bytes = LevelBytes(layer, 0);
    return {reinterpret_cast<Colour32*>(bytes.data()), bytes.size() / sizeof(Colour32)};
}

void Texture::Upload() {
    for (int layer = 0; layer < _shape.Layers; ++layer) {
        std::span<const Colour32> from = Pixels(layer);
        for (int level = 1; level < _shape.Levels; ++level) {
            const auto bytes = LevelBytes(layer, level);
            const std::span into(reinterpret_cast<Colour32*>(bytes.data()), bytes.size() / sizeof(Colour32));
            // Each level is computed from the one before, so the levels must be made in this
            // order. Pixels has already thrown if the format is not Rgba8, which the casts rely
            // on.
            Shrink(from, EdgeOfLevel(Width(), level - 1), EdgeOfLevel(Height(), level - 1), into);
            from = into;
        }
    }
    UploadAsIs();
}

void Texture::UploadAsIs() { UploadRows(0, Height()); }

void Texture::UploadRows(int first, int count) {
    const bool isEmpty = _uncopiedRows.First == _uncopiedRows.End;
    // Several uploads before a copy merge into one range that covers them all: rows 0-4 and 10-12
    // become 0-12. An empty range begins at 0, and must not pull the new one down to there.
    _uncopiedRows = {isEmpty ? first : std::min(_uncopiedRows.First, first),
                     std::max(_uncopiedRows.End, first + count)};
    ++_uploads;
}

void Texture::DropPixels() {
    const bool wasReadable = std::exchange(_isReadable, false);
    const bool isCopied = _uncopiedRows.First == _uncopiedRows.End;
    // With rows still waiting, the coming copy frees the memory anyway. Otherwise a new upload is
    // needed to get another call of OnPixelsCopied. A second DropPixels does nothing.
    if (wasReadable && isCopied) UploadAsIs();  // OnPixelsCopied will free the memory
}

void Texture::OnPixelsCopied() {
    _uncopiedRows = {};
    if (!_isReadable) FreeData();
}

void Texture::Restore() {
    if (!_isReadable && !HasPixels() && Recreate) RestoreFrom(Recreate());
}

void Texture::RestoreFrom(const Asset<Texture>& copy) {
    if (_isReadable || HasPixels()) return;  // there are new pixels
    if (!copy || !copy->HasPixels())
        throw InvalidDataException("the pixels of " + Name + " could not be restored");
    // Takes the whole shape, as the copy may differ in size or levels, and moves the pixels out of
    // it, leaving it without any. The texture stays unreadable, so the memory is freed again after
    // the upload.
    _shape = copy->_shape;
    _bytes = std::move(copy->_bytes);
    _layers = std::move(copy->_layers);
    UploadAsIs();
}

// ---- Types of textures

const Asset<Texture2D>& Texture2D::White() {
    static Asset<Texture2D> white;
    if (!white) white = Plain("white", {255, 255, 255, 255});
    return white;
}

const Asset<Texture2D>& Texture2D::Black() {
    static Asset<Texture2D> black;
    if (!black) black = Plain("black", {0, 0, 0, 255});
    return black;
}

Asset<Texture2D> Texture2D::FromPackage(const std::string& name, std::span<const std::uint8_t> file) {
    const auto texture = Make<Texture2D>(1, 1);
    if (!texture->LoadPng(file)) throw InvalidDataException("no picture: " + name);
    texture->Name = name;
    return texture;
}

bool Texture2D::LoadPng(std::span<const std::uint8_t> file) {
    const auto image = DecodePng(file);
    if (image) SetImage(*image);
    return image.has_value();
}

void Texture2D::SetImage(const Bitmap& image) {
    // Sets the format back to Rgba8, without which Pixels would throw; only IsLinear is kept from
    // the old shape.
    Reshape(
        {.Width = image.Width, .Height = image.Height, .Levels = AllLevels, .IsLinear = GetShape().IsLinear});
    std::ranges::copy(image.Pixels, Pixels().begin());
    Upload();
}

void Texture2D::SetBytes(std::span<const std::uint8_t> bytes) {
    if (bytes.size() != GetShape().BytesPerLayer())
        throw ArgumentException(std::to_string(bytes.size()) + " bytes for " + Name + " of " +
                                std::to_string(GetShape().BytesPerLayer()));
    // Starts at level 0 and runs on into the smaller levels, which follow it directly in _bytes.
    std::ranges::copy(bytes, LevelBytes(0, 0).data());
}

// Copies only what the level holds and ignores further bytes. The renderer learns of the change
// only through a later upload.
void TextureArray::SetLevel(int layer, int level, std::span<const std::uint8_t> bytes) {
    const auto into = LevelBytes(layer, level);
    if (bytes.size() < into.size()) throw ArgumentException("too few bytes for a level of " + Name);
    std::copy_n(bytes.begin(), into.size(), into.begin());
}

Asset<RenderTexture> RenderTexture::Temporary(int width, int height, TextureFormat format) {
    // The list itself is one owner, so a texture with a single owner is held by nobody else and
    // can be handed out again, even within the same frame.
    for (auto& [target, wasUsed] : temporaries)
        if (target && target.HasOneOwner() && target->Width() == width && target->Height() == height &&
            target->GetShape().Format == format) {
            wasUsed = true;
            return target;
        }
    return temporaries.emplace_back(Make<RenderTexture>(width, height, format), true).Target;
}

void RenderTexture::Show(const Bitmap& image) {
    const Shape shape{.Width = image.Width, .Height = image.Height};
    // A new render texture has no main memory, so the first image allocates it. Further images of
    // the same size reuse it.
    if (!IsReadable() || GetShape() != shape) Reshape(shape);
    std::ranges::copy(image.Pixels, Pixels().begin());
    UploadAsIs();
}

void RenderTexture::EndFrame() {
    std::erase_if(temporaries, [](Platform::Temporary& temporary) {
        if (!temporary.Target.HasOneOwner()) Destroy(temporary.Target);
        // Reads the mark and clears it in one step: a texture used in this frame stays for the
        // next, and is dropped at the end of that one if it was not used again.
        return !temporary.Target || !std::exchange(temporary.WasUsedInThisFrame, false);
    });
}

}  // namespace Velmora::Platform
