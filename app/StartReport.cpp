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

// Which object of the start does it, and when its picture is worth taking.
struct Step {
    const char *Object, *Text, *Picture;
    double Moment;
};
constexpr Step steps[] = {{"IntroStage", "Starting the app", "1-intro", 2},
                          {"DataUnpack", "First start: downloading the game data", "2-download", 1.2},
                          {"DataPatch", "Looking for newer game data", nullptr, 0}};

}  // namespace

void StartReport::Update() {
    if (Module::Loaded().empty() && Terminal::FailedStep()) Platform::App::IsQuitting = true;
    for (std::size_t i = 0; i < std::size(steps); ++i) {
        const Step& step = steps[i];
        double& begun = _begun[i];
        if (!SceneObject::Find(step.Object)) {
            begun = 0;
            continue;
        }
        const double now = Time::Unscaled(), moment = begun + step.Moment;
        if (begun == 0) {
            begun = now;
            Terminal::Step(step.Text);
        } else if (!_pictures.empty() && step.Picture && now >= moment &&
                   now - Time::UnscaledDelta() < moment) {
            Screen::Capture(Files::Join(_pictures, std::string(step.Picture) + ".png"));
        }
    }
}

}  // namespace Velmora::App
