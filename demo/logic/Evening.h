// What the parts of the game share: what they tell whoever has started the app, and who plays.
#pragma once

#include <string>
#include <string_view>

namespace Velmora::Main {

// The app shows these on its terminal: a new step of the evening, and how a drive goes. A failure ends the
// app.
void Tell(std::string_view step);
void Report(std::string_view line);
void Fail(std::string_view why);

// Of this frame, into the folder that VELMORA_PICTURES names; does nothing without one.
void TakePicture(const std::string& name);

// The start word "-unattended" says that nobody will touch anything, and for how many seconds.
bool IsUnattended();
// Whether these have passed. Who ends the game earlier has not asked how it went.
bool IsPlayedOut();
// Whether the game has to play by itself: then, and when nobody has touched anything for some seconds.
bool PlaysByItself();

}  // namespace Velmora::Main
