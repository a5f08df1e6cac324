// Estimates where the car of another player is in each frame. Its states arrive about ten times per second,
// but late, and some of them twice, in the wrong order, or not at all.
#pragma once

#include <optional>

#include "net/messages/CarStates.h"
#include "platform/core/Math.h"

namespace Velmora::Main {

// The car is shown one network delay late: at 180 km/h and 60 ms, 3 m behind its true position. So if two
// players drive side by side, each sees the other one behind. Do not decide a race by what is shown.
//
// A game logic could correct this in Add, because a state is GameClient::ServerNow() - GopCarStatus::Time
// milliseconds old. But then, cars that crash are shown about twice as deep in the wall, and cars of players
// whose clock is late are shown too far ahead.
class DeadReckoning {
  public:
    // Takes a state that has just arrived.
    void Add(const Protocol::GameServer::GopCarStatus& state);
    // Moves the car. Call this in each frame.
    void Update();

    bool HasState() const { return _hasState; }
    // The position of the car, and the direction in which it looks, in game space.
    Platform::Vec3 Position() const { return _shown.Position; }
    Platform::Vec3 Direction() const { return Platform::Normalised(_shown.Direction); }

  private:
    struct Pose {
        Platform::Vec3 Position, Direction;
    };
    // Returns where the car is at a time if it has continued evenly since its newest state.
    Pose Expected(double time) const;

    // The newest state, and when it was sent: by the clock of the sender, and by Time::Unscaled().
    bool _hasState = false;
    Pose _sent;
    std::uint32_t _senderTime = 0;
    double _sentAt = 0;
    float _gap = 0;  // the seconds between the last two states, by the clock of the sender
    // The change per second between the last two states. No value if the car has only just appeared there.
    std::optional<Pose> _change;
    Pose _shown;
    Platform::Vec3 _speed;  // the change of _shown.Position per second
};

}  // namespace Velmora::Main
