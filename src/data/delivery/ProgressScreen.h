// The content of the screen that shows the progress of a download or a patch.
#pragma once

#include <functional>
#include <string>

namespace Velmora::World {

struct ProgressScreen {
    std::string Title;
    double Progress = -1;  // from 0 to 1, or less than 0 if the progress is unknown
    std::string Detail;

    // Shows the content for one frame. This library cannot draw, so the app sets this function.
    static inline std::function<void(const ProgressScreen&)> Draw = [](const ProgressScreen&) {};
};

}  // namespace Velmora::World
