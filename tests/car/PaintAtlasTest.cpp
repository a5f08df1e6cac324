// Tests of the pixels that are composed for a car's paint.
#include "car/paint/PaintAtlas.h"

#include <gtest/gtest.h>

namespace Velmora::World {

namespace {

using namespace Platform;

constexpr Colour red{1, 0, 0, 1}, white{1, 1, 1, 1};

// Composes an atlas whose mask has the same value everywhere, and returns its colour.
Colour32 ColourOf(Colour32 mask, const PaintAtlas::Colours& paints,
                  const std::vector<PaintAtlas::Decal>& decals = {}) {
    PaintAtlas atlas;
    atlas.Mask = Pixels(PaintAtlas::Size, mask);
    atlas.Paints = paints;
    atlas.Glosses = {0.7f, 0.5f, 0};
    atlas.Decals = decals;
    const Pixels px = atlas.Compose();
    EXPECT_EQ(px.front(), px.back());
    return px.front();
}

TEST(PaintAtlas, MixesPaintsAndDecals) {
    EXPECT_EQ(ColourOf({255, 0, 0, 255}, {red, white, white}), (Colour32{255, 0, 0, 178}));
    EXPECT_EQ(ColourOf({255, 255, 0, 255}, {white, white, white}), (Colour32{255, 255, 255, 255}));
    EXPECT_EQ(ColourOf({255, 255, 255, 0}, {white, white, white}), (Colour32{0, 0, 0, 0}));

    const auto decal = [](Colour32 colour, std::optional<PaintAtlas::Colours> paints) {
        return PaintAtlas::Decal{Pixels(PaintAtlas::Size, colour), paints};
    };
    EXPECT_EQ(ColourOf({255, 0, 0, 255}, {white, white, white}, {decal({0, 0, 255, 128}, {})}),
              (Colour32{127, 127, 255, 178}));
    // If the decal has paints, the alpha of its image does not matter.
    EXPECT_EQ(
        ColourOf({255, 0, 0, 255}, {white, white, white}, {decal({0, 255, 0, 0}, {{white, red, white}})}),
        (Colour32{255, 0, 0, 178}));
    // The weight of its paints is at most 1, so that nothing remains of the colour below.
    const Colour darkRed{0.2f, 0, 0, 1}, blue{0, 0, 1, 1};
    EXPECT_EQ(ColourOf({255, 0, 0, 255}, {blue, white, white},
                       {decal({255, 255, 0, 0}, {{darkRed, darkRed, white}})}),
              (Colour32{102, 0, 0, 178}));
}

TEST(PaintAtlas, PastesImagesWithinItsEdges) {
    PaintAtlas atlas;
    const Colour32 front{9, 9, 9, 9}, plate{5, 5, 5, 5};
    atlas.Pastes = {{448, 448, 128, 128, Pixels(128 * 128, front)}, {448, 448, 2, 1, Pixels(2, plate)}};
    atlas.Pastes.push_back({-1, -1, 2, 2, {front, front, front, plate}});
    const Pixels px = atlas.Compose();
    const auto at = [&px](int x, int y) { return px[static_cast<std::size_t>((511 - y) * 512 + x)]; };
    const Colour32 black{0, 0, 0, 255};
    EXPECT_EQ(at(448, 448), plate);
    EXPECT_EQ(at(450, 448), front);
    EXPECT_EQ(at(448, 449), front);
    EXPECT_EQ(at(511, 511), front);
    EXPECT_EQ(at(447, 448), black);
    EXPECT_EQ(at(448, 447), black);
    EXPECT_EQ(at(0, 0), front);
    EXPECT_EQ(at(1, 0), black);
}

TEST(PaintAtlas, ReducesOnlyMasksWhoseSizeIsAMultipleOfTheAtlas) {
    constexpr std::size_t width = 1536;
    Bitmap large{width, width, Pixels(width * width, Colour32{0, 0, 0, 0})};
    large.Pixels[1] = {255, 90, 0, 17};
    large.Pixels[width] = {255, 80, 17, 0};
    large.Pixels[2 * width + 2] = {200, 0, 0, 0};
    large.Pixels[3 * width] = {255, 255, 255, 255};  // belongs to the next row of the mask
    large.Pixels[4 * width + 5] = {9, 18, 27, 36};
    const Pixels mask = PaintAtlas::MaskTo512(large);
    ASSERT_EQ(mask.size(), PaintAtlas::Size);
    EXPECT_EQ(mask[0], (Colour32{78, 18, 1, 1}));
    EXPECT_EQ(mask[512 + 1], (Colour32{1, 2, 3, 4}));
    for (const auto& [w, h] : {std::pair(1024, 512), {768, 768}, {256, 256}})
        EXPECT_TRUE(PaintAtlas::MaskTo512({w, h, Pixels(static_cast<std::size_t>(w * h))}).empty());
}

}  // namespace
}  // namespace Velmora::World
