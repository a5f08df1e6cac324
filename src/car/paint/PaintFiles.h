// What the paint of a car is mixed from. It is kept as long as the car exists, because the phone may take
// away the graphics memory while the disk does not answer. The images stay PNG files, which need a fraction
// of the memory of their pixels.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/Bytes.h"
#include "car/paint/PaintAtlas.h"

namespace Velmora::World {

// An image in main memory that has not been decoded.
struct PngFile {
    std::string Path;
    ByteBuffer Bytes;  // empty if the disk could not read the file
};
using PngFileRef = std::shared_ptr<const PngFile>;

// Any thread may read the images and compose the atlas.
struct PaintFiles {
    struct Decal {
        PngFileRef Image;
        std::optional<PaintAtlas::Colours> Paints;
    };
    struct Paste {
        int X, Y;
        PngFileRef Image;
    };

    // These have the same meaning as in PaintAtlas. Images may be null.
    PngFileRef Mask;
    PaintAtlas::Colours Paints;
    std::array<float, 3> Glosses{};
    std::vector<Decal> Decals;
    std::vector<Paste> Pastes;

    // Decodes the images and composes the atlas. Reads images again that the disk could not read before.
    // Damaged images are logged, and then ignored.
    Pixels Compose() const;

    // Returns an image of the game data, or null if the file is missing. Cars with the same image share it.
    // Of the images that no car uses any more, only the last 100 are kept.
    static PngFileRef Read(const std::string& path);
};

}  // namespace Velmora::World
