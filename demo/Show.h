// The main function of the demos that show a scene. Without an argument, such a program shows its scene in a
// window; with the name of a PNG file, it saves an image of the scene there.
#pragma once

#include <functional>
#include <string>

namespace Velmora::Demo {

struct Exhibit {
    const char* Title;
    const char* About;  // what the scene shows, for --help
    // Creates the scene. `folder` is an empty folder for files that the scene needs; it is deleted at the
    // end.
    std::function<void(const std::string& folder)> Build;

    // An image is saved when the scene has run for this many seconds and IsReady returns true.
    double Seconds = 0;
    std::function<bool()> IsReady = [] { return true; };
};

// Returns the exit code of the program.
int Show(int argumentCount, char** arguments, const Exhibit& exhibit);

}  // namespace Velmora::Demo
