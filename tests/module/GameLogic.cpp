// A game logic for the tests that load modules. It registers one component, or none if the environment
// variable TEST_MODULE_IS_EMPTY is set. With TEST_MODULE_LEAVES_SCENE, the component immediately replaces its
// object by another one.
#include <cstdlib>

#include "platform/scene/Module.h"

namespace {

class GameMain : public Velmora::Platform::Component {
  public:
    void OnEnabled() override {
        if (!std::getenv("TEST_MODULE_LEAVES_SCENE")) return;
        Velmora::Platform::SceneObject::Create("started by the module");
        Destroy(Object());
    }
    void Start() override { Object()->Name = "started by the module"; }
};

}  // namespace

extern "C" void VelmoraModule(Velmora::Platform::Module& module) {
    module.Name = "GameLogic";
    module.Version = "1.0.0";
    if (!std::getenv("TEST_MODULE_IS_EMPTY")) module.Add<GameMain>("Velmora.Main.GameMain");
}
