#include "net/messages/Cars.h"
#include "net/messages/FieldEntry.h"
#include "platform/device/App.h"
#include "standins/phone/DiskFaults.h"
#include "tests/support/City.h"
#include "tests/support/FreshProcess.h"
#include "world/city/Breakables.h"

namespace Velmora::Main {
namespace {

using namespace Platform;
using namespace Protocol::GameServer;
using World::GameData;

// The first city also creates objects that all later ones share, such as the model of the traffic.
TEST(Field, LeavesNothingInTheScene) {
    World::Breakables::All().emplace_back();  // belongs to a tile that was removed
    const auto visitCity = [] {
        { const Testing::City city("-ownserver"); }
        return Thing::Count<SceneObject>();
    };
    const auto objects = visitCity();
    EXPECT_EQ(visitCity(), objects);
    EXPECT_TRUE(World::Breakables::All().empty());
}

// The tests play against a server without other players.
TEST(Field, ExpectsAnotherPlayerOnlyOnTheStandInServer) {
    for (const bool isStandIn : {false, true}) {
        {
            Testing::City city(isStandIn ? "-unattended 0 -ownserver" : "-unattended 0");
            for (int second = 0; second < 2; ++second) city.RunFrame(1);
        }
        EXPECT_EQ(App::IsQuitting.exchange(false), isStandIn) << "Only an error ends the app here.";
    }
}

// Lets a player enter the city who has already logged in.
class FieldEntry : public testing::Test {
  protected:
    FieldEntry() {
        _client.LoginAsync("127.0.0.1", _server.Port(), "", "").get();
        _client.SelectAsync(Demo::GameServer::Character).get();
    }
    ~FieldEntry() override {
        if (_field) Destroy(_field->Object());
        Frame::Run(0);
        App::IsQuitting = false;
    }

    // Asks the server to let the player in. It does not reply before LetPlayerIn.
    void Enter() {
        _field = SceneObject::Create("field")->Add<Field>(_client);
        Frame::Run(0);
    }
    // Sends the player's car, and then the reply.
    void LetPlayerIn() {
        const auto car = std::make_shared<MobileCarSpec>();
        car->Data = Demo::MakeCarSpec().ToBytes();
        _server.Broadcast(car);
        _server.Broadcast(std::make_shared<PrEnterField>());
    }
    void HandleMessages() {
        _client.Poll([this](const std::string& from, const GameClient::Message& message) {
            _field->HandleMessage(from, *message);
        });
    }
    // Waits until the player can drive. Returns false if there is an error instead.
    bool CanDrive() {
        EXPECT_TRUE(Testing::RunUntil([this] {
            HandleMessages();
            return App::IsQuitting || !_field->Error().empty() || Thing::Count<Hud>() > 0;
        })) << "The player stays in an empty city.\n"
            << Log;
        return Thing::Count<Hud>() > 0;
    }

    const Testing::CaughtLog Log;

  private:
    const Testing::GameFolder _data;
    Demo::GameServer _server{{.OtherCarPath = {}, .Unanswered = {PqEnterField::ClassId}}};
    GameClient _client;
    Ref<Field> _field;
};

TEST_F(FieldEntry, SucceedsAlthoughTheDiskIsSilentForASecond) {
    Demo::DiskFaults::FailAllButChanges(GameData::Root(), 1000);
    Enter();
    LetPlayerIn();
    EXPECT_TRUE(CanDrive()) << Log;
}

// The app ends only after all workers have finished.
TEST_F(FieldEntry, DoesNotDelayTheEndOfTheAppWhileTheDiskIsSilent) {
    Testing::InFreshProcess([this] {
        Demo::DiskFaults::FailAllButChanges(GameData::Root(), 60'000);
        Enter();
        const auto start = std::chrono::steady_clock::now();
        App::End();
        EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20));
    });
}

TEST_F(FieldEntry, EndsTheGameWithAnErrorIfTheRoadsAreMissing) {
    Files::Delete(GameData::Path("field/kr/traffic.0m"));
    Enter();
    LetPlayerIn();
    EXPECT_FALSE(CanDrive());
    EXPECT_EQ(Log.Count("game: cannot open"), 1) << Log;
}

TEST_F(FieldEntry, NamesTheFileOfTheRoadsIfItIsDamaged) {
    Files::Replace(GameData::Path("field/kr/traffic.0m"), ByteBuffer{1});
    Enter();
    LetPlayerIn();
    EXPECT_FALSE(CanDrive());
    EXPECT_EQ(Log.Count("game: field/kr/traffic.0m: "), 1) << Log;
}

TEST_F(FieldEntry, ShowsTheEffectsOfACarWithoutWheels) {
    Files::Delete(GameData::Path("wheels/default/default_2.0m"));
    Enter();
    LetPlayerIn();
    ASSERT_TRUE(CanDrive());
    for (int i = 0; i < 3; ++i) Frame::Run(0.1);
    EXPECT_EQ(Log.Count("effect: "), 0) << Log;
}

TEST_F(FieldEntry, NoticesACarThatArrivesWithTheReplyDuringAFrame) {
    Enter();
    Testing::RunUntil([] { return false; }, 0.05, std::chrono::seconds(1));  // loads the city
    HandleMessages();
    LetPlayerIn();
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    Frame::Run(0.1);
    EXPECT_TRUE(CanDrive());
}

}  // namespace
}  // namespace Velmora::Main
