// The game logic of this test. It only includes headers of the client, and is not linked to its library.
#include "base/Errors.h"
#include "net/codec/PacketRegistry.h"
#include "net/messages/FieldEntry.h"
#include "platform/device/App.h"
#include "platform/scene/Module.h"

namespace {

class GameMain : public Velmora::Platform::Component {
  public:
    GameMain() {
        // Throws another exception if the registry or the message class is not the same as in the app.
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
