// Tests the terrain of the car physics: queries, coordinates, damaged tiles and threads.
#include "physics/car/FieldGrid.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <numbers>
#include <string>
#include <thread>

#include "base/Errors.h"
#include "standins/phone/HeapUse.h"

namespace Velmora::Exact {
namespace {

// Returns the ids in the order in which the grid reports them, which the tests compare too.
std::vector<std::int32_t> IdsIn(FieldGrid& grid, const FieldBox& box) {
    std::vector<std::int32_t> ids;
    grid.Overlap(box, ids);
    return ids;
}

// The box is centred on height 0, so it also reaches half below and above the ground.
constexpr FieldBox Around(float x, float y, float half) {
    return {{x - half, y - half, -half}, {x + half, y + half, half}};
}

// Nine floats make a triangle, three for each corner. This one lies flat and has its right angle
// at the origin, with legs of 4 m.
const std::vector<float> SmallTriangle = {0, 0, 0, 4, 0, 0, 0, 4, 0};

TEST(FieldGrid, FindsTrianglesOfActiveTilesOnly) {
    FieldGrid grid;
    // Ids are counted through all tiles in the order of Add: the triangle of the first tile is 0
    // and that of the second is 1. The empty tile takes no id.
    grid.Add("first", SmallTriangle, {true});
    grid.Add("empty", {}, {});
    std::vector<float> second = SmallTriangle;
    // Moves only the x of each corner, so the second triangle reaches from 1 to 5 instead of from
    // 0 to 4.
    for (std::size_t i = 0; i < second.size(); i += 3) second[i] += 1;
    grid.Add("second", second, {false});
    grid.Add("second", SmallTriangle, {true});  // ignored, because the name is in use
    EXPECT_EQ(grid.TriangleCount(), 2);

    // A tile that was added but not activated is not found.
    EXPECT_EQ(IdsIn(grid, Around(2, 1, 10)), (std::vector<std::int32_t>{}));
    grid.Activate("second");
    grid.Activate("first");
    grid.Activate("unknown");
    EXPECT_EQ(IdsIn(grid, Around(2, 1, 10)), (std::vector<std::int32_t>{1, 0}));  // in order of activation
    // The box covers x from 4.3 to 4.7. The first triangle ends at 4, so only the second one is
    // hit.
    EXPECT_EQ(IdsIn(grid, Around(4.5f, 0.2f, 0.2f)), (std::vector<std::int32_t>{1}));
    grid.Deactivate("second");
    EXPECT_EQ(IdsIn(grid, Around(2, 1, 10)), (std::vector<std::int32_t>{0}));
    EXPECT_FALSE(grid.Triangle(1).Ground);  // Triangles of inactive tiles can still be read.
    // The ids end at 1, because the ignored tile added none.
    EXPECT_THROW(grid.Triangle(2), IndexException);
    EXPECT_THROW(grid.Triangle(-1), IndexException);
}

TEST(FieldGrid, ConvertsBetweenPhysicsSpaceAndGameSpace) {
    FieldGrid grid;
    grid.Add("tile", {100, 201, 5, 104, 201, 5, 100, 205, 5}, {true});
    grid.Activate("tile");
    // The frame names one point in both spaces and the angle between them. The point {31, 40, 2}
    // is {1, 0, 3} away from the physics origin. A quarter turn makes that {0, 1, 3}, and added to
    // {100, 200, 4} it gives {100, 201, 7}.
    grid.SetFrame({30, 40, -1}, {100, 200, 4}, std::numbers::pi_v<float> / 2);
    const FieldPoint game = grid.ToGame({31, 40, 2});
    const FieldPoint back = grid.ToPhysics(game);
    EXPECT_NEAR(game.X, 100, 1e-4);
    EXPECT_NEAR(game.Y, 201, 1e-4);
    EXPECT_NEAR(game.Z, 7, 1e-4);
    EXPECT_NEAR(back.X, 31, 1e-4);
    EXPECT_NEAR(back.Z, 2, 1e-4);
    // A direction is only turned, not moved, so the origins play no part in it.
    EXPECT_NEAR(grid.DirToGame({1, 0, 0}).Y, 1, 1e-6);
    // Tiles are given in game space, but boxes and the triangles read back are in physics space.
    // There the corners are at {31, 40}, {31, 36} and {35, 40}, and the box lies inside of them.
    EXPECT_EQ(IdsIn(grid, Around(31.5f, 39.5f, 0.4f)), (std::vector<std::int32_t>{0}));
    EXPECT_NEAR(grid.Triangle(0).A.X, 31, 1e-4);
    EXPECT_NEAR(grid.Triangle(0).A.Z, 0, 1e-4);
    EXPECT_EQ(grid.FrameCount(), 1u);
}

TEST(FieldGrid, MeasuresTheDistanceFromABoxToAWall) {
    FieldGrid grid;
    grid.Add("wall", {5, -5, 0, 5, 5, 0, 5, 0, 5}, {false});
    grid.Add("floor", {0, -5, 0.5f, 20, 0, 0.5f, 0, 5, 0.5f}, {true});
    grid.Activate("wall");
    grid.Activate("floor");
    auto slide = [&](const FieldPoint& direction, float len, bool skipGround) {
        return grid.BoxQuery({0, 0, 1}, direction, 1, 1, len, skipGround);
    };
    // The wall is at x = 5, and the distance counts from the start point of the box. With the
    // ground included, the result is 0, because the box already touches the floor at its start.
    EXPECT_NEAR(slide({1, 0, 0}, 10, true), 5, 1e-4);
    EXPECT_NEAR(slide({1, 0, 0}, 10, false), 0, 1e-4);
    const float farthest = std::numeric_limits<float>::max();
    // No direction, no length and a wall behind the box all mean that nothing is hit. The answer
    // is then the largest float, so callers can compare distances without a special case.
    for (const auto& [direction, len] :
         {std::pair{FieldPoint{0, 0, 0}, 10.0f}, {{1, 0, 0}, 0.0f}, {{-1, 0, 0}, 10.0f}})
        EXPECT_EQ(slide(direction, len, true), farthest);

    // This wall runs along the whole box, and on behind it.
    grid.Add("long wall", {-5, 0.5f, 0, 9, 0.5f, 0, 0, 0.5f, 5}, {false});
    grid.Activate("long wall");
    // The wall already lies beside the start of the box, so the distance is 0 and not negative.
    EXPECT_EQ(slide({-1, 0, 0}, 4, true), 0);
    // A diagonal box of this length ends before the wall, although the wall is inside of its bounding box.
    grid.Deactivate("long wall");
    grid.Add("corner", {3.2f, 3.1f, 0, 3.1f, 3.2f, 0, 3.2f, 3.2f, 2}, {false});
    grid.Activate("corner");
    EXPECT_EQ(slide({1, 1, 0}, 4, true), farthest);
    // The nearest corners are (3.2 + 3.1) / sqrt(2) = 4.45 m away along the diagonal, beyond a
    // length of 4 but within 5. The direction has the length sqrt(2) here, so the length of the
    // query is in metres and not in multiples of the direction.
    EXPECT_NEAR(slide({1, 1, 0}, 5, true), std::sqrt(2) * 3.15, 1e-4);
}

// Tiles come from downloaded files, which can be damaged.
TEST(FieldGrid, RefusesTilesThatWouldNeedTooMuchMemory) {
    FieldGrid grid;
    const float infinite = std::numeric_limits<float>::infinity();
    EXPECT_THROW(grid.Add("stray", {0, 0, 0, 1e9f, 0, 0, 0, 1e9f, 0}, {true}), InvalidDataException);
    // Both triangles are small, the second even a single point, but they are so far apart that the
    // tile would cover a huge area.
    EXPECT_THROW(grid.Add("spread", {0, 0, 0, 1, 0, 0, 0, 1, 0, 9e4f, 9e4f, 0, 9e4f, 9e4f, 0, 9e4f, 9e4f, 0},
                          {true, true}),
                 InvalidDataException);
    std::vector<float> overlapping;
    // Here the tile is smaller, but five large triangles cover the same area.
    for (int i = 0; i < 5; ++i) overlapping.insert(overlapping.end(), {0, 0, 0, 8000, 0, 0, 0, 8000, 0});
    EXPECT_THROW(grid.Add("overlapping", overlapping, std::vector<bool>(5)), InvalidDataException);
    EXPECT_THROW(grid.Add("infinite", {infinite, 0, 0, 4, 0, 0, 0, 4, 0}, {true}), InvalidDataException);
    // One flag promises one triangle, which needs nine floats, not three.
    EXPECT_THROW(grid.Add("short", {0, 0, 0}, {true}), IndexException);
    // A refused tile must leave nothing behind, neither triangles nor its name.
    EXPECT_EQ(grid.TriangleCount(), 0);
    EXPECT_FALSE(grid.Has("stray"));

    // Being far away is allowed as long as the tile itself is small. Neither this point nor the
    // end of the box below fits into an integer, yet the query must find the triangle.
    grid.Add("far", std::vector<float>(9, 1e30f), {true});
    grid.Activate("far");
    const float most = std::numeric_limits<float>::max();
    EXPECT_EQ(IdsIn(grid, {{0, 0, 0}, {most, most, most}}), (std::vector<std::int32_t>{0}));
}

// On a long drive, the player sees hundreds of tiles. Only their triangles must stay in memory.
TEST(FieldGrid, KeepsOnlyTheTrianglesOfTilesThatThePlayerHasLeft) {
    constexpr int tiles = 200, rows = 30;
    FieldGrid grid;
    const auto visit = [&grid](int tile) {
        std::vector<float> corners;
        corners.reserve(9 * rows * rows);
        for (int i = 0; i < rows * rows; ++i) {
            // Each tile is a square of 30 by 30 cells of 4 m, so tile 1 begins at x = 120, next to
            // tile 0.
            const float x = 4 * static_cast<float>(tile * rows + i % rows);
            const float y = 4 * static_cast<float>(i / rows);
            corners.insert(corners.end(), {x, y, 0, x + 4, y, 0, x, y + 4, 0});
        }
        const std::string name = std::to_string(tile);
        // Prepare fails for a name that the grid does not know, and only then are the corners
        // added. On a second visit, the grid must bring the tile back from what it has kept.
        if (!grid.Prepare(name)) grid.Add(name, corners, std::vector<bool>(rows * rows, true));
        grid.Activate(name);
        const std::size_t found =
            IdsIn(grid, Around(4.0f * static_cast<float>(tile * rows) + 2, 2, 1)).size();
        grid.Deactivate(name);
        return found;
    };
    // One extra tile is visited before the measurement, so that memory needed only once is not
    // counted.
    visit(tiles);
    const std::int64_t before = Testing::HeapUse::BytesInUse;
    for (int tile = 0; tile < tiles; ++tile) visit(tile);
    // The nine floats of a triangle alone take 36 bytes, so the limit of 22 holds only if the grid
    // stores the corners of left tiles more compactly.
    EXPECT_LT((Testing::HeapUse::BytesInUse - before) / (tiles * rows * rows), 22) << "bytes per triangle";
    EXPECT_GT(visit(0), 0u);  // the ground is there again when the player comes back
}

TEST(FieldGrid, KeepsTheExactCornersOfATileWithMorePointsThan16BitsCanCount) {
    constexpr int triangles = 100'000;
    std::vector<float> corners;
    for (int i = 0; i < triangles; ++i) {
        const float x = 0.01f * static_cast<float>(i);
        // Each triangle has at least two points of its own, so the tile has over 200,000 different
        // ones, while 16 bits can count 65,536.
        corners.insert(corners.end(), {x, 0, 0, x, 1, x, x + 0.01f, 0, 0});
    }
    FieldGrid grid;
    grid.Add("tile", corners, std::vector<bool>(triangles));
    std::vector<float> read;
    for (int i = 0; i < triangles; ++i) {
        const FieldTriangle triangle = grid.Triangle(i);
        for (const FieldPoint& p : {triangle.A, triangle.B, triangle.C})
            read.insert(read.end(), {p.X, p.Y, p.Z});
    }
    // Compares for equality, without a tolerance: storing the points compactly must not round
    // them.
    EXPECT_EQ(read, corners);
}

// Several threads add and prepare tiles while one activates them and another one queries the grid.
TEST(FieldGrid, CanBeQueriedWhileOtherThreadsChangeIt) {
    constexpr int workers = 3, tilesEach = 200;
    FieldGrid grid;
    // Declared after the grid, so the threads are joined before the grid is destroyed, even if an
    // assertion leaves the test early.
    std::vector<std::jthread> threads;
    for (int w = 0; w < workers; ++w)
        threads.emplace_back([&, w] {
            for (int i = 0; i < tilesEach; ++i) {
                // With three workers, worker 1 adds 1, 4, 7 and so on, so no name is used twice.
                grid.Add(std::to_string(i * workers + w), SmallTriangle, {true});
                grid.Prepare(std::to_string(i));  // may be active now, or not exist yet
            }
        });
    threads.emplace_back([&] {
        for (int i = 0; i < workers * tilesEach; ++i) {
            const std::string name = std::to_string(i);
            while (!grid.Has(name)) std::this_thread::yield();
            grid.Activate(name);
            // Odd tiles are switched off again, so 300 of the 600 tiles stay active. The loop
            // below waits for that number.
            if (i % 2) grid.Deactivate(name);
        }
    });
    std::vector<std::int32_t> ids;
    while (ids.size() < workers * tilesEach / 2) {
        ids = IdsIn(grid, Around(2, 1, 10));
        // A tile may be deactivated between the query and this read, but its triangle must still
        // be readable and whole.
        for (const std::int32_t id : ids) ASSERT_EQ(grid.Triangle(id).B.X, 4);
    }
    // Joins all threads, so the final counts are taken when nothing changes the grid any more.
    threads.clear();
    EXPECT_EQ(IdsIn(grid, Around(2, 1, 10)).size(), std::size_t{workers * tilesEach / 2});
    EXPECT_EQ(grid.TriangleCount(), workers * tilesEach);
}

}  // namespace
}  // namespace Velmora::Exact
