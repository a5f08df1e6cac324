#include "LoginScreen.h"

#include <fmt/format.h>

#include <cstdlib>
#include <memory>
#include <optional>

#include "Evening.h"
#include "base/Futures.h"
#include "base/Numbers.h"
#include "base/Text.h"
#include "boot/screens/LoginArt.h"
#include "data/StartWords.h"
#include "platform/device/Input.h"

namespace Velmora::Main {

using namespace Platform;
using UI::LoginArt, UI::UiKit;
using World::StartWords;

// A screen is to be seen for twice as long, also when the game plays by itself.
static constexpr double look = 0.5;

// Where nobody can type, and at the app's own server.
static bool GoesOnByItself() { return (IsUnattended() || StartWords::Has("-ownserver")) && PlaysByItself(); }

void LoginScreen::Start() {
    _screen = LoginArt::Canvas("Login", 50);
    const auto canvas = _screen->Object()->Parent();
    const auto background = UiKit::Panel(canvas->Get<UiRect>(), Colour::White(), 0, "Background");
    UiKit::Fill(background->Box());
    background->Object()->SetSiblingIndex(0);
    LoginArt::ShowBackground(background);
    LoginArt::Shade(background->Box());
    LoginArt::PlayVideo();
    LoginArt::Brand(_screen, LoginArt::Margin());
    RunCoroutine(Login());
}

void LoginScreen::OnDestroyed() {
    LoginArt::StopVideo();
    if (_screen) Destroy(_screen->Object()->Parent());
    if (!_isDone && IsPlayedOut()) Fail("The time was over before anybody got into the game.");
}

// ---- Coroutine

Coroutine LoginScreen::Login() {
    const std::string server = StartWords::After("-server").value_or("");
    const auto colon = server.rfind(':');
    const auto port = colon == server.npos ? std::nullopt : ToNumber<int>(server.substr(colon + 1));
    if (!port) {
        Fail("The start words name no game server.");
        co_return;
    }
    NewPanel("Log in");
    const auto add = [this](const char* name, float y, const std::optional<std::string>& text, bool hidden) {
        const auto input = UiKit::Input(_panel, name, hidden, 34);
        UiKit::Place(input->Object()->Get<UiRect>(), {0.5f, 1}, {560, 84}, {0, y});
        input->SetText(text.value_or(""));
        return input;
    };
    const char* known = std::getenv("VELMORA_PASSWORD");
    const auto user = add("Name", -150, StartWords::After("-user"), false);
    const auto password = add("Password", -254, known ? known : "", true);
    const auto wants = std::make_shared<bool>();  // a button outlives this function by a frame
    const auto button = AddButton("Drive", -378, [wants] { *wants = true; });
    RunCoroutine(MoveByTab(user, password));
    co_await Seconds(look);
    TakePicture("3-login");
    co_await Seconds(look);
    for (;;) {
        while (!*wants && !Input::WentDown(Key::Return) && !GoesOnByItself()) co_await NextFrame{};
        *wants = button->IsUsable = false;
        Tell(fmt::format("Logging in to {} as {}", server, user->Text()));
        auto answer = _client.LoginAsync(server.substr(0, colon), *port, user->Text(), password->Text());
        while (!IsReady(answer)) co_await NextFrame{};
        const auto refusal = answer.get();
        if (!refusal) break;
        if (GoesOnByItself()) {
            Fail(*refusal);
            co_return;
        }
        _message->Text = *refusal;  // and the player may try again
        button->IsUsable = true;
    }
    RunCoroutine(ChooseCharacter());
}

Coroutine LoginScreen::ChooseCharacter() {
    NewPanel("Who drives?");
    const auto& characters = _client.Characters();
    if (characters.empty()) {
        Fail("The account has no character.");
        co_return;
    }
    const auto chosen = std::make_shared<std::optional<std::uint32_t>>();  // shared for the same reason
    float y = -150;
    for (const auto& character : characters) {
        AddButton(fmt::format("{}, level {}", ToUtf8(character.Name), character.Level), y,
                  [chosen, id = character.CharacterId] { *chosen = id; });
        y -= 110;
    }
    co_await Seconds(look);
    TakePicture("4-characters");
    co_await Seconds(look);
    while (!*chosen && !GoesOnByItself()) co_await NextFrame{};
    auto answer = _client.SelectAsync(chosen->value_or(characters[0].CharacterId));
    while (!IsReady(answer)) co_await NextFrame{};
    if (const auto refusal = answer.get()) {
        Fail(*refusal);
        co_return;
    }
    Tell(fmt::format("Playing as {}", ToUtf8(_client.CharacterName())));
    _isDone = true;
}

// ---- Pieces

Ref<UiRect> LoginScreen::NewPanel(const std::string& title) {
    if (_panel) Destroy(_panel->Object());
    const auto panel = UiKit::Panel(_screen, UiKit::Card, 24);
    _panel = UiKit::Place(panel->Box(), {1, 0.5f}, {680, 560}, {-LoginArt::Margin(), 0});
    const auto heading = UiKit::Label(_panel, title, 48, {}, TextAlign::MiddleCentre, UI::FontStyle::Bold);
    UiKit::Place(heading->Box(), {0.5f, 1}, {560, 80}, {0, -40});
    _message = UiKit::Label(_panel, "", 28, UiKit::Bad, TextAlign::MiddleCentre);
    UiKit::Place(_message->Box(), {0.5f, 0}, {600, 60}, {0, 16});
    return _panel;
}

Ref<Button> LoginScreen::AddButton(const std::string& text, float y, std::function<void()> click) {
    const auto button = UiKit::Button(_panel, text, std::move(click));
    UiKit::Place(button->Object()->Get<UiRect>(), {0.5f, 1}, {560, 92}, {0, y});
    return button;
}

Coroutine LoginScreen::MoveByTab(Ref<TextInput> name, Ref<TextInput> password) {
    for (; password; co_await NextFrame{})
        if (Input::WentDown(Key::Tab)) (password->IsSelected() ? name : password)->Select();
}

}  // namespace Velmora::Main
