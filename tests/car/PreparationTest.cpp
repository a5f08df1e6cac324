// Tests that the game shows prepared things without waiting for the disk.
#include <filesystem>
#include <functional>
#include <latch>

#include "base/Futures.h"
#include "base/WorkerPool.h"
#include "car/building/CarCatalog.h"
#include "car/building/CarLook.h"
#include "car/tables/ItemTables.h"
#include "effects/cars/PortFire.h"
#include "effects/manager/FxManager.h"
#include "scenes/SlicedTexture.h"
#include "standins/files/CityFiles.h"
#include "standins/files/EffectTextures.h"
#include "standins/files/PeopleFiles.h"
#include "standins/files/SceneWriter.h"
#include "standins/phone/DiskFaults.h"
#include "tests/car/CarData.h"
#include "tests/support/RunUntil.h"
#include "world/city/CityStreamer.h"
#include "world/light/EnvPreset.h"
#include "world/light/PcLook.h"
#include "world/light/SkyDome.h"
#include "world/people/Person.h"

namespace Velmora::World {
namespace {

using namespace Platform;
using FxPcSys::FxManager;

// Returns whether a preparation has finished. RunUntil calls it in each frame.
using IsDone = std::function<bool()>;
// A std::function needs a callable that can be copied, but a future can only be moved. So the
// future lives behind a shared pointer, which the copies of the function share.
IsDone Done(std::future<void> work) {
    return [work = std::make_shared<std::future<void>>(std::move(work))] { return IsReady(*work); };
}
// The returned function owns the preparation. In the loop below it is a temporary that is gone
// before Show runs, so whatever Show needs must by then be kept outside the preparation.
IsDone Done(std::unique_ptr<CarBuilder::Prep> car) {
    return [car = std::shared_ptr(std::move(car))] { return car->Done(); };
}

// Writes the file of an effect that emits one particle every 10 ms.
void SaveSparks() {
    Testing::FxEmitter e;
    e.Interval = 10;
    e.Count = 1;
    // At 10 ms per emission, 1000 emissions take 10 s. The test shows the effect for only five
    // frames of 0.05 s, so it does not reach this limit.
    e.MaxEmits = 1000;
    e.SizeMin = {1, 1, 1};
    e.Texture = "bubble_source";
    const Testing::SceneNode sparks{.Class = "ReParticle",
                                    .Body = Testing::ParticleNode{.End = 5000, .Emitters = {e}}.Written()};
    const Testing::SceneNode root{.Class = "ReFx", .Body = Testing::EffectBody(60000), .Children = {sparks}};
    Files::Replace(GameData::Path("effect/sparks.0m"), root.Written().Bytes);
}

struct PreparationTest : Testing::CarTest {};

// Each thing is prepared, then frames run until that is done, and only then are reads recorded
// while it is shown. Recording earlier would also catch the reads of the preparation, which are
// allowed.
TEST_F(PreparationTest, ShowsPreparedThingsWithoutReadingTheDisk) {
    Demo::WriteCity(GameData::Root(), 0);
    Demo::WritePeople(GameData::Root());
    Demo::SaveCarTextures(GameData::Root());
    SaveSparks();
    const auto eye = SceneObject::Create("eye")->Add<Camera>();
    Camera::SetMain(eye);
    const auto place = SceneObject::Create("place");
    place->SetPosition({0, 0, 5});
    // A car with a decal, windows, wheels, a bumper, a lamp, a rear light and a plate.
    const CarLook look = CarLook().With(std::array{31u, 102u, 20u, 104u, 107u, 112u, 113u});

    // Prepare starts the work when the loop reaches the entry, and returns the function that tells
    // when it has ended. Show returns whether the thing is really there, because showing nothing
    // would need no reads either. The entries run in this order in one process, so what an earlier
    // one left in memory can serve a later one.
    const struct {
        const char* Name;
        std::function<IsDone()> Prepare;
        std::function<bool()> Show;
    } things[] = {
        {"traffic", [] { return Done(CarBuilder::PrepareAi(9, 5, 5)); },  // Wheel 5 has no image.
         [] { return CarBuilder::BuildAi(9, {}, {}, {}, 1, 5, 5).has_value(); }},
        {"coarse car", [] { return Done(CarBuilder::Prepare("roadster", 2, {}, 0)); },
         [] { return bool(CarBuilder::Build("roadster", {}, {}, 2).Root); }},
        {"car", [&] { return Done(look.Prepare("sedan", 0, true)); },
         [&] { return bool(look.Build("sedan", 0, true).Root); }},
        {"copied car", [] { return Done(CarBuilder::Prepare("roadster", 0, {}, 0)); },
         [] { return bool(CarCatalog::Clone("roadster", Colour::White(), {})); }},
        {"blue flames", [] { return Done(Drive::PortFire::Prepare(5)); },
         [] { return Drive::PortFire::Attach({})->SetBoostType(5), true; }},
        {"flames", [] { return Done(Drive::PortFire::Prepare(0)); },
         [] { return bool(Drive::PortFire::Attach({})); }},
        {"first sky", [] { return Done(EnvPreset::Prepare("night_kr", "kr")); },
         [&] { return PcLook::Camera(eye), bool(eye->Object()->Get<SkyDome>()); }},
        {"evening", [] { return Done(EnvPreset::Prepare("sunset", "kr")); },
         [&] { return EnvPreset::Apply("sunset", "kr"), bool(eye->Object()->Get<SkyDome>()); }},
        {"tile", [] { return [] { return true; }; },  // The city prepares tiles itself.
         [] {
             // Unlike the other entries, this one starts to load while reads are already being
             // recorded.
             const auto city = SceneObject::Create("city")->Add<CityStreamer>();
             city->Radius = 0;
             city->LoadAround({10, 0, 10}, false);
             // If the tile is not loaded in time, && stops before the first child is asked for.
             // The result is stored because the objects are destroyed before the return.
             const bool hasRoadEnd = Testing::RunUntil([&] { return !city->Loading(); }, 0.01) &&
                                     city->Object()->Child(0)->Child("roadend roadend_dead glow");
             Destroy(city->Object());
             return hasRoadEnd;
         }},
        {"person", [] { return Done(Person::Prepare(1, {"walk"})); },
         [] { return Person::Make(1, {})->Play("walk", true); }},
        {"effect", [] { return Done(FxManager::Prepare("sparks")); },
         [&] {
             // After the five frames, the list must hold this effect and nothing from the earlier
             // entries.
             const auto sparks = FxManager::SpawnAnchored("sparks", place, {}, true, 0, 100);
             for (int i = 0; i < 5; ++i) Frame::Run(0.05);
             return sparks && FxManager::I()->Live().size() == 1;
         }},
    };
    for (const auto& thing : things) {
        EXPECT_TRUE(Testing::RunUntil(thing.Prepare(), 0.01)) << thing.Name;
        // The recorder keeps a pointer to this local vector, so recording must be switched off
        // before the vector goes out of scope.
        std::vector<std::string> read;
        Demo::DiskFaults::RecordReads(&read);
        EXPECT_TRUE(thing.Show()) << thing.Name;
        Demo::DiskFaults::RecordReads(nullptr);
        for (const std::string& path : read)
            EXPECT_FALSE(path.starts_with(GameData::Root())) << thing.Name << ": " << path;
    }
}

// A player enters a place with many others, whose cars are prepared at once and then built one by one. Some
// have the same model, but other wheels.
TEST_F(PreparationTest, BuildsManyPreparedCarsWithoutReadingTheDisk) {
    // 30 models with the wheels 0 and 6 make 60 cars.
    std::vector<std::pair<std::string, int>> cars;  // with their wheels
    for (int i = 0; i < 30; ++i) {
        const std::string car = "guest" + std::to_string(i);
        PutModel(car);
        cars.insert(cars.end(), {{car, 0}, {car, 6}});
    }
    std::vector<std::unique_ptr<CarBuilder::Prep>> preparations;
    for (const auto& [car, wheel] : cars) preparations.push_back(CarBuilder::Prepare(car, 0, {}, wheel));
    EXPECT_TRUE(Testing::RunUntil(
        [&] {
            // A finished preparation is destroyed at once, long before its car is built. What it
            // has read must outlive it.
            std::erase_if(preparations, [](const auto& preparation) { return preparation->Done(); });
            return preparations.empty();
        },
        0.01));
    // The car that was prepared first, guest0 with wheel 0, is now built last. Its files must stay
    // in memory while the 59 others are built.
    std::ranges::reverse(cars);
    std::vector<std::string> read;
    Demo::DiskFaults::RecordReads(&read);
    for (const auto& [car, wheel] : cars) Destroy(CarBuilder::Build(car, {}, {}, 0, {}, {}, wheel).Root);
    Demo::DiskFaults::RecordReads(nullptr);
    // The paths that remain are compared with an empty list, so that a failure prints them.
    std::erase_if(read, [](const std::string& path) { return !path.starts_with(GameData::Root()); });
    EXPECT_EQ(read, std::vector<std::string>());
}

// Gives workers of the shared pool a task that lasts until End is called.
class BusyWorkers {
  public:
    // The tasks use the object only to count down, so it must exist until all of them have
    // started. They wait on their own copies of the shared future. If the object is destroyed
    // without End, its promise is broken, which ends the waiting too.
    explicit BusyWorkers(int count) : _started(count) {
        for (int i = 0; i < count; ++i)
            WorkerPool::Shared().Run([this, ended = _ended] {
                _started.count_down();
                ended.wait();
            });
    }
    // Returns when all tasks are running, not merely queued. It would block for good if the pool
    // had too few free workers for them.
    void WaitUntilStarted() { _started.wait(); }
    // May be called only once, since a promise throws when it gets a second value.
    void End() { _end.set_value(); }

