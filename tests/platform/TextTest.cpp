// Tests of text layout: line breaks, sizes, markup, missing letters, and Thai.
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <ctime>

#include "base/Files.h"
#include "base/Text.h"
#include "platform/assets/Resources.h"
#include "platform/canvas/TextLayout.h"
#include "platform/device/App.h"
#include "platform/device/Device.h"
#include "standins/files/TempFolder.h"
#include "tests/support/FreshProcess.h"

namespace Velmora::Platform {
namespace {

TextStyle Style(float size = 30) {
    return {.Face = Resources::Load<Font>("Fonts/Kanit-Medium"), .Size = size};
}

TextLayout LayOut(const std::string& text, const TextStyle& style, Vec2 box) {
    TextLayout layout;
    layout.Update(text, style, box);
    return layout;
}

TEST(TextTest, BreaksLinesBetweenWordsAndInsideLongWords) {
    const std::vector<std::tuple<const char*, float, std::size_t>> cases = {
        {"one two three", 1000, 1},
        {"one two three", 120, 2},
        {"one\n\ntwo", 1000, 3},
        {"unbreakable", 60, 3},
        {"", 100, 1},
    };
    for (const auto& [text, width, lines] : cases)
        EXPECT_EQ(LayOut(text, Style(), {width, 500}).LineCount(), lines) << text << " in " << width;
    TextStyle open = Style();
    open.Wraps = false;
    EXPECT_EQ(LayOut("one two three", open, {10, 10}).LineCount(), 1u);
}

// Thai has no spaces between words, so a dictionary finds where a line may break.
TEST(TextTest, BreaksThaiBetweenWordsAndStacksMarksOnLetters) {
    const float word = LayOut("ภาษา", Style(), {1000, 100}).Width();
    const TextLayout broken = LayOut("ภาษาไทย", Style(), {word + 15, 500});
    EXPECT_EQ(broken.LineCount(), 2u);
    EXPECT_NEAR(broken.Width(), word, 0.01f);
    // A long text is given to the dictionary in parts, which must not break the words where it is cut.
    const float longWord = LayOut("ประชาธิปไตย", Style(), {1000, 100}).Width();
    std::string longText;
    for (int i = 0; i < 1000; ++i) longText += "ประชาธิปไตย";
    EXPECT_NEAR(LayOut(longText, Style(), {1.6f * longWord, 500}).Width(), longWord, 0.01f);
    // A vowel and a tone mark are drawn above their letter, and do not make the text wider.
    EXPECT_FLOAT_EQ(LayOut("ที่", Style(), {500, 50}).Width(), LayOut("ท", Style(), {500, 50}).Width());
}

// A tap places the caret at the closest end of a letter or emoji, but not inside, and not between its marks.
TEST(TextTest, FindsTheClosestPlaceForACaret) {
    using Places = std::vector<std::size_t>;
    const std::pair<const char*, Places> cases[] = {
        {"ที่นี่", {0, 3, 6}},
        {"น้ำx", {0, 3, 4}},
        {"ffix", {0, 1, 2, 3, 4}},  // f and i share a glyph
        {"🇹🇭🇯🇵x", {0, 4, 8, 9}},
        {"👩‍👧1️⃣x", {0, 5, 8, 9}},
        {"👍🏽❤️", {0, 4, 6}},
    };
    for (const auto& [text, places] : cases) {
        const TextLayout layout = LayOut(text, Style(), {500, 50});
        for (std::size_t i = 1; i < places.size(); ++i) {
            const float left = layout.XOf(places[i - 1]);
            const float width = layout.XOf(places[i]) - left;
            EXPECT_GT(width, 1) << text << " at " << places[i];
            EXPECT_EQ(layout.IndexAt(left + 0.45f * width), places[i - 1]) << text;
            EXPECT_EQ(layout.IndexAt(left + 0.55f * width), places[i]) << text;
        }
    }
}

TEST(TextTest, ShrinksTextUntilItFitsAndThenOmitsLines) {
    TextStyle style = Style(32);
    style.SmallestSize = 22;
    style.IsCutOff = true;
    const std::string text = "a body of some words that has to find its place in a box";
    EXPECT_EQ(LayOut(text, style, {2000, 60}).Size(), 32);
    const TextLayout smaller = LayOut(text, style, {330, 130});
    EXPECT_EQ(smaller.Size(), 28);
    const TextLayout cut = LayOut(text, style, {200, 80});
    EXPECT_EQ(cut.Size(), 22);
    EXPECT_EQ(cut.LineCount(), 2u);
}

TEST(TextTest, ShowsMarkupOnlyIfItIsInvalidOrTurnedOff) {
    const TextStyle style = Style();
    const float plain = LayOut("a < b", style, {500, 50}).Width();
    EXPECT_FLOAT_EQ(LayOut("<color=#ff0000>a < b</color>", style, {500, 50}).Width(), plain);
    EXPECT_GT(LayOut("<b>a < b</b>", style, {500, 50}).Width(), plain);
    EXPECT_GT(LayOut("</i><x>a < b", style, {500, 50}).Width(), plain);
    TextStyle raw = style;
    raw.HasMarkup = false;
    EXPECT_GT(LayOut("<b>a < b</b>", raw, {500, 50}).Width(), 2 * plain);
    // An invisible space makes the tags of another player harmless.
    EXPECT_FLOAT_EQ(LayOut("<\u200Bb>a < b<\u200B/b>", style, {500, 50}).Width(),
                    LayOut("<b>a < b</b>", raw, {500, 50}).Width());
}

TEST(TextTest, ALabelTellsHowHighItHasToBeForAllLines) {
    const auto label = SceneObject::Create("message")->Add<Label>();
    label->Text = "one two three";
    label->Style = Style();
    label->Style.IsCutOff = true;
    for (const auto& [width, lines] : {std::pair(1000.0f, 1u), {120.0f, 2u}, {60.0f, 4u}}) {
        const float height = label->HeightAt(width);
        EXPECT_EQ(label->Layout({0, 0, width, height}).LineCount(), lines);
        EXPECT_EQ(label->Layout({0, 0, width, height - 1}).LineCount(), std::max(lines - 1, 1u));
    }
    Destroy(label->Object());
}

TEST(TextTest, SpacesLettersTheSameInLongTexts) {
    for (const auto& [word, style] : {std::pair(std::string("AVATAR"), Style()), {"مرحبا", {.Size = 30}}}) {
        std::string line = word;
        const float one = LayOut(line, style, {1e6f, 50}).Width();
        const float two = LayOut(word + " " + word, style, {1e6f, 50}).Width();
        for (int i = 1; i < 200; ++i) line += " " + word;
        EXPECT_NEAR(LayOut(line, style, {1e6f, 50}).Width(), one + 199 * (two - one), 0.5f) << word;
    }
}

// A chat message from another player may consist of unfinished tags, of characters that no font has, or of
// one letter with thousands of marks. These texts must not take much longer than others. The fastest of
// several rounds counts, because other programs use the processor, too.
TEST(TextTest, LaysOutHostileTextsInReasonableTime) {
    const auto cost = [](const std::string& text) {
        const std::clock_t start = std::clock();
        LayOut(text, Style(), {1e6f, 50});
        return std::clock() - start;
    };
    const auto withMarks = [](std::size_t count) {
        std::u16string text;
        while (text.size() < 0xFFFF)
            text += (u"ก" + std::u16string(count, u'่')).substr(0, 0xFFFF - text.size());
        return ToUtf8(text);
    };
    std::string colours, thai, thaiWithSpaces;
    for (int i = 0; i < 24'000; ++i) {
        colours += fmt::format("<color=#{:06x}>x", i);
        thai += "กกกกกกกกกก";
        thaiWithSpaces += "กกกกกกกกกก ";
    }
    std::vector<std::clock_t> plain, brackets, coloured, unknown, fewMarks, manyMarks, withSpaces,
        withoutSpaces;
    char16_t next = 0xE000;  // no font has characters from here on
    for (int round = 0; round < 5; ++round) {
        plain.push_back(cost(std::string(0xFFFF, 'x')));
        brackets.push_back(cost(std::string(0xFFFF, '<')));
        coloured.push_back(cost(colours));
        fewMarks.push_back(cost(withMarks(2)));
        manyMarks.push_back(cost(withMarks(0xFFFE)));
        withSpaces.push_back(cost(thaiWithSpaces));
        withoutSpaces.push_back(cost(thai));
        std::u16string different;
        while (different.size() < 1200) different += next++;
        unknown.push_back(cost(ToUtf8(different)));
    }
    EXPECT_LT(std::ranges::min(brackets), 8 * std::ranges::min(plain));
    EXPECT_LT(std::ranges::min(coloured), 5 * std::ranges::min(plain));
    EXPECT_LT(std::ranges::min(unknown), 2 * std::ranges::min(plain));
    EXPECT_LT(std::ranges::min(manyMarks), 8 * std::ranges::min(fewMarks));
    EXPECT_LT(std::ranges::min(withoutSpaces), 3 * std::ranges::min(withSpaces));
}

// The monospaced font has no Thai letters.
TEST(TextTest, TakesLettersThatAFontLacksFromAnotherFont) {
    TextStyle style = Style();
    const float whole = LayOut("ไทย", style, {500, 50}).Width();
    style.Face = Resources::Load<Font>("Fonts/SpaceMono-Regular");
    EXPECT_NEAR(LayOut("ไทย", style, {500, 50}).Width(), whole, 0.1f * whole);
    EXPECT_THROW(Make<Font>("none", ByteBuffer{1, 2, 3}), InvalidDataException);
    EXPECT_TRUE(Font::OfSystem({"No such family"}));
    Device::FontFolder = Files::Join(App::ResourceFolder, "Fonts");
    EXPECT_EQ(Font::OfSystem({"No such family", "Space Mono"})->Name, "Space Mono");
}

// Needs a process of its own, because a process keeps the list of the system's fonts.
TEST(TextDeathTest, TakesLettersFromAnotherFontIfOneCannotBeRead) {
    Testing::InFreshProcess([] {
        const Testing::TempFolder folder;
        const std::string path = folder / "Thai.ttf";
        Files::Replace(path, Files::ReadAll(Files::Join(App::ResourceFolder, "Fonts/Kanit-Medium.ttf")));
        Device::FontFolder = folder.Path;
        EXPECT_FALSE(Font::WithCharacter(0xE000));  // no font has it, but now the list contains the new font
        Files::Delete(path);
        TextStyle style = Style();
        const float whole = LayOut("ไทย", style, {500, 50}).Width();
        style.Face = Resources::Load<Font>("Fonts/SpaceMono-Regular");
        EXPECT_NEAR(LayOut("ไทย", style, {500, 50}).Width(), whole, 0.1f * whole);
    });
}

}  // namespace
}  // namespace Velmora::Platform
