// Flies through a made-up city that streams in around the camera: in a window, or as a picture in the PNG
// file that is named.
#include <cmath>
#include <cstdio>
#include <exception>
#include <string>
#include <thread>

#include "base/WorkerPool.h"
#include "city/CityFiles.h"
#include "data/GameData.h"
#include "platform/Frame.h"
#include "platform/Time.h"
#include "platform/Window.h"
#include "platform/gles/GlContext.h"
#include "platform/gles/GlDrawing.h"
#include "tests/support/TempFolder.h"
#include "world/CityStreamer.h"
#include "world/PcLook.h"

using namespace Velmora;
using namespace Velmora::Platform;
using World::GameData;

namespace {

constexpr PixelSize size{1280, 720};

// Along the road to the north, a little above the cars.
class Flight : public Component {
  public:
    static constexpr float Speed = 25;  // metres a second
    void Update() override {
        const auto along = static_cast<float>(std::fmod(Time::Now() * Speed, 1000));
        Object()->SetPosition(GameData::ToEngine(259, along - 500, 5));
        Object()->SetRotation(Quat::LookRotation({0.06f, -0.05f, 1}));
    }
};

Ref<World::CityStreamer> BuildCity() {
    World::PcLook::Apply();
    const auto camera = SceneObject::Create("camera")->Add<Camera>();
    Camera::SetMain(camera);
    World::PcLook::Camera(camera);
    camera->Object()->Add<Flight>();
    const auto city = SceneObject::Create("city")->Add<World::CityStreamer>();
    city->SwitchArea("kr", GameData::ToEngine(248, -500, 0));
    city->Target = camera->Object();
    return city;
}

void Draw(const std::string& path) {
    const GlContext context;
    Screen::Set(size);
    Drawing::Set(std::make_unique<GlDrawing>());
    const auto city = BuildCity();
    do {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        Frame::Run(0.01);
    } while (city->Loading());
    Screen::Capture(path);
    Frame::Run(0.01);
    Drawing::Set(std::make_unique<Drawing>());
}

}  // namespace

int main(int count, char** words) try {
    const Testing::TempFolder folder;
    Demo::WriteCity(folder.Path, 2);
    GameData::SetRoot(folder.Path);
    if (count > 1) {
        Draw(words[1]);
    } else {
        Window window("City", size);
        BuildCity();
        window.Run();
    }
    WorkerPool::Shared().Stop();
    return 0;
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\nTo get a picture instead, name a file: city picture.png\n", error.what());
    return 1;
}
