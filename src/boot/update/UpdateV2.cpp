#include "boot/update/UpdateV2.h"

#include <fmt/format.h>

#include <utility>

#include "base/Errors.h"
#include "base/Files.h"
#include "base/Forever.h"
#include "base/Log.h"
#include "base/Text.h"
#include "base/WorkerPool.h"
#include "boot/AppUpdate.h"
#include "boot/screens/GateScreen.h"
#include "boot/update/UpdateV2State.h"
#include "data/GameData.h"
#include "data/StartWords.h"
#include "data/delivery/DataBundles.h"
#include "data/delivery/DataUnpack.h"
#include "platform/assets/Resources.h"
#include "platform/device/App.h"
#include "platform/device/Device.h"

namespace Velmora::Boot {

using Platform::App;
using Platform::Device;

UpdateV2::State& UpdateV2::The() {
    static auto& state = Forever<State>();
    return state;
}

// ---- Results

bool UpdateV2::Done() { return The().Done; }
const std::string& UpdateV2::GateStop() { return The().GateStop; }
const std::optional<V2Core::Answer>& UpdateV2::Answer() { return The().Answer; }
const std::string& UpdateV2::AppState() { return The().AppState; }
const std::string& UpdateV2::Channel() { return The().Channel; }
int UpdateV2::StartTimeoutSeconds() { return The().StartTimeoutSeconds; }
const std::string& UpdateV2::DataVersion() { return The().DataVersion; }
const std::vector<std::string>& UpdateV2::Switches() { return The().Switches; }
const std::string& UpdateV2::DeviceId() { return The().DeviceId; }
const std::string& UpdateV2::RunningCode() { return The().RunningCode; }
const std::string& UpdateV2::Report() { return The().Report; }
bool UpdateV2::Required() { return The().Answer && The().Answer->AppState == "required"; }
bool UpdateV2::IsIos() { return Device::System == Device::Kind::Ios; }
const char* UpdateV2::StoreWord() { return IsIos() ? "App Store" : "Google Play"; }

// ---- Starts

// Where the check keeps its files; on a computer the word "-v2root" can say so.
static std::string V2Root() {
    const auto root = World::StartWords::After("-v2root");
    return root && !Device::IsPhone() ? *root : App::DataFolder;
}

static std::string KeptDataHash() try {
    return std::string(Trim(Files::ReadText(World::DataBundles::LocalHash())));
} catch (const IoException&) {
    return "";
}

void UpdateV2::Begin() {
    State& state = The();
    if (std::exchange(state.HasBegun, true)) return;
    const auto host = World::DataUnpack::Host();
    if (!host) {
        state.GateStop = Check::NoServerText;
        state.Report = "v2: not used here (a computer without -v2, or no server)";
        Log::Info(state.Report);
        state.Done = true;
        return;
    }
    World::DataBundles::Prepare();
    const std::int64_t build = UI::AppUpdate::Build();
    state.Context = {.Root = V2Root(),
                     .Platform = IsIos() ? "iOS" : "Android",
                     .Host = *host,
                     .VersionName = App::Version,
                     .Variant = World::DataBundles::Variant(),
                     .BuiltIn = std::string(Trim(Platform::Resources::Text("hot/hot_id").value_or(""))),
                     .OldCodeDir = World::GameData::Path("code"),
                     .DataHash = KeptDataHash(),
                     .Build = static_cast<std::int32_t>(std::in_range<std::int32_t>(build) ? build : 0),
                     .Mobile = Device::IsPhone()};
    const auto object = Platform::SceneObject::Create("UpdateV2");
    object->SurviveLoads();
    state.Runner = object->Add<UpdateV2>();
    StartCheck();
}

void UpdateV2::StartCheck() {
    The().Runner->_thread = StartThread("UpdateV2", [context = *The().Context](std::stop_token stop) {
        Check(context, std::move(stop)).Run();
    });
}

void UpdateV2::Retry() {
    State& state = The();
    if (!state.Context || !state.Done) return;
    state.GateStop.clear();
    state.Answer.reset();
    state.WantsRetry = false;
    state.Done = false;
    StartCheck();
}

// ---- The boot's side

bool UpdateV2::HoldGate(std::function<void()> again) {
    State& state = The();
    if (!state.Done || state.GateStop.empty()) return false;
    state.Again = std::move(again);
    return true;
}

bool UpdateV2::HoldRequired() {
    if (!Required()) return false;
    The().RequiredIsUp = true;
    const V2Core::Answer& answer = *The().Answer;
    Log::Info(
        fmt::format("v2: app {} is below the minimum {} ({}) - the update box, the game code is not "
                    "started (store {})",
                    answer.B, answer.Min, answer.Channel, answer.Store));
    return true;
}

bool UpdateV2::HoldRecommended(std::function<void()> then) {
    State& state = The();
    if (!state.Answer || state.Answer->AppState != "recommended" || state.RecommendedWasShown) return false;
    state.AfterRecommended = std::move(then);
    state.RecommendedIsUp = state.RecommendedWasShown = true;
    Log::Info(fmt::format("v2: app {}: a newer app {} ({}) - the optional update box", state.Answer->B,
                          state.Answer->NewBuild, state.Answer->Store));
    return true;
}

void UpdateV2::ShowWait() { The().ShowsWait = true; }

std::optional<std::string> UpdateV2::CodeToRun() {
    const State& state = The();
    if (!state.CodeFile || Device::IsPhone()) return state.CodeFile;
    Log::Info(fmt::format("v2: a computer - code {} checked and kept, not loaded (the game is built in)",
                          state.RunningCode));
    return std::nullopt;
}

const std::string& UpdateV2::CodeSha256() { return The().CodeSha256; }

void UpdateV2::CodeFailed(std::string_view reason) {
    Log::Warning(fmt::format("v2: code {} not loaded: {} - the app's own code", The().RunningCode, reason));
    The().RunningCode.clear();
}

}  // namespace Velmora::Boot
