#include "LoginScreen.h"

#include <fmt/format.h>

#include <cstdlib>
#include <memory>
#include <optional>

#include "Reporting.h"
#include "Unattended.h"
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

// Whether to continue without waiting for the player. This never happens with a real server, unless the app
// runs unattended. ./run adds the start word "-ownserver" if it has started the game server itself.
static bool ContinuesByItself() {
    return IsPlayerAway() && (IsUnattended() || StartWords::Has("-ownserver"));
}

LoginScreen::Account LoginScreen::Account::AtStart() {
    const char* password = std::getenv("VELMORA_PASSWORD");
    return {StartWords::After("-user").value_or(""), password ? password : ""};
}

void LoginScreen::Start() {
    Screen::KeepAwake(false);  // the player may have put the phone away
    _screen = LoginArt::Canvas("Login", 50);
    const auto canvas = _screen->Object()->Parent();
    const auto background = UiKit::Panel(canvas->Get<UiRect>(), Colour::White(), 0, "Background");
    UiKit::Fill(background->Box());
    background->Object()->SetSiblingIndex(0);
    LoginArt::ShowBackground(background);
    LoginArt::Shade(background->Box());
    LoginArt::PlayVideo();
    LoginArt::Brand(_screen, LoginArt::Margin());
    RunCoroutine(LogIn(_firstError));
}

void LoginScreen::OnDestroyed() {
    LoginArt::StopVideo();
    if (_screen) Destroy(_screen->Object()->Parent());
    if (!_isDone && IsUnattendedTimeOver())
        QuitWithError("The time was over before anybody got into the game.");
}

// ---- Steps of the login

Coroutine LoginScreen::LogIn(std::string error) {
    const std::string server = StartWords::After("-server").value_or("");
    const auto colon = server.rfind(':');
    const auto port = colon == server.npos ? std::nullopt : ToNumber<int>(server.substr(colon + 1));
    if (!port) {
        QuitWithError("The start words name no game server.");
        co_return;
    }
    ShowNewPanel("Log in");
    _error->Text = error;
    const auto user = AddInput("Name", -150, _account.Name, false);
    const auto password = AddInput("Password", -254, _account.Password, true);
    // The return key leads from the name to the password, and from there into the game.
    user->Ended.Add([password](const std::string&) {
        if (Input::WentDown(Key::Return)) password->Select();
    });
    // The button shares the flag, because it exists for one frame longer than this coroutine.
    const auto isClicked = std::make_shared<bool>();
    const auto button = AddButton("Drive", -378, [isClicked] { *isClicked = true; });
    RunCoroutine(SwitchFieldsByTab(user, password));
    RunCoroutine(ClickForAbsentPlayer("3-login"));
    for (;;) {
        // Always wait for the next frame, so that one press of the key never counts twice.
        do {
            co_await NextFrame{};
        } while (!*isClicked && (!Input::WentDown(Key::Return) || password->IsSelected()));
        *isClicked = false;
        button->IsUsable = false;
        _error->Text = "";
        _account = {user->Text(), password->Text()};
        ReportStep(fmt::format("Logging in to {} as {}", server, _account.Name));
        auto login = _client.LoginAsync(server.substr(0, colon), *port, _account.Name, _account.Password);
        while (!IsReady(login)) co_await NextFrame{};
        const auto refusal = login.get();
        if (!refusal) break;
        if (ContinuesByItself()) {
            QuitWithError(*refusal);
            co_return;
        }
        ReportStep(*refusal);
        // The player can correct the input and try again.
        _error->Text = *refusal;
        button->IsUsable = true;
    }
    RunCoroutine(ChooseCharacter());
}

Coroutine LoginScreen::ChooseCharacter() {
    const auto& characters = _client.Characters();
    if (characters.empty()) {
        LogInAgain("The account has no character.");
        co_return;
    }
    ShowNewPanel("Who drives?");
    // The buttons share the id, because they exist for one frame longer than this coroutine.
    const auto chosenId = std::make_shared<std::optional<std::uint32_t>>();
    float y = -150;
    for (const auto& character : characters) {
        AddButton(fmt::format("{}, level {}", ToUtf8(character.Name), character.Level), y,
                  [chosenId, id = character.CharacterId] { *chosenId = id; });
        y -= 110;
    }
    RunCoroutine(ClickForAbsentPlayer("4-characters"));
    // If the connection closes, do not wait for the player: SelectAsync then returns an error immediately.
    while (!*chosenId && _client.Connected()) co_await NextFrame{};
    for (const auto& button : _panel->Object()->GetAll<Button>()) button->IsUsable = false;
    auto selection = _client.SelectAsync(chosenId->value_or(characters[0].CharacterId));
    while (!IsReady(selection)) co_await NextFrame{};
    if (const auto refusal = selection.get()) {
        LogInAgain(*refusal);
        co_return;
    }
    ReportStep(fmt::format("Playing as {}", ToUtf8(_client.CharacterName())));
    _isDone = true;
}

void LoginScreen::LogInAgain(const std::string& error) {
    if (ContinuesByItself()) return QuitWithError(error);
    ReportStep(error);
    RunCoroutine(LogIn(error));
}

Coroutine LoginScreen::ClickForAbsentPlayer(std::string screenshot) {
    constexpr double pause = 0.5;  // seconds before and after the screenshot
    const auto button = _panel->Object()->GetAll<Button>().front();
    co_await Seconds(pause);
    if (!button) co_return;  // the panel is already gone
    SaveScreenshot(screenshot);
    co_await Seconds(pause);
    while (button && !(button->IsUsable && ContinuesByItself())) co_await NextFrame{};
    if (button) button->Clicked();
}

// ---- The panel

void LoginScreen::ShowNewPanel(const std::string& title) {
    if (_panel) Destroy(_panel->Object());
    const auto panel = UiKit::Panel(_screen, UiKit::Card, 24);
    _panel = UiKit::Place(panel->Box(), {1, 0.5f}, {680, 560}, {-LoginArt::Margin(), 0});
    const auto heading = UiKit::Label(_panel, title, 48, {}, TextAlign::MiddleCentre, UI::FontStyle::Bold);
    UiKit::Place(heading->Box(), {0.5f, 1}, {560, 80}, {0, -40});
    _error = UiKit::Label(_panel, "", 28, UiKit::Bad, TextAlign::MiddleCentre);
    UiKit::Place(_error->Box(), {0.5f, 0}, {600, 60}, {0, 16});
}

Ref<TextInput> LoginScreen::AddInput(const std::string& placeholder, float y, const std::string& text,
                                     bool isPassword) {
    const auto input = UiKit::Input(_panel, placeholder, isPassword, 34);
    UiKit::Place(input->Object()->Get<UiRect>(), {0.5f, 1}, {560, 84}, {0, y});
    input->SetText(text);
    return input;
}

Ref<Button> LoginScreen::AddButton(const std::string& text, float y, std::function<void()> click) {
    const auto button = UiKit::Button(_panel, text, std::move(click));
    UiKit::Place(button->Object()->Get<UiRect>(), {0.5f, 1}, {560, 92}, {0, y});
    return button;
}

Coroutine LoginScreen::SwitchFieldsByTab(Ref<TextInput> name, Ref<TextInput> password) {
    for (; password; co_await NextFrame{})
        if (Input::WentDown(Key::Tab)) (password->IsSelected() ? name : password)->Select();
}

}  // namespace Velmora::Main
