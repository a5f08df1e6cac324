// Runs the app without a display.
#pragma once

namespace Velmora::App {

// Runs the app until the game has played for this many seconds, or the app quits. Gives up with an error if
// the game has not started within three minutes, or cannot start without a player's help. Frames take as long
// as with a display, but are only drawn for screenshots. `takesScreenshots` creates the renderer that these
// need.
void RunOffscreen(double seconds, bool takesScreenshots);

}  // namespace Velmora::App
