#include "world/city/CityStreamer.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

#include "base/Errors.h"
#include "base/Log.h"
#include "base/Numbers.h"
#include "base/WorkerPool.h"
#include "data/GameData.h"
#include "data/StartWords.h"
#include "platform/core/Perf.h"
#include "world/city/SignList.h"

namespace Velmora::World {

using namespace Platform;

namespace {

std::string KeyText(const std::pair<int, int>& key) { return fmt::format("({}, {})", key.first, key.second); }

Vec2 Unit(const Vec2& v) {
    const float length = std::hypot(v.X, v.Y);
    return length > 0.00001f ? v * (1 / length) : Vec2{};
}

// Tiles whose surfaces were prepared for meshes are read from their older files.
bool ReadsOldFiles() {
    static const bool isOn = StartWords::Has("-nozvt");
    return isOn;
}

std::optional<ByteBuffer> TextureFile(const std::string& texture) {
    const std::string path = "field/tex/" + texture + ".kqt";
    return GameData::Exists(path) ? std::optional(GameData::Bytes(path)) : std::nullopt;
}

ArrayBatch::Plan PlanBatches(const ZvtTile& tile, const std::string& area, const std::string& name) try {
    const auto signs = SignList::Of(area, name);
    return ArrayBatch::Make(tile, TextureFile, [&](std::size_t group) {
        return signs && signs->contains({tile.Groups[group].Texture, tile.Groups[group].Light});
    });
} catch (const std::exception& error) {
    Log::Warning("city: tile " + name + " array batching: " + error.what());
    return {};
}

}  // namespace

std::string CityStreamer::Held() const {
    return fmt::format("{}/{}", _materials.MaterialCount(), _materials.TextureCount());
}

void CityStreamer::Update() {
    static int id = -1;
    const Perf::Sample sample(id, "CityStreamer", Profiler::UpdateSuffix);
    const Perf::Span span(Perf::Stream);
    if (Target) {
        const Vec3 at = Target->Position(), way = at - _lastTarget;
        // Neither standing nor being carried elsewhere.
        if (const float squared = Dot(way, way); squared > 0.01f && squared < 2500)
            _heading = _heading + (Unit({way.X, way.Z}) - _heading) * 0.1f;
        _lastTarget = at;
        LoadAround(at, false);
    }
    BuildSome();
    _materials.FinishTextures(TexBudgetMs);
}

// ---- Which tiles

void CityStreamer::LoadAround(const Vec3& position, bool now) {
    const Vec3 game = GameData::ToGame(position);
    const Key centre = KqfTile::TileOf(game.X, game.Y);
    if (centre == _centre && !now) return;
    _centre = centre;
    const auto isWanted = [this](const Key& key) {
        return std::abs(key.first - _centre.first) <= Radius &&
               std::abs(key.second - _centre.second) <= Radius;
    };
    for (auto tile = _tiles.begin(); tile != _tiles.end();) {
        const auto [key, root] = *tile;
        if (isWanted(key)) {
            ++tile;
            continue;
        }
        if (root) {
            TileRemoved(root->Name);
            Unload(root);
        }
        tile = _tiles.erase(tile);
        Log::Info(fmt::format("city: tile {} gone - kept {} materials, {} textures", KeyText(key),
                              _materials.MaterialCount(), _materials.TextureCount()));
    }
    std::erase_if(_pending, [&](const auto& tile) {
        if (isWanted(tile->At)) return false;
        Unload(tile->Root);
        return true;
    });
    for (int x = -Radius; x <= Radius; ++x)
        for (int y = -Radius; y <= Radius; ++y) {
            const Key key(_centre.first + x, _centre.second + y);
            if (!_tiles.contains(key) &&
                std::ranges::find(_pending, key, [](const auto& tile) { return tile->At; }) == _pending.end())
                _pending.push_back(Queue(key));
        }
    if (!now) return;
    SortPending();
    while (!_pending.empty()) {
        const auto tile = _pending.front();
        Step(*tile, noLimit);
    }
}

// Starts to read its files.
std::shared_ptr<CityStreamer::Pending> CityStreamer::Queue(const Key& key) {
    auto tile = std::make_shared<Pending>();
    tile->At = key;
    tile->Name = KqfTile::Name(Area, key.first, key.second);
    const std::string area = Area, name = tile->Name, path = "field/" + area + "/" + name;
    WorkerPool& workers = WorkerPool::Shared();
    tile->ExtraWork = workers.Run([area, name] {
        auto trees = Trees::Prepare(area, name);
        return Extras{std::move(trees), Props::Prepare(area, name)};
    });
    tile->IsZvt = !ReadsOldFiles() && GameData::Exists(path + ".zvt") && GameData::Exists(path + ".col");
    if (tile->IsZvt) {
        tile->Zvt = workers.Run([parsed = _parsed, area, name, path, isBatched = ArrayBatch::Enabled()] {
            DataStream stream = GameData::Open(path + ".zvt");
            ZvtFile file;
            file.Tile = ZvtTile::Read(stream, GameData::Path(path + ".zvt"));
            (*parsed)(name, nullptr);
            if (file.Tile && isBatched) file.Plan = PlanBatches(*file.Tile, area, name);
            return file;
        });
    } else {
        const bool hasSurfaces = GameData::Exists(path + ".kqf"),
                   hasWalls = GameData::Exists(path + ".walls");
        tile->WallsOnly = !hasSurfaces && hasWalls;
        tile->Parse = workers.Run([parsed = _parsed, name, path, hasSurfaces, hasWalls] {
            auto read = hasSurfaces ? KqfTile::Load(GameData::Bytes(path + ".kqf")) : std::nullopt;
            if (read || hasWalls) (*parsed)(name, read ? &*read : nullptr);
            return read;
        });
    }
    return tile;
}

// Less is built first: what is near, and what lies ahead.
float CityStreamer::Distance(const Key& key) const {
    const Vec2 way{static_cast<float>(key.first - _centre.first),
                   static_cast<float>(key.second - _centre.second)};
    const Vec2 ahead = _heading * Unit(way);
    return std::abs(way.X) + std::abs(way.Y) - 0.5f * (ahead.X + ahead.Y);
}

void CityStreamer::SortPending() {
    std::ranges::stable_sort(_pending, {}, [this](const auto& tile) { return Distance(tile->At); });
}

void CityStreamer::BuildSome() {
    if (_pending.empty()) return;
    const double start = Perf::T();
    SortPending();
    _didStage = false;
    for (std::size_t i = 0; i < _pending.size();) {
        const double now = Perf::T();
        if (now - start >= BuildBudgetMs || _didStage) return;
        const auto queued = _pending[i];
        Pending& tile = *queued;
        const bool isFinished = Step(tile, BuildBudgetMs - static_cast<float>(now - start));
        const double took = Perf::T() - now;
        tile.MainMs += took;
        tile.WorstMs = std::max(tile.WorstMs, took);
        if (!isFinished) {
            ++i;
            continue;
        }
        const auto ms = [](double value) { return Fixed(value, 1); };
        const auto& plan = tile.File.Plan;
        Log::Info(fmt::format("city: tile {} {}{} main thread {} ms, worst frame {} ms ", KeyText(tile.At),
                              tile.IsZvt ? "zvt" : "kqf",
                              plan.MergedGroups.empty() ? ""
                                                        : fmt::format(" joined {} groups into {}",
                                                                      plan.MergedGroups.size(), tile.Joined),
                              ms(tile.MainMs), ms(tile.WorstMs)) +
                  fmt::format("(groups {} = mesh {} + objects {} + material {}, colliders {}, renderers {}, ",
                              ms(tile.GroupsMs), ms(tile.MeshMs), ms(tile.ObjMs), ms(tile.MatMs),
                              ms(tile.CollidersMs), ms(tile.RenderersMs)) +
                  fmt::format("trees {}, road ends {}, props {})", ms(tile.TreesMs), ms(tile.RoadEndsMs),
                              ms(tile.PropsMs)));
    }
}

void CityStreamer::SwitchArea(const std::string& area, const Vec3& position) {
    for (const auto& [key, root] : std::exchange(_tiles, {})) {
        if (!root) continue;
        TileRemoved(root->Name);
        Unload(root);
    }
    for (const auto& tile : std::exchange(_pending, {})) Unload(tile->Root);
    Area = area;
    _centre = nowhere;
    LoadAround(position, true);
}

}  // namespace Velmora::World
