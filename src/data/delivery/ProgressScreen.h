// What the screen shows of a download or a patch pass, made anew for every frame.
#pragma once

#include <functional>
#include <string>

namespace Velmora::World {

struct ProgressScreen {
    std::string Title;
    double Progress = -1;  // 0 to 1; less than 0 for one that nobody knows
    std::string Detail;

    // Draws it; the loading screen puts itself here.
    static inline std::function<void(const ProgressScreen&)> Draw = [](const ProgressScreen&) {};
};

}  // namespace Velmora::World
