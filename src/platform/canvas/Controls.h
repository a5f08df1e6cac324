// All controls of the user interface: buttons, toggles, text inputs and scrolling lists. They react to the
// player only if there is an EventSystem in the scene.
#pragma once

#include "platform/canvas/Button.h"
#include "platform/canvas/Column.h"
#include "platform/canvas/EventSystem.h"
#include "platform/canvas/ScrollView.h"
#include "platform/canvas/TextInput.h"
#include "platform/canvas/Toggle.h"
