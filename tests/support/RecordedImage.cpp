/*
 * Shrinks a drawn PNG to a small image and compares it with a recorded one of that small size.
 * IsImageAsRecorded leads: it decodes the drawn file, chooses the size of the squares, calls
 * Shrink, and hands both small images to DescribeDifference, whose empty text stands for success.
 * When recording, it writes the shrunken image and not the drawn one, so both sides of a later
 * comparison have gone through the same averaging.
 */
#include "tests/support/RecordedImage.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <iterator>
#include <numeric>
#include <vector>

#include "base/Files.h"
#include "platform/assets/Bitmap.h"
#include "tests/support/Recorded.h"

namespace Velmora::Testing {

using Platform::Bitmap, Platform::Colour32;

namespace {

constexpr int recordedWidth = 80;

// Returns an image with the mean colour of each square of `size` x `size` pixels.
Bitmap Shrink(const Bitmap& image, int size) {
    // The divisions drop what is left over at the far edges, and the loops stop at the same place,
    // so Pixels gets exactly Width * Height entries. For 1930 x 1090 and a size of 24, the result
    // is 80 x 45, and the last 10 columns and rows do not count.
    Bitmap small{image.Width / size, image.Height / size, {}};
    for (int top = 0; top + size <= image.Height; top += size)
        for (int left = 0; left + size <= image.Width; left += size) {
            int r = 0, g = 0, b = 0;
            for (int y = top; y < top + size; ++y)
                for (int x = left; x < left + size; ++x) {
                    const Colour32& pixel = image.Pixels[static_cast<std::size_t>(y * image.Width + x)];
                    r += pixel.R;
                    g += pixel.G;
                    b += pixel.B;
                }
            const auto mean = [size](int sum) { return static_cast<std::uint8_t>(sum / (size * size)); };
            small.Pixels.push_back({mean(r), mean(g), mean(b), 255});
        }
    return small;
}

// Takes the channel that differs most. Alpha is left out, as Shrink sets it to 255.
int Difference(const Colour32& a, const Colour32& b) {
    return std::max({std::abs(a.R - b.R), std::abs(a.G - b.G), std::abs(a.B - b.B)});
}

// Describes how an image differs from the recorded one, which has the same size. Returns an empty text if
// they look the same. `square` is the size of the squares that their pixels stand for.
std::string DescribeDifference(const Bitmap& recorded, const Bitmap& now, int square) {
    // Drivers and processors differ by up to 7 in a few places, and by 0.1 on average.
    constexpr int mostAnywhere = 20;
    constexpr double mostOnAverage = 0.5;
    std::vector<int> differences;
    std::ranges::transform(recorded.Pixels, now.Pixels, std::back_inserter(differences), Difference);
    const auto largest = std::ranges::max_element(differences);
    const double mean = std::accumulate(differences.begin(), differences.end(), 0.0) /
                        static_cast<double>(differences.size());
    // Both limits are needed. The largest difference finds a small spot that the mean would hide,
    // and the mean finds a faint change of the whole image: a shift of 1 everywhere is far below
    // 20, but fails with a mean of 1.
    if (*largest <= mostAnywhere && mean <= mostOnAverage) return "";
    const int place = static_cast<int>(largest - differences.begin());
    // Turns the index back into a position in the drawn image, with row 0 at the bottom. With 80 x
    // 45 pixels and squares of 24, place 165 is column 5 of row 2, which gives (120, 1008).
    const int x = place % now.Width * square;
    const int y = (now.Height - 1 - place / now.Width) * square;
    return fmt::format(
        "The colours differ by {} of 255 at ({}, {}), counted from the upper left corner, and by {:.1f} on "
        "average. At most {} and {} are allowed.",
        *largest, x, y, mean, mostAnywhere, mostOnAverage);
}

}  // namespace

testing::AssertionResult IsImageAsRecorded(const std::string& name, const std::string& drawn) {
    const std::string path = RecordPath(name);
    const auto fail = [&](const std::string& problem) {
        return testing::AssertionFailure() << problem << "\nrecorded: " << path
                                           << "\ndrawn:    " << std::filesystem::absolute(drawn).string()
                                           << "\nIf this is deliberate, record the image anew with RECORD=1 "
                                              "./test PATTERN, and look at the drawn one.";
    };
    if (!Files::Exists(drawn)) return fail("The image was not drawn.");
    const Bitmap image = Platform::DecodePng(Files::ReadAll(drawn)).value();
    // A width of 1920 gives squares of 24. Images narrower than 160 pixels are compared pixel by
    // pixel, since the size must not become 0.
    const int square = std::max(image.Width / recordedWidth, 1);
    const Bitmap now = Shrink(image, square);
    std::string difference = "There is no recorded image.";
    if (Files::Exists(path)) {
        const auto recorded = Platform::DecodePng(Files::ReadAll(path));
        // DescribeDifference pairs pixels by their index, so images of different sizes must not
        // reach it.
        const bool hasSameSize = recorded && recorded->Width == now.Width && recorded->Height == now.Height;
        difference = hasSameSize ? DescribeDifference(*recorded, now, square)
                                 : "The recorded image is damaged or has another size.";
    }
    if (difference.empty()) return testing::AssertionSuccess();
    // When recording, a missing, damaged or differently sized record also gets past this line and
    // is replaced.
    if (!IsRecording()) return fail(difference);
    Files::CreateFolders(Files::Parent(path));
    Files::Replace(path, EncodePng(now));
    return testing::AssertionSuccess();
}

}  // namespace Velmora::Testing
