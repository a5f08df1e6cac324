/*
 * Picks a tint by the control's state and fades the target towards it in real time.
 */
#include "platform/canvas/Control.h"

#include "platform/core/Time.h"

namespace Velmora::Platform {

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
    // Dividing by the remaining time keeps the fade even: 0.1 s in steps of 0.025 s gives 1/4,
    // 1/3, 1/2, 1.
    const float progress = seconds < _fadeSeconds ? seconds / _fadeSeconds : 1;
    Target->StateTint = Mix(Target->StateTint, _fadesTo, progress);
    _fadeSeconds -= seconds;
}

}  // namespace Velmora::Platform
