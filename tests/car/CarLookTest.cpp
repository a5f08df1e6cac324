// Tests of the appearance of cars, which the server describes by items, and of the tables that this needs.
#include "car/building/CarLook.h"

#include <fmt/format.h>

#include "base/Errors.h"
#include "car/building/CarCatalog.h"
#include "car/tables/TextTable.h"
#include "standins/files/StreamWriter.h"
#include "tests/car/CarData.h"

namespace Velmora::World {
namespace {

using CarLookTest = Testing::CarTest;
using Testing::StreamWriter;
using Names = std::vector<std::string>;
using Items = std::vector<std::pair<int, std::uint32_t>>;

CarLook LookWith(const Items& items) { return CarLook::FromItems(70000, items); }

TEST_F(CarLookTest, ReadsPaintsPartsAndDecalsFromTheirSlots) {
    // Slots 24 to 26 hold the three paints; the third stays empty because item 12 means paint 99,
    // which is unknown. Items 40 and 41 are of one kind, and the later one wins, so the bumper is
    // 4. Slot 22 is the third decal slot, so decal 5 lands at index 2. Slots 48 and -1 are out of
    // range: item 21 there would otherwise set the wheel to 0.
    const CarLook look = LookWith({{0, 40},
                                   {1, 41},
                                   {2, 20},
                                   {3, 50},
                                   {22, 30},
                                   {10, 11},
                                   {24, 10},
                                   {25, 11},
                                   {26, 12},
                                   {48, 21},
                                   {-1, 21}});
    // The id keeps 16 bits: 70000 - 65536 = 4464.
    EXPECT_EQ(look.CarId, 4464);
    EXPECT_EQ(look.Paint->Name, "blue");
    EXPECT_EQ(look.Paint2->Name, "white");
    EXPECT_FALSE(look.Paint3);
    EXPECT_EQ(look.Parts, (std::map<std::string, int>{{"frontbumper", 4}, {"decal", 5}}));
    EXPECT_EQ(look.Wheel, 6);
    EXPECT_EQ(look.Neon, 8);
    EXPECT_EQ(look.DecalIds, (std::array<int, 4>{0, 0, 5, 0}));
    EXPECT_EQ(look.ToString(),
              "car 4464, paint blue, wheel 6, parts [decal, 5],[frontbumper, 4], legend Hero,Star,Zero, "
              "boost type 7");

    // Item 21 is the standard wheel, whose value is 0. Some slots ignore such items.
    std::vector<int> ignoring;
    // Slot 0 puts on wheel 6 first. A slot that heeds item 21 replaces it with 0, so a 6 that
    // remains shows an ignored slot.
    for (int slot = 1; slot < 48; ++slot)
        if (LookWith({{0, 20}, {slot, 21}}).Wheel == 6) ignoring.push_back(slot);
    EXPECT_EQ(ignoring, (std::vector{27, 28, 29, 30, 31, 32, 33, 34, 35, 36, 37, 38, 44}));
    const CarLook plain = LookWith({{40, 30}});
    EXPECT_EQ(plain.DecalIds[0], 0);
    EXPECT_EQ(plain.Parts.at("decal"), 5);
}

TEST_F(CarLookTest, EarnsEffectsFromSingleItemsAndFromSets) {
    // Item 20 gives Wind and Fire. With item 40 it completes set a, which adds only Ice: Fire is
    // already there, and the name with SetItem_Legend is left out. The boost type 7 of the set
    // goes before type 2 of item 40.
    const CarLook look = LookWith({{0, 20}, {1, 40}});
    EXPECT_EQ(look.Effects, (Names{"Wind", "Fire", "Ice"}));
    EXPECT_EQ(look.BoostType, 7);
    EXPECT_EQ(LookWith({{1, 40}}).BoostType, 2);

    EXPECT_EQ(LookWith({{1, 40}, {2, 41}}).BoostType, 2);  // The type of item 41 is no number.

    // Item 61 has the effect of a phoenix. With a phoenix (item 13752) in slot 3, another item in slot 36
    // hides the effect. A phoenix in slot 36 has it, too.
    const struct {
        Items Fitted;
        bool HasEffect;
    } cases[] = {{{{0, 61}}, true},
                 {{{0, 61}, {3, 13752}}, true},
                 {{{0, 61}, {36, 50}}, true},
                 {{{0, 61}, {3, 13752}, {36, 50}}, false},
                 {{{0, 61}, {3, 13752}, {36, 13752}}, true},
                 {{{3, 13752}}, false},
                 {{{36, 13752}}, true}};
    for (const auto& [fitted, hasEffect] : cases)
        EXPECT_EQ(LookWith(fitted).Effects, hasEffect ? Names{"EffectType_Item_AngelPhoenix"} : Names{})
            << testing::PrintToString(fitted);
}

TEST_F(CarLookTest, ReadsBlocksThatEndEarlyOrHaveWrongCounts) {
    const auto block = [](int options, const std::vector<int>& words, int textLength) {
        StreamWriter w;
        // The car id is at offset 18, and 48 slots of four bytes fill offsets 20 to 211. The
        // option count is an argument of its own, so that it can contradict the words that follow.
        w.Zeros(18)(std::uint16_t{7}).Zeros(4 * 48)(options);
        for (const int word : words) w(word);
        return w.Zeros(49)(textLength).Zeros(4)(std::uint16_t{88}).Bytes;
    };
    // The results fit a list in which a negative word skips places: 2 takes place 0, -59 skips 59
    // places, and 11 and 12 land at places 60 and 61, the first two decal paints.
    const ByteBuffer whole = block(4, {2, -59, 11, 12}, 2);
    const CarLook look = CarLook::FromBlock(whole);
    EXPECT_EQ(look.CharLevel, 88);
    EXPECT_EQ(look.DecalPaints, (std::array<int, 12>{11, 12}));
    EXPECT_EQ(CarLook::FromBlock(std::span(whole).first(211)).CarId, 0);
    const CarLook cut = CarLook::FromBlock(std::span(whole).first(212));
    EXPECT_EQ(cut.CarId, 7);
    EXPECT_EQ(cut.CharLevel, 0);
    // This cuts off the fourth option. The third, 11, is complete, but a list that ends early
    // gives no decal paints at all.
    constexpr std::size_t lastOption = 212 + 4 + 3 * 4;
    EXPECT_EQ(CarLook::FromBlock(std::span(whole).first(lastOption)).DecalPaints, (std::array<int, 12>{}));

    // The counts do not match the size of the block.
    for (const auto& [options, textLength] : {std::pair(0x7FFFFFFF, 2), {-9, 2}, {4, -50}, {4, 0x7FFFFFFF}})
        EXPECT_EQ(CarLook::FromBlock(block(options, {2, -59, 11, 12}, textLength)).CharLevel, 0);
    // The smallest int has no positive counterpart, so a skip of this size cannot simply be
    // negated as an int.
    EXPECT_EQ(CarLook::FromBlock(block(3, {-60, -2147483647 - 1, 5}, 2)).DecalPaints,
              (std::array<int, 12>{}));
    EXPECT_EQ(CarLook::FromBlock(block(2, {-144, 5}, 2)).CharLevel, 88);
}

TEST_F(CarLookTest, AddsItemsToACopy) {
    CarLook look = LookWith({{20, 30}, {21, 30}, {0, 20}, {24, 10}});
    look.DecalPaints[0] = 10;
    // An added decal clears the old decals and their paints, so one decal is left, at index 0. The
    // unknown paint of item 12 removes the blue one instead of keeping it. Item 777 has no row in
    // the table.
    const CarLook more = look.With(std::vector<std::uint32_t>{30, 12, 41, 777});
    EXPECT_EQ(more.DecalIds, (std::array<int, 4>{5}));
    EXPECT_EQ(more.DecalPaints[0], 0);
    EXPECT_FALSE(more.Paint);
    EXPECT_EQ(more.Parts.at("frontbumper"), 4);
    // Items 20 and 41 would complete set c with the effect Half, but added items earn no effects.
    EXPECT_EQ(more.Effects, look.Effects);
    EXPECT_EQ(look.DecalIds[1], 5);
}

TEST_F(CarLookTest, ReadsTheCatalogueAndTheInfoFiles) {
    ASSERT_EQ(CarCatalog::All().size(), 3u);
    EXPECT_EQ(CarCatalog::ById(7)->Class, 2);
    EXPECT_EQ(CarCatalog::ById(7)->Name, "Roadster");
    EXPECT_EQ(CarCatalog::ById(9)->Class, 0);   // The file has no class for this car,
    EXPECT_EQ(CarCatalog::ById(10)->Class, 0);  // and here a word instead of a number.
    // Cars 9 and 10 share this folder, and the first is found. The search takes the folder in its
    // exact case.
    EXPECT_EQ(CarCatalog::IndexOf("sedan"), 1);
    EXPECT_FALSE(CarCatalog::ById(8));
    EXPECT_EQ(CarCatalog::IndexOf("roadster"), 0);
    EXPECT_EQ(CarCatalog::IndexOf("Roadster"), -1);

    Put("carinfo/other.xml",
        "<a><x>1.5 2</x><x>3</x><!--<y>1</y>\n--><z k='1'>4</z><list> 1  2.5 x </list><w>big</w>"
        "<paint>99</paint><paint>x</paint><paint>1</paint></a>");
    const CarInfo& info = CarInfo::Of("other");
    // F takes the first number of the first element with the name. It returns its second argument
    // for y, which is commented out, for z, which has an attribute, and for w, which is no number.
    EXPECT_EQ(info.F("x", 0), 1.5f);
    EXPECT_EQ(info.F("y", 9), 9);
    EXPECT_EQ(info.F("z", 9), 9);
    EXPECT_EQ(info.F("w", 9), 9);
    EXPECT_EQ(info.Floats("list"), (std::vector<float>{1, 2.5f}));
    EXPECT_TRUE(info.Floats("y").empty());
    EXPECT_EQ(info.DefaultPaints, (std::vector<int>{99, 1}));
    EXPECT_EQ(info.DefaultPaint().Name, "none");  // paint 99 is unknown, and the next is not tried
    EXPECT_EQ(CarInfo::Of("roadster").DefaultPaint().Name, "blue");
    EXPECT_EQ(CarInfo::Of("nowhere").Values.size(), 0u);
}

TEST_F(CarLookTest, SkipsWrongRowsOfTables) {
    Put("table.txt",
        "\xEF\xBB\xBF"
        "255 a\r\n256 b\n-1 c\nx d\n 0 e \n");
    std::string rows;
    // ByteAsFraction maps 255 to 1 and 0 to 0. For other input it does not return, so nothing is
    // added for that row, and ForEachRow goes on with the next.
    ForEachRow("table.txt", ' ', [&rows](const Fields& row) {
        const float number = ByteAsFraction(row[0]);
        rows += fmt::format("{} {};", number, row[1]);
    });
    EXPECT_EQ(rows, "1 a;0 e;");
    EXPECT_EQ(Logged.Take(), Names{"cars: table.txt: not a byte: \"256\""});  // only the first error
}

}  // namespace
}  // namespace Velmora::World
