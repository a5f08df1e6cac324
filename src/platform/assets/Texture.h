// Textures: what materials and the canvas show. They keep their pixels on the processor's side; what draws
// takes them after each upload. The first row of a texture is the bottom one.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>

#include "base/Bytes.h"
#include "platform/assets/Bitmap.h"
#include "platform/core/Math.h"
#include "platform/core/Thing.h"

namespace Velmora::Platform {

// The numbers of the ASTC formats are those of the texture files.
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
    static constexpr int AllLevels = 0;  // down to a single pixel

    struct Shape {
        int Width = 1, Height = 1;
        TextureFormat Format = TextureFormat::Rgba8;
        int Levels = 1;
        int Layers = 1;
        bool IsLinear = false;  // holds no colours
        bool operator==(const Shape&) const = default;

        // Of one layer with all its levels; 0 for a format that is none of the list.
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

    // The first level of a layer, to read and to write; an upload shows what was written. Throws where the
    // pixels are no longer readable or not RGBA8.
    std::span<Colour32> Pixels(int layer = 0);

    void Upload();      // builds the smaller levels from the first
    void UploadAsIs();  // with the levels as they were set
    // Shows some rows alone; for a texture with a single layer and level.
    void UploadRows(int first, int count);
    // Makes it unreadable, and saves the memory once what draws has taken the pixels.
    void DropPixels() { _isReadable = false; }
    bool IsReadable() const { return _isReadable; }
    // Makes the same texture once more. Whoever drops its pixels sets this, since a phone may lose all that
    // it draws with while the player is elsewhere.
    std::function<Asset<Texture>()> Recreate;
    // For whoever makes the drawing anew: brings back dropped pixels, or throws where nobody can.
    void Restore();

    // For what draws, and for tests: grows with every upload.
    int Uploads() const { return _uploads; }
    // Those that what draws has not taken yet.
    struct Rows {
        int First = 0, End = 0;
    };
    Rows NewRows() const { return _newRows; }
    std::span<const std::uint8_t> Level(int layer, int level) const;
    void PixelsTaken();

  protected:
    // Throws for a format that is none of the list.
    explicit Texture(const Shape& shape, bool hasPixels = true) { Reshape(shape, hasPixels); }
    void Reshape(const Shape& shape, bool hasPixels = true);  // all bytes zero
    std::span<std::uint8_t> LevelBytes(int layer, int level);

  private:
    void FreeData() override { _bytes = ByteBuffer(); }

    Shape _shape;
    ByteBuffer _bytes;  // layer by layer, in each the largest level first
    bool _isReadable = true;
    int _uploads = 0;
    Rows _newRows;
};

class Texture2D : public Texture {
  public:
    explicit Texture2D(const Shape& shape) : Texture(shape) {}
    Texture2D(int width, int height) : Texture({.Width = width, .Height = height}) {}
    static Asset<Texture2D> FromPackage(const std::string& name, std::span<const std::uint8_t> file);
    static const Asset<Texture2D>& White();
    static const Asset<Texture2D>& Black();

    // Size and content of a picture, with all levels, uploaded. False for a file that is refused, which
    // changes nothing.
    bool LoadPng(std::span<const std::uint8_t> file);
    void SetImage(const Bitmap& image);
    // Bytes of all levels; throws for any other count.
    void SetBytes(std::span<const std::uint8_t> bytes);
    // Materials go on showing it.
    void Resize(const Shape& shape) { Reshape(shape); }
};

class TextureArray : public Texture {
  public:
    explicit TextureArray(const Shape& shape) : Texture(shape) {}
    // Takes as many bytes as the level has from the start of those given.
    void SetLevel(int layer, int level, std::span<const std::uint8_t> bytes);
};

// Its layers are the faces +x, -x, +y, -y, +z, -z; the first row of a face is the top one.
class Cubemap : public Texture {
  public:
    explicit Cubemap(int edge) : Texture({.Width = edge, .Height = edge, .Layers = 6}) {}
};

// Drawn to by a camera or a post-effect; its pixels are with what draws.
class RenderTexture : public Texture {
  public:
    RenderTexture(int width, int height, TextureFormat format = TextureFormat::Rgba8, bool hasDepth = false)
        : Texture({.Width = width, .Height = height, .Format = format}, false), HasDepth(hasDepth) {}
    // For this frame at most; free for others once nobody holds it.
    static Asset<RenderTexture> Temporary(int width, int height, TextureFormat format = TextureFormat::Rgba8);
    static void EndFrame();
    // Its size and content in place of what was drawn, for pictures that come from elsewhere.
    void Show(const Bitmap& picture);

    const bool HasDepth;
};

}  // namespace Velmora::Platform
