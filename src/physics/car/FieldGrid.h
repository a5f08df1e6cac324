// The terrain of the car physics in the city: named tiles of triangles in game coordinates, each indexed by a
// grid of cells. Only active tiles answer queries.
#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "physics/car/IFieldTriangles.h"

namespace Velmora::Exact {

// Tiles may be added from any thread. Activate and Deactivate belong to one thread, queries and SetFrame to
// the one that steps the physics.
class FieldGrid : public IFieldTriangles {
  public:
    static constexpr float Cell = 4;  // metres

    // `v` holds nine floats a triangle, `ground` says which are ground. A name that is taken keeps its tile.
    // Refuses coordinates that are not finite or spread over too many cells.
    void Add(const std::string& name, std::vector<float> v, std::vector<bool> ground);
    bool Has(const std::string& name) const;
    int TriangleCount() const { return _next.load(std::memory_order_acquire); }

    void Activate(const std::string& name);
    void Deactivate(const std::string& name);

    // The physics point `from` lies at the game point `to`, and the physics frame is turned by the yaw.
    void SetFrame(const FieldPoint& from, const FieldPoint& to, float yawRadians);
    FieldPoint ToGame(const FieldPoint& p) const;
    FieldPoint ToPhysics(const FieldPoint& g) const;
    FieldPoint DirToGame(const FieldPoint& d) const;

    void Overlap(const FieldBox& box, std::vector<std::int32_t>& ids) override;
    FieldTriangle Triangle(std::int32_t id) override;
    std::uint32_t FrameCount() const override { return _frames; }

    // How far a box can slide in a direction before it meets a triangle; the largest float when it meets
    // none. In game coordinates; the origin is the middle of the box's rear face.
    float BoxQuery(const FieldPoint& origin, const FieldPoint& direction, float halfW, float halfH, float len,
                   bool skipGround);

  private:
    struct CellRange {
        std::int32_t X0, X1, Y0, Y1;
    };

    struct Tile {
        std::string Name;
        std::int32_t First = 0;  // id of the first triangle
        std::vector<float> V;
        std::vector<bool> Ground;
        std::vector<FieldBox> Extents;                // of the triangles
        std::int32_t CX0 = 0, CY0 = 0, W = 0, H = 0;  // the cells it covers
        std::vector<std::int32_t> Start{0};           // by cell, column by column: where its items begin
        std::vector<std::int32_t> Items;              // triangles, from 0

        std::int32_t Count() const { return static_cast<std::int32_t>(Ground.size()); }
        FieldPoint Corner(std::int32_t triangle, int corner) const;
        void Index();
    };
    using TilePointer = std::shared_ptr<const Tile>;
    using TileList = std::vector<TilePointer>;

    FieldBox BoxInGame(const FieldBox& box) const;
    static std::int32_t Floor(float f);
    static CellRange CellsOf(const FieldBox& box);
    template <class F> static void ForEachItem(const Tile& tile, const CellRange& cells, F f);

    TilePointer Find(const std::string& name) const;
    void Publish();
    const TileList& ActiveNow();
    TilePointer Owner(std::int32_t id);

    mutable std::mutex _lock;  // the tiles, and the list that Publish hands over
    std::map<std::string, TilePointer> _byName;
    TileList _byFirst;
    std::atomic<std::int32_t> _next = 0;

    TileList _active;
    std::shared_ptr<const TileList> _published = std::make_shared<TileList>();
    std::atomic<std::uint32_t> _publishedNumber = 0;

    // Of the thread that asks.
    std::shared_ptr<const TileList> _activeNow = _published;
    std::uint32_t _activeNumber = 0;
    std::vector<std::int32_t> _seen;  // by id: the last query that met it
    std::int32_t _stamp = 0;

    FieldPoint _from, _to;
    float _cos = 1, _sin = 0;
    std::uint32_t _frames = 0;
};

}  // namespace Velmora::Exact
