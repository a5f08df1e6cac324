// Tells whether a player is there, or the game must continue by itself.
#pragma once

namespace Velmora::Main {

// Whether the app was started with "-unattended SECONDS". Nobody will press anything then, and the app ends
// after that time.
bool IsUnattended();
// Whether the app runs unattended and its time is over.
bool IsUnattendedTimeOver();

// Whether the game must continue by itself: always if it runs unattended, otherwise after 10 seconds without
// input. Call it in each frame: it only notices input and counts time when it is called.
bool IsPlayerAway();

}  // namespace Velmora::Main
