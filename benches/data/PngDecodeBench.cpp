// Compares our PNG decoder with libpng. The test image is large, and libpng has chosen the filters of its
// rows.
#include <benchmark/benchmark.h>
#include <png.h>

#include <cmath>

#include "data/PngDecode.h"

namespace Velmora::World {
namespace {

constexpr std::uint32_t Edge = 2048;

// The lambda runs on the first call only, so both benchmarks decode the same bytes. They fetch the
// image before their timed loops, which keeps the cost of making it out of the results.
const ByteBuffer& TestImage() {
    static const ByteBuffer png = [] {
        ByteBuffer pixels(Edge * Edge * 4);
        unsigned seed = 1;
        for (std::uint32_t y = 0; y < Edge; ++y)
            for (std::uint32_t x = 0; x < Edge; ++x)
                for (std::uint32_t c = 0; c < 4; ++c) {
                    // The seed is fixed and unsigned overflow wraps around, so each run makes the
                    // same noise.
                    seed = seed * 1103515245 + 12345;
                    const double wave = std::sin(x * 0.01 * (c + 1)) * std::cos(y * 0.013) * 100 + 128;
                    // The wave lies between 28 and 228 and the noise adds 0 to 3, so the sum stays
                    // below 232 and fits into a byte.
                    pixels[(y * Edge + x) * 4 + c] = static_cast<std::uint8_t>(wave + (seed >> 16) % 4);
                }
        png_image image{};
        image.version = PNG_IMAGE_VERSION;
        image.width = image.height = Edge;
        image.format = PNG_FORMAT_RGBA;
        // This is only an upper bound for the size of the file. The call below replaces it with
        // the number of bytes written, and the buffer is then cut to that.
        png_alloc_size_t size = PNG_IMAGE_PNG_SIZE_MAX(image);
        ByteBuffer file(size);
        png_image_write_to_memory(&image, file.data(), &size, 0, pixels.data(), 0, nullptr);
        file.resize(size);
        return file;
    }();
    return png;
}

void DecodeWithOurs(benchmark::State& state) {
    const ByteBuffer& png = TestImage();
    for (auto _ : state) benchmark::DoNotOptimize(PngDecode::Decode(png));
}

void DecodeWithLibPng(benchmark::State& state) {
    const ByteBuffer& png = TestImage();
    for (auto _ : state) {
        png_image image{};
        image.version = PNG_IMAGE_VERSION;
        png_image_begin_read_from_memory(&image, png.data(), png.size());
        // The format must be set after the header has been read, which fills in the image's own
        // format, and before PNG_IMAGE_SIZE, which calculates the buffer size from it.
        image.format = PNG_FORMAT_RGBA;
        ByteBuffer pixels(PNG_IMAGE_SIZE(image));
        png_image_finish_read(&image, nullptr, pixels.data(), 0, nullptr);
        benchmark::DoNotOptimize(pixels.data());
    }
}

BENCHMARK(DecodeWithOurs)->Unit(benchmark::kMillisecond);
BENCHMARK(DecodeWithLibPng)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace Velmora::World
