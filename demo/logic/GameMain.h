// The game: owns the connection to the game server, and goes from the login to the city.
#pragma once

#include "Field.h"
#include "net/client/GameClient.h"

namespace Velmora::Main {

class GameMain final : public Platform::Component {
  public:
    void Start() override;
    void Update() override;

  private:
    Platform::Coroutine Play();

    GameClient _client;
    Platform::Ref<Platform::SoundSource> _song;  // of the start
    Platform::Ref<Field> _field;
    float _quiet = 0;  // seconds since the server heard that we live
};

}  // namespace Velmora::Main
