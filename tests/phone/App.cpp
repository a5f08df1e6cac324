// The app's own code on a phone, next to the client's library: loads a game logic, and looks whether both
// mean the same by what headers define.
#include <cstdio>

#include "base/Errors.h"
#include "base/Files.h"
#include "net/codec/PacketRegistry.h"
#include "net/messages/FieldEntry.h"
#include "platform/Frame.h"
#include "platform/device/App.h"
#include "platform/scene/Module.h"

using namespace Velmora;
using namespace Velmora::Platform;

extern "C" int RunApp(const char* gameLogic) try {
    App::DataFolder = "/the/data/folder";
    Core::Packets::PacketRegistry::IdOf<Protocol::GameServer::PcTimeSync_GS>();
    const Module& module = Module::Load(Files::ReadAll(gameLogic));
    const auto object = SceneObject::Create("game");
    try {
        (*module.Find("GameMain"))(*object);
        Frame::Run(0.1);
        std::fprintf(stderr, "the game logic threw nothing\n");
    } catch (const IoException& error) {
        // By its type, out of the module, with what the app had set.
        if (error.what() == App::DataFolder) return 0;
        std::fprintf(stderr, "thrown: %s\n", error.what());
    }
    return 1;
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}
