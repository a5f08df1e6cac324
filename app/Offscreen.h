// Runs the app where there is no display.
#pragma once

namespace Velmora::App {

// Until the game has played for so many seconds, or the app quits. Frames pass in real time and undrawn, but
// for those of which somebody wants a picture.
void RunOffscreen(double seconds, bool takesPictures);

}  // namespace Velmora::App
