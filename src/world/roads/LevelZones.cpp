#include "world/roads/LevelZones.h"

#include <algorithm>
#include <cmath>
#include <future>
#include <map>

#include "base/Forever.h"
#include "base/Futures.h"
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
    for (std::size_t at = 0; const auto level = Scan(text, at, "<level limit='#'>");) {
        const std::size_t end = text.find("</level>", at);
        if (end == text.npos) break;
        const std::string_view body = std::string_view(text).substr(at, end - at);
        std::map<int, Vec2> corners;
        for (std::size_t v = 0; const auto vertex = Scan(body, v, "<vertex x='*' y='*' index='#'");)
            corners[vertex->Int(2)] = {vertex->Float(0), vertex->Float(1)};
        auto& triangles = zones.emplace_back(LevelZones::Zone{level->Int(0), {}}).Triangles;
        for (std::size_t t = 0; const auto triangle = Scan(body, t, "<triangle index='# # #'");) {
            const auto a = corners.find(triangle->Int(0)), b = corners.find(triangle->Int(1)),
                       c = corners.find(triangle->Int(2));
            if (a != corners.end() && b != corners.end() && c != corners.end())
                triangles.push_back({a->second, b->second, c->second});
        }
        at = end;
    }
    return zones;
}

// ---- Dimming

// The part of the world that a picture shows.
struct Square {
    float X0, Y0, Span;
};

// Darkens what lies outside of all triangles, judged by the middle of each pixel; false when nothing does, or
// there are no pixels.
bool Dim(std::span<Colour32> pixels, int width, int height, const LevelZones::Zone& zone,
         const Square& shown) {
    if (pixels.empty()) return false;
    constexpr float dim = 0.3f;
    std::vector<bool> isInside(pixels.size());
    for (const LevelZones::Triangle& triangle : zone.Triangles) {
        LevelZones::Triangle t = triangle;
        for (Vec2& corner : t)
            corner = {(corner.X - shown.X0) / shown.Span * static_cast<float>(width),
                      (corner.Y - shown.Y0) / shown.Span * static_cast<float>(height)};
        const auto range = [&t](float Vec2::*part, int size) {
            const auto [low, high] = std::minmax({t[0].*part, t[1].*part, t[2].*part});
            // In this order what is no number counts as 0.
            const auto within = [size](float value) {
                return static_cast<int>(std::min(std::max(0.0f, value), static_cast<float>(size)));
            };
            return std::pair(within(std::floor(low)), within(std::ceil(high) + 1));
        };
        const auto [left, right] = range(&Vec2::X, width);
        const auto [bottom, top] = range(&Vec2::Y, height);
        for (int row = bottom; row < top; ++row)
            for (int column = left; column < right; ++column) {
                const auto at = static_cast<std::size_t>(row * width + column);
                if (!isInside[at])
                    isInside[at] = LevelZones::InTri(
                        {static_cast<float>(column) + 0.5f, static_cast<float>(row) + 0.5f}, t);
            }
    }
    bool isAll = true;
    for (std::size_t i = 0; i < pixels.size(); ++i) {
        if (isInside[i]) continue;
        isAll = false;
        for (std::uint8_t* channel : {&pixels[i].R, &pixels[i].G, &pixels[i].B})
            *channel = static_cast<std::uint8_t>(static_cast<float>(*channel) * dim);
    }
    return !isAll;
}

// None for a picture that cannot be read.
std::vector<Colour32> PixelsOf(const TextureAsset& tex) {
    if (!tex->IsReadable() || tex->GetShape().Format != TextureFormat::Rgba8) return {};
    const auto pixels = tex->Pixels();
    return {pixels.begin(), pixels.end()};
}

// A picture, and which part of it stays bright.
struct Dimming {
    TextureAsset Source;
    const LevelZones::Zone* Zone;
    Square Shown;

    using Name = std::pair<std::uint64_t, int>;  // of the source, and the zone's limit
    Name Key() const { return {Source.Id(), Zone->Limit}; }

    // For any thread. Gives nothing when there is nothing to dim.
    std::function<std::vector<Colour32>()> Work() const {
        return [pixels = PixelsOf(Source), width = Source->Width(), height = Source->Height(), zone = Zone,
                shown = Shown]() mutable {
            return Dim(pixels, width, height, *zone, shown) ? std::move(pixels) : std::vector<Colour32>{};
        };
    }

