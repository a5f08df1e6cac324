#include "platform/canvas/ColouredGlyph.h"

#include FT_COLOR_H

#include <algorithm>
#include <cmath>
#include <memory>
#include <vector>

namespace Velmora::Platform {

namespace {

// Chooses the smallest pictures that need not be enlarged for this font size, or else the largest ones.
// Returns their size in pixels, or 0 if the font has no pictures.
float SelectPictures(FT_Face face, float size) {
    int best = -1;
    float bestSize = 0;
    for (int i = 0; i < face->num_fixed_sizes; ++i) {
        const float other = static_cast<float>(face->available_sizes[i].y_ppem) / 64;
        const bool isBetter = bestSize < size ? other > bestSize : other >= size && other < bestSize;
        if (best >= 0 && !isBetter) continue;
        best = i;
        bestSize = other;
    }
    return best >= 0 && FT_Select_Size(face, best) == 0 ? bestSize : 0;
}

// Whether the glyph consists of outlines of different colours.
bool HasLayers(FT_Face face, std::uint32_t glyph) {
    FT_LayerIterator iterator{};
    FT_UInt layer = 0, colour = 0;
    return FT_Get_Color_Glyph_Layer(face, glyph, &layer, &colour, &iterator);
}

// Whether DrawInColour would return an image. To save time, only the first picture of a font is really read.
bool CanDrawInColour(const FontFace& face, std::uint32_t glyph) {
    const FT_Face glyphs = face.Glyphs;
    const int extent = face.CanReadPictures ? FT_LOAD_BITMAP_METRICS_ONLY : 0;
    if (SelectPictures(glyphs, 0) > 0 && !FT_Load_Glyph(glyphs, glyph, FT_LOAD_COLOR | extent) &&
        glyphs->glyph->format == FT_GLYPH_FORMAT_BITMAP)
        return face.CanReadPictures = true;
    return HasLayers(glyphs, glyph);
}

// A colour that was multiplied by its alpha. Its values are from 0 to 255.
struct Premultiplied {
    float R = 0, G = 0, B = 0, A = 0;

    Premultiplied& operator+=(const Premultiplied& other) {
        R += other.R;
        G += other.G;
        B += other.B;
        A += other.A;
        return *this;
    }
    Premultiplied operator*(float factor) const { return {R * factor, G * factor, B * factor, A * factor}; }
    // Returns the colour with another alpha.
    Colour32 ToColour(float alpha) const {
        if (A <= 0) return {255, 255, 255, 0};
        const auto toByte = [](float value) {
            return static_cast<std::uint8_t>(std::min(value, 255.0f) + 0.5f);
        };
        const float factor = 255 / A;
        return {toByte(R * factor), toByte(G * factor), toByte(B * factor), toByte(alpha)};
    }
};

// Scales a row or column of pixels down to fewer ones.
struct Scaling {
    float Start;  // where the first old pixel begins, counted in new pixels
    float Factor;
    int Count;  // the number of old pixels

    // Calls use(old, share) for each old pixel that a new one covers. The shares of a new pixel have the sum
    // 1, unless it lies partly beyond the old ones.
    template <class F> void ForEachIn(int newPixel, F use) const {
        const float from = std::max(0.0f, (static_cast<float>(newPixel) - Start) / Factor);
        const float to =
            std::min(static_cast<float>(Count), (static_cast<float>(newPixel + 1) - Start) / Factor);
        for (int old = static_cast<int>(from); static_cast<float>(old) < to; ++old) {
            const float first = std::max(from, static_cast<float>(old));
            const float last = std::min(to, static_cast<float>(old + 1));
            use(old, (last - first) * Factor);
        }
    }
};

// Pixels row by row, beginning with the top row.
struct Picture {
    int Width = 0, Height = 0;
    std::vector<Premultiplied> Pixels;

