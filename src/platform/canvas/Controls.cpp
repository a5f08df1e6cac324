#include "platform/canvas/Controls.h"

#include <algorithm>
#include <cmath>

#include "platform/core/Time.h"
#include "platform/scene/Scene.h"

namespace Velmora::Platform {

// ---- All controls

const Colour& Control::StateTint() const {
    if (!IsUsable) return Tints.Disabled;
    if (_isPressed) return Tints.Pressed;
    if (_isHovered) return Tints.Highlighted;
    return _isSelected ? Tints.Selected : Tints.Normal;
}

void Control::Update() {
    if (!Target) return;
    const float progress = Time::UnscaledDelta() / std::max(Tints.FadeSeconds, 1e-6f);
    Target->StateTint = Mix(Target->StateTint, StateTint(), std::min(progress, 1.0f));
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

void ScrollView::Scroll(float units) {
    if (!Content) return;
    if (Overshoot() * units > 0) units /= 2;  // beyond its ends, the list follows only half as far
    Content->Position.Y += units;
    const float seconds = Time::UnscaledDelta();
    if (_isHeld && seconds > 0) _speed = (_speed + units / seconds) / 2;
}

void ScrollView::Update() {
    if (!Content || _isHeld) return;
    constexpr float slowing = 2, springing = 12;  // how fast the speed and the overshoot decrease, per second
    const float seconds = Time::UnscaledDelta();
    Content->Position.Y += _speed * seconds;
    _speed *= std::exp(-slowing * seconds);
    if (std::abs(_speed) < 1) _speed = 0;
    if (const float over = Overshoot(); over != 0) {
        _speed = 0;
        Content->Position.Y -= std::abs(over) < 0.5f ? over : over * (1 - std::exp(-springing * seconds));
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
