#include "DeadReckoning.h"

#include <algorithm>
#include <cmath>

#include "platform/core/Time.h"

namespace Velmora::Main {

using namespace Platform;
using Protocol::GameServer::CarMotion, Protocol::GameServer::GopCarStatus;

// If no new state arrives for this number of seconds, the car stops. The next one puts it at its new place.
static constexpr float longestGap = 1;

void DeadReckoning::Add(const GopCarStatus& state) {
    Pose sent{{state.X, state.Y, state.Z}, _sent.Direction};
    if (const auto motion = CarMotion::Of(state))
        sent.Direction = {std::sin(motion->Yaw()), -std::cos(motion->Yaw()), 0};
    // Players can send any numbers, even infinity and NaN.
    constexpr float largestMap = 1e6f;  // metres
    if (!(Length(sent.Position + sent.Direction) < largestMap)) return;

    // Ignore states that arrive twice, or after a newer one. But if a state seems to be much older than the
    // newest one, and the newest one is old itself, the sender has set its clock back. The clock also wraps
    // around, so only differences count.
    const double now = Time::Unscaled();
    const float passed = static_cast<float>(static_cast<std::int32_t>(state.Time - _senderTime)) / 1000;
    const bool isClockSetBack = passed < -longestGap && now - _sentAt > longestGap;
    if (_hasState && passed <= 0 && !isClockSetBack) return;

    std::optional<Pose> change;
    if (_hasState && passed > 0 && passed <= longestGap) {
        // Compare the positions, because many senders leave CarMotion::Velocity at 0.
        change = {(sent.Position - _sent.Position) * (1 / passed),
                  (sent.Direction - _sent.Direction) * (1 / passed)};
        // If a frame of the sender takes long, its state is sent late, but with the position from the
        // beginning of the frame. The next state follows soon. So the car seems to be slow before the late
        // state, and far too fast after it. The average of both speeds is right. But if even the average is
        // many times the speed before, the car was put somewhere else.
        constexpr float leap = 1.5f, impossibleLeap = 20;  // times the speed before
        if (_change && _gap > leap * passed) {
            const float part = passed / (_gap + passed);
            const Pose average = {_change->Position + (change->Position - _change->Position) * part,
                                  _change->Direction + (change->Direction - _change->Direction) * part};
            const float lastSpeed = Length(_change->Position);
            if (Length(change->Position) > leap * lastSpeed &&
                Length(average.Position) < impossibleLeap * lastSpeed)
                change = average;
        }
        // No car is so fast, or changes its speed so much between two states: it was put somewhere else.
        constexpr float impossibleSpeed = 150, impossibleChange = 50;  // metres per second
        if (Length(change->Position) > impossibleSpeed ||
            (_change && Length(change->Position - _change->Position) > impossibleChange))
            change.reset();
    }
    if (change) {
        // This state was sent `passed` seconds after the last one, but not later than now. So only the states
        // that arrive fastest decide, and the delays of the others do not matter. The 2% make up for a sender
        // whose clock is slow, and for a connection that has become slower.
        const double sentAt = std::min(now, std::lerp(_sentAt + passed, now, 0.02));
        // After a silence of the network, the first states are old, and the car would jump back. So ignore
        // states that are more than a second late. All later states seem to be late if the sender's clock has
        // stood still while his phone was asleep. Then the first one after `longestGap` places the car.
        if (now - sentAt > 1) return;
        _sentAt = sentAt;
    } else {
        _sentAt = now;
        _shown = sent;
        _speed = {};
    }
    _hasState = true;
    _sent = sent;
    _senderTime = state.Time;
    _gap = passed;
    _change = change;
}

DeadReckoning::Pose DeadReckoning::Expected(double time) const {
    if (!_change) return _sent;
    const float age = std::min(static_cast<float>(time - _sentAt), longestGap);
    return {_sent.Position + _change->Position * age, _sent.Direction + _change->Direction * age};
}

void DeadReckoning::Update() {
    const float seconds = Time::UnscaledDelta();
    const Pose before = Expected(Time::Unscaled() - seconds);
    const Pose now = Expected(Time::Unscaled());
    const Vec3 speed = _change ? _change->Position : Vec3();
    // If the car is far away, for example because the player was in another app, it would fly through houses.
    // Then put it at its place immediately.
    constexpr float farthest = 30;  // metres
    if (Length(_shown.Position - before.Position) >= farthest) {
        _shown = before;
        _speed = speed;
    }
    // Each new state changes the expected pose and speed a little. Let the difference fade within half a
    // second. The position moves like a damped spring, because a sudden change of speed would be visible.
    constexpr float rate = 8;  // how fast the difference fades, per second
    const float rest = std::exp(-rate * seconds);
    const Vec3 offset = _shown.Position - before.Position;
    const Vec3 pull = _speed - speed + offset * (2 * rate);
    _shown = {now.Position + (offset + pull * seconds) * (rest * rest),
              now.Direction + (_shown.Direction - before.Direction) * rest};
    _speed = speed + (_speed - speed - pull * (2 * rate * seconds)) * (rest * rest);
}

}  // namespace Velmora::Main
