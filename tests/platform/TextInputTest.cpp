// Tests of text inputs under the fingers of a player: placing the caret, selecting, scrolling and erasing.
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <utility>
#include <vector>

#include "base/Text.h"
#include "platform/Frame.h"
#include "platform/assets/Resources.h"
#include "platform/canvas/Controls.h"
#include "platform/canvas/TextLayout.h"
#include "platform/device/Input.h"
#include "platform/device/Screen.h"
#include "platform/drawing/Drawing.h"

namespace Velmora::Platform {
namespace {

// A text input that is as large as its label. Positions are in pixels, from the left edge of the label.
class TextInputTest : public testing::Test {
  protected:
    // The input is 400 pixels wide in the middle of a display of 1000, so its left edge is at
    // (1000 - 400) / 2 = 300. The canvas was designed for 500 by 250 units, so a unit has 2
    // pixels.
    static constexpr float Left = 300, Width = 400, Scale = 2;

    TextInputTest() {
        Screen::SetDisplay({1000, 500});
        _canvas->Reference = {500, 250};
        // Belongs to the canvas, so destroying the canvas at the end of the test removes it too.
        SceneObject::Create("events", _canvas->Object())->Add<EventSystem>();
        const auto rect = _canvas->NewChild("input");
        rect->Size = {Width / Scale, 40};
        rect->Object()->Add<Image>();
        Field = rect->Object()->Add<TextInput>();
        const auto text = rect->NewChild("text");
        // The anchors at opposite corners and the size of 0 stretch the label over the whole
        // input.
        text->AnchorMin = {0, 0};
        text->AnchorMax = {1, 1};
        text->Size = {};
        Field->Shown = text->Object()->Add<Label>();
        Field->Shown->Style = {.Face = Resources::Load<Font>("Fonts/Kanit-Medium"), .Size = 15};
        Frame::Run(0.1);
    }
    ~TextInputTest() override {
        Destroy(_canvas->Object());
        Frame::Run(0.1);
    }

    // The height of 250 is the middle of the display, where the input is. Each helper runs a frame
    // after its event, while tests that need several events in one frame call Input directly.
    static void PressAt(float x) {
        Input::Press({Left + x, 250});
        Frame::Run(0.1);
    }
    static void ReleaseAt(float x) {
        Input::Release({Left + x, 250});
        Frame::Run(0.1);
    }
    static void TapAt(float x) {
        PressAt(x);
        ReleaseAt(x);
    }
    static void Type(const std::string& text) {
        Input::Type(text);
        Frame::Run(0.1);
    }
    float LabelWidth() const { return Scale * Field->Shown->Box()->Placement().Box.Width; }
    // Returns where a character of the text begins.
    float XOf(std::size_t index) const {
        // The layout knows where the letter is within the text, and Shift is how far the text is
        // scrolled. The index counts UTF-16 code units, which for plain Latin letters is the same
        // as bytes.
        const TextLayout& layout = Field->Shown->Layout(Field->Shown->Box()->Placement().Box);
        return Scale * (layout.XOf(index) + Field->Shown->Shift);
    }

    Ref<TextInput> Field;

