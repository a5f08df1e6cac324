// Flies through a made-up city that streams in around the camera: in a window, or as a picture in the PNG
// file that is named.
#include <cstdio>
#include <exception>
#include <string>

#include "base/WorkerPool.h"
#include "data/GameData.h"
#include "demo/city/Drive.h"
#include "platform/Frame.h"
#include "platform/Window.h"
#include "platform/drawing/gles/GlContext.h"
#include "platform/drawing/gles/GlDrawing.h"
#include "standins/files/CityFiles.h"
#include "standins/files/TempFolder.h"
#include "world/city/CityStreamer.h"
#include "world/light/PcLook.h"

using namespace Velmora;
using namespace Velmora::Platform;
using World::GameData;

namespace {

constexpr PixelSize size{1280, 720};

// Behind the car, as far as its own turns allow.
class Chase : public Component {
  public:
    explicit Chase(const Ref<SceneObject>& car) : _car(car) {}
    void LateUpdate() override {
        Object()->SetPosition(_car->PointToWorld({1.4f, 1.8f, -7}));
        Object()->SetRotation(Quat::LookRotation(_car->PointToWorld({0.3f, 1, 4}) - Object()->Position()));
    }

  private:
    Ref<SceneObject> _car;
};

Ref<World::CityStreamer> BuildCity() {
    World::PcLook::Apply();
    const auto camera = SceneObject::Create("camera")->Add<Camera>();
    Camera::SetMain(camera);
    World::PcLook::Camera(camera);
    const auto city = SceneObject::Create("city")->Add<World::CityStreamer>();
    city->Object()->Add<Demo::Drive>(city);
    city->SwitchArea("kr", GameData::ToEngine(Demo::Drive::Start));
    city->Target = SceneObject::Find("car");
    camera->Object()->Add<Chase>(city->Target);
    return city;
}

// After a few seconds of driving, of which nobody draws the frames.
void Draw(const std::string& path) {
    constexpr int frames = 600;
    Screen::Set(size);
    const auto city = BuildCity();
    for (int i = 0; i < frames || city->Loading(); ++i) Frame::Run(0.02);
    std::printf("%.0f km/h\n", city->Object()->Get<Demo::Drive>()->Speed() * 3.6f);
    const GlContext context;
    Drawing::Set(std::make_unique<GlDrawing>());
    Screen::Capture(path);
    Frame::Run(0.02);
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
