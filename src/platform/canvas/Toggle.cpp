/*
 * Stores the state before it enables or disables the tick, so listeners of Changed find both
 * updated.
 */
#include "platform/canvas/Toggle.h"

namespace Velmora::Platform {

void Toggle::SetChecked(bool isChecked) {
    _isChecked = isChecked;
    if (Tick) Tick->SetEnabled(isChecked);
}

void Toggle::OnClicked() {
    SetChecked(!_isChecked);
    Changed(_isChecked);
}

}  // namespace Velmora::Platform
