#include "demo/logic/LoginScreen.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "data/StartWords.h"
#include "net/messages/LoginMessages.h"
#include "platform/assets/Resources.h"
#include "platform/device/Input.h"
#include "standins/servers/GameServer.h"
#include "tests/support/RunUntil.h"

namespace Velmora::Main {
namespace {

using namespace Platform;

// Runs frames until condition() is true. The clock of the game stands still, so this fails if the player has
// to wait for anything but the server.
template <class F> bool RunUntil(F condition) {
    return Testing::RunUntil(condition, 0, std::chrono::seconds(10));
}

Ref<LoginScreen> ShowLoginScreen(GameClient& client, const Demo::GameServer& server) {
    Resources::Put("config", fmt::format("-server 127.0.0.1:{}", server.Port()));
    World::StartWords::ReloadArgs();
    const auto login = SceneObject::Create("login")->Add<LoginScreen>(client);
    Frame::Run(0);
    return login;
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
    const Demo::GameServer server({.KeepsMessages = true, .LoginResult = 0});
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
        Input::ReleaseKey(Key::Return);
    }
    Destroy(login->Object());
}

}  // namespace
}  // namespace Velmora::Main
