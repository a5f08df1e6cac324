// Demonstrates the city: a car drives through a made-up city whose tiles are loaded around it, while the time
// of day changes.
#include "data/GameData.h"
#include "demo/Show.h"
#include "demo/city/SelfDrivingCar.h"
#include "platform/assets/Resources.h"
#include "standins/files/CityFiles.h"
#include "world/city/CityStreamer.h"
#include "world/light/EnvPreset.h"
#include "world/light/PcLook.h"

using namespace Velmora;
using namespace Velmora::Platform;
using World::GameData;

namespace {

// Keeps the camera behind the car.
class ChaseCamera : public Component {
  public:
    explicit ChaseCamera(const Ref<SceneObject>& car) : _car(car) {}
    void LateUpdate() override {
        // The offset is in the car's own axes: 1.4 to the side, 1.8 up and 7 behind, so the camera
        // swings round with the car in bends.
        Object()->SetPosition(_car->PointToWorld({1.4f, 1.8f, -7}));
        // Aims at a point 4 ahead of the car. The position has to be set first, because the
        // direction is measured from it.
        Object()->SetRotation(Quat::LookRotation(_car->PointToWorld({0.3f, 1, 4}) - Object()->Position()));
    }

  private:
    Ref<SceneObject> _car;
};

// Shows each phase of the day for 10 seconds.
class DayCycle : public Component {
  public:
    void Start() override { RunCoroutine(ShowAllPhases()); }

  private:
    static Coroutine ShowAllPhases() {
        // Has no end of its own: the phases go 1, 2, 3, 4 and then, as 4 % 4 + 1 is 1, start
        // again.
        for (int phase = 1;; phase = phase % 4 + 1) {
            World::EnvPreset::Apply(World::EnvPreset::ForPhase(phase), "kr");
            co_await Seconds(10);
        }
    }
};

Ref<World::CityStreamer> BuildCity() {
    World::PcLook::Apply();
    const auto camera = SceneObject::Create("camera")->Add<Camera>();
    Camera::SetMain(camera);
    World::PcLook::Camera(camera);
    const auto city = SceneObject::Create("city")->Add<World::CityStreamer>();
    city->Object()->Add<Demo::SelfDrivingCar>(city);
    city->SwitchArea("kr", GameData::ToEngine(Demo::SelfDrivingCar::Start));
    // The car is found by its name, so an object called "car" has to exist by now. The chase
    // camera keeps the reference that it gets here, so the target must be set before that camera
    // is added.
    city->Target = SceneObject::Find("car");
    camera->Object()->Add<ChaseCamera>(city->Target);
    camera->Object()->Add<DayCycle>();
    return city;
}

}  // namespace

int main(int count, char** words) {
    // Declared out here because two functions share it: build fills it and IsReady reads it, which
    // works only once build has run.
    Ref<World::CityStreamer> city;
    const auto build = [&](const std::string& folder) {
        Resources::Put("config", "-shadows");
        Demo::WriteCity(folder, 2);
        GameData::SetRoot(folder);
        city = BuildCity();
    };
    return Demo::Show(count, words,
                      {.Title = "City",
                       .About = "A drive through a made-up city that streams in around the car.",
                       .Build = build,
                       .Moments = {5, 15, 25, 35},
                       .IsReady = [&] { return !city->Loading(); }});
}
