// Textures, which materials and the canvas show. A texture keeps its pixels in main memory, where the game
// can change them; after each upload, the renderer copies them. The first row of a texture is the bottom row.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "base/Bytes.h"
#include "platform/assets/Bitmap.h"
#include "platform/core/Math.h"
#include "platform/core/Thing.h"

namespace Velmora::Platform {

// Texture files contain the numbers of the ASTC formats, so these must not change.
enum class TextureFormat {
    Rgba8 = 0,
    HalfRgba = 1,
    Astc4x4 = 48,
    Astc5x5,
    Astc6x6,
    Astc8x8,
    Astc10x10,
    Astc12x12
};
enum class WrapMode { Repeat, Clamp };
enum class FilterMode { Point, Bilinear, Trilinear };

class Texture : public AssetThing {
  public:
    static constexpr int AllLevels = 0;  // for Shape::Levels: mip levels down to a single pixel

    // The size and format of a texture.
    struct Shape {
        int Width = 1, Height = 1;
        TextureFormat Format = TextureFormat::Rgba8;
        int Levels = 1;  // the number of mip levels
        int Layers = 1;
        bool IsLinear = false;  // contains numbers that are not colours, such as normals
        bool operator==(const Shape&) const = default;

        // The size of one layer with all its mip levels, or 0 if the format does not exist.
        std::size_t BytesPerLayer() const;
        std::size_t BytesOfLevel(int level) const;
    };

    std::string Name;
    WrapMode Wrap = WrapMode::Repeat;
    FilterMode Filter = FilterMode::Bilinear;
    int Anisotropy = 1;
    float MipBias = 0;

    const Shape& GetShape() const { return _shape; }
    int Width() const { return _shape.Width; }
    int Height() const { return _shape.Height; }

    // The pixels of a layer's largest mip level. You can read and change them; call Upload to show the
    // changes. Throws if the format is not Rgba8, or after DropPixels.
    std::span<Colour32> Pixels(int layer = 0);

    void Upload();      // for Rgba8: computes the smaller mip levels, and has the renderer copy the pixels
    void UploadAsIs();  // for all formats: does not compute the smaller mip levels
    // Has the renderer copy only some rows. For textures with a single layer and mip level.
    void UploadRows(int first, int count);
    // Frees the main memory as soon as the renderer has copied the pixels, which it does once more if it has
    // copied them already. They cannot be read any more.
    void DropPixels();
    bool IsReadable() const { return _isReadable; }
    // Makes the same texture again. Set this on textures whose pixels are dropped: a phone may take away the
    // graphics memory while another app is in front. If this throws an IoException, it is called again later.
    std::function<Asset<Texture>()> Recreate;
    // Whether any thread may call Recreate. If so, the renderer does not copy the mip levels that are not
    // shown (Quality::SkippedMipLevels), because it can load them later without delaying a frame.
    bool IsRecreateThreadSafe = false;
    // Brings dropped pixels back with Recreate, if it is set. Called when there is a new renderer
    // (Drawing::Replace).
    void Restore();
    // Brings dropped pixels back from a texture that Recreate has returned.
    void RestoreFrom(const Asset<Texture>& copy);

    // ---- For the renderer

    int UploadCount() const { return _uploads; }
    // The rows that the renderer still has to copy.
    struct Rows {
        int First = 0, End = 0;
    };
    Rows UncopiedRows() const { return _uncopiedRows; }
    // The bytes of a mip level. Empty if the pixels were dropped.
    std::span<const std::uint8_t> Level(int layer, int level) const;
    void OnPixelsCopied();  // the renderer calls this after it has copied the pixels

  protected:
    // Without pixels, the texture has no main memory: only the renderer knows its content. Throws if the
    // format does not exist, or if the width or height is not from 1 to 16384.
    explicit Texture(const Shape& shape, bool hasPixels = true) { Reshape(shape, hasPixels); }
    // A buffer for each layer, which may contain something else before the pixels, such as a file's header.
    // The pixels begin with the largest mip level.
    using Layers = std::vector<std::shared_ptr<const ByteBuffer>>;
    Texture(const Shape& shape, Layers layers);
    // Changes size and format. All bytes are zero afterwards. Throws like the constructor.
    void Reshape(const Shape& shape, bool hasPixels = true);
    std::span<std::uint8_t> LevelBytes(int layer, int level);

  private:
    void FreeData() override {
        _bytes = ByteBuffer();  // clear() would not free the memory
        _layers = Layers();
    }
    bool HasPixels() const { return !_bytes.empty() || !_layers.empty(); }  // in main memory

    Shape _shape;
    ByteBuffer _bytes;  // one layer after the other; each begins with its largest mip level
    Layers _layers;     // instead of _bytes, if the buffers are shared
    bool _isReadable = true;
    int _uploads = 0;
    Rows _uncopiedRows;
};

class Texture2D : public Texture {
  public:
    explicit Texture2D(const Shape& shape) : Texture(shape) {}
    Texture2D(int width, int height) : Texture({.Width = width, .Height = height}) {}
    static Asset<Texture2D> FromPackage(const std::string& name, std::span<const std::uint8_t> file);
    static const Asset<Texture2D>& White();
    static const Asset<Texture2D>& Black();

    // LoadPng and SetImage replace the size and the pixels by those of an image, compute all mip levels, and
    // upload the texture. LoadPng returns false and changes nothing if the file is damaged or not a PNG file.
    bool LoadPng(std::span<const std::uint8_t> file);
    void SetImage(const Bitmap& image);
    // Copies the bytes of all mip levels, without an upload. Throws if there are more or fewer bytes than the
    // texture has.
    void SetBytes(std::span<const std::uint8_t> bytes);
    // Changes size and format. Materials that use the texture keep it.
    void Resize(const Shape& shape) { Reshape(shape); }
};

class TextureArray : public Texture {
  public:
    explicit TextureArray(const Shape& shape) : Texture(shape) {}
    using Texture::Layers;
    // Does not copy the pixels, but shares the buffers until the renderer has copied them. The pixels cannot
    // be changed. Throws if there are too few or too many buffers, or if one is too short.
    TextureArray(const Shape& shape, Layers layers) : Texture(shape, std::move(layers)) {}
    // Copies the bytes of one mip level. `bytes` may be longer than necessary, but not shorter.
    void SetLevel(int layer, int level, std::span<const std::uint8_t> bytes);
};

// A texture of six square faces. Its layers are the faces +x, -x, +y, -y, +z, -z. Unlike in other textures,
// the first row of a face is its top row.
class Cubemap : public Texture {
  public:
    explicit Cubemap(int edge) : Texture({.Width = edge, .Height = edge, .Layers = 6}) {}
};

// A texture that a camera or a post-effect draws into. Its pixels are only in graphics memory, except after
// Show.
class RenderTexture : public Texture {
  public:
    RenderTexture(int width, int height, TextureFormat format = TextureFormat::Rgba8, bool hasDepth = false)
        : Texture({.Width = width, .Height = height, .Format = format}, false), HasDepth(hasDepth) {}
    // Returns a texture for this frame only. Do not keep the handle: textures that are still held at the end
    // of the frame are destroyed. The others are used again for the next calls.
    static Asset<RenderTexture> Temporary(int width, int height, TextureFormat format = TextureFormat::Rgba8);
    static void EndFrame();  // ends the frame for Temporary; Frame::Run calls it
    // Replaces size and content by an image that was not drawn by the renderer, such as a frame of a video.
    void Show(const Bitmap& image);

    const bool HasDepth;
};

}  // namespace Velmora::Platform
