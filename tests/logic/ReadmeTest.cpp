// Runs the game logic that the root README shows.
#include <gtest/gtest.h>

#include <chrono>
#include <thread>

#include "base/Files.h"
#include "data/GameData.h"
#include "net/messages/CarStates.h"
#include "platform/device/App.h"
#include "standins/files/CarImages.h"
#include "standins/files/TempFolder.h"
#include "standins/servers/GameServer.h"

using namespace Velmora;
using Protocol::GameServer::GopCarStatus;

void Play(const std::string& host, int port, Exact::FieldGrid& ground, const Exact::FieldPoint& start);
// A refusal fails the test, but doesn't stop it.
void Show(const std::string& refusal) { ADD_FAILURE() << refusal; }
static int othersSeen = 0;
void Show(const GopCarStatus&) { ++othersSeen; }

TEST(Readme, GameLogicDrivesInRealTimeUntilTheConnectionOrTheAppEnds) {
    const Testing::TempFolder data;
    const Demo::CarImages images = Demo::MakeCarImages(Demo::SavedCar::InCity);
    Files::CreateFolders(Files::Join(data.Path, "physics"));
    Files::Replace(Files::Join(data.Path, "physics/world.bin"), images.World);
    Files::Replace(Files::Join(data.Path, "physics/pages.bin"), images.Pages);
    World::GameData::SetRoot(data.Path);
    Exact::FieldGrid ground;
    Demo::AddGround(ground, false);
    Demo::GameServer server({.CarSpec = Demo::MakeCarSpec().ToBytes(), .KeepsMessages = true});

    using Clock = std::chrono::steady_clock;
    // Between 20 states lie 19 intervals of 100 ms. The check after Play asks for more than 18 of
    // them, 1.8 s, which leaves one interval of tolerance.
    constexpr int states = 20;  // the car sends ten per second
    const auto begin = Clock::now();
    // Play blocks the test's own thread, so another one has to end the connection. It is declared
    // after the server, and so is stopped and joined before the server is destroyed.
    std::jthread endConnection([&](const std::stop_token& stop) {
        // States can arrive on either channel, so both counts are needed.
        const auto statesSent = [&] {
            return server.Count<GopCarStatus>("udp") + server.Count<GopCarStatus>("game");
        };
        // If Play returns too early, the missing states never come. The stop request from the
        // destructor of the jthread then ends this loop, and the test fails instead of hanging.
        while (!stop.stop_requested() && statesSent() < states)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        server.DropConnections();
    });
    Play("127.0.0.1", server.Port(), ground, {50, -20, 0});
    EXPECT_GT(Clock::now() - begin, std::chrono::milliseconds(100 * (states - 2)));
    EXPECT_GT(othersSeen, 0);
    for (const auto& [from, message] : server.Received()) {
        const auto* state = dynamic_cast<const GopCarStatus*>(message.get());
        if (!state) continue;
        // Y is not checked, because the car may move along it. X and Z must stay within 1 of the
        // start.
        EXPECT_NEAR(state->X, 50, 1);
        EXPECT_NEAR(state->Z, 0, 1);
    }

    // When the app quits, it waits for the game logic. So Play must return immediately.
    Platform::App::IsQuitting = true;
    Play("127.0.0.1", server.Port(), ground, {50, -20, 0});
    // The flag is global, and would otherwise end the game logic of later tests in this process.
    Platform::App::IsQuitting = false;
}
