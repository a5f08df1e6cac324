// Tests the client as the library that a phone uses. This is the app's part: it starts the client as the
// README shows, and loads a game logic. The test fails if the two do not share the variables and types that
// are defined in headers.
#include "ReadmePhone.h"

#include <cstdio>
#include <thread>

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
    // Android's native app provides the packaged files on another thread than the one that calls RunApp.
    std::thread([] { Resources::Put("config", "-nointro -nobootmusic -online 127.0.0.1"); }).join();
    try {
        RunApp(dataFolder);
        return Fail("there is a display");
    } catch (const NotSupportedException&) {
        // There is no display, but frames run without a window, too. No server responds, so the start ends
        // with a message.
    }
    if (!Testing::RunUntil(UI::GateScreen::IsShown)) return Fail("the app does not start");

    Core::Packets::PacketRegistry::IdOf<Protocol::GameServer::PcTimeSync_GS>();
    const Module& module = Module::Load(Files::ReadAll(gameLogic));
    const auto object = SceneObject::Create("game");
    try {
        (*module.Find("GameMain"))(*object);
        Frame::Run(0.1);
    } catch (const IoException& error) {
        // The module threw this exception, with the folder that the app has set.
        if (error.what() != App::DataFolder) return Fail(error.what());
        App::End();
        return 0;
    }
    return Fail("the game logic threw nothing");
} catch (const std::exception& error) {
    return Fail(error.what());
}
