// What the programs that show a scene have in common.
#pragma once

#include <functional>
#include <string>

namespace Velmora::Demo {

struct Exhibit {
    const char* Title;
    const char* About;  // for --help: what there is to be seen
    // The folder is empty, for files of its own, and gone at the end.
    std::function<void(const std::string& folder)> Build;
    double Seconds = 0;                                   // that pass before a picture is taken
    std::function<bool()> IsReady = [] { return true; };  // a picture waits for it, too
};

// The main function of such a program: shows the scene in a window, or writes a picture of it into the PNG
// file that is named.
int Show(int count, char** words, const Exhibit& exhibit);

}  // namespace Velmora::Demo
