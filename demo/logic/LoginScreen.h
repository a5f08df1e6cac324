// Asks who plays: name and password, then the character.
#pragma once

#include <string>

#include "net/client/GameClient.h"
#include "ui/UiKit.h"

namespace Velmora::Main {

using Protocol::GameServer::GameClient;

class LoginScreen final : public Platform::Component {
  public:
    explicit LoginScreen(GameClient& client) : _client(client) {}
    // A character is selected.
    bool IsDone() const { return _isDone; }

    void Start() override;
    void OnDestroyed() override;

  private:
    Platform::Coroutine Login();
    Platform::Coroutine ChooseCharacter();
    // An empty one in place of the last.
    Platform::Ref<Platform::UiRect> NewPanel(const std::string& title);
    Platform::Ref<Platform::Button> AddButton(const std::string& text, float y, std::function<void()> click);
    Platform::Coroutine MoveByTab(Platform::Ref<Platform::TextInput> name,
                                  Platform::Ref<Platform::TextInput> password);

    GameClient& _client;
    Platform::Ref<Platform::UiRect> _screen, _panel;
    Platform::Ref<Platform::Label> _message;
    bool _isDone = false;
};

}  // namespace Velmora::Main
