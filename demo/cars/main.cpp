// Builds the made-up car in two looks and draws both into a PNG file.
#include <cstdio>
#include <exception>
#include <thread>

#include "base/WorkerPool.h"
#include "car/CarLook.h"
#include "car/CarParts.h"
#include "cars/MadeUpCars.h"
#include "platform/Camera.h"
#include "platform/Frame.h"
#include "platform/Screen.h"
#include "platform/gles/GlContext.h"
#include "platform/gles/GlDrawing.h"
#include "tests/support/TempFolder.h"
#include "world/PcLook.h"

using namespace Velmora;
using namespace Velmora::Platform;
using namespace Velmora::World;

namespace {

// Returns the root object, through which BuildScene reaches the doors of the second car.
Ref<SceneObject> Show(const CarLook& look, const Vec3& at, float degrees) {
    const auto car = look.Build("roadster", 0, true).Root;
    car->SetLocalPosition(at);
    car->SetLocalRotation(Quat::AngleAxis(degrees, Vec3::Up()));
    return car;
}

// Needs the root of the game data, the screen and the drawing to be set already.
void BuildScene() {
    PcLook::Apply();
    const auto eye = SceneObject::Create("eye")->Add<Camera>();
    eye->ClearColour = {0.55f, 0.63f, 0.7f, 1};
    eye->Object()->SetLocalPosition({0, 2.1f, -4.8f});
    eye->Object()->SetLocalRotation(Quat::AngleAxis(20, Vec3::Right()));

    CarLook look;
    look.Paint2 = CarInfo::PaintById(2);
    look.Paint3 = CarInfo::PaintById(3);
    look.DecalIds = {5};
    look.Parts["lamp"] = 4;
    Show(look, {-2, 0, 0}, 215);

    // Paint2 and Paint3 stay as they were for the first car; only the paint, the decals and the
    // parts differ.
    look.Paint = CarInfo::PaintById(3);
    look.DecalIds = {};
    look.Parts.clear();
    const auto parts = CarParts::Of(Show(look, {2, 0, 0}, 35));
    for (int i = 0; i < parts->Count(); ++i) parts->SetDoor(i, true, false);
}

}  // namespace

int main(int count, char** words) try {
    // Exactly one argument is accepted. Exit code 2 means wrong usage, and 1 means that an
    // exception ended the program.
    if (count != 2) {
        std::fprintf(stderr, "usage: cars picture.png\n");
        return 2;
    }
    // Declared before the context, so the folder is deleted after the context is gone, when main
    // ends.
    const Testing::TempFolder data;
    Demo::WriteCars(data.Path);
    GameData::SetRoot(data.Path);
    const GlContext context;
    Screen::Set({1280, 720});
    Drawing::Set(std::make_unique<GlDrawing>());
    BuildScene();
    // Until the paint is dry and the doors are open.
    for (int i = 0; i < 30; ++i) {
        // The 30 frames are 3 seconds for the scene but can pass in about 0.3 real seconds. The
        // pause gives worker threads real time to finish their work.
        Frame::Run(0.1);
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    Screen::Capture(words[1]);
    // These frames run while the GL drawing is still in place, so a capture that completes during
    // a later frame can do so.
    for (int i = 0; i < 2; ++i) Frame::Run(0.1);
    // Removes the GL drawing while its context still exists.
    Drawing::Set(std::make_unique<Drawing>());
    // Stops the workers before the context and the folder are destroyed.
    WorkerPool::Shared().Stop();
    return 0;
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}
