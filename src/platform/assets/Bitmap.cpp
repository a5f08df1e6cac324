#include "platform/assets/Bitmap.h"

#include <png.h>

#include <algorithm>
#include <csetjmp>

#include "base/Errors.h"
#include "platform/assets/PlainPng.h"

namespace Velmora::Platform {

namespace {

constexpr int LargestEdge = 16384;

// The part of a file that libpng has not read yet.
struct Reader {
    std::span<const std::uint8_t> Rest;

    static void Read(png_struct* png, png_byte* into, std::size_t count) {
        auto& rest = static_cast<Reader*>(png_get_io_ptr(png))->Rest;
        if (count > rest.size()) png_error(png, "ends early");
        std::copy_n(rest.begin(), count, into);
        rest = rest.subspan(count);
    }
};

void Fail(png_struct* png, const char*) { png_longjmp(png, 1); }
void Ignore(png_struct*, const char*) {}

// On an error, libpng jumps back to the first line of this function with longjmp, which skips destructors. So
// the function must not have any local variable with a destructor. The gamma of the file is ignored: colours
// stay as they are stored.
bool Decode(png_struct* png, png_info* info, Reader* reader, Bitmap* image, std::vector<png_byte*>* rows) {
    if (setjmp(png_jmpbuf(png))) return false;
    png_set_read_fn(png, reader, Reader::Read);
    png_set_user_limits(png, LargestEdge, LargestEdge);
    png_read_info(png, info);
    // This is the highest compression ratio of deflate. A header that asks for more is damaged.
    constexpr std::size_t mostExpansion = 1032;
    if (png_get_rowbytes(png, info) * png_get_image_height(png, info) / mostExpansion > reader->Rest.size())
        return false;
    png_set_expand(png);
    png_set_strip_16(png);
    png_set_gray_to_rgb(png);
    png_set_add_alpha(png, 255, PNG_FILLER_AFTER);
    png_set_interlace_handling(png);
    png_read_update_info(png, info);
    const png_uint_32 width = png_get_image_width(png, info);
    const png_uint_32 height = png_get_image_height(png, info);
    image->Width = static_cast<int>(width);
    image->Height = static_cast<int>(height);
    image->Pixels.resize(std::size_t{width} * height);
    rows->resize(height);
    for (png_uint_32 i = 0; i < height; ++i)
        (*rows)[i] = reinterpret_cast<png_byte*>(&image->Pixels[std::size_t{width} * (height - 1 - i)]);
    png_read_image(png, rows->data());
    png_read_end(png, nullptr);
    return true;
}

// Returns no image for files that libpng has to decode: those of a kind that PlainPng does not support, and
// those that seem damaged.
std::optional<Bitmap> DecodePlain(std::span<const std::uint8_t> file) try {
    const auto png = PlainPng::Open(file);
    if (!png || png->HasTransparentColour() || std::max(png->Width(), png->Height()) > LargestEdge) return {};
    Bitmap image{png->Width(), png->Height(), {}};
    image.Pixels.resize(static_cast<std::size_t>(image.Width) * static_cast<std::size_t>(image.Height));
    const std::span bytes(reinterpret_cast<std::uint8_t*>(image.Pixels.data()), 4 * image.Pixels.size());
    if (!png->Decode(bytes, PlainPng::CheckSum::Compared)) return {};
    return image;
} catch (const Exception&) {
    return {};
}

std::optional<Bitmap> DecodeByLibPng(std::span<const std::uint8_t> file) {
    if (file.size() < 8 || png_sig_cmp(file.data(), 0, 8) != 0) return {};
    png_struct* png = png_create_read_struct(PNG_LIBPNG_VER_STRING, nullptr, Fail, Ignore);
    if (!png) throw OutOfMemoryException("no memory for a picture");
    png_info* info = png_create_info_struct(png);
    Reader reader{file};
    Bitmap image;
    std::vector<png_byte*> rows;
    const bool isWhole = info && Decode(png, info, &reader, &image, &rows);
    png_destroy_read_struct(&png, &info, nullptr);
    if (!isWhole) return {};
    return image;
}

}  // namespace

std::optional<Bitmap> DecodePng(std::span<const std::uint8_t> file) {
    if (auto image = DecodePlain(file)) return image;
    return DecodeByLibPng(file);
}

ByteBuffer EncodePng(const Bitmap& image) {
    png_image png{};
    png.version = PNG_IMAGE_VERSION;
    png.width = static_cast<png_uint_32>(image.Width);
    png.height = static_cast<png_uint_32>(image.Height);
    png.format = PNG_FORMAT_RGBA;
    png_alloc_size_t size = PNG_IMAGE_PNG_SIZE_MAX(png);
    ByteBuffer file(size);
    const int stride = -4 * image.Width;  // negative, because the top row is the last one in memory
    if (!png_image_write_to_memory(&png, file.data(), &size, 0, image.Pixels.data(), stride, nullptr))
        throw InvalidOperationException(std::string("cannot write a picture: ") + png.message);
    file.resize(size);
    return file;
}

}  // namespace Velmora::Platform
