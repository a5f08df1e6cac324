#include "GameMain.h"

#include "Reporting.h"
#include "Unattended.h"
#include "audio/GameSound.h"
#include "base/Log.h"
#include "boot/BootMusic.h"
#include "net/messages/CarStates.h"
#include "platform/core/Time.h"
#include "platform/device/App.h"
#include "platform/device/Input.h"
#include "platform/scene/Module.h"

namespace Velmora::Main {

using namespace Platform;

void GameMain::Start() {
    _client.SetLog([](const std::string& line) { Log::Info("client: " + line); });
    ContinueBootMusic();
    RunCoroutine(Play());
}

// Continues the music of the app's start without a gap.
void GameMain::ContinueBootMusic() {
    const auto song = World::BootMusic::Take(World::BootMusic::Rel);
    if (!song) return;
    _bootMusic = Object()->Add<SoundSource>();
    _bootMusic->Clip = song->Clip;
    _bootMusic->Loops = true;
    _bootMusic->Volume = World::GameSound::MusicVolume;
    _bootMusic->Play();
    _bootMusic->SetPosition(song->Seconds);
}

// Shows the login screen, then the city. If the player cannot stay there, begins again.
Coroutine GameMain::Play() {
    std::string error;  // why the player has to log in again
    for (;;) {
        const auto login = SceneObject::Create("login")->Add<LoginScreen>(_client, _account, error);
        while (!login->IsDone()) co_await NextFrame{};
        Destroy(login->Object());
        if (_bootMusic) Destroy(_bootMusic);
        World::GameSound::Music("main");

        _field = SceneObject::Create("field")->Add<Field>(_client);
        while (_field->Error().empty()) co_await NextFrame{};
        error = _field->Error();
        if (IsUnattended()) {
            QuitWithError(error);
            co_return;
        }
        ReportStep(error);
        Destroy(_field->Object());
    }
}

void GameMain::Update() {
    constexpr float keepAliveInterval = 10;  // seconds
    // Quit if the player presses Escape. The back button of Android phones arrives as the same key.
    if (Input::WentDown(Key::Escape)) App::IsQuitting = true;
    _client.Poll([this](const std::string& from, const GameClient::Message& message) {
        HandleMessage(from, message);
    });
    _sinceKeepAlive += Time::UnscaledDelta();
    if (_sinceKeepAlive < keepAliveInterval) return;
    _sinceKeepAlive = 0;
    _client.KeepAlive();
}

void GameMain::HandleMessage(const std::string& from, const GameClient::Message& message) {
    // During the login, replies arrive through futures, and the login screen notices a closed connection.
    if (!_field) return;
    // Nothing says which player has sent a message from "udp". So it may only move the car of another player.
    if (from == "udp" && message->Id() != Protocol::GameServer::GopCarStatus::ClassId) return;
    _field->HandleMessage(from, *message);
}

}  // namespace Velmora::Main

// The app calls this function when it has loaded the module. Then it creates the component
// "Velmora.Main.GameMain", and the game begins.
extern "C" void VelmoraModule(Velmora::Platform::Module& module) {
    module.Name = "GameLogic";
    module.Version = "1.0.0";
    module.Add<Velmora::Main::GameMain>("Velmora.Main.GameMain");
}
