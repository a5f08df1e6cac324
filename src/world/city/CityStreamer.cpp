#include "world/city/CityStreamer.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

#include "base/Log.h"
#include "data/GameData.h"
#include "platform/core/Perf.h"

namespace Velmora::World {

using namespace Platform;

static Vec2 Unit(const Vec2& v) {
    const float length = std::hypot(v.X, v.Y);
    return length > 0.00001f ? v * (1 / length) : Vec2{};
}

std::string CityStreamer::Held() const {
    return fmt::format("{}/{}", _materials.MaterialCount(), _materials.TextureCount());
}

void CityStreamer::Update() {
    static int id = -1;
    const Perf::Sample sample(id, "CityStreamer", Profiler::UpdateSuffix);
    const Perf::Span span(Perf::Stream);
    // A target without a place, for a frame, changes nothing.
    if (const Vec3 at = Target ? Target->Position() : Vec3{NAN, NAN, NAN}; std::isfinite(at.X + at.Z)) {
        const Vec3 way = at - _lastTarget;
        // Neither standing nor being carried elsewhere.
        if (const float squared = Dot(way, way); squared > 0.01f && squared < 2500)
            _heading = _heading + (Unit({way.X, way.Z}) - _heading) * 0.1f;
        _lastTarget = at;
        LoadAround(at, false);
    }
    BuildSome();
    _materials.FinishTextures(TexBudgetMs);
}

// ---- Which tiles. Handlers may change them, or end the city, at each event

void CityStreamer::SwitchArea(const std::string& area, const Vec3& position) {
    const int own = ++_switches;
    while (!_tiles.empty()) {
        Remove(_tiles.begin()->first);
        if (own != _switches) return;  // a handler went elsewhere
    }
    _pending.clear();
    Area = area;
    _centre = nowhere;
    LoadAround(position, true);
}

void CityStreamer::LoadAround(const Vec3& position, bool now) {
    const Vec3 game = GameData::ToGame(position);
    const Key centre = KqfTile::TileOf(game.X, game.Y);
    if (centre == _centre && !now) return;
    _centre = centre;
    const int switches = _switches;
    for (auto tile = _tiles.begin(); tile != _tiles.end();) {
        const Key key = tile->first;
        if (!IsWanted(key)) {
            Remove(key);
            if (switches != _switches) return;
            Log::Info(fmt::format("city: tile {} gone - kept {} materials, {} textures", TileBuild::Text(key),
                                  _materials.MaterialCount(), _materials.TextureCount()));
        }
        tile = _tiles.upper_bound(key);
    }
    std::erase_if(_pending, [this](const auto& tile) { return !IsWanted(tile->At); });
    for (int x = -Radius; x <= Radius; ++x)
        for (int y = -Radius; y <= Radius; ++y) {
            const Key key(_centre.first + x, _centre.second + y);
            if (!_tiles.contains(key) &&
                std::ranges::find(_pending, key, [](const auto& tile) { return tile->At; }) == _pending.end())
                _pending.push_back(std::make_unique<TileBuild>(Area, key, Object(), _materials, _parsed));
        }
    if (!now) return;
    SortPending();
    while (Exists() && !_pending.empty()) {
        _pending[0]->Step(TileBuild::NoLimit);
        Hold(0);
    }
}

bool CityStreamer::IsWanted(const Key& key) const {
    return std::abs(key.first - _centre.first) <= Radius && std::abs(key.second - _centre.second) <= Radius;
}

// Out of the list before anybody hears of it.
void CityStreamer::Remove(const Key& key) {
    const auto removed = _tiles.extract(key);
    const auto& tile = removed.mapped();
    if (!tile) return;
    TileRemoved.Tell(
        [&tile](const std::exception& error) {
            Log::Warning("city: tile " + tile->Name + " removed: " + error.what());
        },
        tile->Name);
}

// ---- Building them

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
    const double end = Perf::T() + BuildBudgetMs;
    SortPending();
    for (std::size_t i = 0; Exists() && i < _pending.size();) {
        const double left = end - Perf::T();
        if (left <= 0) return;
        switch (_pending[i]->Step(left)) {
            case TileBuild::Progress::Unfinished: ++i; break;
            case TileBuild::Progress::EndOfStage: return;
            case TileBuild::Progress::Finished: Log::Info(_pending[i]->Cost()); Hold(i);
        }
    }
}

// Out of the queue before anybody hears of it.
void CityStreamer::Hold(std::size_t pending) {
    const auto built = std::move(_pending[pending]);
    _pending.erase(_pending.begin() + static_cast<std::ptrdiff_t>(pending));
    const auto& tile = _tiles[built->At] = std::move(built->Tile);
    if (!tile) return;
    TileReady.Tell(
        [name = tile->Name](const std::exception& error) {
            Log::Warning("city: tile " + name + " ready: " + error.what());
        },
        Ref(tile->Root));
}

}  // namespace Velmora::World
