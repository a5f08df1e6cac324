// The app's own code on a phone, next to the client's library: begins as the README says, loads a game logic,
// and looks whether both mean the same by what headers define.
#include "ReadmePhone.h"

#include <cstdio>

#include "base/Errors.h"
#include "base/Files.h"
#include "boot/screens/GateScreen.h"
#include "net/codec/PacketRegistry.h"
#include "net/messages/FieldEntry.h"
#include "platform/assets/Resources.h"
#include "platform/scene/Module.h"
#include "tests/support/RunUntil.h"

using namespace Velmora;

static int Fail(const char* why) {
    std::fprintf(stderr, "%s\n", why);
    return 1;
}

extern "C" int TestApp(const char* gameLogic, const char* dataFolder) try {
    Resources::Put("config", "-nointro -nobootmusic -online 127.0.0.1");
    try {
        RunApp(dataFolder);
        return Fail("there is a display");
    } catch (const NotSupportedException&) {
        // Frames run without a window, too. The start stops at a box, since no server answers.
    }
    if (!Testing::RunUntil(UI::GateScreen::IsShown)) return Fail("the app does not start");

    Core::Packets::PacketRegistry::IdOf<Protocol::GameServer::PcTimeSync_GS>();
    const Module& module = Module::Load(Files::ReadAll(gameLogic));
    const auto object = SceneObject::Create("game");
    try {
        (*module.Find("GameMain"))(*object);
        Frame::Run(0.1);
    } catch (const IoException& error) {
        // By its type, out of the module, with what the app had set.
        if (error.what() != App::DataFolder) return Fail(error.what());
        App::End();
        return 0;
    }
    return Fail("the game logic threw nothing");
} catch (const std::exception& error) {
    return Fail(error.what());
}