    const Premultiplied& At(int x, int y) const { return Pixels[static_cast<std::size_t>(y * Width + x)]; }
};

// Each new pixel gets the mean of the old ones that it covers.
Picture Scale(const FT_Bitmap& bitmap, int width, int height, const Scaling& columns, const Scaling& rows) {
    Picture picture{width, height, {}};
    picture.Pixels.reserve(static_cast<std::size_t>(width * height));
    std::vector<Premultiplied> line(bitmap.width);  // a new row with the old width
    for (int y = 0; y < height; ++y) {
        std::ranges::fill(line, Premultiplied());
        rows.ForEachIn(y, [&](int old, float share) {
            const unsigned char* bgra = bitmap.buffer + old * bitmap.pitch;
            for (Premultiplied& pixel : line) {
                pixel += Premultiplied{static_cast<float>(bgra[2]), static_cast<float>(bgra[1]),
                                       static_cast<float>(bgra[0]), static_cast<float>(bgra[3])} *
                         share;
                bgra += 4;
            }
        });
        for (int x = 0; x < width; ++x) {
            Premultiplied sum;
            columns.ForEachIn(
                x, [&](int old, float share) { sum += line[static_cast<std::size_t>(old)] * share; });
            picture.Pixels.push_back(sum);
        }
    }
    return picture;
}

// Converts the picture to an image with a transparent border. Transparent pixels get the colours of their
// neighbours, because they shine through if the image is drawn between whole pixels.
Bitmap WithBorder(const Picture& picture) {
    Bitmap image{picture.Width + 2, picture.Height + 2, {}};
    for (int y = picture.Height; y >= -1; --y)
        for (int x = -1; x <= picture.Width; ++x) {
            const bool isInside = x >= 0 && x < picture.Width && y >= 0 && y < picture.Height;
            const float alpha = isInside ? picture.At(x, y).A : 0;
            if (alpha >= 1) {
                image.Pixels.push_back(picture.At(x, y).ToColour(alpha));
                continue;
            }
            Premultiplied sum;
            for (int v = std::max(0, y - 1); v <= std::min(picture.Height - 1, y + 1); ++v)
                for (int u = std::max(0, x - 1); u <= std::min(picture.Width - 1, x + 1); ++u)
                    sum += picture.At(u, v);
            image.Pixels.push_back(sum.ToColour(alpha));
        }
    return image;
}

}  // namespace

int CountColouredGlyphs(const FontFace& face, std::u16string_view text) {
    const std::unique_ptr<hb_buffer_t, decltype(&hb_buffer_destroy)> buffer(hb_buffer_create(),
                                                                            hb_buffer_destroy);
    const auto length = static_cast<int>(text.size());
    hb_buffer_add_utf16(buffer.get(), reinterpret_cast<const std::uint16_t*>(text.data()), length, 0, length);
    hb_buffer_guess_segment_properties(buffer.get());
    hb_shape(face.Shaper, buffer.get(), nullptr, 0);
    unsigned count = 0;
    const hb_glyph_info_t* glyphs = hb_buffer_get_glyph_infos(buffer.get(), &count);
    const hb_glyph_position_t* positions = hb_buffer_get_glyph_positions(buffer.get(), &count);
    int visible = 0;
    for (unsigned i = 0; i < count; ++i) {
        if (positions[i].x_advance == 0) continue;  // an invisible character, such as a joiner
        if (!CanDrawInColour(face, glyphs[i].codepoint)) return 0;
        ++visible;
    }
    return visible;
}

std::optional<ColouredGlyph> DrawInColour(const FontFace& face, std::uint32_t glyph, float size) {
    const FT_Face glyphs = face.Glyphs;
    const FT_GlyphSlot slot = glyphs->glyph;
    const float pictureSize = SelectPictures(glyphs, size);
    float scale = 1;
    if (pictureSize > 0 && !FT_Load_Glyph(glyphs, glyph, FT_LOAD_COLOR) &&
        slot->format == FT_GLYPH_FORMAT_BITMAP) {
        scale = size / pictureSize;
    } else if (!HasLayers(glyphs, glyph) ||
               FT_Set_Char_Size(glyphs, 0, static_cast<FT_F26Dot6>(size * 64), 72, 72) ||
               FT_Load_Glyph(glyphs, glyph, FT_LOAD_COLOR) || FT_Render_Glyph(slot, FT_RENDER_MODE_NORMAL)) {
        return {};
    }
    if (slot->bitmap.pixel_mode != FT_PIXEL_MODE_BGRA) return {};

    // Scale the picture down to whole pixels, so that it is sharp if it is drawn there. Do not enlarge it,
    // because the renderer can do that.
    const FT_Bitmap& bitmap = slot->bitmap;
    const float factor = std::min(scale, 1.0f);
    const float left = static_cast<float>(slot->bitmap_left) * factor;
    const float top = static_cast<float>(slot->bitmap_top) * factor;
    const float newLeft = std::floor(left);
    const float newTop = std::ceil(top);
    const float width = std::ceil(left + static_cast<float>(bitmap.width) * factor) - newLeft;
    const float height = newTop - std::floor(top - static_cast<float>(bitmap.rows) * factor);
    const Picture picture = Scale(bitmap, static_cast<int>(width), static_cast<int>(height),
                                  {left - newLeft, factor, static_cast<int>(bitmap.width)},
                                  {newTop - top, factor, static_cast<int>(bitmap.rows)});
    const float enlarged = std::max(scale, 1.0f);
    return ColouredGlyph{WithBorder(picture),
                         {(newLeft - 1) * enlarged, (newTop - height - 1) * enlarged, (width + 2) * enlarged,
                          (height + 2) * enlarged}};
}

}  // namespace Velmora::Platform
