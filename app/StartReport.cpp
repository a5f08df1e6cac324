#include "app/StartReport.h"

#include "app/Terminal.h"
#include "base/Files.h"
#include "platform/core/Time.h"
#include "platform/device/App.h"
#include "platform/device/Screen.h"
#include "platform/scene/Module.h"

namespace Velmora::App {

using namespace Platform;

namespace {

// A step of the start. It runs while the scene contains its object.
struct Step {
    const char* Object;
    const char* Text;            // for the terminal
    const char* ScreenshotName;  // null if there is none
    double ScreenshotDelay;      // seconds from the beginning of the step to its screenshot
};
constexpr Step steps[] = {{"IntroStage", "Starting the app", "1-intro", 2},
                          {"DataUnpack", "First start: downloading the game data", "2-download", 1.2},
                          {"DataPatch", "Looking for newer game data", nullptr, 0}};

}  // namespace

void StartReport::Update() {
    if (Module::Loaded().empty() && Terminal::FailedStep()) Platform::App::IsQuitting = true;
    for (std::size_t i = 0; i < std::size(steps); ++i) {
        const Step& step = steps[i];
        double& startTime = _startTimes[i];
        if (!SceneObject::Find(step.Object)) {
            startTime = 0;
            continue;
        }
        const double now = Time::Unscaled();
        const double screenshotTime = startTime + step.ScreenshotDelay;
        if (startTime == 0) {
            startTime = now;
            Terminal::Step(step.Text);
        } else if (!_screenshotFolder.empty() && step.ScreenshotName && now >= screenshotTime &&
                   now - Time::UnscaledDelta() < screenshotTime) {
            Screen::Capture(Files::Join(_screenshotFolder, std::string(step.ScreenshotName) + ".png"));
        }
    }
}

}  // namespace Velmora::App
