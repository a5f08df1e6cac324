// The texture of a car's body: a mask coloured with the car's paints, covered by decals, with the images of
// some parts in fixed positions. Any thread may compose one.
#pragma once

#include <algorithm>
#include <array>
#include <optional>
#include <string_view>
#include <vector>

#include "platform/assets/Texture.h"

namespace Velmora::World {

using Pixels = std::vector<Platform::Colour32>;  // row by row, the bottom row first

// Fill in the public fields, then call Compose. Positions on the atlas are those of an image's top left
// corner, in pixels from the top left corner of the atlas.
struct PaintAtlas {
    static constexpr int Edge = 512;  // width and height in pixels
    static constexpr std::size_t Size = std::size_t{Edge} * Edge;

    // The position for an image: that of the part in this folder, the car's own image ("color"), or the
    // number plate ("plate"). If images overlap, later slots cover earlier ones.
    struct Slot {
        std::string_view Name;
        int X, Y;
    };
    static constexpr std::array<Slot, 7> Slots{{{"rearlight", 128, 384},
                                                {"headlight", 256, 384},
                                                {"grill", 256, 448},
                                                {"color", 384, 384},
                                                {"frontbumper", 384, 448},
                                                {"rearbumper", 448, 448},
                                                {"plate", 384, 448}}};
    static bool HasSlot(std::string_view name) {
        return std::ranges::find(Slots, name, &Slot::Name) != Slots.end();
    }

    using Colours = std::array<Platform::Colour, 3>;
    // An image that covers the whole atlas. If the decal has paints, red, green and blue are their amounts,
    // as in the mask. Otherwise the image is shown in its own colours.
    struct Decal {
        Pixels Px;
        std::optional<Colours> Paints;
    };
    struct Paste {
        int X, Y, Width, Height;
        Pixels Px;
    };

    // Red, green and blue are the amounts of the three paints; alpha multiplies all three. Without a mask the
    // body is black and has no decals.
    Pixels Mask;
    Colours Paints;
    std::array<float, 3> Glosses{};  // from 0 to 1, one for each paint
    std::vector<Decal> Decals;
    std::vector<Paste> Pastes;

    // Returns the atlas: red, green and blue are the colour, alpha is the gloss. The buffer comes from the
    // PixelPool.
    Pixels Compose() const;

    // Returns a mask with 512 x 512 pixels. Reduces a larger one, by the mean of each square block. The mask
    // must be square, and its width a multiple of 512; otherwise returns no pixels.
    static Pixels MaskTo512(Platform::Bitmap image);
    // Copies an image onto an atlas. Pixels outside of the atlas are dropped.
    static void PasteOnto(std::span<Platform::Colour32> atlas, const Paste& image);
    // Returns a texture of the size of an atlas, with this image and otherwise transparent, as the models of
    // wheels, lamps and windows need it. Cars with the same image share the texture. Of the textures that no
    // car has any more, only the last 16 are kept. Main thread only.
    static Platform::Asset<Platform::Texture2D> TextureWithImageAt(
        const Platform::Asset<Platform::Texture2D>& image, int x, int y);

  private:
    // Compute the pixels from the index `from` up to `to`: MixPaints for a car without decals,
    // MixPaintsAndDecals for any car.
    void MixPaints(std::size_t from, std::size_t to, Pixels& px) const;
    void MixPaintsAndDecals(std::size_t from, std::size_t to, Pixels& px) const;
};

// Keeps up to eight pixel buffers for reuse, because each atlas needs at least 1 MB. Any thread may use it.
class PixelPool {
  public:
    static constexpr std::size_t Capacity = 8;

    // Returns a buffer of this many pixels. They may have any value.
    static Pixels Rent(std::size_t count);
    static void Return(Pixels px);
};

}  // namespace Velmora::World
