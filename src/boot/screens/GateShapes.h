// The shapes on GateScreen's box: white ones to be tinted, and the golden face of its main button.
#pragma once

#include "boot/screens/GateScreen.h"

namespace Velmora::UI::GateShapes {

// The round background of the icon, and its outline.
Platform::Sprite Disc();
Platform::Sprite Ring();
// The icon for this kind of box: an arrow for a download, or crossed-out radio waves.
Platform::Sprite Icon(GateScreen::Kind kind);
// A golden button of this size, with round corners.
Platform::Sprite GoldFace(Platform::Vec2 size);

}  // namespace Velmora::UI::GateShapes