  private:
    std::latch _started;
    std::promise<void> _end;
    // Must be declared after _end, because members are initialised in the order of their
    // declaration.
    const std::shared_future<void> _ended = _end.get_future();
};

TEST_F(PreparationTest, IsDoneWhenEverythingHasBeenRead) {
    Destroy(CarBuilder::Build("sedan", {}, {}, 0).Root);  // Now the images are in memory, but not the models.
    // In a pool of 4 threads, these are 3 tasks and 1 task. Together they block all workers, and
    // one worker can be released on its own.
    BusyWorkers allButOne(WorkerPool::Shared().ThreadCount() - 1), one(1);
    allButOne.WaitUntilStarted();
    one.WaitUntilStarted();
    const auto preparation = CarBuilder::Prepare("sedan", 0, {}, 0);
    // This waits in the queue behind the first task of the preparation, but ahead of the tasks
    // which that one adds.
    BusyWorkers oneAgain(1);
    // If Done waited, the test would hang here, because the workers are only released further
    // down.
    EXPECT_FALSE(preparation->Done());  // and does not wait for the workers
    // A single worker finds out which models are needed. Then it is busy again, so nobody reads them.
    one.End();
    oneAgain.WaitUntilStarted();
    EXPECT_FALSE(preparation->Done());
    allButOne.End();
    oneAgain.End();
    EXPECT_TRUE(Testing::RunUntil([&] { return preparation->Done(); }, 0.01));

    // Here promises take the place of the workers, for both lists of images in turn. Models is set
    // before Done is asked again, so a finished image alone must not be enough.
    for (const auto images : {&CarBuilder::Prep::Decodes, &CarBuilder::Prep::Loads}) {
        CarBuilder::Prep other;
        std::promise<void> image, models;
        (other.*images).emplace_back(image.get_future(), "plates/gold.png");
        EXPECT_FALSE(other.Done());
        image.set_value();
        other.Models = models.get_future();
        EXPECT_FALSE(other.Done());
        models.set_value();
        EXPECT_TRUE(other.Done());
        EXPECT_TRUE(CarBuilder::PngCache().contains("plates/gold.png"));
    }
}

TEST_F(PreparationTest, DropsTheModelsOfAnAbandonedPreparation) {
    auto abandoned = CarBuilder::Prepare("roadster", 0, {}, 0);
    const auto built = CarBuilder::Prepare("roadster", 0, {}, 0);
    EXPECT_TRUE(Testing::RunUntil([&] { return built->Done(); }, 0.01));
    // The weak pointer watches the model without keeping it alive. `built` exists until the end of
    // the test, so it must have let go of the model by itself. The reset below then removes the
    // other preparation that could hold it.
    const std::weak_ptr<const KqModel> body = CarBuilder::Model("cars/roadster/body_0.0m");
    Destroy(CarBuilder::Build("roadster", {}, {}, 0).Root);
    abandoned.reset();
    EXPECT_TRUE(Testing::RunUntil([&] { return body.expired(); }, 0.01));
}

TEST_F(PreparationTest, BuildsACompleteCarAfterTheDiskFailedForAMoment) {
    Put("cars/unread/list.xml", "<part id='0' name='a' mesh='b' tex='c'/>");
    Put("etc/env/unread.xml", "<Skydome>day</Skydome><FogRange>1 2</FogRange>");
    // The number is so large that reads keep failing until FailReads(0).
    Demo::DiskFaults::FailReads(1 << 30);
    const auto preparation = CarBuilder::Prepare("roadster", 0, {}, 0);
    // A preparation must also end when its reads fail, or the game would wait for it forever.
    EXPECT_TRUE(Testing::RunUntil([&] { return preparation->Done(); }, 0.01));
    EXPECT_FALSE(CarBuilder::DefaultPart("cars/unread", 0));
    EXPECT_NO_THROW(EnvPreset::Apply("unread", "kr"));
    Demo::DiskFaults::FailReads(0);
    // The failure must not be remembered as "this car has no such part", so the question is
    // repeated until a later attempt succeeds.
    EXPECT_TRUE(Testing::RunUntil([] { return CarBuilder::DefaultPart("cars/unread", 0).has_value(); }));
    const auto car = CarBuilder::Build("roadster", {}, {}, 0);
    EXPECT_TRUE(car.Root->Child("rearlight"));
    EXPECT_EQ(car.Wheels.size(), 4u);
    EXPECT_FALSE(CarInfo::Of("roadster").DefaultPaints.empty());
}

TEST_F(PreparationTest, DoesWithoutThePartsOfACarWhoseFolderCannotBeListed) {
    const std::string folder = GameData::Path("cars/damaged");
    std::filesystem::create_directory(folder);
    // The folder is empty anyway, so only the log line tells a failed listing from a successful
    // one. The test needs an ordinary user, because root may list the folder regardless of its
    // permissions.
    std::filesystem::permissions(folder, std::filesystem::perms::none);
    EXPECT_TRUE(CarBuilder::PartDirs("cars/damaged").empty());
    EXPECT_EQ(Logged.Count("cars/damaged: cannot list"), 1);
    std::filesystem::permissions(folder, std::filesystem::perms::owner_all);
}

TEST_F(PreparationTest, ReadsTablesAgainThatTheDiskCouldNotReadAtFirst) {
    const Colour paint{0.1f, 0.2f, 0.3f, 1};  // which no other test in this process uses
    const struct {
        const char* Name;
        std::function<bool()> IsThere;
    } things[] = {
        {"paint", [] { return CarInfo::PaintById(1).has_value(); }},
        {"item", [] { return ItemTables::Find(10) != nullptr; }},
        {"effects", [] { return !ItemTables::AllEffects().Sets.empty(); }},
        {"legends", [] { return !ItemTables::LegendEffectSets().empty(); }},
        {"catalogue", [] { return CarCatalog::ById(7) != nullptr; }},
        {"copy", [&] { return bool(CarCatalog::Clone("roadster", paint, {})); }},
        {"slices", [] { return SlicedTexture::Load("sheet").Depth == 8; }},
    };
    Demo::SaveTexture(GameData::Root(), "sheet", 8, [](float, float) { return Colour(); });
    Put("effect/sheet.vol", "8");
    GameData::FetchPng("effect/sheet.png");  // The disk will only fail to read the other file.
    Demo::DiskFaults::FailReads(1 << 30);
    for (const auto& thing : things)
        thing.IsThere();  // Usually false, but another test may have read the table.
    EXPECT_FALSE(CarCatalog::Clone("roadster", paint, {}));
    EXPECT_EQ(Logged.Count("car roadster: "), 1);  // The second call did not try again so soon.
    Demo::DiskFaults::FailReads(0);
    // An entry that had stored its empty result for good would fail here.
    for (const auto& thing : things) EXPECT_TRUE(Testing::RunUntil(thing.IsThere, 0.01)) << thing.Name;
}

}  // namespace
}  // namespace Velmora::World
