// Compares what the two readers find in a list of effects with recorded results. The list has all kinds of
// elements and attributes, and several that must be ignored.
#include <fmt/format.h>
#include <fmt/ranges.h>
#include <gtest/gtest.h>

#include "base/Numbers.h"
#include "effects/files/EffectGroups.h"
#include "effects/files/FxItemList.h"
#include "tests/effects/Stage.h"
#include "tests/support/FreshProcess.h"
#include "tests/support/Recorded.h"

namespace Velmora::World::FxPcSys {
namespace {

using Platform::Colour, Platform::Vec3;
using Testing::InFreshProcess, Testing::IsAsRecorded;

// Many entries are malformed on purpose: missing names and files, single and unquoted values,
// unknown presets, elements in one another, and a last tag that the text cuts off. The order
// counts as well, because the item plain is there twice, with the second one near the end. A
// change here also changes what effects/EffectList.txt has to contain.
constexpr std::string_view List = R"(<!-- <effectItem name="in a comment" fileName="a"/> -->
<preset name="lamp" attatchType="kAttatchLamp" posType="kPosType_XZ" rotType="kRotType_Z" sclType="kSclType_YYY"
    loop="true" updatePRS="false" posOffset=" 1  2 3 "/>
<preset name="equipLamp" attatchType="kAttatchPort1" updatePRS="false" posOffset="4 5 6"/>
<effectItem name="plain" fileName="plain file"/>
<effectItem name="full" fileName='full file' attatchType = "kAttatchWheel1n" posType="kPosType_XY"
    rotType="kRotType_XYZ" sclType="kSclType_ZZZ" loop="true" updatePRS="false" posOffset="0.5 1.5 -2">
    <seq fileName="a"/><seq fileName="b" next="7" loop="true"/><seq next="1"/>
    <val s="10" v="0.1 0.2 0.3 0.4"/><val s="20" v="1 2 3"/><val v="5 6 7 8"/><val v="1 1 1 1" s="30"/></effectItem>
<effectItem name="with a preset" preset="LAMP" fileName="file" attatchType="kAttatchWheel0" loop="false">
    <seq fileName="a"/></effectItem>
<effectItem name="with an unknown preset" preset="none" fileName="file" attatchType="kAttatchWheel0"/>
<effectItem fileName="without a name"/>
<effectItem name="without a file" attatchType="kattatchlamp" posOffset="1 2"/>
<effectItems name="of another element" fileName="a"/>
<effectItem nickname="nick" name="with a nickname" fileName="file"/>
<effectGroup name="group"><item name="plain"/><Item name="full"/><item name="PLAIN"/><item name="plain"/>
    <item id="1" name="with a preset"/></effectGroup>
<effectGroup id="2" name="group with a number"><item name="full"/></effectGroup>
<EQUIPFFECT partName="7" fileName="lamp file"/><equipffect partName="8"/>
<effectItem name="plain" fileName="newer file"/>
<effectItem name="odd" name fileName=unquoted fileName="quoted"/>
<effectItem name="outer" fileName="file"><effectItem name="inner" fileName="file"/></effectItem>
<effectItem name="without an end" fileName="file"><seq fileName="a"/>
<effectItem name="cut off" fileName="file")";

// Two decimals keep the recorded text short. The overloads below call this one, so it has to be
// declared before them.
std::string TextOf(const Vec3& v) {
    return fmt::format("{} {} {}", ShortFixed(v.X, 2), ShortFixed(v.Y, 2), ShortFixed(v.Z, 2));
}
std::string TextOf(const Colour& c) { return TextOf(Vec3{c.R, c.G, c.B}) + " " + ShortFixed(c.A, 2); }

// Writes a head line and below it an indented line for each step and speed row. The two flags add
// words only if they differ from the usual case, so a line without them means an item that plays
// once and is placed in each frame.
std::string TextOf(const FxItem& item) {
    std::string text = fmt::format(
        "{}: file '{}', attached to {}, position type {}, rotation type {}, scale type {}, offset {}{}{}\n",
        item.Name, item.File, item.AttachedTo, item.PositionType, item.RotationType, item.ScaleType,
        TextOf(item.Offset), item.Repeats ? ", repeats" : "",
        item.IsPlacedEachFrame ? "" : ", placed only once");
    // The names are bound to the members in the order of their declaration. A further member in
    // the step stops the compilation here, which is a reminder to record it too.
    for (const auto& [file, next, repeats] : item.Steps)
        text += fmt::format("    step '{}', then {}{}\n", file, next, repeats ? ", repeats" : "");
    // The rows are printed in the order in which the reader keeps them, so the record also pins
    // that order.
    for (const auto& [kmh, tint] : item.SpeedRows)
        text += fmt::format("    at {} km/h: {}\n", kmh, TextOf(tint));
    return text;
}

// Describes what game logics get for the same list. These items have no number of a next step, and
// their rotation type may be missing, which is written as none.
std::string TextOf(const EffectGroups::Item& item) {
    std::string text = fmt::format("    {}: file '{}', attached to '{}', rotation type {}, offset {}{}\n",
                                   item.Name, item.File, item.Attach, item.RotType.value_or("none"),
                                   TextOf(item.Offset), item.Loop ? ", repeats" : "");
    for (const auto& [file, repeats] : item.Seq)
        text += fmt::format("        step '{}'{}\n", file, repeats ? ", repeats" : "");
    for (const auto& [kmh, tint] : item.Speed)
        text += fmt::format("        at {} km/h: {}\n", kmh, TextOf(tint));
    // The speeds in the list are 10, 20 and 30 km/h. The samples thus lie below the first row,
    // between two rows and beyond the last one.
    return text + fmt::format("        alpha at 5, 12 and 99 km/h: {}, {}, {}\n",
                              ShortFixed(item.SpeedFade(5), 2), ShortFixed(item.SpeedFade(12), 2),
                              ShortFixed(item.SpeedFade(99), 2));
}

TEST(EffectListTest, FindsTheRecordedItemsAndGroups) {
    // The list of the game is asked for without an argument, so the text must have been saved
    // before the first call. A process of its own rules out that an earlier test has already
    // loaded another list.
    InFreshProcess([] {
        Testing::Stage stage;
        stage.SaveList(List);
        const FxItemList& list = FxItemList::OfGame();
        // The last two names come from the equipffect elements with the parts 7 and 8. Their
        // different case shows whether a lookup depends on it. A group that is not found leaves no
        // line in the text.
        constexpr const char* groups[] = {"group", "group with a number", "Equip_Lamp_7", "EQUIP_LAMP_8"};
        std::string text = "---- Items\n\n";
        for (const auto& [name, item] : list.All()) text += TextOf(*item);
        text += "\n---- Groups\n\n";
        for (const char* group : groups)
            if (const auto* names = list.Group(group))
                text += fmt::format("{}: {}\n", group, fmt::join(*names, ", "));
        text += "\n---- For game logics\n\n";
        // Each name is written before its items, so that a name without a result remains visible
        // as a bare line. The names cover groups, single items, a value from another attribute,
        // and the damaged elements at the end of the list.
        for (const char* name :
             {"GROUP", groups[1], groups[2], "full", "with a nickname", "nick", "without a file",
              "with a preset", "with an unknown preset", "odd", "inner", "without an end", "cut off"}) {
            text += fmt::format("{}\n", name);
            for (const EffectGroups::Item& item : EffectGroups::Get(name)) text += TextOf(item);
        }
        EXPECT_TRUE(IsAsRecorded("effects/EffectList.txt", text));
    });
}

}  // namespace
}  // namespace Velmora::World::FxPcSys
