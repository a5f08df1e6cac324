#include "boot/screens/LoadingScreen.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "base/Forever.h"
#include "boot/AppUpdate.h"
#include "boot/screens/LoginArt.h"
#include "boot/screens/StageTable.h"
#include "platform/assets/Resources.h"
#include "platform/core/Time.h"
#include "platform/device/App.h"

namespace Velmora::UI {

using namespace Platform;

namespace {

struct Shown {
    std::string Stage, Tip;
    std::string Title, Detail;    // the arguments of the last Draw
    double LastDraw = -10;        // when Draw was called last, as Time::Real()
    std::uint64_t LastFrame = 0;  // the frame in which Draw was called last
    float Progress = 0;           // from the last Draw
    float BarLength = 0;          // 0 to 1; follows Progress, but grows slowly
    // Whether the progress is unknown. A part of the bar then moves from left to right, again and again.
    bool IsUnknown = false;
    bool HasVideo = false;  // whether the video has been started once

    Ref<SceneObject> Root;
    Ref<Image> Background;
    Ref<Label> Left, Right, TipLine;
    Ref<UiRect> Fill;
};

Shown& TheScreen() {
    static auto& shown = Forever<Shown>();
    return shown;
}

const StageTable& Stages() {
    static const auto& table = Forever<StageTable>(Resources::Text("loadingstage/loading").value_or(""));
    return table;
}

// Makes the rectangle nearly as wide as the safe area. `bottom` and `top` are heights above its lower edge.
Ref<UiRect> Strip(const Ref<UiRect>& rect, float bottom, float top) {
    rect->AnchorMin = {0, 0};
    rect->AnchorMax = {1, 0};
    rect->SetOffsets({240, bottom}, {-240, top});
    return rect;
}

}  // namespace

class LoadingScreen::Keeper : public Component {
  public:
    void Update() override {
        Shown& screen = TheScreen();
        if (!screen.Root || !screen.Root->IsActive()) return;
        const double now = Time::Real();
        // On a slow device, a single frame may take longer than 0.35 s. So at least one frame without a Draw
        // must pass, too.
        if (now - screen.LastDraw > 0.35 && Time::FrameNumber() > screen.LastFrame + 1)
            return screen.Root->SetActive(false);
        Drawing::Current().PrepareNext();
        float left = 0;  // where the bar begins
        if (screen.IsUnknown) {
            const auto sweep = static_cast<float>(std::fmod(now * 0.6, 1.3) - 0.3);
            left = std::clamp(sweep, 0.0f, 1.0f);
            screen.Fill->AnchorMax.X = std::clamp(sweep + 0.3f, 0.0f, 1.0f);
        } else {
            screen.BarLength = std::min(screen.Progress, screen.BarLength + 1.5f * Time::RealDelta());
            screen.Fill->AnchorMax.X = screen.BarLength;
        }
        screen.Fill->AnchorMin.X = left;
        screen.Fill->SetOffsets({}, {});
    }

