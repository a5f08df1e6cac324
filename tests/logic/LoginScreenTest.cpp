#include "demo/logic/LoginScreen.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>

#include "data/StartWords.h"
#include "net/messages/Characters.h"
#include "net/messages/LoginMessages.h"
#include "platform/assets/Resources.h"
#include "platform/device/App.h"
#include "platform/device/Input.h"
#include "standins/servers/GameServer.h"
#include "tests/support/CaughtLog.h"
#include "tests/support/RunUntil.h"

namespace Velmora::Main {
namespace {

using namespace Platform;

// Runs frames until condition() is true. The clock of the game stands still, so this fails if the player has
// to wait for anything but the server.
template <class F> bool RunUntil(F condition) {
    return Testing::RunUntil(condition, 0, std::chrono::seconds(10));
}

Ref<LoginScreen> ShowLoginScreen(GameClient& client, const Demo::GameServer& server,
                                 const char* startWords = "") {
    Resources::Put("config", fmt::format("-server 127.0.0.1:{} {}", server.Port(), startWords));
    World::StartWords::ReloadArgs();
    static LoginScreen::Account account;  // must exist as long as the login screen
    account = {};
    const auto login = SceneObject::Create("login")->Add<LoginScreen>(client, account, "");
    Frame::Run(0);
    return login;
}

// Types a text and presses the return key, as on a phone's keyboard.
void Enter(const std::string& text) {
    Input::Type(text + "\n");
    Input::PressKey(Key::Return);
    Frame::Run(0);
    Input::ReleaseKey(Key::Return);
    Frame::Run(0);
}

// A button exists for one frame longer than the step of the login that it belongs to. If the connection is
// lost while the player chooses a character, he has to log in again.
TEST(LoginScreen, SurvivesClicksInEveryFrameAndALostConnection) {
    Demo::GameServer server({});
    GameClient client;
    const auto login = ShowLoginScreen(client, server);
    bool wasConnectionLost = false;
    int framesAfterLogin = 0;
    const auto clickAllButtons = [&] {
        if (!wasConnectionLost && !client.Characters().empty()) {
            server.DropConnections();
            wasConnectionLost = true;
        }
        for (const auto& button : SceneObject::Find("Login")->GetAll<Button>()) button->Clicked();
        framesAfterLogin += login->IsDone();
        return framesAfterLogin == 2;
    };
    EXPECT_TRUE(RunUntil(clickAllButtons)) << "The player did not get into the game.";
    EXPECT_EQ(client.CharacterName(), u"Nok");
    Destroy(login->Object());
}

TEST(LoginScreen, LogsInEachTimeThePlayerPressesReturn) {
    const Demo::GameServer server({.KeepsMessages = true, .LoginResult = 0, .LoginError = 7});
    const Testing::CaughtLog log;
    GameClient client;
    const auto login = ShowLoginScreen(client, server);
    const auto button = SceneObject::Find("Login")->GetAll<Button>()[0];
    for (const int logins : {1, 2}) {
        Input::PressKey(Key::Return);
        // The button is unusable until the server has refused the login.
        const auto isRefused = [&] {
            return server.Count<Protocol::GameServer::PqUserLogin>("game") == logins && button->IsUsable;
        };
        EXPECT_TRUE(RunUntil(isRefused)) << "login " << logins;
        EXPECT_EQ(log.Count("(error 7)"), logins) << "The log must say why.\n" << log;
        Input::ReleaseKey(Key::Return);
    }
    Destroy(login->Object());
}

// This is the state of every new account.
TEST(LoginScreen, ReturnsToTheLoginIfTheAccountHasNoCharacter) {
    const Demo::GameServer server({.HasCharacter = false});
    for (const bool isUnattended : {false, true}) {
        const Testing::CaughtLog log;
        GameClient client;
        const auto login = ShowLoginScreen(client, server, isUnattended ? "-unattended 1000000" : "");
        SceneObject::Find("Login")->GetAll<Button>()[0]->Clicked();
        const auto showsReason = [] {
            const auto labels = SceneObject::Find("Login")->GetAll<Label>();
            return std::ranges::any_of(
                labels, [](const auto& label) { return label->Text == "The account has no character."; });
        };
        EXPECT_TRUE(RunUntil([&] { return App::IsQuitting || showsReason(); }));
        EXPECT_EQ(App::IsQuitting.exchange(false), isUnattended) << log;
        EXPECT_EQ(log.Count("game: The account has no character."), 1) << log;
        Destroy(login->Object());
    }
}

TEST(LoginScreen, AsksForThePasswordWhenThePlayerPressesReturnAfterTheName) {
    const Demo::GameServer server({.KeepsMessages = true});
    GameClient client;
    const auto login = ShowLoginScreen(client, server);
    SceneObject::Find("Login")->GetAll<TextInput>()[0]->Select();
    Enter("nok");
    Enter("secret");
    EXPECT_TRUE(RunUntil([&] { return !client.Characters().empty(); }));
    for (const auto& [name, message] : server.Received())
        if (const auto* request = dynamic_cast<const Protocol::GameServer::PqUserLogin*>(message.get())) {
            EXPECT_EQ(request->S10, u"nok");
            EXPECT_EQ(request->S18, u"secret");
        }
    Destroy(login->Object());
}

TEST(LoginScreen, ShowsThatTheChoiceOfACharacterWasHeard) {
    const Demo::GameServer server({.Unanswered = {Protocol::GameServer::PqSelectCharacter::ClassId}});
    GameClient client;
    const auto login = ShowLoginScreen(client, server);
    const auto button = [] { return SceneObject::Find("Login")->GetAll<Button>()[0]; };
    button()->Clicked();
    const auto canChoose = [&] { return !client.Characters().empty() && button()->IsUsable; };
    ASSERT_TRUE(RunUntil(canChoose));
    button()->Clicked();
    Frame::Run(0);
    EXPECT_FALSE(button()->IsUsable);
    Destroy(login->Object());
}

}  // namespace
}  // namespace Velmora::Main
