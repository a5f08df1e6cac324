// Tests of emoji, with a small font that only contains a few of them: 😀 👍 👍🏽 🇯🇵 1️⃣
// 🏴‍☠️. It was made from Noto Color Emoji.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <string_view>

#include "base/Text.h"
#include "base/WorkerPool.h"
#include "platform/Frame.h"
#include "platform/assets/Resources.h"
#include "platform/canvas/ColouredGlyph.h"
#include "platform/canvas/Emoji.h"
#include "platform/canvas/FontFace.h"
#include "platform/canvas/GlyphAtlas.h"
#include "platform/canvas/Gui.h"
#include "platform/canvas/TextLayout.h"
#include "platform/device/App.h"
#include "platform/device/Device.h"
#include "platform/device/Screen.h"
#include "platform/drawing/gles/GlContext.h"
#include "platform/drawing/gles/GlDrawing.h"
#include "standins/files/TempFolder.h"
#include "tests/support/FreshProcess.h"
#include "tests/support/GraphicsDriver.h"
#include "tests/support/RecordedImage.h"

namespace Velmora::Platform {
namespace {

// A phone whose only fonts are those in `Folder`, at first the test font and one without emoji, and those
// that are packaged with the app.
class EmojiTest : public testing::Test {
  protected:
    EmojiTest() {
        Files::Replace(Folder / "Emoji.ttf", TestFont);
        Files::Replace(Folder / "Plain.ttf",
                       Files::ReadAll(Files::Join(App::ResourceFolder, "Fonts/SpaceMono-Regular.ttf")));
        const std::string_view settings = "<fontconfig/>";
        Files::Replace(_settings / "fonts.conf", ByteBuffer(settings.begin(), settings.end()));
        Font::OfSystem({});  // waits until no other thread reads the environment
        setenv("FONTCONFIG_FILE", (_settings / "fonts.conf").c_str(), 1);
        Device::FontFolder = Folder.Path;
        Font::OfSystem({});
    }
    ~EmojiTest() override {
        unsetenv("FONTCONFIG_FILE");
        Device::FontFolder = _folderBefore;
    }

    static float Width(const std::string& text) {
        TextLayout layout;
        layout.Update(text, {.Face = Resources::Load<Font>("Fonts/Kanit-Medium"), .Size = 100}, {1e6f, 100});
        return layout.Width();
    }
    // Adds a text whose lower left corner is at (x, y).
    static Ref<Label> AddText(const Ref<Canvas>& canvas, float x, float y, float size, std::string text) {
        const auto rect = canvas->NewChild("text");
        rect->AnchorMin = rect->AnchorMax = rect->Pivot = {0, 0};
        rect->Position = {x, y};
        rect->Size = {320 - x, 1.5f * size};
        const auto label = rect->Object()->Add<Label>();
        label->Text = std::move(text);
        label->Style = {.Face = Resources::Load<Font>("Fonts/Kanit-Medium"), .Size = size, .Wraps = false};
        return label;
    }

    const ByteBuffer TestFont =
        Files::ReadAll(Files::Join(App::ResourceFolder, "../tests/platform/fonts/Emoji.ttf"));
    const Testing::TempFolder Folder;

