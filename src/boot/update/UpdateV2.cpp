/*
 * Starts the check of the app and its game code on a separate thread, and hands the results to the
 * main thread. Begin gathers the inputs once, creates the component that holds the thread, and
 * starts it; Retry clears the gate and starts another thread with the same inputs. Both sides
 * share one State: the thread fills it and sets Done last, so callers wait for Done before they
 * read results. The Hold functions show nothing themselves, but leave flags and callbacks in State
 * for Update to act on.
 */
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

UpdateV2::State& UpdateV2::TheState() {
    // C++ runs this initializer only once, even if the main thread and the check's thread arrive
    // here together.
    static auto& state = Forever<State>();
    return state;
}

// ---- Results

bool UpdateV2::Done() { return TheState().Done; }
const std::string& UpdateV2::GateStop() { return TheState().GateStop; }
const std::optional<V2Core::Answer>& UpdateV2::Answer() { return TheState().Answer; }
const std::string& UpdateV2::AppState() { return TheState().AppState; }
const std::string& UpdateV2::Channel() { return TheState().Channel; }
int UpdateV2::StartTimeoutSeconds() { return TheState().StartTimeoutSeconds; }
const std::string& UpdateV2::DataVersion() { return TheState().DataVersion; }
const std::vector<std::string>& UpdateV2::Switches() { return TheState().Switches; }
const std::string& UpdateV2::DeviceId() { return TheState().DeviceId; }
const std::string& UpdateV2::RunningCode() { return TheState().RunningCode; }
const std::string& UpdateV2::Report() { return TheState().Report; }
// Asks the answer itself and not State::AppState, because Retry clears the answer but leaves that
// copy as it was.
bool UpdateV2::Required() { return TheState().Answer && TheState().Answer->AppState == "required"; }
bool UpdateV2::IsIos() { return Device::System == Device::Kind::Ios; }
const char* UpdateV2::StoreWord() { return IsIos() ? "App Store" : "Google Play"; }

// ---- Start

// Returns the folder for the check's files. On a computer, the start word "-v2root" can name another one.
static std::string V2Root() {
    const auto root = World::StartWords::After("-v2root");
    return root && !Device::IsPhone() ? *root : App::DataFolder;
}

// Returns the version of the saved data list, or an empty text if there is none.
static std::string KeptDataHash() try {
    return std::string(Trim(Files::ReadText(World::DataBundles::LocalHash())));
} catch (const IoException&) {
    // A failed read does not stop Begin: the server is then asked with an empty DataHash.
    return "";
}

void UpdateV2::Begin() {
    State& state = TheState();
    if (std::exchange(state.HasBegun, true)) return;
    const auto host = World::DataUnpack::Host();
    // Without a host, neither a thread nor a component is made, so no Update can show a box.
    // CheckInputs stays empty, which makes Retry return at once.
    if (!host) {
        state.GateStop = Check::NoServerText;
        state.Report = "v2: not used here (a computer without -v2, or no server)";
        Log::Info(state.Report);
        state.Done = true;
        return;
    }
    World::DataBundles::Prepare();
    const std::int64_t build = UI::AppUpdate::Build();
    // The order from here on is fixed: StartCheck uses CheckInputs and Runner without testing
    // them. A build number that does not fit into 32 bits becomes 0: 2147483647 is kept,
    // 2147483648 is not.
    state.CheckInputs = {.Root = V2Root(),
                         .Platform = IsIos() ? "iOS" : "Android",
                         .Host = *host,
                         .VersionName = App::Version,
                         .Variant = World::DataBundles::Variant(),
                         .BuiltIn = std::string(Trim(Platform::Resources::Text("hot/hot_id").value_or(""))),
                         .OldCodeDir = World::GameData::Path("code"),
                         .DataHash = KeptDataHash(),
                         .Build = static_cast<std::int32_t>(std::in_range<std::int32_t>(build) ? build : 0),
                         .IsPhone = Device::IsPhone()};
    const auto object = Platform::SceneObject::Create("UpdateV2");
    object->SurviveLoads();
    state.Runner = object->Add<UpdateV2>();
    StartCheck();
}

void UpdateV2::StartCheck() {
    // Assigning to a std::jthread that still holds a thread joins the old one. Retry comes here
    // only after Done, which Run sets at its very end, so that wait is short.
    TheState().Runner->_thread = StartThread(
        "UpdateV2",
        [inputs = *TheState().CheckInputs](std::stop_token stop) { Check(inputs, std::move(stop)).Run(); });
}

void UpdateV2::Retry() {
    State& state = TheState();
    if (!state.CheckInputs || !state.Done) return;
    state.GateStop.clear();
    state.Answer.reset();
    state.WantsRetry = false;
    // Must come before StartCheck: a check that fails at once could otherwise set Done first, and
    // this line would then hide its end.
    state.Done = false;
    StartCheck();
}

// ---- For Loader

bool UpdateV2::HoldWithoutAnswer(std::function<void()> retried) {
    State& state = TheState();
    // Done is tested first, because until then the check's thread may be writing GateStop.
    if (!state.Done || state.GateStop.empty()) return false;
    state.AfterRetry = std::move(retried);
    return true;
}

bool UpdateV2::HoldForRequiredUpdate() {
    if (!Required()) return false;
    TheState().RequiredIsUp = true;
    const V2Core::Answer& answer = *TheState().Answer;
    Log::Info(
        fmt::format("v2: app {} is below the minimum {} ({}) - the update box, the game code is not "
                    "started (store {})",
                    answer.B, answer.Min, answer.Channel, answer.Store));
    return true;
}

bool UpdateV2::HoldForRecommendedUpdate(std::function<void()> closed) {
    State& state = TheState();
    // RecommendedWasShown stays set after the box is closed, so a later call returns false and
    // drops its callback.
    if (!state.Answer || state.Answer->AppState != "recommended" || state.RecommendedWasShown) return false;
    state.AfterRecommended = std::move(closed);
    state.RecommendedIsUp = state.RecommendedWasShown = true;
    Log::Info(fmt::format("v2: app {}: a newer app {} ({}) - the optional update box", state.Answer->B,
                          state.Answer->NewBuild, state.Answer->Store));
    return true;
}

void UpdateV2::ShowProgress() { TheState().ShowsProgress = true; }

std::optional<std::string> UpdateV2::CodeFileToRun() {
    const State& state = TheState();
    // Ends here without a chosen file, and on phones, which get the path. What remains is a
    // computer with downloaded code.
    if (!state.CodeFile || Device::IsPhone()) return state.CodeFile;
    Log::Info(fmt::format("v2: a computer - code {} checked and kept, not loaded (the game is built in)",
                          state.RunningCode));
    return std::nullopt;
}

const std::string& UpdateV2::CodeSha256() { return TheState().CodeSha256; }

void UpdateV2::UseBuiltInCode(std::string_view reason) {
    // The log line needs RunningCode, so clearing comes after it. CodeFile and CodeSha256 keep
    // their values.
    Log::Warning(
        fmt::format("v2: code {} not loaded: {} - the app's own code", TheState().RunningCode, reason));
    TheState().RunningCode.clear();
}

}  // namespace Velmora::Boot
