#include "platform/canvas/Controls.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "platform/core/Time.h"
#include "platform/scene/Scene.h"

namespace Velmora::Platform {

// ---- All controls

const Colour& Control::StateTint() const {
    if (!IsUsable) return Tints.Disabled;
    if (_isPressed) return Tints.Pressed;
    if (_isHovered) return Tints.Highlighted;
    return IsSelected() ? Tints.Selected : Tints.Normal;
}

void Control::Update() {
    if (!Target) return;
    if (const Colour& tint = StateTint(); tint != _fadesTo) {
        _fadesTo = tint;
        _fadeSeconds = Tints.FadeSeconds;
    }
    const float seconds = Time::RealDelta();
    const float progress = seconds < _fadeSeconds ? seconds / _fadeSeconds : 1;
    Target->StateTint = Mix(Target->StateTint, _fadesTo, progress);
    _fadeSeconds -= seconds;
}

// ---- Toggles

void Toggle::SetChecked(bool isChecked) {
    _isChecked = isChecked;
    if (Tick) Tick->SetEnabled(isChecked);
}

void Toggle::OnClicked() {
    SetChecked(!_isChecked);
    Changed(_isChecked);
}

// ---- Scroll views and columns

float ScrollView::Overshoot() const {
    const float scrollRange = std::max(0.0f, Content->Placement().Box.Height - Placement().Box.Height);
    return Content->Position.Y - std::clamp(Content->Position.Y, 0.0f, scrollRange);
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
    Scene::CallAndLogErrors("Arrange", [&] { Content->Arrange(); });
    if (Content) Move(-Overshoot());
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

void Column::Arrange() {
    float y = 0;
    for (std::size_t i = 0; i < Object()->ChildCount(); ++i) {
        const Ref<SceneObject> object = Object()->Child(i);
        const Ref<UiRect> child = object->Get<UiRect>();
        if (!child || !object->IsActive()) continue;
        Scene::CallAndLogErrors("Arrange", [&] { child->Arrange(); });
        if (!child) continue;
        child->AnchorMin = {0, 1};
        child->AnchorMax = {1, 1};
        child->Size.X = 0;
        child->Position = {0, -y - (1 - child->Pivot.Y) * child->Size.Y};
        y += child->Size.Y + Spacing;
    }
    Size.Y = std::max(0.0f, y - Spacing);
}

}  // namespace Velmora::Platform
