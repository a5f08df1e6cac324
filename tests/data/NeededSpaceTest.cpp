#include "data/delivery/NeededSpace.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "standins/phone/DiskFaults.h"
#include "tests/data/TestPaks.h"

namespace Velmora::World {
namespace {

TEST(NeededSpace, IsAskedForWhereThingsCome) {
    Testing::DecideOnPaks();
    const Testing::TempFolder folder;
    const auto hasRoom = [&](std::int64_t room, const DataFile& file, const std::string& root) {
        Demo::DiskFaults::SetFreeSpace(room);
        NeededSpace needed;
        for (const char* path : {"cars/packed", "sound/loose"}) needed.AddFiles({path}, {{path, file}}, root);
        try {
            return needed.Ask();
        } catch (const NoSpaceException&) {
            return false;
        }
    };
    EXPECT_FALSE(hasRoom(15'000, {10'000}, folder.Path));
    EXPECT_TRUE(hasRoom(15'000, {10'000}, "/proc"));  // another disk, without end
    // The pack's new index lies next to the old one for a moment.
    for (int i = 0; i < 100; ++i) DataPak::Write(fmt::format("cars/{:0>200}", i), {});
    EXPECT_FALSE(hasRoom(15'000, {10'000}, "/proc"));
    // A packed file that is too large for the memory lies beside its pack while it comes.
    EXPECT_FALSE(hasRoom(800 << 20, {300 << 20}, folder.Path));
    EXPECT_TRUE(hasRoom(901 << 20, {300 << 20}, folder.Path));
    Demo::DiskFaults::SetFreeSpace(-1);
}

}  // namespace
}  // namespace Velmora::World
