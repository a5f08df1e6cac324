// Shows the made-up car with two looks, on turntables, and a baked traffic car behind them.
#include <thread>

#include "car/building/CarLook.h"
#include "car/building/CarParts.h"
#include "car/tables/CarFlags.h"
#include "car/traffic/AiBakedCars.h"
#include "demo/Show.h"
#include "platform/core/Time.h"
#include "platform/drawing/Camera.h"
#include "platform/drawing/Quality.h"
#include "standins/files/MadeUpCars.h"
#include "standins/showcase/Shapes.h"
#include "world/light/PcLook.h"

namespace Velmora::Demo {

using namespace Platform;
using namespace World;

namespace {

class Turntable : public Component {
  public:
    float DegreesPerSecond = 12;
    void Update() override {
        // Scaling by the frame time makes the speed independent of the frame rate. At 12 degrees
        // per second, a full turn takes 30 seconds.
        Object()->Rotate(Quat::AngleAxis(DegreesPerSecond * Time::Delta(), Vec3::Up()));
    }
};

// Opens and closes all doors of its car, one after the other.
class DoorOpener : public Component {
  public:
    void Start() override {
        // The loop has no end. One pass over n doors takes n / 2 + 2 seconds, and the next pass
        // moves them the other way in the same order.
        RunCoroutine([this]() -> Coroutine {
            const auto parts = CarParts::Of(Object());
            for (bool open = true;; open = !open) {
                for (int i = 0; i < parts->Count(); ++i) {
                    parts->SetDoor(i, open);
                    co_await Seconds(0.5);
                }
                co_await Seconds(2);
            }
        });
    }
};

// Returns the root object, so that the caller can add more components. The turntable continues
// from the given angle.
Ref<SceneObject> AddCar(const CarLook& look, const Vec3& position, float degrees) {
    const auto car = look.Build("roadster", 0, true).Root;
    car->SetLocalPosition(position);
    car->SetLocalRotation(Quat::AngleAxis(degrees, Vec3::Up()));
    car->Add<Turntable>();
    return car;
}

void AddBakedCar(const Vec3& position, float degrees) {
    // The row with this number must exist, because the pointer is used without a check.
    const AiBakedCars::Row& row = *AiBakedCars::RowOf(7);
    while (!AiBakedCars::Ready(row))
        std::this_thread::yield();  // A game would call Ready once a frame instead.
    const auto model = AiBakedCars::Make(row);
    const auto car = SceneObject::Create("traffic");
    car->SetLocalPosition(position);
    car->SetLocalRotation(Quat::AngleAxis(degrees, Vec3::Up()));
    car->Add<MeshRenderer>(model->NearBody, model->Body);
    // The glass has its own mesh and material, hence a second renderer. As a child of the car, it
    // takes over the car's position and rotation.
    SceneObject::Create("glass", car)->Add<MeshRenderer>(model->NearGlass, model->Glass);
}

}  // namespace

static void BuildScene(const std::string& folder) {
    // The files must be written before the root points to them and before anything below looks up
    // a car, paint or material.
    WriteCars(folder);
    WriteBakedTraffic(folder);
    GameData::SetRoot(folder);
    CarFlags::Current().SyncAtlas = true;
    PcLook::Apply();
    const auto eye = SceneObject::Create("eye")->Add<Camera>();
    PcLook::Camera(eye);
    // These settings follow PcLook::Apply, so they win over whatever it has set.
    Quality::Samples = 4;
    Quality::HasShadows = true;
    Sun::OfScene->Shadows = ShadowKind::Soft;
    eye->Object()->SetLocalPosition({0, 2, -5.6f});
    // Tilted down by 15 degrees from a height of 2, the middle of the view meets the floor about
    // 7.5 ahead, at z = 1.9. That is between the two cars at z = 0 and the traffic car at z = 5.
    eye->Object()->SetLocalRotation(Quat::AngleAxis(15, Vec3::Right()));
    const auto floor = CopyMaterial("Materials/Standard");
    floor->Set("_Color", Colour{0.5f, 0.51f, 0.53f, 1});
    floor->Set("_Glossiness", 0.3f);
    AddMesh("floor", {}, {},
            MakeSurface("floor", 1, 1,
                        [](float u, float v) {
                            // Centres the floor on the origin: u = 0 gives x = -50, and u = 1
                            // gives x = 50.
                            return Vec3{u - 0.5f, 0, v - 0.5f} * 100;
                        }),
            floor);

    CarLook look;
    look.Paint2 = CarInfo::PaintById(2);
    look.Paint3 = CarInfo::PaintById(3);
    look.DecalIds = {5};
    look.Parts["lamp"] = 4;
    look.Wheel = 6;
    AddCar(look, {-2, 0, 0}, 0);

    // The same look is changed for the second car, so Paint2 and Paint3 carry over. Whatever the
    // second car should not share has to be reset here.
    look.Paint = CarInfo::PaintById(3);
    look.DecalIds = {};
    look.Parts.clear();
    look.Wheel = 0;
    AddCar(look, {2, 0, 0}, 180)->Add<DoorOpener>();
    AddBakedCar({0.2f, 0, 5}, 30);
}

}  // namespace Velmora::Demo

int main(int count, char** words) {
    // By these moments, the turntables have turned by about 0, 36 and 180 degrees. IsReady keeps
    // its default, so the image does not wait for files.
    return Velmora::Demo::Show(
        count, words,
        {.Title = "Cars",
         .About = "A made-up car with two looks, one of which opens its doors, and a baked traffic car.",
         .Build = Velmora::Demo::BuildScene,
         .Moments = {0, 3, 15}});
}
