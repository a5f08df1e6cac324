// The terrain of the car physics in the city. It consists of tiles with names, whose triangles are in game
// space. Only active tiles can be driven on.
#pragma once

#include <array>
#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <vector>

#include "physics/car/IFieldTriangles.h"

namespace Velmora::Exact {

// Call Add, Has, Prepare and TriangleCount from any thread, Activate and Deactivate always from the same
// thread, and the other functions from the physics thread: the one that calls CarPhysics::Tick.
class FieldGrid : public IFieldTriangles {
  public:
    static constexpr float Cell = 4;  // size in metres of the cells by which each tile finds its triangles

    // Adds a tile. `corners` has nine floats for each triangle, `ground` is false for walls. Does nothing if
    // there is already a tile with that name. Throws if a coordinate is not finite, or if the triangles cover
    // too many cells.
    void Add(const std::string& name, std::vector<float> corners, std::vector<bool> ground);
    bool Has(const std::string& name) const;
    int TriangleCount() const { return _next.load(std::memory_order_acquire); }

    // Prepares a tile for Activate. Returns false if there is no tile with that name. Activate also works
    // without it, but then takes some milliseconds for a large tile. Add prepares new tiles, but only the 25
    // tiles that were prepared last stay prepared, and only until they are activated.
    bool Prepare(const std::string& name);
    void Activate(const std::string& name);
    void Deactivate(const std::string& name);

    // Places physics space in game space: its point `from` is at the game point `to`, and it is turned
    // counter-clockwise by the yaw, seen from above.
    void SetFrame(const FieldPoint& from, const FieldPoint& to, float yawRadians);
    FieldPoint ToGame(const FieldPoint& p) const;
    FieldPoint ToPhysics(const FieldPoint& g) const;
    FieldPoint DirToGame(const FieldPoint& d) const;  // converts a direction

    void Overlap(const FieldBox& box, std::vector<std::int32_t>& ids) override;
    FieldTriangle Triangle(std::int32_t id) override;
    std::uint32_t FrameCount() const override { return _frames; }  // the number of calls of SetFrame

    // Returns how far it is from `origin` to the nearest triangle in a box, measured along `direction`. The
    // box begins at `origin`, the centre of its rear face, is `len` long, and twice `halfW` wide and `halfH`
    // high. All is in game space. Returns the largest float if the box has no triangles.
    float BoxQuery(const FieldPoint& origin, const FieldPoint& direction, float halfW, float halfH, float len,
                   bool skipGround);

  private:
    struct CellRange {
        std::int32_t X0, X1, Y0, Y1;
    };

    // The triangles of a tile. They stay in memory forever, because an id must not change its meaning. So
    // they are stored compactly: most points are corners of several triangles, and are stored only once.
    struct TileTriangles {
        TileTriangles(std::string name, std::span<const float> corners, std::vector<bool> ground);

        const std::string Name;
        std::int32_t First = 0;  // id of the first triangle
        const std::vector<bool> Ground;
        std::vector<FieldPoint> Points;
        // Three for each triangle: the indices of its corners in Points. They have only 16 bits, so they
        // begin anew in each block of triangles, and FirstPoints has the index of each block's first point.
        std::vector<std::uint16_t> Corners;
        std::vector<std::size_t> FirstPoints;
        static constexpr std::size_t BlockSize = 1 << 14;  // triangles, with at most 3 * 2^14 points

        std::int32_t Count() const { return static_cast<std::int32_t>(Ground.size()); }
        bool Has(std::int32_t id) const { return First <= id && id < First + Count(); }
        FieldPoint Corner(std::int32_t triangle, int corner) const;
    };
    using TrianglesPointer = std::shared_ptr<const TileTriangles>;

    // What is needed to find the triangles of a tile by their positions. This takes more memory than the
    // triangles, so it only exists for tiles that are active or in _prepared.
    struct Tile {
        explicit Tile(TrianglesPointer triangles);

        const TrianglesPointer Triangles;
        std::vector<FieldBox> Extents;  // one bounding box per triangle
        // The tile covers Width by Height cells. FirstX and FirstY are the position of the first one, counted
        // in cells. The triangles of cell i are the Items from CellStart[i] up to CellStart[i + 1]. Cells are
        // numbered column by column.
        std::int32_t FirstX = 0, FirstY = 0, Width = 0, Height = 0;
        std::vector<std::int32_t> CellStart{0};
        std::vector<std::int32_t> Items;
    };
    using TilePointer = std::shared_ptr<const Tile>;
    using TileList = std::vector<TilePointer>;

    FieldBox BoxInGame(const FieldBox& box) const;
    static std::int32_t Floor(float f);
    static CellRange CellsOf(const FieldBox& box);
    template <class F> static void ForEachItem(const Tile& tile, const CellRange& cells, F f);

    TrianglesPointer Find(const std::string& name) const;
    // Puts a tile into _prepared. Afterwards, `tile` is the one that had to make room, or null. Lock the
    // mutex before, and destroy `tile` after unlocking it, because that takes time.
    void KeepPrepared(TilePointer& tile);
    // Removes the tile with these triangles from _prepared and returns it. Creates it if it is not there.
    TilePointer TakePrepared(const TrianglesPointer& triangles);
    void Publish();  // makes a change of _active visible to the physics thread
    const TileList& ActiveTiles();
    TrianglesPointer TrianglesWith(std::int32_t id);  // returns nullptr if there is no triangle with this id

    mutable std::mutex _mutex;  // protects _byName, _byFirst, _next, _prepared and _published
    std::map<std::string, TrianglesPointer> _byName;
    std::vector<TrianglesPointer> _byFirst;  // all tiles, in the order of their ids
    std::atomic<std::int32_t> _next = 0;     // the next free triangle id
    // The tiles that were prepared last. Activate takes a tile out, but Prepare can put an active one in
    // again. Older ones are dropped, because those that the player has turned away from are never activated.
    std::array<TilePointer, 25> _prepared;
    std::size_t _preparedCount = 0;  // how often a tile has been put into _prepared

    TileList _active;  // only for the thread that calls Activate and Deactivate
    // A copy of _active for the physics thread, and a number that changes with it.
    std::shared_ptr<const TileList> _published = std::make_shared<TileList>();
    std::atomic<std::uint32_t> _publishedNumber = 0;

    // Only for the physics thread: its copy of _published, and data of the current query.
    std::shared_ptr<const TileList> _seenTiles = _published;
    std::uint32_t _seenNumber = 0;
    // For each triangle of the active tiles, in the order of _seenTiles: number of the last query that found
    // it.
    std::vector<std::int32_t> _lastQuery;
    std::int32_t _query = 0;  // number of the current query

    FieldPoint _from, _to;
    float _cos = 1, _sin = 0;
    std::uint32_t _frames = 0;
};

}  // namespace Velmora::Exact
