#include "demo/logic/LoginScreen.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <chrono>
#include <thread>

#include "data/StartWords.h"
#include "platform/Frame.h"
#include "platform/assets/Resources.h"
#include "platform/device/App.h"
#include "standins/servers/GameServer.h"

namespace Velmora::Main {
namespace {

using namespace Platform;

// A button exists for one frame longer than the step of the login that it belongs to. If the connection is
// lost while the player chooses a character, he has to log in again.
TEST(LoginScreen, SurvivesClicksInEveryFrameAndALostConnection) {
    Demo::GameServer server({});
    Resources::Put("config", fmt::format("-server 127.0.0.1:{}", server.Port()));
    World::StartWords::ReloadArgs();
    GameClient client;
    const auto login = SceneObject::Create("login")->Add<LoginScreen>(client);
    Frame::Run(0.1);
    bool wasConnectionLost = false;
    for (int framesAfterLogin = 0; framesAfterLogin < 2 && !App::IsQuitting;
         framesAfterLogin += login->IsDone()) {
        if (!wasConnectionLost && !client.Characters().empty()) {
            server.DropConnections();
            wasConnectionLost = true;
        }
        for (const auto& button : SceneObject::Find("Login")->GetAll<Button>()) button->Clicked();
        Frame::Run(0.1);
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    EXPECT_EQ(client.CharacterName(), u"Nok");
    Destroy(login->Object());
}

}  // namespace
}  // namespace Velmora::Main
