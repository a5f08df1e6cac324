// Damaged lists of the newer effects.
#include "effects/files/FxItemList.h"

#include <gtest/gtest.h>

#include <ctime>

#include "tests/support/CaughtLog.h"

namespace Velmora::World::FxPcSys {
namespace {

// The third number of a and the step number of c cannot be read, and both items are dropped as a
// whole. The single log line must quote the first of them.
TEST(FxItemListTest, SkipsItemsWithABadNumberAndLogsOnlyTheFirst) {
    const Testing::CaughtLog log;
    FxItemList list;
    list.Read(R"(<effectItem name="a" fileName="a" posOffset="1 2 x"/><effectItem name="b" fileName="b"/>
        <effectItem name="c" fileName="c"><seq next="soon"/></effectItem>)");
    EXPECT_TRUE(!list.Find("a") && list.Find("b") && !list.Find("c"));
    EXPECT_EQ(log.Lines().size(), 1u);
    EXPECT_EQ(log.Count("name=\"a\""), 1) << log.Last();
}

TEST(FxItemListTest, ReadsALongListWithoutEndTagsQuickly) {
    // About 47600 start tags of 21 characters. If each of them made the reader search the whole
    // rest for an end tag, the time would grow with the square of the length.
    std::string text;
    while (text.size() < 1'000'000) text += "<effectItem name='a'>";
    const std::clock_t start = std::clock();
    FxItemList().Read(text + "<effectItem name='b'/>");
    EXPECT_LT(std::clock() - start, 3 * CLOCKS_PER_SEC);  // processor time
}

}  // namespace
}  // namespace Velmora::World::FxPcSys
