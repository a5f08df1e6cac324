#include "world/city/CityStreamer.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

#include "base/Log.h"
#include "data/GameData.h"
#include "platform/core/Perf.h"

namespace Velmora::World {

using namespace Platform;

// Returns the vector with length 1, or zero if it is too short to have a direction.
static Vec2 Unit(const Vec2& v) {
    const float length = std::hypot(v.X, v.Y);
    return length > 0.00001f ? v * (1 / length) : Vec2{};
}

// Returns the tile that contains a position in engine space.
static TileKey TileAt(const Vec3& position) {
    const Vec3 game = GameData::ToGame(position);
    return KqfTile::TileOf(game.X, game.Y);
}

std::string CityStreamer::Held() const {
    return fmt::format("{}/{}", _materials.MaterialCount(), _materials.TextureCount());
}

void CityStreamer::Update() {
    static int id = -1;
    const Perf::Sample sample(id, "CityStreamer", Profiler::UpdateSuffix);
    const Perf::Span span(Perf::Stream);
    // Without a target, or if its position is not a number in this frame, the choice of tiles stays the same.
    const Vec3 position = Target ? Target->Position() : Vec3{NAN, NAN, NAN};
    if (std::isfinite(position.X + position.Z)) {
        const Vec3 step = position - _lastTarget;
        const float squaredLength = Dot(step, step);
        // The heading ignores steps of less than 0.1 m, whose direction is unclear, and of more than 50 m,
        // with which the target was moved to another place.
        if (squaredLength > 0.01f && squaredLength < 2500)
            _heading = _heading + (Unit({step.X, step.Z}) - _heading) * 0.1f;
        _lastTarget = position;
        const bool isAtOldPlace = TileAt(position) == _oldPlace;
        if (!isAtOldPlace || (!Loading() && --_updatesToWait == 0)) _oldPlace = nowhere;
        if (!isAtOldPlace) ChooseTiles(position, false);
    }
    BuildForOneFrame();
    _materials.FinishTextures(TexBudgetMs);
}

// ---- The choice of tiles. Each event may change everything here, because a handler may switch the area or
// destroy the streamer.

void CityStreamer::SwitchArea(const std::string& area, const Vec3& position) {
    const int thisSwitch = ++_areaSwitches;
    while (!_tiles.empty()) {
        RemoveTile(_tiles.begin()->first);
        if (thisSwitch != _areaSwitches) return;  // a handler has switched the area again
    }
    _pending.clear();
    Area = area;
    _centre = nowhere;
    LoadAround(position, true);
}

void CityStreamer::LoadAround(const Vec3& position, bool now) {
    // If there is no target yet, the one that is set later may be a new object, which is still at the origin.
    _oldPlace = TileAt(Target ? Target->Position() : Vec3());
    // Many games do not ask for Loading before their next Update, and the target follows another frame later.
    // Do not wait much longer, because a car that its game leaves at the old place has no ground until then.
    _updatesToWait = 4;
    ChooseTiles(position, now);
}

void CityStreamer::ChooseTiles(const Vec3& position, bool now) {
    const TileKey centre = TileAt(position);
    if (centre == _centre && !now) return;
    _centre = centre;
    const int areaSwitches = _areaSwitches;
    for (auto tile = _tiles.begin(); tile != _tiles.end();) {
        const TileKey key = tile->first;
        if (!IsWanted(key)) {
            RemoveTile(key);
            if (areaSwitches != _areaSwitches) return;
            Log::Info(fmt::format("city: tile {} gone - kept {} materials, {} textures", TileBuild::Text(key),
                                  _materials.MaterialCount(), _materials.TextureCount()));
        }
        tile = _tiles.upper_bound(key);
    }
    std::erase_if(_pending, [this](const auto& tile) { return !IsWanted(tile->Key); });
    for (int x = -Radius; x <= Radius; ++x)
        for (int y = -Radius; y <= Radius; ++y) {
            const TileKey key(_centre.first + x, _centre.second + y);
            const bool isPending =
                std::ranges::any_of(_pending, [&key](const auto& tile) { return tile->Key == key; });
            if (!isPending && !_tiles.contains(key))
                _pending.push_back(std::make_unique<TileBuild>(Area, key, Object(), _materials, _parsed));
        }
    if (!now) return;
    SortPending();
    while (Exists() && !_pending.empty()) {
        if (_pending[0]->Step(TileBuild::NoLimit) == TileBuild::Progress::Unfinished) return;
        MoveToTiles(0);
    }
}

bool CityStreamer::IsWanted(const TileKey& key) const {
    return std::abs(key.first - _centre.first) <= Radius && std::abs(key.second - _centre.second) <= Radius;
}

// The tile leaves _tiles before the event is raised, because a handler may change _tiles.
void CityStreamer::RemoveTile(const TileKey& key) {
    const auto removed = _tiles.extract(key);
    const auto& tile = removed.mapped();
    if (!tile) return;
    TileRemoved.CallAll(
        [&tile](const std::exception& error) {
            Log::Warning("city: tile " + tile->Name + " removed: " + error.what());
        },
        tile->Name);
}

// ---- Building

float CityStreamer::BuildOrder(const TileKey& key) const {
    const Vec2 offset{static_cast<float>(key.first - _centre.first),
                      static_cast<float>(key.second - _centre.second)};
    const Vec2 ahead = _heading * Unit(offset);
    return std::abs(offset.X) + std::abs(offset.Y) - 0.5f * (ahead.X + ahead.Y);
}

void CityStreamer::SortPending() {
    std::ranges::stable_sort(_pending, {}, [this](const auto& tile) { return BuildOrder(tile->Key); });
}

void CityStreamer::BuildForOneFrame() {
    const double end = Perf::T() + BuildBudgetMs;
    SortPending();
    for (std::size_t i = 0; Exists() && i < _pending.size();) {
        const double left = end - Perf::T();
        if (left <= 0) return;
        switch (_pending[i]->Step(left)) {
            case TileBuild::Progress::Unfinished: ++i; break;
            case TileBuild::Progress::EndOfStage: return;
            case TileBuild::Progress::Finished: Log::Info(_pending[i]->TimesForLog()); MoveToTiles(i);
        }
    }
}

void CityStreamer::MoveToTiles(std::size_t pendingIndex) {
    const auto built = std::move(_pending[pendingIndex]);
    _pending.erase(_pending.begin() + static_cast<std::ptrdiff_t>(pendingIndex));
    const auto& tile = _tiles[built->Key] = std::move(built->Tile);
    if (!tile) return;
    TileReady.CallAll(
        [name = tile->Name](const std::exception& error) {
            Log::Warning("city: tile " + name + " ready: " + error.what());
        },
        Ref(tile->Root));
}

}  // namespace Velmora::World
