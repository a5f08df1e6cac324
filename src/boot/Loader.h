// The first thing that runs: checks what may run, brings the game data up to date, loads the game logic and
// hands over to it. It sits on an object of the boot scene, which may be loaded again.
#pragma once

#include "platform/scene/Module.h"
#include "platform/scene/SceneObject.h"

namespace Velmora::Boot {

class Loader : public Platform::Component {
  public:
    void Start() override;

    // After the intro, and after whatever has held the start.
    void ContinueStart();
    // Once the game data is there. Each start of the boot scene loads the game logic anew, with static
    // objects of its own; the old copy stays in memory. Without game logic that runs, the loading screen
    // stays.
    void StartGame();
    // Throws when there is no game logic that runs.
    static const Platform::Module& LoadGame();

  private:
    Platform::Coroutine WaitForCheck(void (Loader::*next)());
    // For callbacks that may come when the boot scene is gone.
    std::function<void()> CallIfAlive(void (Loader::*next)());
};

}  // namespace Velmora::Boot
