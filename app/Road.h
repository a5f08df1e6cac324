// The road that a game logic takes: log in, select a character, enter the city field, and drive a car there
// among the other players.
#pragma once

#include <atomic>
#include <functional>
#include <string>

#include "base/Errors.h"
#include "standins/files/CarImages.h"

namespace Velmora::App {

struct RoadOptions {
    std::string Host = "127.0.0.1";
    int Port = 0;
    std::string User;
    std::string Password;
    Demo::CarImages Images;
    double Seconds = 20;   // of driving
    bool RealTime = true;  // else as fast as it goes
};

// Where the drive stands, ten times a second of it.
struct DriveStatus {
    double Seconds = 0;
    float Speed = 0;  // metres a second
    int Gear = 0;
    int EngineRpm = 0;
    float X = 0, Y = 0, Z = 0;
    bool OnGround = false;
    int StatesSent = 0;
    int StatesReceived = 0;
    bool RelayOn = false;
    float NearestCar = -1;  // metres; below 0 where there is none
};

struct DriveSummary {
    DriveStatus Last;
    float Distance = 0;
    float TopSpeed = 0;
};

// Why the road ended early, as a sentence for the player.
class RoadException : public Exception {
  public:
    using Exception::Exception;
};

struct RoadListener {
    std::function<void(const std::string& what)> Step;
    std::function<void(const DriveStatus& status)> Status;
};

// Takes the road to its end, or until `stop` is set; leaves the field and closes everything either way.
DriveSummary TakeRoad(const RoadOptions& options, const RoadListener& listener,
                      const std::atomic<bool>& stop);

}  // namespace Velmora::App
