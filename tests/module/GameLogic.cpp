// A game logic with a single component, which the tests load as a module.
#include <cstdlib>

#include "platform/scene/Module.h"

namespace {

class GameMain : public Velmora::Platform::Component {
  public:
    void Start() override { Object()->Name = "started by the module"; }
};

}  // namespace

extern "C" void VelmoraModule(Velmora::Platform::Module& module) {
    module.Name = "GameLogic";
    module.Version = "1.0.0";
    if (!std::getenv("TEST_MODULE_IS_EMPTY")) module.Add<GameMain>("Velmora.Main.GameMain");
}