    // The source itself where there is nothing to dim.
    TextureAsset Finish(const std::vector<Colour32>& pixels) const {
        if (pixels.empty()) return Source;
        const auto result = Make<Texture2D>(Source->Width(), Source->Height());
        result->Wrap = Source->Wrap;
        result->Filter = Source->Filter;
        std::ranges::copy(pixels, result->Pixels().begin());
        result->UploadAsIs();
        result->DropPixels();
        result->Recreate = [own = *this] {
            const auto again = own.Work()();
            return again.empty() ? nullptr : own.Finish(again);
        };
        return result;
    }
};

struct Job {
    Dimming Of;
    std::future<std::vector<Colour32>> Work;
    std::vector<Ref<Image>> Images;  // wait for it
};
std::map<Dimming::Name, TextureAsset> masked;
std::vector<Job> running;

TextureAsset Known(const Dimming& dimming) {
    const auto known = masked.find(dimming.Key());
    return known == masked.end() ? nullptr : known->second;
}

}  // namespace

// ---- Zones

const std::vector<LevelZones::Zone>& LevelZones::Of(const std::string& area) {
    static auto& maps = Forever<ReadOnce<std::vector<Zone>>>();  // workers may still read them
    const std::string path = "ui/fullmap/" + area + "/fieldlevelsetting.xml";
    return maps.Get(path, [&path] { return ReadZones(GameData::Text(path)); });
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
    constexpr int open = 99;
    return InsideAllowed(area, level, x, y) ? level : open;
}

// Wound either way; the edges belong to it.
bool LevelZones::InTri(const Vec2& p, const Triangle& t) {
    const auto side = [&p](const Vec2& a, const Vec2& b) {
        return (b.X - a.X) * (p.Y - a.Y) - (b.Y - a.Y) * (p.X - a.X);
    };
    const float a = side(t[0], t[1]), b = side(t[1], t[2]), c = side(t[2], t[0]);
    return !(a < 0 || b < 0 || c < 0) || !(a > 0 || b > 0 || c > 0);
}

// ---- The full map

TextureAsset LevelZones::Mask(const std::string& area, int level, const TextureAsset& tex, float x0, float y0,
                              float span) {
    const Zone* zone = tex ? ShownZone(area, level) : nullptr;
    if (!zone) return tex;
    const Dimming dimming{tex, zone, {x0, y0, span}};
    if (const auto known = Known(dimming)) return known;
    return masked[dimming.Key()] = dimming.Finish(dimming.Work()());
}

void LevelZones::MaskInto(const Ref<Image>& image, const std::string& area, int level,
                          const TextureAsset& tex, float x0, float y0, float span) {
    // It no longer waits for the map that it was to show before.
    for (Job& job : running)
        if (std::erase(job.Images, image)) image->SetEnabled(true);
    image->Shown.Texture = tex;
    const Zone* zone = tex ? ShownZone(area, level) : nullptr;
    if (!zone) return;
    const Dimming dimming{tex, zone, {x0, y0, span}};
    if (const auto known = Known(dimming)) {
        image->Shown.Texture = known;
        return;
    }
    image->SetEnabled(false);
    const auto job =
        std::ranges::find(running, dimming.Key(), [](const Job& known) { return known.Of.Key(); });
    if (job != running.end())
        job->Images.push_back(image);
    else
        running.push_back({dimming, WorkerPool::Shared().Run(dimming.Work()), {image}});
}

// One a frame.
void LevelZones::Pump() {
    const auto ready = std::ranges::find_if(running, [](const Job& job) { return IsReady(job.Work); });
    if (ready == running.end()) return;
    Job job = std::move(*ready);
    running.erase(ready);
    const TextureAsset& source = job.Of.Source;
    TextureAsset result = source;
    try {
        if (source) result = job.Of.Finish(job.Work.get());
    } catch (const std::exception&) {
        // Shown as it is.
    }
    masked[job.Of.Key()] = result;
    for (const auto& image : job.Images) {
        if (!image || image->Shown.Texture != source) continue;
        image->Shown.Texture = result;
        image->SetEnabled(true);
    }
}

}  // namespace Velmora::World
