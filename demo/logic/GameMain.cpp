// The stand-in game logic: what the app hands over to when its start is done.
#include "platform/scene/Module.h"
#include "world/city/CityStreamer.h"

namespace Velmora::Main {

class GameMain : public Platform::Component {
  public:
    void Start() override { Object()->Add<World::CityStreamer>(); }
};

}  // namespace Velmora::Main

extern "C" void VelmoraModule(Velmora::Platform::Module& module) {
    module.Name = "GameLogic";
    module.Version = "1.0.0";
    module.Add<Velmora::Main::GameMain>("Velmora.Main.GameMain");
}
