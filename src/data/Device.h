// What the game data needs to know of the device and the app. Filled before anything else here runs.
#pragma once

#include <functional>
#include <string>
#include <vector>

namespace Velmora::World {

struct Device {
    bool IsPhone = false;
    bool HasAstc = false;    // textures compressed in blocks of 4 x 4 and of 6 x 6
    std::string Model;       // empty when it cannot be read
    std::string DataFolder;  // the app's own, which stays between starts
    std::vector<std::string> CommandLine;
    std::function<bool()> IsMainThread = [] { return true; };
    // A text resource of the app, on the main thread only; empty when there is none.
    std::function<std::string(const std::string& name)> PackagedText = [](const std::string&) { return ""; };

    static Device& Current();
};

}  // namespace Velmora::World
