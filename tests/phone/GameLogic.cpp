// A game logic that knows the client by its headers alone.
#include "base/Errors.h"
#include "net/codec/PacketRegistry.h"
#include "net/messages/FieldEntry.h"
#include "platform/device/App.h"
#include "platform/scene/Module.h"

namespace {

class GameMain : public Velmora::Platform::Component {
  public:
    GameMain() {
        // Fails where the class is not the one that the app has registered.
        Velmora::Core::Packets::PacketRegistry::IdOf<Velmora::Protocol::GameServer::PcTimeSync_GS>();
        throw Velmora::IoException(Velmora::Platform::App::DataFolder);
    }
};

}  // namespace

extern "C" void VelmoraModule(Velmora::Platform::Module& module) {
    module.Name = "GameLogic";
    module.Version = "1.0.0";
    module.Add<GameMain>("GameMain");
}
