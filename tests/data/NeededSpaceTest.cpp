#include "data/delivery/NeededSpace.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "standins/phone/DiskFaults.h"
#include "tests/data/TestPaks.h"

namespace Velmora::World {
namespace {

TEST(NeededSpace, ChecksTheDisksThatTheFilesAreWrittenTo) {
    Testing::UsePaks();
    const Testing::TempFolder folder;
    // Whether two files like this one, a packed and a loose one, fit on a disk with this much free space.
    const auto fits = [&](std::int64_t freeSpace, const DataFile& file, const std::string& root) {
        Demo::DiskFaults::SetFreeSpace(freeSpace);
        NeededSpace needed;
        for (const char* path : {"cars/packed", "sound/loose"}) needed.AddFiles({path}, {{path, file}}, root);
        try {
            const bool canKeepOldFiles = needed.Check();
            Demo::DiskFaults::SetFreeSpace(0);
            EXPECT_TRUE(needed.Check()) << "the steps have not been removed";
            Demo::DiskFaults::SetFreeSpace(-1);
            return canKeepOldFiles;
        } catch (const NoSpaceException&) {
            return false;
        }
    };
    EXPECT_FALSE(fits(15'000, {10'000}, folder.Path));
    EXPECT_TRUE(fits(15'000, {10'000}, "/proc"));  // another disk, which has no limit
    // Saving the index needs space for a second copy of it.
    for (int i = 0; i < 100; ++i) DataPak::Write(fmt::format("cars/{:0>200}", i), {});
    EXPECT_FALSE(fits(15'000, {10'000}, "/proc"));
    // A packed file that is too large for main memory is first written to a temporary file.
    EXPECT_FALSE(fits(800 << 20, {300 << 20}, folder.Path));
    EXPECT_TRUE(fits(901 << 20, {300 << 20}, folder.Path));
    Demo::DiskFaults::SetFreeSpace(-1);
    for (const std::string& name : DataPak::Names("cars")) DataPak::Delete(name);
}

}  // namespace
}  // namespace Velmora::World
