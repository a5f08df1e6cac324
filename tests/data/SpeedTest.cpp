/*
 * Feeds Speed with bytes received, total bytes and seconds, and checks the line it returns for the
 * player. One object goes through a whole download in order, since its answers depend on earlier
 * calls; the short cases each start with a new one.
 */
#include "data/delivery/Speed.h"

#include <gtest/gtest.h>

namespace Velmora::World {
namespace {

TEST(Speed, ShowsSpeedRemainingTimeAndStalledDownloads) {
    constexpr std::int64_t mega = 1 << 20;
    Speed speed;
    EXPECT_EQ(speed.Line(0, 1000 * mega, 10), "");
    EXPECT_EQ(speed.Line(2 * mega, 1000 * mega, 11), "2.0 MB/วิ · เหลือ 8 นาที");
    EXPECT_EQ(speed.Line(3 * mega, 1000 * mega, 11.5), "2.0 MB/วิ · เหลือ 8 นาที");
    // Adds 10 MB per second up to 82 MB at 19 seconds. The next call leaves 908 MB, or about 91
    // seconds, shown as 2 minutes.
    for (int i = 2; i < 10; ++i) speed.Line(2 * mega + (i - 1) * 10 * mega, 1000 * mega, 10 + i);
    EXPECT_EQ(speed.Line(92 * mega, 1000 * mega, 20), "10.0 MB/วิ · เหลือ 2 นาที");
    EXPECT_EQ(speed.Line(92 * mega, 1000 * mega, 26), "หยุดนิ่ง 6 วิ (เช็กเน็ต) · จะต่อเองอัตโนมัติ");
    // Checking a large download takes a long time. The network is not to blame.
    for (int i = 27; i < 40; ++i) speed.Line(1000 * mega, 1000 * mega, i);
    EXPECT_EQ(speed.Line(1000 * mega, 1000 * mega, 40), "0.0 MB/วิ");
    EXPECT_EQ(speed.Line(1000 * mega, 2000 * mega, 41), "0.0 MB/วิ");  // the next files have not arrived yet

    struct Case {
        std::int64_t Got, Total;
        const char* Shown;
    };
    // Each case starts with 10 MB at 10 seconds; 20 MB a second later means 10 MB/s, so 120 MB
    // left take 12 seconds.
    for (const Case& c :
         {Case{20 * mega, 140 * mega, "10.0 MB/วิ · เหลือ 12 วิ"},
          Case{20 * mega, 620 * mega, "10.0 MB/วิ · เหลือ 1 นาที"},
          Case{20 * mega, 36'020 * mega, "10.0 MB/วิ · เหลือ 1.0 ชม."}, Case{20 * mega, 20 * mega, "10.0 MB/วิ"},
          Case{9 * mega, 20 * mega, "0.0 MB/วิ"}}) {  // a damaged file was subtracted
        Speed other;
        other.Line(10 * mega, c.Total, 10);
        EXPECT_EQ(other.Line(c.Got, c.Total, 11), c.Shown);
    }
}

}  // namespace
}  // namespace Velmora::World
