// Measures the user interface without the renderer.
#include <benchmark/benchmark.h>

#include <string>

#include "platform/Frame.h"
#include "platform/canvas/Graphic.h"

namespace Velmora::Platform {
namespace {

// Runs a frame with 100 panels and 100 texts. The argument is the number of texts that change in each frame.
void CanvasOf200Elements(benchmark::State& state) {
    MainThread::Claim();
    Screen::SetDisplay({1920, 1080});
    const auto canvas = SceneObject::Create("menu")->Add<Canvas>();
    std::vector<Ref<Label>> labels;
    for (int i = 0; i < 100; ++i) {
        const auto panel = canvas->NewChild("panel");
        // With anchors and pivot in the same corner, Position counts from there: panel 37 is in
        // column 7 and row 3, at (1330, 300). Ten columns need 1,900 of the 1,920 pixels.
        panel->AnchorMin = panel->AnchorMax = panel->Pivot = {0, 0};
        panel->Position = {static_cast<float>(i % 10 * 190), static_cast<float>(i / 10 * 100)};
        panel->Size = {180, 90};
        panel->Object()->Add<Image>()->Tint = {0.1f, 0.2f, 0.3f, 1};
        const auto text = panel->NewChild("text");
        text->AnchorMin = {0, 0};
        text->AnchorMax = {1, 1};
        text->Size = {};
        labels.push_back(text->Object()->Add<Label>());
        labels.back()->Tint = Colour::White();
        labels.back()->Text = "Speed " + std::to_string(i) + " km/h";
        labels.back()->Style.Size = 20;
    }
    int frame = 0;
    for (auto unused : state) {
        ++frame;
        // The frame number changes the text from one frame to the next, and the remainder limits
        // it to three digits. With the argument 0, no text is touched.
        for (std::int64_t i = 0; i < state.range(0); ++i)
            labels[static_cast<std::size_t>(i)]->Text = "Speed " + std::to_string(frame % 1000) + " km/h";
        Frame::Run(0.01);
    }
    // The benchmark library may call this function several times, so a canvas that stayed behind
    // would be measured again. The last frame runs outside the timed loop.
    Destroy(canvas->Object());
    Frame::Run(0);
}
BENCHMARK(CanvasOf200Elements)->ArgName("changing")->Arg(0)->Arg(10)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace Velmora::Platform
