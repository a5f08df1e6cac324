#include "boot/Loader.h"

#include <fmt/format.h>

#include "base/Crypto.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Log.h"
#include "boot/BootMusic.h"
#include "boot/screens/IntroStage.h"
#include "boot/screens/LoadingScreen.h"
#include "boot/update/CodeGuard.h"
#include "boot/update/UpdateV2.h"
#include "data/GameData.h"
#include "data/delivery/DataPatch.h"
#include "data/delivery/DataUnpack.h"
#include "data/delivery/ProgressScreen.h"
#include "platform/assets/Resources.h"
#include "platform/core/Time.h"
#include "platform/device/App.h"
#include "platform/device/Input.h"
#include "platform/device/Screen.h"

namespace Velmora::Boot {

using Platform::Module, Platform::Resources;

// The component that starts the game. Every game logic has to contain it.
static constexpr const char* rootType = "Velmora.Main.GameMain";

// Shows the error on the loading screen, where the start ends.
static void ShowFinalError(const std::exception& error) {
    Log::Error(fmt::format("start: {}", error.what()));
    UI::LoadingScreen::Draw(error.what(), 0, "");
    UI::LoadingScreen::StayUntilNextDraw();
}

void Loader::Start() try {
    Platform::Screen::KeepAwake(false);  // in case a game has loaded the boot scene again
    // Only one client may use the folder: two would overwrite each other's game code and data.
    static const FolderLock lock(Platform::App::DataFolder);
    World::GameData::ReloadArgs();
    _data.emplace();  // opens the packs while the intro plays
    World::ProgressScreen::Draw = [](const World::ProgressScreen& screen) {
        UI::LoadingScreen::Draw(screen.Title, static_cast<float>(screen.Progress), screen.Detail);
    };
    Log::Info(
        "store build: the game code is inside the app; Update v2 may give a newer one (UpdateV2), no app "
        "self-update");
    World::BootMusic::Begin();
    UpdateV2::Begin();
    UI::IntroStage::Play(CallIfAlive(&Loader::ContinueStart));
} catch (const std::exception& error) {
    ShowFinalError(error);
}

void Loader::Update() {
    if (Platform::Input::WentDown(Platform::Key::Escape) && !UpdateV2::IsIos())
        Platform::App::IsQuitting = true;
}

std::function<void()> Loader::CallIfAlive(void (Loader::*next)()) {
    return [loader = Platform::Ref<Loader>(this), next] {
        if (loader) (*loader.*next)();
    };
}

Platform::Coroutine Loader::WaitForCheck(void (Loader::*next)()) {
    if (!UpdateV2::Done()) {
        const Platform::Screen::AwakeLock awake;  // the check may download game code for minutes
        UpdateV2::ShowProgress();
        while (!UpdateV2::Done()) co_await Platform::NextFrame{};
    }
    (this->*next)();
}

Platform::Coroutine Loader::WaitForData() {
    // Usually the next step draws its own screen almost immediately. This title is only for a longer wait.
    const double showsTitleAt = Platform::Time::Real() + 0.3;
    while (!_data->IsDone()) {
        if (Platform::Time::Real() >= showsTitleAt)
            UI::LoadingScreen::Draw(World::DataStart::WaitingTitle, -1, Files::LastingError());
        co_await Platform::NextFrame{};
    }
    ContinueStart();
}

void Loader::ContinueStart() try {
    using Step = World::DataStart::Step;
    const auto waitAgain = [loader = Platform::Ref<Loader>(this)] {
        if (loader) loader->RunCoroutine(loader->WaitForCheck(&Loader::ContinueStart));
    };
    if (!UpdateV2::Done())
        waitAgain();
    else if (UpdateV2::HoldWithoutAnswer(waitAgain) || UpdateV2::HoldForRequiredUpdate() ||
             UpdateV2::HoldForRecommendedUpdate(CallIfAlive(&Loader::ContinueStart)))
        return;
    else if (!_data->IsDone())
        RunCoroutine(WaitForData());
    else if (const Step step = _data->Next(); step == Step::Download)
        World::DataUnpack::Start_();
    else if (step == Step::Patch)
        World::DataPatch::Begin(CallIfAlive(&Loader::StartGame));
    else
        StartGame();
} catch (const std::exception& error) {
    ShowFinalError(error);
}

void Loader::StartGame() {
    if (!UpdateV2::Done()) {
        RunCoroutine(WaitForCheck(&Loader::StartGame));
        return;
    }
    if (UpdateV2::HoldForRequiredUpdate()) return;
    try {
        const Module& game = LoadGame();
        const Module::ComponentFactory* type = game.Find(rootType);
        if (!type)
            throw InvalidDataException(fmt::format("{} {} has no {}", game.Name, game.Version, rootType));
        Log::Info(fmt::format("game code: {} {} -> {}", game.Name, game.Version, rootType));
        // Players with a gamepad, and those who watch others, never touch the screen.
        Platform::Screen::KeepAwake();
        (*type)(*Object());
        // From now on, the game logic decides what the back button does. It may already have destroyed this
        // component, for example by loading another scene.
        if (Exists()) SetEnabled(false);
    } catch (const std::exception& error) {
        Platform::Screen::KeepAwake(false);
        Log::Error(fmt::format("game code: {}: {}", TypeNameOf(error), error.what()));
        UI::LoadingScreen::StayUntilNextDraw();
    }
}

// Loads the downloaded game code that the start check has chosen. Returns nullptr if there is none or if it
// cannot be used.
static const Module* LoadDownloaded() {
    const auto path = UpdateV2::CodeFileToRun();
    if (!path) return nullptr;
    std::string reason = "not sealed with our key";
    try {
        const ByteBuffer file = Files::ReadAll(*path);
        // The signature alone is not enough: older, revoked code has a valid one, too.
        if (ToHex(Sha256(file)) != UpdateV2::CodeSha256())
            throw InvalidDataException("the file is not the one the signed list gives (SHA-256)");
        if (const auto code = CodeGuard::VerifyAndDecrypt(file)) {
            Log::Info(fmt::format("game code: v2 {} {}", UpdateV2::RunningCode(), *path));
            return &Module::Load(*code, rootType);
        }
    } catch (const std::exception& error) {
        reason = error.what();
    }
    UpdateV2::UseBuiltInCode(reason);
    return nullptr;
}

const Module& Loader::LoadGame() {
    for (const std::string& name : Resources::NamesBelow("hot/aot"))
        if (const int result = Module::AddMetadata(Resources::Bytes(name).value()); result != 0)
            Log::Warning(fmt::format("aot metadata {}: {}", name, result));
    if (const Module* downloaded = LoadDownloaded()) return *downloaded;
    if (const auto file = Resources::Bytes("hot/GameLogic.dll"))
        if (const auto code = CodeGuard::VerifyAndDecrypt(*file)) {
            Log::Info("game code: the app's own");
            return Module::Load(*code);
        }
    return Module::Get("GameLogic");
}

}  // namespace Velmora::Boot