    static void Build() {
        Shown& screen = TheScreen();
        const auto safe = LoginArt::Canvas("LoadingCanvas", 30000);
        screen.Root = safe->Object()->Parent();
        screen.Root->SurviveLoads();

        const auto background = UiKit::Panel(screen.Root->Get<UiRect>(), LoginArt::Night, 0, "Background");
        background->Object()->SetSiblingIndex(0);
        UiKit::Fill(background->Box());
        screen.Background = UiKit::Panel(background->Box(), LoginArt::Night, 0, "Picture");
        screen.Background->CatchesClicks = false;
        UiKit::Fill(screen.Background->Box());
        LoginArt::Shade(background->Box());
        LoginArt::Brand(safe, LoginArt::Margin());

        const auto track = UiKit::Panel(safe, {1, 1, 1, 0.14f}, 0, "Track");
        Strip(track->Box(), 96, 102);
        screen.Fill = UiKit::Panel(track->Box(), LoginArt::Pri, 0, "Fill")->Box();
        screen.Fill->AnchorMin = {0, 0};
        screen.Fill->AnchorMax = {0, 1};
        screen.Fill->SetOffsets({}, {});

        screen.Left = LoginArt::Word(safe, "", 24, Colour::White());
        UiKit::Place(screen.Left->Box(), {0, 0}, {1100, 44}, {240, 110});
        screen.Right = LoginArt::Word(safe, "", 24, Colour::White(), TextAlign::MiddleRight);
        UiKit::Place(screen.Right->Box(), {1, 0}, {800, 44}, {-240, 110});
        screen.TipLine = LoginArt::Word(safe, "", 20, {1, 1, 1, 0.75f}, TextAlign::MiddleCentre);
        screen.TipLine->Style.Wraps = true;
        Strip(screen.TipLine->Box(), 172, 232);

        std::string legal = "ภาพและรถยนต์ทั้งหมดในเกมเป็นการออกแบบเพื่อความบันเทิง · v" + App::Version;
        if (const std::int64_t build = AppUpdate::Build(); build >= 1) legal += fmt::format(" ({})", build);
        Strip(LoginArt::Word(safe, legal, 18, {1, 1, 1, 0.5f}, TextAlign::MiddleCentre)->Box(), 30, 60);

        const auto keeper = SceneObject::Create("LoadingKeeper");
        keeper->SurviveLoads();
        keeper->Add<Keeper>();
    }
};

std::string_view LoadingScreen::StageTitle(std::string_view stage) { return Stages().TitleOf(stage); }

void LoadingScreen::Draw(std::string_view title, float progress, std::string_view detail,
                         std::string_view stage) {
    Shown& screen = TheScreen();
    const double now = Time::Real();
    const bool begins = stage != screen.Stage || now - screen.LastDraw > 1 || !screen.Root;
    if (begins) {
        screen.Stage = stage;
        screen.Tip = Stages().RandomTip(stage);
    }
    screen.LastDraw = now;
    screen.LastFrame = Time::FrameNumber();
    if (!screen.Root) Keeper::Build();
    if (begins || !screen.Root->IsActive()) {
        // Empty the bar now, because Keeper::Update may already have run in this frame.
        screen.BarLength = 0;
        screen.Fill->AnchorMin.X = screen.Fill->AnchorMax.X = 0;
        screen.Root->SetActive(true);
    }

    if (stage.empty()) {
        if (!screen.HasVideo || !screen.Background->Shown.Texture) {
            LoginArt::ShowBackground(screen.Background);
            if (!std::exchange(screen.HasVideo, true)) LoginArt::PlayVideo();
        }
    } else if (!screen.Background->Shown.Texture) {
        const auto texture = LoginArt::Bg();
        LoginArt::Cover(screen.Background, texture);
        screen.Background->Tint = texture ? Colour::White() : LoginArt::Night;
    }

    screen.IsUnknown = progress < 0;
    screen.Progress = std::clamp(progress, 0.0f, 1.0f);
    if (!begins && title == screen.Title && detail == screen.Detail) return;
    screen.Title = title;
    screen.Detail = detail;
    constexpr std::string_view separator = "  ·  ";
    std::string left(title);
    // The last part of the detail is shown at the right, the rest after the title.
    if (const std::size_t end = detail.rfind(separator); end != detail.npos) {
        left.append("  ").append(detail.substr(0, end));
        detail.remove_prefix(end + separator.size());
    }
    if (const std::string_view name = StageTitle(stage); !name.empty() && name != title)
        left.insert(0, std::string(name) + "  ");
    screen.Left->Text = std::move(left);
    screen.Right->Text = detail;
    screen.TipLine->Text = screen.Tip.empty() ? "" : "TIP · " + screen.Tip;
}

void LoadingScreen::StayUntilNextDraw() {
    if (!TheScreen().Root) Draw("", 0, "");
    TheScreen().Root->SetActive(true);
    TheScreen().LastDraw = std::numeric_limits<double>::infinity();
}

}  // namespace Velmora::UI
