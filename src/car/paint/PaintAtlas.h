// The picture that a car's body shows: its mask in the car's paints, under decals, with the pictures of some
// parts in fixed corners. Any thread may compose one.
#pragma once

#include <array>
#include <optional>
#include <string_view>
#include <vector>

#include "platform/assets/Texture.h"

namespace Velmora::World {

using Pixels = std::vector<Platform::Colour32>;  // the bottom row first

struct PaintAtlas {
    static constexpr int Edge = 512;
    static constexpr std::size_t Size = std::size_t{Edge} * Edge;

    // In the order in which they cover one another. Corners count from the top left.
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

    using Colours = std::array<Platform::Colour, 3>;
    struct Decal {
        Pixels Px;
        std::optional<Colours> Paints;  // else the picture has its own colours
    };
    struct Paste {
        int X, Y, Width, Height;
        Pixels Px;
    };

    Pixels Mask;  // how much of each paint; without one all is black
    Colours Paints;
    std::array<float, 3> Glosses{};
    std::vector<Decal> Decals;
    std::vector<Paste> Pastes;

    // The pixels of a mask or decal, in a buffer of the pool.
    static Pixels CopyPx(const Platform::Asset<Platform::Texture2D>& picture);
    // Nothing for a size that is no multiple.
    static Pixels MaskTo512(const Platform::Asset<Platform::Texture2D>& picture);

    // RGB is the colour, A the gloss. Gives the buffers of mask and decals back to the pool.
    Pixels Compose();

    // Onto an atlas, with its top left corner there; what lies outside is left out.
    static void Put(std::span<Platform::Colour32> atlas, const Paste& paste);
    // A picture alone on an otherwise empty atlas, as some models want it. Made once for each place.
    static Platform::Asset<Platform::Texture2D> Sheet(const Platform::Asset<Platform::Texture2D>& picture,
                                                      int x, int y);

  private:
    void MixPaints(std::size_t from, std::size_t to, Pixels& px) const;
    void MixDecals(std::size_t from, std::size_t to, Pixels& px) const;
};

// Buffers that are used again, since cars are built often and an atlas is large. For any thread.
class PixelPool {
  public:
    static constexpr std::size_t Most = 8;

    static Pixels Rent(std::size_t count);  // with whatever it held
    static void Return(Pixels px);
};

}  // namespace Velmora::World
