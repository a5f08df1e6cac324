// Tests the made-up city in which the stand-in game takes place.
#include <gtest/gtest.h>

#include "data/GameData.h"
#include "standins/files/CityFiles.h"
#include "standins/files/TempFolder.h"
#include "world/city/FieldTriangles.h"

namespace Velmora::Demo {
namespace {

TEST(MadeUpCity, IsSurroundedByWalls) {
    const Testing::TempFolder folder;
    WriteCity(folder.Path, 0);
    World::GameData::SetRoot(folder.Path);
    World::FieldTriangles field;
    const std::string tile = World::KqfTile::Name("kr", 1000, 1000);
    field.Prepare(tile, nullptr);
    field.Activate(tile);
    constexpr float middle = World::KqfTile::Size / 2, height = 1;
    for (const auto& [x, y] : {std::pair(1.0f, 0.0f), {-1.0f, 0.0f}, {0.0f, 1.0f}, {0.0f, -1.0f}})
        EXPECT_NEAR(field.Grid.BoxQuery({middle, middle, height}, {x, y, 0}, 0.5f, 0.5f, 2 * middle, true),
                    middle, 1)
            << x << " " << y;
}

}  // namespace
}  // namespace Velmora::Demo
