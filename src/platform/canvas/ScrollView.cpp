#include "platform/canvas/ScrollView.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "platform/core/Time.h"
#include "platform/scene/Scene.h"

namespace Velmora::Platform {

float ScrollView::End() const {
    return std::max(0.0f, Content->Placement().Box.Height - Placement().Box.Height);
}

float ScrollView::Overshoot() const {
    return Content->Position.Y - std::clamp(Content->Position.Y, 0.0f, End());
}

void ScrollView::Move(float units) {
    Content->Position.Y += units;
    _position = Content->Position.Y;
}

void ScrollView::NoticeJump() {
    if (!Content || Content->Position.Y == _position) return;
    _speed = 0;
    _movements.clear();
    // The new position may depend on rows that were added or removed in this frame.
    Scene::CallAndLogErrors(*Content, "Arrange", [&] { Content->Arrange(); });
    if (!Content) return;
    // With std::clamp, a position that is not a number would leave the list empty.
    Content->Position.Y = std::fmin(std::fmax(0.0f, Content->Position.Y), End());
    Move(0);  // this position is not a jump any more
}

float ScrollView::Scroll(float units) {
    NoticeJump();
    if (!Content) return 0;
    if (Overshoot() * units > 0) units /= 2;  // beyond its ends, the list follows only half as far
    Move(units);
    return units;
}

static constexpr float springing = 12;  // how fast the overshoot decreases, per second

bool ScrollView::Stop() {
    // A movement is left over if the event system was turned off in the middle of its Update.
    if (!_isHeld) _drag.reset();
    NoticeJump();
    constexpr float slowest = 60;  // units per second; a slower list seems to stand still
    const float speed = Content ? std::max(std::abs(_speed), std::abs(Overshoot()) * springing) : 0;
    _isHeld |= speed > slowest;
    _speed = 0;
    _movements.clear();
    return _isHeld;
}

void ScrollView::Drag(const Input::Touch& touch) {
    _isHeld = true;
    // A finger that was lifted in this frame has moved during half of it, on average. If it also went down in
    // this frame, its movement has probably taken longer.
    const float seconds = Time::RealDelta() * (touch.WentUp && !touch.WentDown ? 0.5f : 1);
    const float units = touch.Movement.Y / Placement().Scale.Y;
    if (!_drag || std::abs(units) > std::abs(_drag->Units)) _drag = {seconds, units};
}

void ScrollView::FollowFingers() {
    const std::optional<Movement> drag = std::exchange(_drag, {});
    if (!drag) return;
    _movements.push_back({drag->Seconds, Scroll(drag->Units)});

    // The speed is the average of the last 0.1 s, because a finger does not move in every frame.
    Movement sum{};
    auto first = _movements.end();
    while (first != _movements.begin() && sum.Seconds < 0.0999f) {
        --first;
        sum.Seconds += first->Seconds;
        sum.Units += first->Units;
    }
    _movements.erase(_movements.begin(), first);
    _speed = sum.Seconds > 0 ? sum.Units / sum.Seconds : 0;
}

void ScrollView::Update() {
    if (_isHeld) return;
    NoticeJump();
    if (!Content) return;
    constexpr float slowing = 2;  // how fast the speed decreases, per second
    const float seconds = Time::RealDelta();
    const float left = std::exp(-slowing * seconds);  // the part of the speed that is left after this frame
    Move(_speed * (1 - left) / slowing);
    _speed *= left;
    if (std::abs(_speed) < 1) _speed = 0;
    if (const float over = Overshoot(); over != 0) {
        _speed = 0;
        Move(-(std::abs(over) < 0.5f ? over : over * (1 - std::exp(-springing * seconds))));
    }
}

}  // namespace Velmora::Platform
