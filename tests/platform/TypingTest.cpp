// Tests who gets what the player types: in a chat beside a drive, with handlers that select, replace or
// destroy controls, and with several event systems.
#include <gtest/gtest.h>

#include <string>
#include <string_view>
#include <vector>

#include "platform/Frame.h"
#include "platform/canvas/Controls.h"
#include "platform/device/Host.h"
#include "platform/device/Input.h"
#include "platform/device/Screen.h"

namespace Velmora::Platform {
namespace {

// Writes down when the phone's keyboard is opened and closed, whether it is for a password, and which area it
// must not cover.
struct PhoneWithKeyboard : Host {
    explicit PhoneWithKeyboard(std::string& calls) : Calls(calls) {}
    void ShowKeyboard(bool show) override {
        const bool isPassword = show && TextInput::Current()->Mask != 0;
        Calls += isPassword ? "open for a password " : show ? "open " : "close ";
    }
    void SetTypingArea(const Rect& area) override { Area = area; }
    std::string& Calls;
    static inline Rect Area;
};

// A game logic that looks at all keys in each frame.
class KeyReader : public Component {
  public:
    void Update() override {
        Seen.clear();
        for (int key = 0; key < 256; ++key)
            if (Input::IsDown(key) || Input::WentDown(key)) Seen.push_back(key);
    }
    std::vector<int> Seen;
};

// On the screen are a text input, the chat, and a button that sends its text.
class TypingTest : public testing::Test {
  protected:
    static constexpr Vec2 ChatAt{100, 100}, SendAt{300, 100}, Beside{300, 400};

    TypingTest() {
        Screen::SetDisplay({1000, 500});
        TheCanvas->Reference = {1000, 500};
        Host::Set(std::make_unique<PhoneWithKeyboard>(Calls));
        Frame::Run(0.1);
    }
    ~TypingTest() override {
        Host::Set(std::make_unique<Host>());
        Input::ReleaseKeys();
        Destroy(World);
        Frame::Run(0.1);
    }

    template <class T> Ref<T> Add(Vec2 position) {
        const auto rect = TheCanvas->NewChild("control");
        rect->AnchorMin = rect->AnchorMax = {0, 0};
        rect->Position = position;
        rect->Object()->Add<Image>();
        return rect->Object()->Add<T>();
    }
    void SendAndGoOn() {
        if (!Chat->Text().empty()) Sent.push_back(Chat->Text());
        Chat->SetText("");
        Chat->Select();
    }
    static void Tap(Vec2 position) {
        Input::Press(position);
        Frame::Run(0.1);
        Input::Release(position);
        Frame::Run(0.1);
    }
    // Reports letters as the window does for the keyboard of an Android phone.
    static void TypeOnPhone(std::string_view letters) {
        for (const char letter : letters) {
            const bool isCapital = letter >= 'A' && letter <= 'Z';
            const int key = letter == ' '    ? Key::Space
                            : letter == '\n' ? Key::Return
                                             : Key::Letter(static_cast<char>(letter & ~0x20));
            if (isCapital) Input::PressKey(Key::LeftShift);
            Input::PressKey(key);
            if (letter != '\n') Input::ReleaseKey(key);
            Input::Type({&letter, 1});
            if (letter == '\n') Input::ReleaseKey(key);
            if (isCapital) Input::ReleaseKey(Key::LeftShift);
        }
    }

