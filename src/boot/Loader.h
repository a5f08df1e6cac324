// Starts the game: waits for the start check, updates the game data, then loads the game logic and adds its
// main component to the scene. This is the first component that runs. It belongs to an object of the boot
// scene, which is loaded again after the first download of the game data.
#pragma once

#include <optional>

#include "data/delivery/DataStart.h"
#include "platform/scene/Module.h"
#include "platform/scene/SceneObject.h"

namespace Velmora::Boot {

class Loader : public Platform::Component {
  public:
    void Start() override;
    // Quits the app if the player presses the back button or the Escape key before the game has started. Apps
    // on iPhones do not close themselves.
    void Update() override;

    // Takes the next step of the start: shows a box of the start check, downloads or patches the game data,
    // or starts the game. Called when the tiles of the intro begin to flip, and again when the start check or
    // DataStart has ended, or when the box of a recommended update was closed.
    void ContinueStart();
    // Loads the game logic and hands over to it. If there is none that runs, the loading screen stays. If the
    // boot scene is loaded again, this loads a new copy of the game logic, with its own static objects; the
    // old copy stays in memory. A game logic that is linked into the app exists only once.
    void StartGame();
    // Returns the downloaded game code, or the app's own if there is none or it does not run. Throws if that
    // is missing, too.
    static const Platform::Module& LoadGame();

  private:
    // Calls `next` when the start check is done.
    Platform::Coroutine WaitForCheck(void (Loader::*next)());
    // Calls ContinueStart when DataStart has ended. Until then, shows the loading screen.
    Platform::Coroutine WaitForData();
    // Makes a callback that calls `next`, or does nothing if this component has been destroyed by then.
    std::function<void()> CallIfAlive(void (Loader::*next)());

    std::optional<World::DataStart> _data;  // set by Start
};

}  // namespace Velmora::Boot
