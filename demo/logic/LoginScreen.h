// The login screen: asks for the player's name and password, then for the character.
#pragma once

#include <string>

#include "net/client/GameClient.h"
#include "ui/UiKit.h"

namespace Velmora::Main {

using Protocol::GameServer::GameClient;

class LoginScreen final : public Platform::Component {
  public:
    // What the input fields contain.
    struct Account {
        std::string Name, Password;
        // Returns the account with which the app was started, or an empty one.
        static Account AtStart();
    };
    // Shows the account in the input fields, and changes it to what the player enters. `error` tells him why
    // he has to log in again; it is empty the first time.
    LoginScreen(GameClient& client, Account& account, std::string error)
        : _client(client), _account(account), _firstError(std::move(error)) {}
    // Whether the player is logged in and has selected a character.
    bool IsDone() const { return _isDone; }

    void Start() override;
    void OnDestroyed() override;

  private:
    Platform::Coroutine LogIn(std::string error);
    Platform::Coroutine ChooseCharacter();
    // Lets the player log in again, and tells him why. If nobody is there, ends the app with this error.
    void LogInAgain(const std::string& error);
    // Saves a screenshot of the panel. Then clicks the panel's first button as soon as the game must continue
    // by itself, but not before the panel was visible for a second.
    Platform::Coroutine ClickForAbsentPlayer(std::string screenshot);

    // Replaces the panel by a new one that only has a title.
    void ShowNewPanel(const std::string& title);
    // Add an input field or a button to the panel. `y` is measured from the panel's upper edge; negative
    // values are below it.
    Platform::Ref<Platform::TextInput> AddInput(const std::string& placeholder, float y,
                                                const std::string& text, bool isPassword);
    Platform::Ref<Platform::Button> AddButton(const std::string& text, float y, std::function<void()> click);
    // Lets the tab key switch between the two fields as long as they exist.
    Platform::Coroutine SwitchFieldsByTab(Platform::Ref<Platform::TextInput> name,
                                          Platform::Ref<Platform::TextInput> password);

    GameClient& _client;
    Account& _account;
    const std::string _firstError;  // why the player has to log in again
    Platform::Ref<Platform::UiRect> _screen, _panel;
    Platform::Ref<Platform::Label> _error;  // a line of the panel, empty if there is no error
    bool _isDone = false;
};

}  // namespace Velmora::Main
