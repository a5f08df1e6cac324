// The main function of the demos that show a scene. Without an argument, such a program shows its scene in a
// window; with the name of a PNG file, it saves an image of the scene there.
#pragma once

#include <functional>
#include <string>
#include <vector>

namespace Velmora::Demo {

struct Exhibit {
    const char* Title;
    const char* About;  // what the scene shows, for --help
    // Creates the scene. `folder` is an empty folder for files that the scene needs; it is deleted at the
    // end.
    std::function<void(const std::string& folder)> Build;

    // The image shows the scene at these moments, one below the other, in seconds since its start.
    std::vector<double> Moments{0};
    // Whether the scene has loaded the files that it needs now. Until then, its time stands still in the
    // image.
    std::function<bool()> IsReady = [] { return true; };
};

// Returns the exit code of the program.
int Show(int argumentCount, char** arguments, const Exhibit& exhibit);

}  // namespace Velmora::Demo