  private:
    const Ref<Canvas> _canvas = SceneObject::Create("canvas")->Add<Canvas>();
};

TEST_F(TextInputTest, ATapPlacesTheCaretAndOnlyDraggingSelects) {
    Field->SetText("abcdefgh");
    for (int tap = 0; tap < 80; ++tap) {
        const float x = XOf(2) + static_cast<float>(tap);
        // The finger slips by 8 pixels, to the left and to the right in turn, while the 80 taps
        // move over the letters pixel by pixel.
        const float trembled = x + (tap % 2 ? 8.0f : -8.0f);
        PressAt(x);
        ReleaseAt(trembled);
        // If the tap had selected a letter, the x would replace it and the backspace would then
        // erase the x, so the letter would be missing.
        Type("x\b");
        ASSERT_EQ(Field->Text(), "abcdefgh") << "tap " << tap;
    }
    // Selects a single letter.
    PressAt(XOf(3));
    // Dragging from the start of the d to its end selects it, so the D replaces it.
    ReleaseAt(XOf(4));
    Type("D");
    EXPECT_EQ(Field->Text(), "abcDefgh");
    // The keyboard opens and moves the image, so that the finger is beside the input when it is lifted.
    PressAt(XOf(1));
    Input::Release({Left + XOf(1), 450});
    Type("-");
    EXPECT_EQ(Field->Text(), "a-bcDefgh");
}

TEST_F(TextInputTest, TakesTheLastLetterBeforeATapInTheSameFrame) {
    const auto send = Field->Object()->Parent()->Get<UiRect>()->NewChild("send");
    // 100 units are 200 pixels, which puts the button at a height of 250 + 200 = 450, where it is
    // tapped below.
    send->Position.Y = 100;
    send->Object()->Add<Image>();
    std::string sent;
    send->Object()->Add<Button>()->Clicked.Add([&] { sent = Field->Text(); });
    Input::Press({Left, 250});
    Input::Release({Left, 250});
    Type("o");  // in the same frame as the tap on the input
    // The k and the tap on the button arrive in the same frame. They have to be handled in this
    // order, otherwise the button would send the text without its last letter.
    Input::Type("k");
    Input::Press({500, 450});
    Input::Release({500, 450});
    Frame::Run(0.1);
    EXPECT_EQ(sent, "ok");
}

TEST_F(TextInputTest, ASecondFingerTakesOverFromOneThatHasLeft) {
    Field->SetText("abcdefgh");
    PressAt(XOf(2));
    // The first finger leaves the input but stays on the display. The second one must be able to
    // place the caret, although the first has not been lifted yet.
    Input::Move({Left, 450});
    Frame::Run(0.1);
    Input::Press({Left + XOf(4), 250}, 1);
    Frame::Run(0.1);
    Input::Release({Left + XOf(4), 250}, 1);
    Frame::Run(0.1);
    Frame::Run(0.1);
    Type("-");
    EXPECT_EQ(Field->Text(), "abcd-efgh");
    // Lifts the first finger, so that the input does not end the test with a finger still down.
    Input::Release({Left, 450});
}

TEST_F(TextInputTest, AHandlerThatSetsTheSameTextAgainDoesNotMoveTheCaret) {
    Field->Changed.Add([this](const std::string& text) { Field->SetText(text); });
    Field->SetText("abcd");
    TapAt(XOf(2));
    // Two letters in one frame and one in the next. If setting the same text moved the caret, the
    // 3 would not follow the 2.
    Type("12");
    Type("3");
    EXPECT_EQ(Field->Text(), "ab123cd");
}

std::string Price(std::string text) {  // 1,234,567
    // Removing the old commas first lets the function correct its own result after each letter.
    std::erase(text, ',');
    // Goes from the back, so an insertion does not move the places still to come. 1234567 gets its
    // commas at 4 and then at 1. With 123456, i is 3 after the first comma and the loop ends
    // without one at the start.
    for (std::size_t i = text.size(); i > 3;) text.insert(i -= 3, ",");
    return text;
}
std::string InBaht(std::string text) {  // THB 1,234
    std::erase_if(text, [](char c) { return c < '0' || c > '9'; });
    return "THB " + Price(text);
}
std::string PhoneNumber(const std::string& text) {  // 081-234-5678
    // Only adds hyphens and does not remove any. If the player erases the last hyphen of 081-234-,
    // the text has 7 letters again and the hyphen comes back at once.
    return text.size() == 3 || text.size() == 7 ? text + "-" : text;
}
std::string WithCents(const std::string& text) {  // 1,234.56
    // Without a point, find returns the largest number, which is limited to the size here. The
    // whole text is then the price, and nothing follows it.
    const std::size_t point = std::min(text.find('.'), text.size());
    return Price(text.substr(0, point)) + text.substr(point);
}
std::string WithHash(const std::string& text) { return text.starts_with('#') ? text : '#' + text; }
std::string CardNumber(std::string text) {  // 1234 5678, with a space after each fourth digit
    std::erase(text, ' ');
    // Steps by 5, for four digits and the space just inserted. A complete last group gets a space
    // as well, so 1234 becomes "1234 ".
    for (std::size_t i = 4; i <= text.size(); i += 5) text.insert(i, " ");
    return text;
}
std::string WithoutX(std::string text) {
    std::erase(text, 'x');
    return text;
}
std::string UpperCase(std::string text) {
    std::ranges::transform(text, text.begin(), [](char c) { return c >= 'a' && c <= 'z' ? c - 32 : c; });
    return text;
}

// In these texts, | is the caret.
TEST_F(TextInputTest, TheCaretStaysBetweenTheSameLettersIfAHandlerCorrectsTheText) {
    // For example, 1|00,000 with a 2 becomes 1,2|00,000, and with a 3 it becomes 12,3|00,000. The
    // handler moves a comma across the caret, but the caret stays right after the typed digit.
    const struct {
        std::function<std::string(std::string)> Correct;
        std::string Before, Typed, After;
    } cases[] = {
        {Price, "1|00,000", "23", "12,3|00,000"},
        {Price, "1,234,5|67", "\b", "123,4|67"},
        {Price, "1,|234", "\b", "1|,234"},  // otherwise, the backspace key would never reach the 1
        {Price, "|234", "1\b\b", "|234"},
        {WithCents, "6,634|.25", "\b\b\b7", "67|.25"},
        {InBaht, "THB 500|", "\b\b\b\b\b\b\b12345", "THB 12,345|"},
        {PhoneNumber, "081-234-5678|", "\b\b\b\b\b5678", "081-234-5678|"},
        {[](const std::string& text) { return text.starts_with("+66 ") ? text : "+66 "; }, "+66 |", "\b8",
         "+66 8|"},
        {WithHash, "#|", "\b\ba", "#a|"},
        {WithHash, "#a|bc", "\b\bd", "#d|bc"},
        {CardNumber, "1234| 5678 ", "90", "1234 90|56 78"},
        {CardNumber, "1234 |", "\b5", "1234 5|"},
        {WithoutX, "ab|cd", "1x2x", "ab12|cd"},
        {UpperCase, "ab.|.cd", "ef", "AB.EF|.CD"},
        {[](const std::string& text) { return text.substr(0, 6); }, "ab|cdef", "12", "ab12|cd"},
        {[](const std::string& text) { return text.empty() ? "0" : text; }, "1|", "\b\b5", "05|"},
        {[](const std::string& text) { return text == "damn you" ? "**** you" : text; }, "dam| you", "n,",
         "****,| you"},
        {[](const std::string&) { return ""; }, "ab|cd", "12", "|"},
        // The caret must not split an emoji.
        {[](std::string text) { return text.replace(0, 1, "👍"); }, "|🏽a", "+", "👍🏽|a"},
    };
    std::function<std::string(std::string)> correct;
    Field->Changed.Add([&](const std::string& text) {
        // The handler stays attached for the whole test and does nothing while no correction is
        // set. Calling an empty std::function would throw.
        if (!correct) return;
        // Handlers may change the text more than once. The caret must get over a moment in which
        // the text is empty.
        Field->SetText("");
        Field->SetText(correct(text));
    });
    for (const auto& [correctCase, before, typed, after] : cases)
        for (const bool isOneFrame : {false, true}) {
            std::string text = before;
            // Removes the bar from the text. The tap then places the caret where the bar was. The
            // correction is set only after that, so it does not change the text at the start.
            Field->SetText(text.erase(before.find('|'), 1));
            TapAt(XOf(before.find('|')));
            correct = correctCase;
            // Typing everything in one frame and running a frame after each letter must give the
            // same result. Each letter has to be corrected before the next one is handled.
            if (isOneFrame)
                Type(typed);
            else
                for (const char letter : typed) Type({letter});
            // The bar typed next only makes the caret visible in the text. The handler must not
            // correct it away.
            correct = {};
            Type("|");
            EXPECT_EQ(Field->Text(), after)
                << before << " and " << testing::PrintToString(typed) << (isOneFrame ? " in one frame" : "");
        }
}

// A phone can paste thousands of letters in one frame. Updating the label for each one would take seconds.
TEST_F(TextInputTest, ShowsAPastedTextAfterItsLastLetter) {
    Field->Changed.Add([this](const std::string& text) {
        // The handler runs for each letter, and each time the label must still be empty. Only
        // after the last letter does it get the text.
        EXPECT_EQ(Field->Shown->Text, "");
        Field->SetText(text + ".");
        // The text grows to "a.", "a.b." and "a.b.c.". Then the handler disables the input, so the
        // d is dropped, but the label must still show what was typed before.
        if (text == "a.b.c") Field->SetEnabled(false);
    });
    Field->Select();
    Type("abcd");
    EXPECT_EQ(Field->Text(), "a.b.c.");
    EXPECT_EQ(Field->Shown->Text, "a.b.c.");
}

TEST_F(TextInputTest, ANewMaskIsVisibleImmediately) {
    Field->SetText("abc");
    // The text stays the same after this line, so the change of the mask alone has to update the
    // label.
    Field->Mask = u'*';
    Frame::Run(0.1);
    EXPECT_EQ(Field->Shown->Text, "***");
}

TEST_F(TextInputTest, ScrollingAListNeitherMovesTheCaretNorSelects) {
    Screen::SetDisplay({1000, 1000});
    const auto object = Field->Object();
    const auto list = object->Parent()->Get<UiRect>()->NewChild<ScrollView>("list");
    list->Size = {500, 250};
    // The middle of the display is now at 500, and 125 units are 250 pixels, so the list is
    // centred at a height of 250. This is where the helpers of the fixture press.
    list->Position.Y = -125;  // in the lower half of the screen
    object->SetParent(list->Object());
    // The input itself is the content that the list scrolls, so one drag can mean either selecting
    // or scrolling.
    list->Content = object->Get<UiRect>();
    Field->SetText("abcdefgh");
    // A finger that moves sideways first selects letters, even if it is lifted beside the input.
    PressAt(XOf(1));
    Input::Move({Left + XOf(3), 250});
    Frame::Run(0.1);
    Input::Release({Left + XOf(3), 400});
    Type("BC");
    EXPECT_EQ(Field->Text(), "aBCdefgh");
    // The drag began sideways, so it belongs to the text. The list must not have moved, although
    // the finger was lifted 150 pixels away.
    EXPECT_EQ(list->Content->Position.Y, 0);
    TapAt(XOf(4));
    Type("1");
    PressAt(XOf(2));
    // The finger moves 18 pixels sideways in all, but 15 and then 100 along the list, so this drag
    // belongs to the list. The 2 must follow the 1: the caret has stayed where it was before the
    // finger came down.
    for (const float y : {265, 350}) {
        Input::Move({Left + XOf(2) + 18, y});
        Frame::Run(0.1);
    }
    EXPECT_NE(list->Content->Position.Y, 0);
    ReleaseAt(XOf(2));
    Type("2");
    EXPECT_EQ(Field->Text(), "aBCd12efgh");
}

TEST_F(TextInputTest, DraggingToTheEdgeScrollsALongTextAtAnyFrameRate) {
    std::string words;
    for (int i = 10; i < 40; ++i) words += "word" + std::to_string(i);
    std::vector<float> seconds;
    for (const float frame : {0.1f, 1 / 60.0f}) {
        Field->SetText(words);
        // A new text that is too long shows its end, so the drag below has to scroll all the way
        // back.
        EXPECT_NEAR(XOf(words.size()), Width, 1) << "The end of the text is not visible.";
        PressAt(Width / 2);
        Input::Move({Left, 250});
        // The finger rests at the left edge while frames run, until the first letter is visible.
        // The time counts the simulated seconds. The limit of 60 ends the loop if nothing scrolls.
        for (seconds.push_back(0); XOf(0) < -0.1f && seconds.back() < 60; seconds.back() += frame)
            Frame::Run(frame);
        ReleaseAt(0);
        TapAt(1);
        Type("I ");
        EXPECT_EQ(Field->Text(), "I " + words);
    }
    // The speed must depend on the time and not on the number of frames. The tolerance is two of
    // the longer frames.
    EXPECT_NEAR(seconds[0], seconds[1], 0.2f);
}

TEST_F(TextInputTest, TheTextBeforeTheCaretStandsStillWhileThePlayerTypes) {
    for (std::size_t length = 1; length < 60; ++length) {  // some of these texts are longer than the field
        Field->SetText(std::string(length, 'o'));
        TapAt(Width / 2);
        // The start of the text is the measure: if it stays in place, so does everything before
        // the caret, both when a letter is added and when it is erased.
        const float start = XOf(0);
        for (const char* typed : {"x", "\b"}) {
            Type(typed);
            EXPECT_NEAR(XOf(0), start, 0.1f) << length;
        }
    }
}

// Finds the caret by its colour.
struct CaretFinder : Drawing {
    static inline const Colour Tint{1, 0, 0, 1};
    // Static, because Drawing::Set takes over the object and the test has no pointer to it
    // afterwards.
    static inline float X = -1, Width = -1;
    void DrawCanvas(const CanvasGeometry& geometry) override {
        std::vector<float> corners;
        for (const CanvasVertex& corner : geometry.Vertices)
            if (corner.Tint == ToBytes(Tint)) corners.push_back(corner.Position.X);
        // Keeps the last result when the geometry has no caret in it, such as while the caret is
        // hidden between two blinks.
        if (corners.empty()) return;
        // X is the right edge of the caret. Both values are in pixels of the display.
        X = std::ranges::max(corners);
        Width = X - std::ranges::min(corners);
    }
};

TEST_F(TextInputTest, ShowsTheCaretAndTheLettersBesideItWhereThePlayerTypes) {
    Drawing::Set(std::make_unique<CaretFinder>());
    Field->CaretTint = CaretFinder::Tint;
    Field->SetText("The field is too small for all of these words, so they scroll with the caret.");
    // In the middle, twice at the left edge, so that the text has to scroll there, and at the
    // right edge.
    for (const float x : {200, 5, 5, 395}) {
        TapAt(x);
        Type("|");
        // Forgets the caret of the last round. Otherwise, its old place would count if no caret
        // were drawn now.
        CaretFinder::X = -1;
        for (int i = 0; i < 10; ++i) Frame::Run(0.1);  // the caret blinks
        // The caret stands behind the bar that was just typed, so this is where it has to be
        // drawn.
        const float typed = XOf(Field->Text().find('|') + 1);
        EXPECT_NEAR(CaretFinder::X - Left, typed, 5) << x;
        // The caret keeps at least 25 pixels from both edges, so the player also sees the letters
        // around it.
        EXPECT_GT(typed, 25) << x;
        EXPECT_LT(typed, Width - 25) << x;
        Type("\b");
    }
    // A small display has less than a pixel for each unit. If a panel opens, its scale may begin at 0.
    for (const auto& [scale, width] : {std::pair(1.0f, 4.0f), {0.1f, 1.0f}, {0.0f, 0.0f}}) {
        Field->Object()->SetLocalScale({scale, scale, 1});
        for (int i = 0; i < 10; ++i) Frame::Run(0.1);
        EXPECT_NEAR(CaretFinder::Width, width, 0.01f) << scale;
    }
    // Puts a plain Drawing back, as the finder would otherwise stay in use after this test.
    Drawing::Set(std::make_unique<Drawing>());
}

TEST_F(TextInputTest, TheCaretStaysVisible) {
    // Checks the end of the text, where the caret is after typing and erasing. It must lie within
    // the label, and a text that is too long must reach the right edge without leaving a gap.
    const auto check = [&](const std::string& what) {
        Frame::Run(0.1);
        const float end = XOf(ToUtf16(Field->Text()).size());
        EXPECT_GE(end, 0) << what;
        EXPECT_LE(end, LabelWidth() + 0.1f) << what;
        const bool isLong = end - XOf(0) > LabelWidth();
        EXPECT_TRUE(!isLong || end > LabelWidth() - 0.1f) << what << " leaves space beside the text";
    };
    const auto rect = Field->Object()->Get<UiRect>();
    TapAt(1);
    for (const TextAlign align : {TextAlign::MiddleLeft, TextAlign::MiddleCentre, TextAlign::MiddleRight})
        for (const char* typed : {"สวัสดีครับ ที่นี่ ", "ends with spaces        ", "👍🏽👍🏽👍🏽"}) {
            Field->Shown->Style.Align = align;
            // The text is not cleared in between, so it is repeated once and then nine times.
            for (const int count : {1, 8}) {
                for (int i = 0; i < count; ++i) Type(typed);
                // The widths are in units, so 30 are only 60 pixels, and 2000 are wider than the
                // whole display. The field both grows and shrinks while the text stays.
                for (const float width : {300, 30, 2000, 200}) {
                    rect->Size.X = width;
                    check(fmt::format("{} times {} in a field of {}", count, typed, width));
                }
            }
            // Shrinks the text step by step from too long to short, which is where a gap at the
            // right could open. It also leaves the field empty for the next text.
            while (!Field->Text().empty()) {
                Type("\b");
                check("Erasing");
            }
        }
}

TEST_F(TextInputTest, ShowsTheEndOfALongTextAndAlignsAShortOne) {
    // The number is the part of the free space that lies before a short text: none, half or all of
    // it.
    const std::pair<TextAlign, float> cases[] = {
        {TextAlign::MiddleLeft, 0}, {TextAlign::MiddleCentre, 0.5f}, {TextAlign::MiddleRight, 1}};
    for (const auto& [align, spaceBefore] : cases) {
        // While the text is too long, its end has to be at the right edge, whatever the alignment
        // is.
        Field->SetText(std::string(100, 'x'));
        EXPECT_NEAR(XOf(100), Width, 0.1f) << spaceBefore;
        Field->Shown->Style.Align = align;  // the game may do this at any time
        Field->SetText("x");
        const float space = Width - (XOf(1) - XOf(0));
        EXPECT_NEAR(XOf(0), space * spaceBefore, 0.1f) << spaceBefore;
    }
}

TEST_F(TextInputTest, BackspaceErasesWholeEmojiButOnlyTheLastMarkOfALetter) {
    const std::pair<const char*, const char*> cases[] = {
        {"xที่", "xที"},
        {"xน้ำ", "xน้"},
        {"xe\u0301", "xe"},
        {"x ่", "x "},
        {"่", ""},
        {"x😀", "x"},
        {"x👍🏻", "x"},
        {"x👩‍👩‍👧", "x"},
        {"x👩🏽‍🚀", "x"},
        {"x❤️", "x"},
        {"x1️⃣", "x"},
        {"🇹🇭🇯🇵", "🇹🇭"},
        {"🇹🇭🇯", "🇹🇭"},
        {"x🏴󠁧󠁢󠁳󠁣󠁴󠁿", "x"},
        {"x👍👍", "x👍"},
        {"x👍\u200D…", "x👍\u200D"},  // a joiner only joins emoji
    };
    TapAt(1);
    const auto codePoints = [](const std::string& text) {
        // In UTF-8, the bytes after the first one of a code point begin with the bits 10, so
        // counting the other bytes counts the code points.
        return std::ranges::count_if(text, [](char byte) { return (byte & 0xC0) != 0x80; });
    };
    for (const auto& [typed, left] : cases) {
        Field->SetText(typed);
        Type("\b");
        EXPECT_EQ(Field->Text(), left) << typed;
        // The keyboard of a phone reports a backspace for each code point, or for each UTF-16 code unit.
        Field->SetText(typed);
        // A thumb with a skin colour has two code points, so such a keyboard sends two backspaces
        // for it. Together they must erase the one emoji and leave the x.
        Type(std::string(static_cast<std::size_t>(codePoints(typed) - codePoints(left)), '\b'));
        EXPECT_EQ(Field->Text(), left) << typed << " with the keyboard of a phone";
        Field->SetText(typed);
        // The same thumb has four UTF-16 code units, so here it is four backspaces for one emoji.
        Type(std::string(ToUtf16(typed).size() - ToUtf16(left).size(), '\b'));
        EXPECT_EQ(Field->Text(), left) << typed << " with the keyboard of an older phone";
    }
    Field->SetText("x👍🏽👍🏽");
    // The x has to remain: the first three backspaces may take both emoji but not the letter
    // before them, and the last one has the a to erase.
    Type("\b\b\ba\b");
    EXPECT_EQ(Field->Text(), "x");
}

// The mask shows two characters for each emoji.
TEST_F(TextInputTest, ATapOnAMaskDoesNotSplitAnEmoji) {
    Field->Mask = u'•';
    for (int x = 0; x < 60; x += 3) {
        // Sets the text anew for each tap, so that the caret is placed in the same four masked
        // characters again.
        Field->SetText("😀😀");
        TapAt(static_cast<float>(x));
        Type("a");
        std::string text = Field->Text();
        // Without the typed letter, both emoji must be whole again. A caret in the middle of one
        // would have put the letter between its two halves.
        std::erase(text, 'a');
        EXPECT_EQ(text, "😀😀") << x;
    }
}

}  // namespace
}  // namespace Velmora::Platform
