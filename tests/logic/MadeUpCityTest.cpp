// Tests the made-up city in which the stand-in game takes place.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "data/GameData.h"
#include "platform/Frame.h"
#include "standins/files/CityFiles.h"
#include "standins/files/PeopleFiles.h"
#include "standins/files/TempFolder.h"
#include "tests/support/FreshProcess.h"
#include "world/city/FieldTriangles.h"
#include "world/people/Person.h"

namespace Velmora::Demo {
namespace {

using namespace Platform;

TEST(MadeUpCity, IsSurroundedByWalls) {
    const Testing::TempFolder folder;
    // The tile must be on disk and the root set before Prepare looks for it by name.
    WriteCity(folder.Path, 0);
    World::GameData::SetRoot(folder.Path);
    World::FieldTriangles field;
    const std::string tile = World::KqfTile::Name("kr", 1000, 1000);
    field.Prepare(tile, nullptr);
    field.Activate(tile);
    // The query starts at the centre of the tile, 1 above the ground, so the wall on each side is
    // expected half a tile away.
    constexpr float middle = World::KqfTile::Size / 2, height = 1;
    // The reach is a full tile, twice the expected distance, so a wall that stands too far out is
    // measured as such and fails.
    for (const auto& [x, y] : {std::pair(1.0f, 0.0f), {-1.0f, 0.0f}, {0.0f, 1.0f}, {0.0f, -1.0f}})
        EXPECT_NEAR(field.Grid.BoxQuery({middle, middle, height}, {x, y, 0}, 0.5f, 0.5f, 2 * middle, true),
                    middle, 1)
            << x << " " << y;
}

TEST(MadeUpCity, HasPeopleWhoseFeetStayOnTheGround) {
    Testing::InFreshProcess([] {
        const Testing::TempFolder folder;
        WritePeople(folder.Path);
        World::GameData::SetRoot(folder.Path);
        const auto person = World::Person::Make(1, {});
        const auto body = person->Object()->GetAll<MeshRenderer>().at(0);
        ASSERT_TRUE(person->Play("walk", true));
        constexpr float walkingSpeed = 1.2f, frameTime = 0.02f;
        std::vector<Vec3> before;
        for (int i = 0; i < 45; ++i) {
            // The object moves 1.2 * 0.02 = 0.024 m per frame, so a foot on the ground must move
            // back by as much within the animation.
            person->Object()->SetPosition({0, 0, walkingSpeed * frameTime * static_cast<float>(i)});
            Frame::Run(frameTime);
            std::vector<Vec3> now = body->Shape->Positions();
            // Only world positions show sliding, because the object itself moves between the
            // frames.
            for (Vec3& vertex : now) vertex = body->Object()->ToWorld().TransformPoint(vertex);
            // The limit holds in both directions: the lowest vertex may neither float nor sink by
            // more than 2 mm.
            EXPECT_NEAR(std::ranges::min(now, {}, &Vec3::Y).Y, 0, 0.002f);
            // If no vertex is near the ground in two successive frames, this stays 1 and the check
            // below fails.
            float slide = 1;  // of the part of the feet that moves least
            for (std::size_t v = 0; v < before.size(); ++v)
                if (std::max(before[v].Y, now[v].Y) < 0.01f)
                    slide = std::min(slide, std::abs(now[v].Z - before[v].Z));
            // The first frame has nothing to compare with. A pose that doesn't move its feet would
            // slide by 24 mm, far above the limit of 3 mm.
            EXPECT_TRUE(before.empty() || slide < 0.003f) << slide;
            before = std::move(now);
        }
    });
}

}  // namespace
}  // namespace Velmora::Demo
