// The whole road, from login to driving, against the stand-in servers.
#include "app/Road.h"

#include <gtest/gtest.h>

#include "standins/servers/GameServer.h"

namespace Velmora::App {
namespace {

struct RoadTest : testing::Test {
    DriveSummary Take(Demo::GameServer::Options script, double seconds) {
        script.CarSpec = Demo::MakeCarSpec().ToBytes();
        Demo::GameServer server(std::move(script));
        RoadOptions options;
        // The server must exist before the options are filled in, because it is asked for its
        // port.
        options.Port = server.Port();
        options.User = options.Password = "guest";
        options.Images = Demo::MakeCarImages();
        options.Seconds = seconds;
        options.RealTime = false;
        return TakeRoad(options, {[](const std::string&) {}, [](const DriveStatus&) {}}, Stop);
    }
    // Remains false, so a drive ends after `seconds` or with an error.
    std::atomic<bool> Stop = false;
};

TEST_F(RoadTest, EndsInACarThatDrives) {
    const DriveSummary summary = Take({}, 30);
    EXPECT_TRUE(summary.Last.OnGround);
    EXPECT_GT(summary.Distance, 200);
    EXPECT_GT(summary.TopSpeed, 15);
    // Ten states per second for 30 seconds. The count can be exact because the drive does not
    // follow the real clock.
    EXPECT_EQ(summary.Last.StatesSent, 300);
}

TEST_F(RoadTest, SaysWhyItEndsEarly) {
    Demo::GameServer::Options refusing;
    // The server refuses the login, so the exception has to come out of TakeRoad before any
    // driving.
    refusing.LoginResult = 0;
    refusing.LoginError = 1;
    EXPECT_THROW(Take(refusing, 1), RoadException);
}

}  // namespace
}  // namespace Velmora::App
