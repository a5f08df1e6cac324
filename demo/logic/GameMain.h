// The component with which the game begins. It owns the connection to the game server, and shows first the
// login screen, then the city. If the connection is lost, it begins again.
#pragma once

#include "Field.h"
#include "LoginScreen.h"
#include "net/client/GameClient.h"

namespace Velmora::Main {

class GameMain final : public Platform::Component {
  public:
    void Start() override;
    void Update() override;

  private:
    void ContinueBootMusic();
    Platform::Coroutine Play();
    void HandleMessage(const std::string& from, const GameClient::Message& message);

    GameClient _client;
    LoginScreen::Account _account = LoginScreen::Account::AtStart();
    Platform::Ref<Platform::SoundSource> _bootMusic;  // plays until the end of the login
    Platform::Ref<Field> _field;                      // null during the login
    float _sinceKeepAlive = 0;                        // seconds since the last GameClient::KeepAlive
};

}  // namespace Velmora::Main
