// The app itself: what it is called, where it keeps its files, whether it goes on. Any thread may ask.
#pragma once

#include <atomic>
#include <string>
#include <vector>

namespace Velmora::Platform {

struct App {
    // Filled in before any thread starts.
    static inline std::string Version = "1.0";
    static inline std::string PlatformName = "Linux";
    static inline std::string DataFolder;  // the app's own, which stays between starts
    static std::string ResourceFolder;     // what is packaged with the app: "resources" beside the program
    static inline std::vector<std::string> CommandLine;
    static inline bool HasSignInPackage = false;

    static inline std::atomic<bool> HasFocus = true;
    static inline std::atomic<bool> IsInBackground = false;  // as during a phone call; Time stands still
    static inline std::atomic<bool> IsQuitting = false;      // ends the program after this frame

    // The last call of a program, after errors, too: destroys all objects, waits until the preferences are
    // saved, then stops the worker pool and the threads of sockets, so that nothing runs while the program's
    // static objects go. Nothing begins again in this process, so it must end, too. The window makes the
    // call; a program without one does so itself.
    static void End();
};

}  // namespace Velmora::Platform
