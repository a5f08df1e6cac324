// The shapes on the box of the start-up.
#pragma once

#include "boot/screens/GateScreen.h"

namespace Velmora::UI::GateShapes {

Platform::Sprite Disc();
Platform::Sprite Ring();
Platform::Sprite Icon(GateScreen::Kind kind);
// The face of a button of that size.
Platform::Sprite GoldFace(Platform::Vec2 size);

}  // namespace Velmora::UI::GateShapes
