// What happens if the connection to the game server is lost during the drive.
#include "demo/logic/GameMain.h"

#include "demo/logic/PartyVoice.h"
#include "platform/device/App.h"
#include "tests/support/City.h"

namespace Velmora::Main {
namespace {

using namespace Platform;

// Compares whole texts. If there is no login screen, the answer is false and not an error, so
// RunUntil can ask again and again until the screen appears.
bool Shows(const std::string& text) {
    const auto login = SceneObject::Find("Login");
    if (!login) return false;
    return std::ranges::any_of(login->GetAll<Label>(),
                               [&text](const auto& label) { return label->Text == text; });
}

// The player logs in by himself, and does not have to enter his name and password each time.
TEST(GameMain, ReturnsToTheLoginEachTimeTheConnectionIsLost) {
    Testing::City city("-ownserver");
    // The login screen takes the address from here, and must reach the server of this city again
    // after each loss.
    Resources::Put("config", fmt::format("-server 127.0.0.1:{}", city.Server.Port()));
    World::StartWords::ReloadArgs();
    Protocol::GameServer::Disconnected agentLoss;
    agentLoss.Who = "agent1";
    city.Logic->HandleMessage("agent1", agentLoss);
    EXPECT_EQ(city.Logic->Error(), "") << "The game continues without an agent server.";
    for (const int loss : {1, 2}) {
        city.Server.DropConnections(loss == 1 ? "game" : "");
        ASSERT_TRUE(Testing::RunUntil([] { return Shows("The connection to the server was lost."); }));
        // The sum is zero only if nothing of the last drive lives on beside the login screen.
        EXPECT_EQ(Thing::Count<Field>() + Thing::Count<OtherCars>() + Thing::Count<PartyVoice>(), 0);
        EXPECT_NO_THROW(App::BackgroundChanged(true)) << "The car that is gone still handles this.";
        App::BackgroundChanged(false);

        const auto inputs = SceneObject::Find("Login")->GetAll<TextInput>();
        // The name and password are typed only after the first loss. In the second round, the
        // fields must already contain them.
        if (loss == 1) {
            inputs[0]->SetText("ploy");
            inputs[1]->SetText("secret");
        }
        EXPECT_EQ(inputs[0]->Text(), "ploy");
        EXPECT_EQ(inputs[1]->Text(), "secret");
        Input::PressKey(Key::Return);
        Frame::Run(0);
        // A single frame after the key press must be enough to remove the message.
        EXPECT_FALSE(Shows("The connection to the server was lost.")) << "while the player logs in again";
        ASSERT_TRUE(Testing::RunUntil([] { return Shows("Who drives?"); }));
        Input::ReleaseKey(Key::Return);
        SceneObject::Find("Login")->GetAll<Button>()[0]->Clicked();
        ASSERT_TRUE(Testing::RunUntil([] { return Thing::Count<Hud>() > 0; })) << "loss " << loss;
        const auto car = Thing::Existing<PlayerCar>().at(0);
        EXPECT_FALSE(car->IsOnAutopilot());
        EXPECT_NEAR(car->Position().Z, 0, 0.1f) << "The player would see the car fall.";
    }
}

TEST(GameMain, EndsAnUnattendedGameWhenTheConnectionIsLost) {
    Testing::City city("-unattended 1000000");
    city.Server.DropConnections();
    EXPECT_TRUE(Testing::RunUntil([] { return App::IsQuitting.load(); }));
    // The flag belongs to the whole process, so later tests would otherwise find an app that is
    // about to end.
    App::IsQuitting = false;
}

}  // namespace
}  // namespace Velmora::Main
