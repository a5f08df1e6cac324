#include "world/roads/LevelZones.h"

#include <algorithm>
#include <cmath>
#include <future>
#include <map>

#include "base/Forever.h"
#include "base/Futures.h"
#include "base/LastUses.h"
#include "base/ReadOnce.h"
#include "base/Scan.h"
#include "base/WorkerPool.h"
#include "data/GameData.h"

namespace Velmora::World {

using namespace Platform;
using TextureAsset = Asset<Texture2D>;

namespace {

std::vector<LevelZones::Zone> ReadZones(const std::string& text) {
    std::vector<LevelZones::Zone> zones;
    for (std::size_t offset = 0; const auto level = Scan(text, offset, "<level limit='#'>");) {
        const std::size_t end = text.find("</level>", offset);
        if (end == text.npos) break;
        const std::string_view body = std::string_view(text).substr(offset, end - offset);
        std::map<int, Vec2> corners;
        for (std::size_t v = 0; const auto vertex = Scan(body, v, "<vertex x='*' y='*' index='#'");)
            corners[vertex->Int(2)] = {vertex->Float(0), vertex->Float(1)};
        auto& triangles = zones.emplace_back(LevelZones::Zone{level->Int(0), {}}).Triangles;
        for (std::size_t t = 0; const auto triangle = Scan(body, t, "<triangle index='# # #'");) {
            const auto a = corners.find(triangle->Int(0));
            const auto b = corners.find(triangle->Int(1));
            const auto c = corners.find(triangle->Int(2));
            if (a != corners.end() && b != corners.end() && c != corners.end())
                triangles.push_back({a->second, b->second, c->second});
        }
        offset = end;
    }
    return zones;
}

// ---- The dimmed map

// The part of game space that a map shows.
struct Square {
    float X0, Y0, Span;
};

// Darkens each pixel whose middle is outside of the zone. Returns false if there is no such pixel.
bool Dim(std::span<Colour32> pixels, int width, int height, const LevelZones::Zone& zone,
         const Square& shown) {
    if (pixels.empty()) return false;
    constexpr float brightness = 0.3f;
    std::vector<bool> isInside(pixels.size());
    for (const LevelZones::Triangle& triangle : zone.Triangles) {
        LevelZones::Triangle t = triangle;  // with coordinates in pixels of the map
        for (Vec2& corner : t)
            corner = {(corner.X - shown.X0) / shown.Span * static_cast<float>(width),
                      (corner.Y - shown.Y0) / shown.Span * static_cast<float>(height)};
        // Returns a range of columns or rows that contains the whole triangle: its first one, and the one
        // after its last.
        const auto range = [&t](float Vec2::*part, int size) {
            const auto [low, high] = std::minmax({t[0].*part, t[1].*part, t[2].*part});
            // max(0, value) is 0 if the value is NaN; with the other order of arguments it would be NaN.
            const auto within = [size](float value) {
                return static_cast<int>(std::min(std::max(0.0f, value), static_cast<float>(size)));
            };
            return std::pair(within(std::floor(low)), within(std::ceil(high) + 1));
        };
        const auto [left, right] = range(&Vec2::X, width);
        const auto [bottom, top] = range(&Vec2::Y, height);
        for (int row = bottom; row < top; ++row)
            for (int column = left; column < right; ++column) {
                const auto pixel = static_cast<std::size_t>(row * width + column);
                if (!isInside[pixel])
                    isInside[pixel] = LevelZones::InTri(
                        {static_cast<float>(column) + 0.5f, static_cast<float>(row) + 0.5f}, t);
            }
    }
    bool hasChanged = false;
    for (std::size_t i = 0; i < pixels.size(); ++i) {
        if (isInside[i]) continue;
        hasChanged = true;
        for (std::uint8_t* channel : {&pixels[i].R, &pixels[i].G, &pixels[i].B})
            *channel = static_cast<std::uint8_t>(static_cast<float>(*channel) * brightness);
    }
    return hasChanged;
}

// Returns a copy of a texture's pixels. It is empty if they are not in main memory, or if their format is not
// Rgba8.
std::vector<Colour32> PixelsOf(const TextureAsset& texture) {
    if (!texture->IsReadable() || texture->GetShape().Format != TextureFormat::Rgba8) return {};
    const auto pixels = texture->Pixels();
    return {pixels.begin(), pixels.end()};
}

// One task: a map, and the zone in which it stays bright.
struct Dimming {
    TextureAsset Source;
    const LevelZones::Zone* Zone;
    Square Shown;

    using Key = std::pair<std::uint64_t, int>;  // the id of the source, and the limit of the zone
    Key GetKey() const { return {Source.Id(), Zone->Limit}; }

    // Returns a function that computes the pixels of the dimmed map. Any thread may call it. Its result is
    // empty if the map stays as it is.
    std::function<std::vector<Colour32>()> MakeWork() const {
        return [pixels = PixelsOf(Source), width = Source->Width(), height = Source->Height(), zone = Zone,
                shown = Shown]() mutable {
            return Dim(pixels, width, height, *zone, shown) ? std::move(pixels) : std::vector<Colour32>{};
        };
    }

