/*
 * Reads the PNG files for a car's paint, shares them between cars, and decodes them when an atlas
 * is needed. Read asks the cache first, then the disk. Compose decodes each image, passes the
 * pixels to a PaintAtlas and returns what that composes. The cache locks only within Find and Add,
 * so no thread holds the lock while it reads a file.
 */
#include "car/paint/PaintFiles.h"

#include <map>
#include <mutex>

#include "base/Forever.h"
#include "base/LastUses.h"
#include "base/Log.h"
#include "data/GameData.h"
#include "formats/ReadOrNothing.h"

namespace Velmora::World {

using namespace Platform;

namespace {

struct Cache {
    std::mutex Mutex;
    std::map<std::string, PngFileRef> Files;  // by path
    LastUses<std::string> Uses;

    PngFileRef Find(const std::string& path) {
        const std::scoped_lock lock(Mutex);
        const auto known = Files.find(path);
        if (known == Files.end()) return nullptr;
        Uses.Add(path);
        return known->second;
    }

    // Returns the file, or the one that another thread has added in the meantime.
    PngFileRef Add(const PngFileRef& file) {
        constexpr std::size_t mostUnused = 100;
        const std::scoped_lock lock(Mutex);
        // If two threads have read the same path, try_emplace keeps the first file, and both get
        // that one.
        const PngFileRef added = Files.try_emplace(file->Path, file).first->second;
        Uses.Add(file->Path);
        Uses.DropUnused(
            mostUnused, [this](const std::string& path) { return Files.at(path).use_count() == 1; },
            [this](const std::string& path) { Files.erase(path); });
        return added;
    }
};

// The pointer is a copy: a file that is read again here serves this call, while the PaintFiles
// keeps its empty one.
std::optional<Bitmap> Decode(PngFileRef file) {
    if (file && file->Bytes.empty()) file = PaintFiles::Read(file->Path);  // The disk may answer by now.
    if (!file) return {};
    auto image = DecodePng(file->Bytes);
    if (!image) Log::Warning(file->Path + ": damaged or unreadable");
    return image;
}

}  // namespace

PngFileRef PaintFiles::Read(const std::string& path) {
    static auto& cache = Forever<Cache>();
    if (PngFileRef known = cache.Find(path)) return known;
    if (!GameData::Exists(path)) return nullptr;
    const auto read = [&path] { return GameData::Bytes(path); };
    const auto file = std::make_shared<const PngFile>(PngFile{path, ReadOrNothing(path, read)});
    // A file without bytes is not cached, so that the next call tries the disk again.
    return file->Bytes.empty() ? file : cache.Add(file);
}

Pixels PaintFiles::Compose() const {
    PaintAtlas atlas;
    atlas.Paints = Paints;
    atlas.Glosses = Glosses;
    // If the mask is missing, damaged or of an unsuitable size, atlas.Mask stays empty and the
    // body becomes black.
    if (auto mask = Decode(Mask)) atlas.Mask = PaintAtlas::MaskTo512(std::move(*mask));
    // Decals are read with the same index as the mask, so an image with any other number of pixels
    // must be left out.
    for (const Decal& decal : Decals)
        if (auto image = Decode(decal.Image); image && image->Pixels.size() == PaintAtlas::Size)
            atlas.Decals.push_back({std::move(image->Pixels), decal.Paints});
    for (const Paste& paste : Pastes)
        if (auto image = Decode(paste.Image))
            atlas.Pastes.push_back({paste.X, paste.Y, image->Width, image->Height, std::move(image->Pixels)});
    return atlas.Compose();
}

}  // namespace Velmora::World
