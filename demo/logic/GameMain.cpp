#include "GameMain.h"

#include "Evening.h"
#include "LoginScreen.h"
#include "audio/GameSound.h"
#include "base/Log.h"
#include "boot/BootMusic.h"
#include "net/messages/CarStates.h"
#include "platform/core/Time.h"
#include "platform/scene/Module.h"

namespace Velmora::Main {

using namespace Platform;

void GameMain::Start() {
    _client.SetLog([](const std::string& line) { Log::Info("client: " + line); });
    // The song of the start goes on without a gap, until the city's music begins.
    if (const auto song = World::BootMusic::Take(World::BootMusic::Rel)) {
        _song = Object()->Add<SoundSource>();
        _song->Clip = song->Clip;
        _song->Loops = true;
        _song->Volume = World::GameSound::MusicVolume;
        _song->Play();
        _song->SetPosition(song->Seconds);
    }
    RunCoroutine(Play());
}

Coroutine GameMain::Play() {
    const auto login = SceneObject::Create("login")->Add<LoginScreen>(_client);
    while (!login->IsDone()) co_await NextFrame{};
    Destroy(login->Object());
    if (_song) Destroy(_song);
    World::GameSound::Music("main");
    _field = SceneObject::Create("field")->Add<Field>(_client);
}

void GameMain::Update() {
    constexpr float keepAliveEvery = 10;
    _client.Poll([this](const std::string& from, const GameClient::Message& message) {
        if (!_field) return;  // the login asks for what it wants, and a refused one may be tried again
        // What comes from other players may say where their cars are, and nothing else.
        if (from == "udp" && message->Id() != Protocol::GameServer::GopCarStatus::ClassId) return;
        const auto* lost = dynamic_cast<const Protocol::GameServer::Disconnected*>(message.get());
        if (lost && lost->Who == "game")  // without an agent the game goes on
            Fail("The connection to the server was lost.");
        else
            _field->Take(from, *message);
    });
    _quiet += Time::UnscaledDelta();
    if (_quiet < keepAliveEvery) return;
    _quiet = 0;
    _client.KeepAlive();
}

}  // namespace Velmora::Main

extern "C" void VelmoraModule(Velmora::Platform::Module& module) {
    module.Name = "GameLogic";
    module.Version = "1.0.0";
    module.Add<Velmora::Main::GameMain>("Velmora.Main.GameMain");
}