    // Makes the dimmed texture from its pixels. Without any, the map stays as it is: returns the source.
    TextureAsset Finish(const std::vector<Colour32>& pixels) const {
        if (pixels.empty()) return Source;
        const auto result = Make<Texture2D>(Source->Width(), Source->Height());
        result->Wrap = Source->Wrap;
        result->Filter = Source->Filter;
        std::ranges::copy(pixels, result->Pixels().begin());
        result->UploadAsIs();
        result->DropPixels();
        result->Recreate = [dimming = *this] {
            const auto newPixels = dimming.MakeWork()();
            return newPixels.empty() ? nullptr : dimming.Finish(newPixels);
        };
        return result;
    }
};

struct Job {
    Dimming Task;
    std::future<std::vector<Colour32>> Pixels;
    std::vector<Ref<Image>> Images;  // hidden images that will show the result
};
std::map<Dimming::Key, TextureAsset> results;
LastUses<Dimming::Key> usesOfResults;
std::vector<Job> runningJobs;

// Returns the finished texture, or null.
TextureAsset ResultOf(const Dimming& dimming) {
    const auto result = results.find(dimming.GetKey());
    if (result == results.end()) return nullptr;
    usesOfResults.Add(result->first);
    return result->second;
}

// Keeps a finished texture for later calls, and drops old ones that nobody shows any more.
void Keep(const Dimming& dimming, const TextureAsset& texture) {
    constexpr std::size_t mostUnused = 2;
    results[dimming.GetKey()] = texture;
    usesOfResults.Add(dimming.GetKey());
    usesOfResults.DropUnused(
        mostUnused, [](const Dimming::Key& key) { return results.at(key).HasOneOwner(); },
        [](const Dimming::Key& key) { results.erase(key); });
}

}  // namespace

// ---- Zones

const std::vector<LevelZones::Zone>& LevelZones::Of(const std::string& area) {
    static auto& files = Forever<ReadOnce<std::vector<Zone>>>();
    const std::string path = "ui/fullmap/" + area + "/fieldlevelsetting.xml";
    return files.Get(path, [&path] { return ReadZones(GameData::Text(path)); });
}

const LevelZones::Zone* LevelZones::ShownZone(const std::string& area, int level) {
    const auto& zones = Of(area);
    const auto above = std::ranges::find_if(zones, [level](const Zone& zone) { return zone.Limit > level; });
    if (above != zones.end()) return &*above;
    return zones.empty() ? nullptr : &zones.back();
}

bool LevelZones::InsideAllowed(const std::string& area, int level, float x, float y) {
    const Zone* lowest = nullptr;
    for (const Zone& zone : Of(area))
        if (zone.Limit > level && (!lowest || zone.Limit < lowest->Limit)) lowest = &zone;
    return !lowest || lowest->Triangles.empty() ||
           std::ranges::any_of(lowest->Triangles, [=](const Triangle& t) {
               return InTri({x, y}, t);
           });
}

int LevelZones::WallLevel(const std::string& area, int level, float x, float y) {
    constexpr int openForAll = 99;
    return InsideAllowed(area, level, x, y) ? level : openForAll;
}

bool LevelZones::InTri(const Vec2& point, const Triangle& triangle) {
    // Positive if the point is to the left of the line from `from` to `to`, negative to the right, 0 on the
    // line.
    const auto side = [&point](const Vec2& from, const Vec2& to) {
        return (to.X - from.X) * (point.Y - from.Y) - (to.Y - from.Y) * (point.X - from.X);
    };
    const float a = side(triangle[0], triangle[1]);
    const float b = side(triangle[1], triangle[2]);
    const float c = side(triangle[2], triangle[0]);
    return !(a < 0 || b < 0 || c < 0) || !(a > 0 || b > 0 || c > 0);
}

// ---- The full map

TextureAsset LevelZones::Mask(const std::string& area, int level, const TextureAsset& map, float x0, float y0,
                              float span) {
    const Zone* zone = map ? ShownZone(area, level) : nullptr;
    if (!zone) return map;
    const Dimming dimming{map, zone, {x0, y0, span}};
    if (const auto result = ResultOf(dimming)) return result;
    const TextureAsset result = dimming.Finish(dimming.MakeWork()());
    Keep(dimming, result);
    return result;
}

void LevelZones::MaskInto(const Ref<Image>& image, const std::string& area, int level,
                          const TextureAsset& map, float x0, float y0, float span) {
    // The image may still be waiting for another map.
    for (Job& job : runningJobs)
        if (std::erase(job.Images, image)) image->SetEnabled(true);
    image->Shown.Texture = map;
    const Zone* zone = map ? ShownZone(area, level) : nullptr;
    if (!zone) return;
    const Dimming dimming{map, zone, {x0, y0, span}};
    if (const auto result = ResultOf(dimming)) {
        image->Shown.Texture = result;
        return;
    }
    image->SetEnabled(false);
    const auto job = std::ranges::find_if(
        runningJobs, [&dimming](const Job& other) { return other.Task.GetKey() == dimming.GetKey(); });
    if (job != runningJobs.end())
        job->Images.push_back(image);
    else
        runningJobs.push_back({dimming, WorkerPool::Shared().Run(dimming.MakeWork()), {image}});
}

// Handles one result at most, so that no frame takes too long.
void LevelZones::Pump() {
    const auto ready = std::ranges::find_if(runningJobs, [](const Job& job) { return IsReady(job.Pixels); });
    if (ready == runningJobs.end()) return;
    Job job = std::move(*ready);
    runningJobs.erase(ready);
    const TextureAsset& source = job.Task.Source;
    TextureAsset result = source;
    try {
        if (source) result = job.Task.Finish(job.Pixels.get());
    } catch (const std::exception&) {
        // Show the map without dimming it.
    }
    Keep(job.Task, result);
    for (const auto& image : job.Images) {
        if (!image || image->Shown.Texture != source) continue;
        image->Shown.Texture = result;
        image->SetEnabled(true);
    }
}

}  // namespace Velmora::World