    std::string Calls;
    std::vector<std::string> Sent;
    const Ref<SceneObject> World = SceneObject::Create("world");
    const Ref<KeyReader> EarlyReader = World->Add<KeyReader>();
    Ref<EventSystem> Events = SceneObject::Create("events", World)->Add<EventSystem>();
    const Ref<KeyReader> LateReader = World->Add<KeyReader>();
    const Ref<Canvas> TheCanvas = SceneObject::Create("canvas", World)->Add<Canvas>();
    const Ref<TextInput> Chat = Add<TextInput>(ChatAt);
    const Ref<Button> Send = Add<Button>(SendAt);
};

TEST_F(TypingTest, LettersDoNotDriveTheCar) {
    using Keys = std::vector<int>;
    const int w = Key::Letter('W');
    const auto keysOfFrame = [this] {
        Frame::Run(0.1);
        EXPECT_EQ(EarlyReader->Seen, LateReader->Seen);
        return LateReader->Seen;
    };
    Input::PressKey(w);
    EXPECT_EQ(keysOfFrame(), Keys{w});
    // The player taps the chat, and types the first letter in the same slow frame.
    Input::Press(ChatAt);
    Input::Release(ChatAt);
    TypeOnPhone("H");
    Frame::Run(0.1);
    EXPECT_EQ(LateReader->Seen, Keys());
    TypeOnPhone("ello VSE");
    EXPECT_EQ(keysOfFrame(), Keys());
    EXPECT_EQ(Chat->Text(), "Hello VSE");
    // Keys that write something on a keyboard of some country, or with the keypad.
    const Keys writing{30, 39, 42, 45, 53, 56, 57, 84, 87, 89, 99, 100, 103, 135, 137, 225, 229, 230};
    const Keys others{Key::Return, Key::Escape, Key::Tab,  58,      74,
                      Key::Right,  Key::Left,   Key::Down, Key::Up, 88};
    for (const Keys& keys : {writing, others})
        for (const int key : keys) Input::PressKey(key);
    EXPECT_EQ(keysOfFrame(), others);
    for (const Keys& keys : {writing, others})
        for (const int key : keys) Input::ReleaseKey(key);
    // The last letters are in the frame in which the player stops typing. Then the car drives on.
    TypeOnPhone("h\n");
    EXPECT_EQ(keysOfFrame(), Keys{Key::Return});
    EXPECT_FALSE(Chat->IsSelected());
    EXPECT_EQ(keysOfFrame(), Keys{w});
    EXPECT_FALSE(Input::WentDown(w));
    TypeOnPhone("h");
    EXPECT_EQ(keysOfFrame(), (Keys{Key::Letter('H'), w}));
    // If the chat disappears, its letters are free, too.
    Chat->Select();
    Frame::Run(0.1);
    Destroy(Chat->Object());
    Frame::Run(0.1);
    EXPECT_EQ(keysOfFrame(), Keys{w});
}

TEST_F(TypingTest, AChatGoesOnAfterEachLine) {
    Chat->Ended.Add([this](const std::string&) { SendAndGoOn(); });
    Tap(ChatAt);
    TypeOnPhone("hi\n");
    Frame::Run(0.1);
    TypeOnPhone("gg\nwp\nb");  // in one slow frame
    Frame::Run(0.1);
    TypeOnPhone("ye\n");
    Frame::Run(0.1);
    EXPECT_EQ(Sent, (std::vector<std::string>{"hi", "gg", "wp", "bye"}));
    EXPECT_EQ(Calls.find("close"), Calls.npos) << Calls;
}

TEST_F(TypingTest, TheKeyboardStaysOpenIfSendSelectsTheChatAgain) {
    Send->Clicked.Add([this] { SendAndGoOn(); });
    Tap(ChatAt);
    for (const char* word : {"one", "two"}) {
        TypeOnPhone(word);
        Tap(SendAt);
    }
    EXPECT_EQ(Sent, (std::vector<std::string>{"one", "two"}));
    EXPECT_EQ(Calls.find("close"), Calls.npos) << Calls;
    // The player closes the keyboard with the phone's back button, and opens it again.
    Calls.clear();
    Tap(ChatAt);
    EXPECT_EQ(Calls, "open ");
    Tap(Beside);
    EXPECT_EQ(Calls, "open close ");
}

TEST_F(TypingTest, ThePhoneCanAskWhetherThePlayerTypesAPassword) {
    Add<TextInput>(Beside)->Mask = u'•';
    Tap(ChatAt);
    Tap(Beside);
    Tap(ChatAt);
    EXPECT_EQ(Calls, "open open for a password open ");
}

// An iPhone would move the whole image out of sight.
TEST_F(TypingTest, AnInputThatWasScrolledAwayDoesNotMoveTheImage) {
    Tap(ChatAt);
    EXPECT_EQ(PhoneWithKeyboard::Area.Y, 50);
    Chat->Object()->Get<UiRect>()->Position.Y = -2000;
    Frame::Run(0.1);
    EXPECT_EQ(PhoneWithKeyboard::Area.Y, 0);
}

// The player holds the accelerator, taps the chat with the other thumb, and then types with both.
TEST_F(TypingTest, LiftingAFingerFromAPedalDoesNotEndTheTyping) {
    Input::Press(SendAt, 1);
    Frame::Run(0.1);
    Tap(ChatAt);
    Input::Release(SendAt, 1);
    Frame::Run(0.1);
    TypeOnPhone("hi");
    Frame::Run(0.1);
    EXPECT_EQ(Chat->Text(), "hi");
    EXPECT_EQ(Calls, "open ");
    Tap(SendAt);
    EXPECT_EQ(Calls, "open close ");
}

// A code is entered into boxes for one digit each. Each box selects the next one.
TEST_F(TypingTest, LettersGoToTheInputThatIsSelectedThen) {
    std::vector<Ref<TextInput>> boxes{Chat};
    for (int i = 0; i < 3; ++i) {
        boxes.push_back(Add<TextInput>(Beside));
        boxes[boxes.size() - 2]->Changed.Add([next = boxes.back()](const std::string&) { next->Select(); });
    }
    Tap(ChatAt);
    TypeOnPhone("code");
    Frame::Run(0.1);
    std::string code;
    for (const auto& box : boxes) code += box->Text() + " ";
    EXPECT_EQ(code, "c o d e ");
    // A button that was selected before does not take the letters that follow a tap on the input.
    Tap(SendAt);
    Input::Press(ChatAt);
    Input::Release(ChatAt);
    TypeOnPhone("a");
    Frame::Run(0.1);
    EXPECT_EQ(Chat->Text(), "ca");
}

TEST_F(TypingTest, AnEndedHandlerMaySelectAnyInput) {
    const auto name = Add<TextInput>(Beside);
    int ended = 0;
    Chat->Ended.Add([&](const std::string&) {
        ++ended;
        Chat->Select();
        name->Select();
    });
    Chat->Select();
    TypeOnPhone("x\ny");
    Frame::Run(0.1);
    EXPECT_EQ(ended, 1);
    EXPECT_EQ(name->Text(), "y");
}

// ---- Several event systems

TEST_F(TypingTest, SeveralEventSystemsClickOnceAndShareTheSelection) {
    int clicks = 0;
    Send->Clicked.Add([&] { ++clicks; });
    const auto second = SceneObject::Create("events", World)->Add<EventSystem>();
    EXPECT_EQ(EventSystem::Current(), second);
    Tap(SendAt);
    EXPECT_EQ(clicks, 1);
    Tap(ChatAt);
    TypeOnPhone("a");
    Frame::Run(0.1);
    Destroy(Events->Object());
    TypeOnPhone("b");
    Frame::Run(0.1);
    Events = SceneObject::Create("events", World)->Add<EventSystem>();
    Destroy(second->Object());
    EXPECT_EQ(EventSystem::Current(), Events);
    TypeOnPhone("c");
    Frame::Run(0.1);
    EXPECT_EQ(Chat->Text(), "abc");
    Destroy(Events->Object());
    EXPECT_FALSE(EventSystem::Current());
    Calls.clear();
    Chat->Select();
    Frame::Run(0.1);
    EXPECT_EQ(Calls, "open ");
}

TEST_F(TypingTest, AQuickTapThatClosesAMenuDoesNotClickWhatIsBehindIt) {
    int clicks = 0;
    Send->Clicked.Add([&] { ++clicks; });
    for (const bool isMenuOlder : {false, true}) {
        if (isMenuOlder) {
            Destroy(Events->Object());
            Frame::Run(0.1);
        }
        const auto menu = Add<Button>(SendAt);
        menu->Object()->Add<EventSystem>();
        menu->Clicked.Add([&] { Destroy(menu->Object()); });
        if (isMenuOlder) Events = SceneObject::Create("events", World)->Add<EventSystem>();
        Frame::Run(0.1);
        Input::Press(SendAt);
        Input::Release(SendAt);
        Frame::Run(0.1);
        EXPECT_FALSE(menu);
        EXPECT_EQ(clicks, 0);
    }
    Tap(SendAt);
    EXPECT_EQ(clicks, 1);
}

TEST_F(TypingTest, AButtonDoesNotStayDarkIfAnotherTouchTurnsOffTheEventSystem) {
    Send->Target = Send->Object()->Get<Image>();
    Chat->Ended.Add([this](const std::string&) { Events->SetEnabled(false); });
    Tap(ChatAt);
    Input::Press(Beside, 0);
    Input::Press(SendAt, 1);
    for (int i = 0; i < 3; ++i) Frame::Run(0.1);
    EXPECT_FALSE(Events->IsOn());
    EXPECT_FLOAT_EQ(Send->Target->StateTint.R, 1);
    Input::CancelTouches();
}

}  // namespace
}  // namespace Velmora::Platform