  private:
    const Testing::TempFolder _settings;
    const std::string _folderBefore = Device::FontFolder;
};

struct Notice : Component {
    void DrawGui() override {
        const TextStyle style{.Face = Resources::Load<Font>("Fonts/Kanit-Medium"), .Size = 28};
        Gui::Text({210, 270, 110, 50}, "Gui👍", style);
    }
};

TEST_F(EmojiTest, DrawsNamesAndChatAsPlayersTypeThem) {
    const GlContext context;
    Testing::KeepGraphicsDriver();
    Drawing::Set(std::make_unique<GlDrawing>());
    Screen::SetDisplay({320, 320});
    const auto canvas = SceneObject::Create("canvas")->Add<Canvas>();
    canvas->Reference = {320, 320};
    const auto ground = canvas->NewChild("ground");
    ground->AnchorMin = {0, 0};
    ground->AnchorMax = {1, 1};
    ground->Size = {0, 0};
    ground->Object()->Add<Image>()->Tint = {0.2f, 0.4f, 0.5f, 1};
    canvas->Object()->Add<Notice>();

    AddText(canvas, 8, 260, 36, "น้ำ😀Nguyễn👍🏽")->Edge = Graphic::Outline{};
    AddText(canvas, 8, 200, 40, "👍👍🏽🇯🇵1️⃣🏴‍☠️")->Tint = {
        1, 0, 0, 1};  // a tint does not change them
    AddText(canvas, 8, 140, 40, "fades😀👍")->Tint.A = 0.4f;
    AddText(canvas, 220, 150, 40, "<b><i>b😀</i></b>");
    std::string marks;
    for (int i = 0; i < 200; ++i) marks += "่";
    AddText(canvas, 8, 60, 40, "ก" + marks + "ที่นี่");
    AddText(canvas, 120, -10, 120, "😀");  // larger than the pictures in the font
    AddText(canvas, 8, 30, 20, "gg😀👍🏽🇯🇵");
    AddText(canvas, 8, 6, 14, "gg😀👍🏽🇯🇵");
    for (int i = 0; i < 3; ++i) Frame::Run(0.1);  // a frame only draws a few new emoji
    Screen::Capture("Names.png");
    Frame::Run(0.1);
    EXPECT_TRUE(Testing::IsImageAsRecorded("platform/Names.png", "Names.png"));
    Destroy(canvas->Object());
    Frame::Run(0.1);
    Drawing::Set(std::make_unique<Drawing>());
}

TEST_F(EmojiTest, DrawsSeveralCharactersAsOneEmoji) {
    const float one = Width("😀");
    for (const char* text :
         {"👍🏽", "🇯🇵", "1️⃣", "🏴‍☠️", "🏴‍☠", "😀️", "😀‍"})
        EXPECT_FLOAT_EQ(Width(text), one) << text;
    EXPECT_FLOAT_EQ(Width("🇯🇵🇯🇵👍🏽👍1️⃣"), 5 * one);
    EXPECT_FLOAT_EQ(Width("<b>😀</b>"), one);
    // Neither signs that are invisible by themselves nor the emoji beside them change ordinary letters.
    for (const char* text : {"1‍2", "1️2", "‍12", "12︎"})
        EXPECT_FLOAT_EQ(Width(text), Width("12")) << text;
    EXPECT_FLOAT_EQ(Width("é️"), Width("é")) << "A sign behind a letter changes its font.";
    EXPECT_FLOAT_EQ(Width("1😀2"), Width("1") + one + Width("2"));
    // The length does not depend on the fonts. Without the rest, some parts of these emoji are only symbols.
    for (const std::u16string emoji :
         {u"☝🏽", u"❤️", u"❤\u200D🔥", u"👩‍👩‍👧", u"👨🏻‍⚕", u"🏴‍☠",
          u"🏴󠁧󠁢󠁥󠁮󠁧󠁿", u"🇦🇿", u"1️⃣", u"#⃣"})
        EXPECT_EQ(EmojiLength(emoji + u"\u200Dx"), emoji.size()) << ToUtf8(emoji);
}

TEST_F(EmojiTest, TakesAnotherFontIfItCannotDrawTheFirstOne) {
    const float width = Width("😀");
    ByteBuffer unreadable = TestFont;  // destroy all pictures
    const std::string_view png = "\x89PNG";
    for (auto at = unreadable.begin(); at != unreadable.end();) {
        at = std::search(at, unreadable.end(), png.begin(), png.end(),
                         [](std::uint8_t a, char b) { return a == static_cast<std::uint8_t>(b); });
        if (at != unreadable.end()) *at = 0;
    }
    const Testing::TempFolder folder;
    Files::Replace(folder / "A.ttf", unreadable);
    Files::Replace(folder / "C.ttf", unreadable);
    Device::FontFolder = folder.Path;
    EXPECT_NE(Width("😀"), width);
    // Fontconfig may sort the fonts in either direction. One of these two comes before the good one.
    const Testing::TempFolder both;
    Files::Replace(both / "A.ttf", unreadable);
    Files::Replace(both / "B.ttf", TestFont);
    Files::Replace(both / "C.ttf", unreadable);
    Device::FontFolder = both.Path;
    EXPECT_FLOAT_EQ(Width("😀"), width);
}

// Names change their size while a car comes closer, so emoji are also drawn between whole pixels.
TEST_F(EmojiTest, HasNoWhiteEdge) {
    const FontFace& face = FontWithEmoji(u"😀")->Face();
    const auto emoji = DrawInColour(face, FT_Get_Char_Index(face.Glyphs, U'😀'), 40);
    const auto isYellow = [](const Colour32& pixel) { return pixel.A == 0 && pixel.R > pixel.B + 50; };
    EXPECT_GT(std::ranges::count_if(emoji.value().Image.Pixels, isYellow), 50);
}

// A chat may show hundreds of emoji at once, and new ones all the time.
TEST_F(EmojiTest, DrawsManyEmojiInSeveralFramesAndReplacesOldOnes) {
    const int before = Thing::Count<Texture2D>();
    const Asset<Font> font = FontWithEmoji(u"😀");
    const std::uint32_t glyph = FT_Get_Char_Index(font->Face().Glyphs, U'😀');
    const auto find = [&](float size) { return GlyphAtlas::Get().Find(*font, glyph, size, false, false); };
    Frame::Run(0.1);
    find(39);  // draws the first image
    int frames = 0;
    for (float size = 40; size < 140; size += 0.25f)
        while (find(size)->HasOtherSize) {
            // Until the emoji is drawn with this size, an image of another size is scaled.
            EXPECT_NEAR(find(size)->Box.Width / size, 1.3f, 0.1f);
            EXPECT_GT(find(size)->Uv.Width, 0) << "The scaled image is empty.";
            Frame::Run(0.1);
            ASSERT_LE(++frames, 50);
        }
    EXPECT_GE(frames, 20);
    const int others = 2;  // Texture2D::Black and White
    EXPECT_LE(Thing::Count<Texture2D>(), std::max(before, 4 + others));
}

// Otherwise, the first text with an emoji would have to wait. Needs a process of its own, because it stops
// the workers.
using EmojiDeathTest = EmojiTest;
TEST_F(EmojiDeathTest, LooksThroughTheFontsBeforeATextNeedsThem) {
    Testing::InFreshProcess([] {
        const Testing::TempFolder folder;
        Device::FontFolder = folder.Path;
        Frame::Run(0.1);
        WorkerPool::Shared().Run([] {}).get();  // tasks start in order, so the search has started
        WorkerPool::Shared().Stop();            // waits until it has ended
        Files::Replace(folder / "Late.ttf",
                       Files::ReadAll(Files::Join(App::ResourceFolder, "Fonts/SpaceMono-Regular.ttf")));
        EXPECT_NE(Font::OfSystem({"Space Mono"})->Name, "Space Mono");
    });
}

}  // namespace
}  // namespace Velmora::Platform
