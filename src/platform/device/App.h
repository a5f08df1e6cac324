// Facts about the app: its version, its folders, and whether it is in front, in the background or about to
// quit. Any thread may read them.
#pragma once

#include <atomic>
#include <string>
#include <vector>

#include "base/Event.h"

namespace Velmora::Platform {

struct App {
    // The program sets these before it starts any thread.
    static inline std::string Version = "1.0";
    static inline std::string PlatformName = "Linux";
    static inline std::string DataFolder;  // where the app stores its files from one start to the next
    // Creates DataFolder if it is missing. Throws an IoException if that fails: the phone may not have
    // mounted its storage yet, so files in the folder must not count as missing. If the folder exists, this
    // also succeeds on a disk that is full or read-only. Does nothing on a computer.
    static void CreateDataFolder();
    // The folder with the packaged files; initially "resources" beside the program or, if there is none, in
    // the source tree.
    static std::string ResourceFolder;
    static inline std::vector<std::string> CommandLine;
    // Whether the app contains a package that signs the player in to the ServicesCore (VoiceChat.h).
    static inline bool HasSignInPackage = false;

    static inline std::atomic<bool> HasFocus = true;
    // Whether another app is in front, for example during a phone call. Until the player returns, no frames
    // run in a window, game time stands still, and there is no sound. Other threads continue, unless the
    // phone suspends the whole app.
    static inline std::atomic<bool> IsInBackground = false;
    // Raised on the main thread when the player leaves the app (true) and returns to it (false). When he
    // leaves, this is the last chance to do something on the main thread before the frames stop.
    static inline Event<bool> BackgroundChanged;
    // Sets IsInBackground. If that is a change, raises BackgroundChanged, and when the player leaves the app,
    // also ends all touches (Input::CancelTouches), releases all keys, and saves the preferences. The window
    // makes this call; a program without a window must make it itself. Main thread only.
    static void SetInBackground(bool isInBackground);
    // Set this to end the program after the current frame, or immediately in the background.
    static inline std::atomic<bool> IsQuitting = false;

    // Shuts the app down, and must be the last call of the program, even after an error. Destroys all
    // objects, saves the preferences, and stops all worker and network threads, so that none of them uses
    // static objects while these are destroyed. After that, the process has to end, because nothing can be
    // started again. The window makes this call; a program without a window must make it itself.
    static void End();
};

}  // namespace Velmora::Platform
