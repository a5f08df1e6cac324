#include "platform/assets/Bitmap.h"

#include <png.h>

#include <algorithm>
#include <csetjmp>

#include "base/Errors.h"
#include "platform/assets/PlainPng.h"

namespace Velmora::Platform {

namespace {

constexpr int Largest = 16384;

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

// An error jumps out of libpng, so nothing in here may need a destructor. Colours stay as they are stored,
// whatever gamma the file names.
bool Decode(png_struct* png, png_info* info, Reader* reader, Bitmap* picture, std::vector<png_byte*>* rows) {
    if (setjmp(png_jmpbuf(png))) return false;
    png_set_read_fn(png, reader, Reader::Read);
    png_set_user_limits(png, Largest, Largest);
    png_read_info(png, info);
    constexpr std::size_t mostExpansion = 1032;  // deflate cannot do more
    if (png_get_rowbytes(png, info) * png_get_image_height(png, info) / mostExpansion > reader->Rest.size())
        return false;
    png_set_expand(png);
    png_set_strip_16(png);
    png_set_gray_to_rgb(png);
    png_set_add_alpha(png, 255, PNG_FILLER_AFTER);
    png_set_interlace_handling(png);
    png_read_update_info(png, info);
    const png_uint_32 width = png_get_image_width(png, info), height = png_get_image_height(png, info);
    picture->Width = static_cast<int>(width), picture->Height = static_cast<int>(height);
    picture->Pixels.resize(std::size_t{width} * height);
    rows->resize(height);
    for (png_uint_32 i = 0; i < height; ++i)
        (*rows)[i] = reinterpret_cast<png_byte*>(&picture->Pixels[std::size_t{width} * (height - 1 - i)]);
    png_read_image(png, rows->data());
    png_read_end(png, nullptr);
    return true;
}

// None for what is better left to libpng: other kinds, and files that seem damaged.
std::optional<Bitmap> DecodePlain(std::span<const std::uint8_t> file) try {
    const auto png = PlainPng::Open(file);
    if (!png || png->HasTransparentColour() || std::max(png->Width(), png->Height()) > Largest) return {};
    Bitmap picture{png->Width(), png->Height(), {}};
    picture.Pixels.resize(static_cast<std::size_t>(picture.Width) * static_cast<std::size_t>(picture.Height));
    const std::span bytes(reinterpret_cast<std::uint8_t*>(picture.Pixels.data()), 4 * picture.Pixels.size());
    if (!png->Decode(bytes, PlainPng::CheckSum::Compared)) return {};
    return picture;
} catch (const Exception&) {
    return {};
}

std::optional<Bitmap> DecodeByLibPng(std::span<const std::uint8_t> file) {
    if (file.size() < 8 || png_sig_cmp(file.data(), 0, 8) != 0) return {};
    png_struct* png = png_create_read_struct(PNG_LIBPNG_VER_STRING, nullptr, Fail, Ignore);
    if (!png) throw OutOfMemoryException("no memory for a picture");
    png_info* info = png_create_info_struct(png);
    Reader reader{file};
    Bitmap picture;
    std::vector<png_byte*> rows;
    const bool isWhole = info && Decode(png, info, &reader, &picture, &rows);
    png_destroy_read_struct(&png, &info, nullptr);
    if (!isWhole) return {};
    return picture;
}

}  // namespace

std::optional<Bitmap> DecodePng(std::span<const std::uint8_t> file) {
    if (auto picture = DecodePlain(file)) return picture;
    return DecodeByLibPng(file);
}

ByteBuffer EncodePng(const Bitmap& picture) {
    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    image.width = static_cast<png_uint_32>(picture.Width);
    image.height = static_cast<png_uint_32>(picture.Height);
    image.format = PNG_FORMAT_RGBA;
    png_alloc_size_t size = PNG_IMAGE_PNG_SIZE_MAX(image);
    ByteBuffer file(size);
    // A negative stride: the last row of the memory is the top one.
    if (!png_image_write_to_memory(&image, file.data(), &size, 0, picture.Pixels.data(), -4 * picture.Width,
                                   nullptr))
        throw InvalidOperationException(std::string("cannot write a picture: ") + image.message);
    file.resize(size);
    return file;
}

}  // namespace Velmora::Platform
