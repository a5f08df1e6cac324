// Tests that build a made-up car from its files.
#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <future>
#include <latch>

#include "base/Errors.h"
#include "base/WorkerPool.h"
#include "car/building/CarBuilder.h"
#include "car/building/CarCatalog.h"
#include "car/building/CarParts.h"
#include "car/paint/CarCubes.h"
#include "effects/PortPoint.h"
#include "standins/files/ModelFile.h"
#include "standins/phone/DiskFaults.h"
#include "tests/car/CarData.h"
#include "tests/support/FreshProcess.h"
#include "tests/support/RunUntil.h"

namespace Velmora::World {
namespace {

using namespace Platform;

constexpr Colour red{1, 0, 0, 1}, white{1, 1, 1, 1};

// The helpers build the made-up roadster and look into the result. A car that a test builds stays
// in the scene until the test destroys its root.
struct CarBuildTest : Testing::CarTest {
    static CarBuilder::Built Build(int lod, bool points = false, const CarBuilder::PartIds& parts = {}) {
        // NextPoints is a static setting for the next build. It is written each time, also with
        // false, so that nothing left over from another build counts.
        CarBuilder::NextPoints = points;
        return CarBuilder::Build("roadster", red, white, lod, {}, parts);
    }
    static std::vector<std::string> Children(const Ref<SceneObject>& object) {
        std::vector<std::string> names;
        for (std::size_t i = 0; i < object->ChildCount(); ++i) names.push_back(object->Child(i)->Name);
        return names;
    }
    // Returns nothing after the renderer has copied the pixels, because then they are no longer in main
    // memory.
    static std::optional<Colour32> PixelOf(const Texture& atlas, int row, int column) {
        // Rows are counted as they are stored, which starts at the bottom of the image. Row 0 is
        // therefore the lowest one.
        const auto bytes = atlas.Level(0, 0);
        if (bytes.empty()) return {};
        const auto offset = static_cast<std::size_t>(4 * (row * atlas.Width() + column));
        return Colour32{bytes[offset], bytes[offset + 1], bytes[offset + 2], bytes[offset + 3]};
    }
    static Ref<MeshRenderer> RendererOf(const Ref<SceneObject>& object) {
        return object->Get<MeshRenderer>();
    }
};

using Names = std::vector<std::string>;

TEST_F(CarBuildTest, HasTheObjectsThatGameLogicsFindByName) {
    const auto plain = Build(0);
    EXPECT_EQ(Children(plain.Root), (Names{"body", "rearlight", "door0", "door1", "door2", "wheel0", "wheel1",
                                           "wheel2", "wheel3", "seat0"}));
    EXPECT_EQ(plain.WheelRadius, Demo::Roadster::WheelHeight);
    EXPECT_TRUE(plain.Far.empty());
    EXPECT_GT(plain.Bounds.Half.Z, plain.Bounds.Half.Y);  // longer than high, in engine space
    const auto wheel = plain.Wheels[0]->Child(0);
    const auto oppositeWheel = plain.Wheels[2]->Child(0);
    EXPECT_LT(plain.Wheels[0]->LocalPosition().X, 0);
    EXPECT_EQ(wheel->LocalRotation(), Quat());
    // The wheels of the other side use the same mesh, turned by half a turn, so their right points
    // to the left.
    EXPECT_NEAR((oppositeWheel->LocalRotation() * Vec3::Right()).X, -1, 0.001f);

    const auto full = Build(0, true, {{"lamp", 4}});
    const Names names = Children(full.Root);
    // The first nine children are the body, the light, three doors and four wheels, as in the
    // plain car. The comparison therefore starts at seat0, and what follows it comes from the
    // exhaust pipes, the lamp and the driver.
    EXPECT_EQ(Names(names.begin() + 9, names.end()),
              (Names{"seat0", "port0", "port1", "lampmount", "lamp0", "driver"}));
    const auto pipe = full.Root->Child("port0");
    EXPECT_EQ(pipe->Get<PortPoint>()->Scale, Demo::Roadster::PipeSize);
    // The product tells how far the pipe lies from the origin of the car in the direction in which
    // it points. A pipe that blew into the car would give a negative number.
    EXPECT_GT(Dot(pipe->Forward(), pipe->LocalPosition()), 2);  // points away from the car
    const auto driver = full.Root->Child("driver")->GetAll<MeshRenderer>();
    ASSERT_EQ(driver.size(), 1u);
    EXPECT_FALSE(driver[0]->CastsShadow);
    EXPECT_EQ(driver[0]->MainMaterial()->Get("_Glossiness").Float(), 0.1f);

    CarBuilder::AddDriver(plain, KqModel());  // The car has no seat.
    EXPECT_FALSE(plain.Root->Child("driver"));
    KqModel flatSeat;
    flatSeat.Mounts = {{CarBuilder::Seat, {}}};
    // One zero is enough to replace the whole scale: the driver gets 1, 1, 1 and not 2, 1, 2.
    flatSeat.MountScales = {{2, 0, 2}};
    CarBuilder::AddDriver(plain, flatSeat);
    EXPECT_EQ(plain.Root->Child("driver")->LocalScale(), Vec3::One());  // instead of an invisible driver
    Destroy(plain.Root);
    Destroy(full.Root);
}

TEST_F(CarBuildTest, GivesEachSubmeshItsMaterial) {
    const auto car = Build(0, false, {{"decal", 6}});
    const auto light = RendererOf(car.Root->Child("rearlight"));
    const auto body = RendererOf(car.Root->Child("body"));
    const auto door = RendererOf(car.Root->Child("door0")->Child("body"));
    ASSERT_EQ(light->Materials.size(), 2u);
    // Both submeshes share one material, so a change of the brake light reaches the whole lamp.
    EXPECT_EQ(light->Materials[0], light->Materials[1]);
    EXPECT_EQ(light->Materials[0]->Name, "BrakeLight");
    EXPECT_EQ(light->Materials[0]->MainTexture()->Width(), 128);
    EXPECT_EQ(door->Materials[0], body->Materials[0]);
    // Each submesh belongs either to the body or to the door, which moves.
    int doorSubmeshes = 0;
    // Body and door keep the same list of submeshes, and a submesh that belongs to the other one
    // has no indices. That is why one index, and one list of materials, fits both meshes.
    for (std::size_t i = 0; i < body->Shape->SubMeshes().size(); ++i) {
        const bool isInBody = body->Shape->SubMeshes()[i].IndexCount > 0;
        const bool isInDoor = door->Shape->SubMeshes()[i].IndexCount > 0;
        EXPECT_FALSE(isInBody && isInDoor);
        doorSubmeshes += isInDoor;
    }
    // Without this check, the loop would also pass if the door had no triangles at all.
    EXPECT_GT(doorSubmeshes, 0);

    // The paint is a plain colour until the atlas has been composed.
    const auto paint = body->Materials[0]->MainTexture().As<Texture2D>();
    // Build returns before the paint is composed. It hands out a texture of one pixel in the main
    // colour, and later the same object grows to 512, so the materials that hold it need no
    // change.
    EXPECT_EQ(paint->Width(), 1);
    EXPECT_EQ(paint->Pixels()[0], (Colour32{255, 0, 0, 255}));
    EXPECT_EQ(paint->UploadCount(), 1);
    EXPECT_TRUE(Testing::RunUntil([&] { return paint->Width() == 512; }, 0.01));
    // One upload was for the plain colour and one for the finished atlas. More would cost time in
    // the frames between.
    EXPECT_EQ(paint->UploadCount(), 2);
    constexpr Colour32 stripe{255, 255, 255, 178};
    EXPECT_EQ(PixelOf(*paint, Demo::Roadster::StripeRow, 0), stripe);

    // The phone takes away the graphics memory, and its storage is silent when the player returns.
    const auto wheel = car.Wheels[0]->GetAll<MeshRenderer>()[0]->MainMaterial()->MainTexture();
    for (const Asset<Texture>& texture : {Asset<Texture>(paint), wheel}) {
        const std::span<const std::uint8_t> drawn = texture->Level(0, 0);
        // The pixels are copied here, because the next step drops them from main memory and the
        // span would no longer show them.
        const ByteBuffer original(drawn.begin(), drawn.end());
        texture->OnPixelsCopied();
        EXPECT_FALSE(PixelOf(*texture, 0, 0));
        // From here on, nothing below the data folder can be read. Restore must manage with what
        // is still in memory, for the paint as well as for the wheel.
        Demo::DiskFaults::FailAllButChanges(GameData::Root(), 60'000);
        texture->Restore();
        EXPECT_TRUE(Testing::RunUntil([&] { return texture->Width() == 512; }, 0.01));
        Demo::DiskFaults::FailAllButChanges("", 0);
        EXPECT_TRUE(std::ranges::equal(texture->Level(0, 0), original)) << "an image or a colour is missing";
    }
    Destroy(car.Root);
}

TEST_F(CarBuildTest, KeepsThePlainColourIfThePaintCannotBeComposed) {
    const auto paint = Make<Texture2D>(1, 1);
    CarBuilder::ComposeLater("bus", paint, []() -> Pixels { throw InvalidOperationException("no memory"); });
    // The log line is the sign that the failure has been dealt with. Looking at the width earlier
    // would prove nothing, because it is 1 while the work is pending, too.
    EXPECT_TRUE(Testing::RunUntil([&] { return Logged.Count("build bus: atlas failed: no memory") == 1; }));
    EXPECT_EQ(paint->Width(), 1);
}

TEST_F(CarBuildTest, KeepsThePlainColourUntilTheDiskCanReadTheMask) {
    // No other test in this file builds this car, so its mask cannot have been read before.
    PutModel("late");
    Demo::DiskFaults::FailAllButChanges(GameData::Path("cars/late/late_base.png"), 60'000);
    // The preparation finishes although the mask cannot be read. The models are ready after it,
    // and just the mask is still to come.
    const auto preparation = CarBuilder::Prepare("late", 0, {}, 0);
    EXPECT_TRUE(Testing::RunUntil([&] { return preparation->Done(); }, 0.01));
    // Now the whole folder is silent for a short time. Build has to take its models from the
    // preparation, and the paint has to wait until the mask can be read.
    Demo::DiskFaults::FailAllButChanges(GameData::Root(), 500);
    const auto car = CarBuilder::Build("late", red, white, 0);
    const auto paint = RendererOf(car.Root->Child("body"))->Materials[0]->MainTexture();
    EXPECT_TRUE(Testing::RunUntil([&] { return paint->Width() == 512; }, 0.01));
    Demo::DiskFaults::FailAllButChanges("", 0);
    constexpr Colour32 stripe{255, 255, 255, 178};
    EXPECT_EQ(PixelOf(*paint, Demo::Roadster::StripeRow, 0), stripe);
    Destroy(car.Root);
}

// Not every program calls App::End.
TEST(CarPaint, DoesNotKeepAProgramAliveThatEndsWhileTheDiskIsSilent) {
    Testing::InFreshProcess([] {
        const Testing::TempFolder data;
        GameData::SetRoot(data.Path);
        Demo::DiskFaults::FailAllButChanges(data.Path, 60'000);
        std::promise<void> hasStarted;
        CarBuilder::ComposeLater("taxi", Make<Texture2D>(1, 1), [&hasStarted] {
            // This tells the main thread that the work has begun. The read after it then hangs on
            // the silent disk while the program ends.
            hasStarted.set_value();
            GameData::Bytes("mask");
            return Pixels();
        });
        hasStarted.get_future().wait();
        // If the exit waits for the hanging read, the signal ends the process after 20 seconds,
        // and the test fails instead of standing still.
        alarm(20);
        // The exit destroys static objects but no local ones, so hasStarted is still there for the
        // function that refers to it.
        std::exit(0);
    });
}

TEST_F(CarBuildTest, PaintsACarLaterIfTheDiskCouldNotReadItsMask) {
    // The atlas is composed inside Build, so the mask is needed at once and there is no later
    // frame that could wait for it.
    CarFlags::Current().SyncAtlas = true;
    PutModel("unread");
    Demo::DiskFaults::FailAllButChanges(GameData::Path("cars/unread/unread_base.png"), 60'000);
    const auto car = CarBuilder::Build("unread", red, white, 0);
    Demo::DiskFaults::FailAllButChanges("", 0);
    const auto paint = RendererOf(car.Root->Child("body"))->Materials[0]->MainTexture();
    constexpr Colour32 unpainted{0, 0, 0, 255};
    EXPECT_EQ(PixelOf(*paint, Demo::Roadster::StripeRow, 0), unpainted);
    // Restore composes the paint again, and by now the mask can be read. The mistake of the first
    // attempt is thus not kept for as long as the car exists.
    paint->OnPixelsCopied();
    paint->Restore();  // after the phone has taken away the graphics memory
    EXPECT_NE(PixelOf(*paint, Demo::Roadster::StripeRow, 0), unpainted);
    Destroy(car.Root);
}

TEST_F(CarBuildTest, ShowsAPaintThatIsFinishedInTheNextScene) {
    std::promise<void> hasEnded, hasNextScene;
    // Nobody else holds the texture of this car, as with a car that is gone before its paint is
    // finished. Its result must not get in the way of the next one.
    CarBuilder::ComposeLater("scrapped car", Make<Texture2D>(1, 1), [&hasEnded] {
        hasEnded.set_value();
        return Pixels(PaintAtlas::Size);
    });
    const auto paint = Make<Texture2D>(1, 1);
    CarBuilder::ComposeLater("taxi", paint, [&] {
        hasEnded.get_future().wait();
        // The promise is fulfilled after the scene has changed, so this paint cannot be finished
        // in the old scene. What shows finished paints must outlive the change, or the texture
        // would keep its one pixel.
        hasNextScene.get_future().wait();
        return Pixels(PaintAtlas::Size);
    });
    Scenes::Load(Scenes::Add([] {}));
    Frame::Run(0.1);
    hasNextScene.set_value();
    EXPECT_TRUE(Testing::RunUntil([&] { return paint->Width() == 512; }));
}

// Otherwise, the game would stand still where many players meet.
TEST_F(CarBuildTest, ShowsManyPaintsInSeveralFrames) {
    constexpr int count = 20;
    std::vector<Asset<Texture2D>> paints;
    for (int i = 0; i < count; ++i) {
        paints.push_back(Make<Texture2D>(1, 1));
        CarBuilder::ComposeLater("bus", paints.back(), [] { return Pixels(PaintAtlas::Size); });
    }
    const int workers = WorkerPool::Shared().ThreadCount();
    // Each worker is held by one of these tasks until all of them and this thread have arrived. A
    // worker that waits here is done with its paints, so all 20 results are there before the first
    // frame runs.
    std::latch areFinished(workers + 1);
    for (int i = 0; i < workers; ++i) WorkerPool::Shared().Run([&] { areFinished.arrive_and_wait(); });
    areFinished.arrive_and_wait();
    // After this time, a line is logged for each paint. That takes as long as a slow phone needs to show it.
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    int lines = 0;
    // The slow sink stands for the cost of showing a paint: 20 paints take at least 100
    // milliseconds, too much for one frame.
    Log::SetSink([&lines](Log::Level, std::string_view) {
        ++lines;
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    });
    const auto isShown = [](const auto& paint) { return paint->Width() == 512; };
    Frame::Run(0.1);
    EXPECT_TRUE(isShown(paints[0])) << "The player's own car, which is built first, has to wait.";
    // The first paint alone takes 5 milliseconds, and after that the frame stops showing more. The
    // others follow in order in later frames.
    EXPECT_FALSE(isShown(paints[1]));
    EXPECT_TRUE(Testing::RunUntil([&] { return std::ranges::all_of(paints, isShown); }));
    // The sink refers to a local variable, so it has to be removed before the test ends.
    Log::SetSink({});
    EXPECT_EQ(lines, count) << "The log leaves out how long some paints had to wait for a worker.";
}

TEST_F(CarBuildTest, TakesMissingMountsAndPartsFromTheFinestModels) {
    CarFlags::Current().SyncAtlas = true;
    const auto car = Build(1);
    EXPECT_EQ(car.Wheels.size(), 4u);
    ASSERT_EQ(car.Far.size(), 1u);  // the lights have no coarse model
    EXPECT_EQ(car.Far[0].Name, "body");
    // The far model needs one material for each of its submeshes, since the caller pairs them by
    // index.
    EXPECT_EQ(car.Far[0].Mesh->SubMeshes().size(), car.Far[0].Materials.size());
    // Near and far body share their material, so a car does not change its paint when it changes
    // its model.
    EXPECT_EQ(car.Far[0].Materials[0], RendererOf(car.Root->Child("body"))->Materials[0]);
    EXPECT_EQ(car.Far[0].Materials[0]->MainTexture()->Width(), 512);
    Destroy(car.Root);
}

TEST_F(CarBuildTest, LogsPartsAndMountsForDevelopers) {
    CarFlags::Current().PartLog = CarFlags::Current().MountLog = true;
    Destroy(Build(0, true).Root);
    EXPECT_EQ(
        Logged.Count("car parts cars/roadster body: 0:slot1/keys2* 1:slot1/keys2* 2:slot1/keys2* (lod 0)"),
        1);
    std::string mounts = "mounts roadster:";
    // The expected line is made from the model itself, with the mounts in the order of the file
    // and two decimals for each number.
    for (const auto& [kind, position] : Demo::RoadsterBody(0).Mounts)
        mounts += fmt::format(" {}:{:.2f},{:.2f},{:.2f}", kind, position.X, position.Y, position.Z);
    EXPECT_EQ(Logged.Count(mounts), 1);
}

TEST_F(CarBuildTest, LeavesNoObjectsBehindIfTheBodyIsMissing) {
    const int before = Thing::Count<SceneObject>();
    // NextGloss holds for one build. It must be cleared even if that build throws, or the next car
    // would get the gloss of the failed one.
    CarBuilder::NextGloss = {1, 1};
    EXPECT_THROW(CarBuilder::Build("nowhere", red, red, 0), IoException);
    EXPECT_FALSE(CarBuilder::NextGloss);
    // A frame runs first, so that objects that were just destroyed are gone before they are
    // counted.
    Frame::Run(0);
    EXPECT_LE(Thing::Count<SceneObject>(), before + 1);  // the object that shows finished atlases
}

TEST_F(CarBuildTest, BuildsTheRestOfACarWithDamagedFiles) {
    const ByteBuffer body = Files::ReadAll(GameData::Path("cars/roadster/body_0.0m"));
    // The fine body is a good copy of the one of the roadster. The build can therefore go on, and
    // what is damaged is the coarse body and the things that are added to the car.
    Put("cars/wreck/body_0.0m", {reinterpret_cast<const char*>(body.data()), body.size()});
    Put("cars/wreck/hood/list.xml", "<part id='0' name='a' mesh='hood' tex=''/>");
    // The number for the open door is too large for 32 bits. SetDoor below gives 1.166, as it does
    // for the roadster, so the file does not spoil the movement.
    Put("cars/wreck/dooropen/default.xml", "<doorani door='0' start='0' open='99999999999' close='600'/>");
    Put("decals/loud.xml", "<custom>yes</custom><color0>255 99999999999 0 0</color0>");
    const std::vector<std::string> damaged{"cars/wreck/body_1.0m", "cars/wreck/hood/hood_0.0m",
                                           "wheels/pack/bent_2.0m", "lamps/dark_2.0m"};
    for (const std::string& file : damaged) Put(file, "no model");
    // The second round must give the same car without a second complaint: each damaged file is
    // logged once in both rounds together.
    for (int i = 0; i < 2; ++i) {
        CarBuilder::NextPoints = true;
        const auto car = CarBuilder::Build("wreck", red, white, 1, {}, {{"lamp", 9}, {"decal", 6}}, 9);
        // The hood, the lamp and the rear light are missing, but lampmount stays, because it comes
        // from the body and not from the model of the lamp.
        EXPECT_EQ(Children(car.Root), (Names{"body", "door0", "door1", "door2", "wheel0", "wheel1", "wheel2",
                                             "wheel3", "seat0", "port0", "port1", "lampmount", "driver"}));
        EXPECT_EQ(CarParts::Of(car.Root)->SetDoor(0, true), 1.166f);
        Destroy(car.Root);
    }
    for (const std::string& file : damaged) EXPECT_EQ(Logged.Count(file), 1) << file;
}

TEST_F(CarBuildTest, TakesStandardWheelsIfTheDiskCannotReadTheOthersRightNow) {
    const auto verticesOfWheel = [](int id) {
        const auto car = CarBuilder::Build("roadster", red, white, 0, {}, {}, id);
        const int count = car.Wheels.at(3)->Child("mesh")->Get<MeshRenderer>()->Shape->VertexCount();
        Destroy(car.Root);
        return count;
    };
    const int standard = verticesOfWheel(0), star = verticesOfWheel(6);
    // The number of vertices tells the two wheels apart. If it were equal, the checks below could
    // not show which wheel was taken.
    EXPECT_NE(standard, star);
    Demo::DiskFaults::FailAllButChanges(GameData::Path("wheels/pack"), 60'000);
    EXPECT_EQ(verticesOfWheel(6), standard);
    EXPECT_EQ(Logged.Count("wheel 6: "), 1);
    Demo::DiskFaults::FailAllButChanges("", 0);
    // The standard wheel was a stopgap. The failure is not remembered, and the next build with the
    // same id gets the right wheel.
    EXPECT_EQ(verticesOfWheel(6), star);
}

TEST_F(CarBuildTest, BuildsAPreparedCarWithoutReadingItsModels) {
    const CarBuilder::PartIds lamp{{"lamp", 4}};
    const auto first = Build(0, true, lamp);  // reads the driver's model, which is kept
    const auto preparation = CarBuilder::Prepare("roadster", 0, lamp, 0, true);
    ASSERT_TRUE(preparation);
    EXPECT_TRUE(Testing::RunUntil([&] { return preparation->Done(); }, 0.01));
    EXPECT_TRUE(CarBuilder::PngCache().at("wheels/default/default.png"));
    // Damage all model files for a moment, so that the models can only come from the preparation.
    std::map<std::string, ByteBuffer> originals;
    for (const char* folder : {"cars/roadster", "wheels", "lamps"})
        for (const std::string& name : Files::FilesBelow(GameData::Path(folder)))
            if (const std::string path = GameData::Path(folder) + "/" + name; name.ends_with(".0m")) {
                originals[path] = Files::ReadAll(path);
                Files::Replace(path, "no model");
            }
    const auto car = Build(0, true, lamp);
    // The files are put back before anything is checked, because the traffic car below and later
    // tests read them again.
    for (const auto& [path, bytes] : originals) Files::Replace(path, bytes);
    EXPECT_EQ(Children(car.Root), Children(first.Root));
    Destroy(car.Root);
    Destroy(first.Root);

    const auto traffic = CarBuilder::BuildAi(7, red, white, white, 1, 0, 0);
    ASSERT_TRUE(traffic);
    Destroy(traffic->Root);
    // Car 8 cannot be built as traffic. Both calls answer with nothing instead of throwing, and so
    // does a preparation without a name.
    EXPECT_FALSE(CarBuilder::BuildAi(8, red, red, red, 1, 0, 0));
    EXPECT_FALSE(CarBuilder::PrepareAi(8, 0, 0));
    EXPECT_FALSE(CarBuilder::Prepare("", 0, {}, 0));
}

TEST_F(CarBuildTest, ForgetsPreparedModelsAfterTheBuild) {
    KqModel coarse = Demo::RoadsterBody(1);
    coarse.Mounts.clear();  // The build needs the fine model for its mounts, and also for Built::Far.
    const std::string fineFile = "cars/bare/body_0.0m", unusedFile = "cars/bare/body_2.0m";
    for (const auto& [file, model] : {std::pair(fineFile, Demo::RoadsterBody(0)),
                                      {"cars/bare/body_1.0m", coarse},
                                      {unusedFile, coarse}}) {
        const ByteBuffer bytes = Demo::WriteModel(model);
        Put(file, {reinterpret_cast<const char*>(bytes.data()), bytes.size()});
    }
    // The car was also prepared for exhaust pipes, but is built without them.
    const auto preparation = CarBuilder::Prepare("bare", 1, {}, 0, true);
    EXPECT_TRUE(Testing::RunUntil([&] { return preparation->Done(); }, 0.01));
    Destroy(CarBuilder::Build("bare", red, white, 1).Root);
    // Model would return a model that is still kept and would not notice the damage. The exception
    // shows that it reads the file again, for the model that gave the mounts as well as for the
    // one of level 2.
    for (const std::string& file : {fineFile, unusedFile}) {
        Put(file, "no model");
        EXPECT_THROW(CarBuilder::Model(file), InvalidDataException) << file;
    }
}

// Many players drive the same model, each with paints and parts of their own.
TEST_F(CarBuildTest, KeepsEqualMeshesOfSeveralCarsInMemoryOnlyOnce) {
    const auto first = Build(0), second = Build(0);
    const auto meshes = [](const CarBuilder::Built& car) {
        std::vector<std::uint64_t> ids;
        // ContentId stands for the content of a mesh. Equal ids in two cars mean that their data
        // is shared, even if each car has its own objects.
        for (const auto& renderer : car.Root->GetAll<MeshRenderer>())
            ids.push_back(renderer->Shape->ContentId());
        return ids;
    };
    EXPECT_EQ(meshes(first), meshes(second));
    const std::vector<std::uint64_t> ids = meshes(first);
    // The body, the lights, the wheels, and the pieces of three doors are different meshes.
    EXPECT_EQ(std::set(ids.begin(), ids.end()).size(), 6u);
    Destroy(first.Root);
    Destroy(second.Root);
}

// A player meets hundreds of car models and wheels in an evening.
TEST_F(CarBuildTest, ForgetsTheImagesOfCarsAndWheelsThatAreGone) {
    CarFlags::Current().SyncAtlas = true;
    const auto meetCars = [](const std::string& name) {
        for (int i = 0; i < 20; ++i) {
            const std::string car = name + std::to_string(i);
            PutModel(car);
            const auto built = CarBuilder::Build(car, red, white, 0);
            // A new source texture for each car makes a new wheel image each time, as if each car
            // had other wheels.
            CarBuilder::WheelAtlas(Make<Texture2D>(128, 128));
            Destroy(built.Root);
            Frame::Run(0.01);
        }
        std::size_t bytes = 0;
        // The sum covers the textures of the whole process, so it also finds those that are held
        // by a cache and not by a car.
        for (const auto& texture : Thing::Existing<Texture>()) bytes += texture->GetShape().BytesPerLayer();
        return bytes;
    };
    const std::size_t before = meetCars("early");
    // The first round fills the caches up to their limits, so the second should add little. One
    // atlas of 512 x 512 pixels has 1,048,576 bytes, and keeping 20 of them would add about 21
    // million, far above the limit.
    EXPECT_LT(meetCars("late"), before + 5'000'000);
}

TEST_F(CarBuildTest, MovesTheDoorsOfEachCopySeparately) {
    const auto parent = SceneObject::Create("garage");
    const auto a = CarCatalog::Clone("roadster", red, parent);
    const auto b = CarCatalog::Clone("roadster", red, parent);
    EXPECT_TRUE(a->IsActiveInTree());
    // The copies share their meshes, and just the objects that move are separate.
    EXPECT_EQ(RendererOf(a->Child("body"))->Shape, RendererOf(b->Child("body"))->Shape);
    for (const auto& object : Thing::Existing<SceneObject>())
        EXPECT_TRUE(object->Name != "roadster" || object->Parent() == parent || !object->IsActive())
            << "the player would see the original of the copies";
    EXPECT_EQ(CarParts::Of(a)->SetDoor(1, true), 1.166f);
    Frame::Run(0.1);
    // The copy is made after 0.1 seconds of a movement that takes 1.166, so the door is partly
    // open and still turning.
    const auto copyWithMovingDoor = a->Copy(parent);
    CarParts::Of(copyWithMovingDoor)->SetDoor(1, false);
    // Twenty frames are 2 seconds, enough for both movements to end: a has its door open, and its
    // copy has it closed again.
    for (int i = 0; i < 20; ++i) Frame::Run(0.1);
    // The open door has turned by one radian.
    EXPECT_NEAR((a->Child("door1")->LocalRotation() * Vec3::Forward()).Z, std::cos(1.0f), 0.001f);
    EXPECT_EQ(b->Child("door1")->LocalRotation(), Quat());
    EXPECT_EQ(copyWithMovingDoor->Child("door1")->LocalRotation(), Quat());
    // The second attempt fails without another line in the log, so a missing car does not fill the
    // log each time it is wanted.
    for (int i = 0; i < 2; ++i) EXPECT_FALSE(CarCatalog::Clone("nowhere", red, parent));
    EXPECT_EQ(Logged.Count("car nowhere: no body model in cars/nowhere"), 1);
    Destroy(parent);
}

TEST_F(CarBuildTest, CopiesACarAgainAfterAllObjectsWereDestroyed) {
    EXPECT_TRUE(CarCatalog::Clone("roadster", red, {}));
    // This also destroys the hidden original from which copies are made. The next Clone has to
    // notice that and build it again.
    for (const auto& object : Thing::Existing<SceneObject>()) Destroy(object);
    const auto copy = CarCatalog::Clone("roadster", red, {});
    ASSERT_TRUE(copy);
    EXPECT_TRUE(copy->Child("body"));
    Destroy(copy);
}

// ---- Lists, lamps and cubemaps

TEST_F(CarBuildTest, FindsPartsInTheirLists) {
    // The list has two rows with the id 0 and one id with spaces around it, which still has to be
    // found as 3.
    const std::string rows =
        "<part id='0' name='a' mesh='m0' tex=''/><part id=' 3 ' name='b' mesh='m3' tex='t3'/>"
        "<part id='0' name='c' mesh='m1' tex='t1'/>";
    Put("list/list.xml", rows);
    EXPECT_EQ(CarBuilder::DefaultPart("list", 3)->Tex, "t3");
    // An id that is not in the list falls back to id 0, and of the two rows with that id the last
    // one counts, so the mesh is m1. With FirstRow it is m0.
    EXPECT_EQ(CarBuilder::DefaultPart("list", 9)->Mesh, "m1");
    EXPECT_EQ(*CarBuilder::PartName("list", 0), "c");
    CarFlags::Current().FirstRow = true;
    EXPECT_EQ(CarBuilder::DefaultPart("list", 9)->Mesh, "m0");
    EXPECT_FALSE(CarBuilder::DefaultPart("nowhere", 0));
    EXPECT_EQ(CarBuilder::PlateTex(7), "gold");
    EXPECT_EQ(CarBuilder::PlateTex(99), "plain");

    // The two bytes mark UTF-16 with the low byte first. Each of these plain characters is then
    // followed by a zero byte.
    std::string utf16 = "\xFF\xFE";
    for (const char c : rows) utf16 += {c, '\0'};
    Put("utf16/list.xml", utf16);
    EXPECT_EQ(CarBuilder::DefaultPart("utf16", 3)->Mesh, "m3");

    // There is no level 5, so the coarsest model that exists is taken. A negative level gives
    // nothing.
    EXPECT_EQ(*CarBuilder::ModelFile("cars/roadster", "body", 5), "cars/roadster/body_1.0m");
    EXPECT_FALSE(CarBuilder::ModelFile("cars/roadster", "body", -1));

    // Older lines are dropped here, so that the list at the end holds the lines about decals and
    // nothing else.
    Logged.Take();
    const auto decal = CarBuilder::Decal(5);
    ASSERT_TRUE(decal && decal->Paints);
    EXPECT_EQ((*decal->Paints)[0], (Colour{250.0f / 255, 200.0f / 255, 20.0f / 255, 1}));
    EXPECT_EQ((*decal->Paints)[1], Colour::Black());
    EXPECT_FALSE(CarBuilder::Decal(8)->Paints);
    EXPECT_FALSE(CarBuilder::Decal(4));   // has a smaller image
    EXPECT_FALSE(CarBuilder::Decal(0));   // stands for a car without decals, although the list has a row 0
    EXPECT_FALSE(CarBuilder::Decal(99));  // does not exist
    // The lines come in the order of the calls. The ids 0 and 99 add none, as they are no faults
    // of a file.
    EXPECT_EQ(Logged.Take(), (Names{"decal 5 'flash' 3color", "decal 8 'star' own colours",
                                    "decal 4 'small': no 512 texture"}));
}

TEST_F(CarBuildTest, PutsTheLampsImageWhereItsMeshExpectsIt) {
    const auto small = Make<Texture2D>(64, 64), large = Make<Texture2D>(512, 512);
    small->Pixels()[0] = {1, 2, 3, 4};
    const std::vector<Vec3> uv{{0.3f, 0.5f, 0}, {0.4f, 0.4f, 0}};
    const auto atlas = CarBuilder::LampAtlas(small, uv);
    // The top of the image is 256 rows below the top of the atlas, which is 0.5 * 512, and its 64
    // rows end at 319. Counted from the bottom, that is row 511 - 319 = 192, where the first
    // stored pixel of the image must be.
    EXPECT_EQ(PixelOf(*atlas, 511 - 256 - 63, 128), (Colour32{1, 2, 3, 4}));
    EXPECT_EQ(CarBuilder::LampAtlas(small, uv), atlas);
    EXPECT_EQ(CarBuilder::LampAtlas(large, uv), large);
    // The image is returned as it is if the mesh spreads over 0.6 of the atlas in one direction,
    // or if its coordinates lie outside of it.
    EXPECT_EQ(CarBuilder::LampAtlas(small, {{0, 0, 0}, {0.6f, 0, 0}}), small);
    EXPECT_EQ(CarBuilder::LampAtlas(small, {{0, 0, 0}, {0, 0.6f, 0}}), small);
    EXPECT_EQ(CarBuilder::LampAtlas(small, {{-3, 2, 0}, {-3, 2, 0}}), small);
}

TEST_F(CarBuildTest, ReflectsTheSkyUprightAndFromTheRightSides) {
    const auto sky = CarCubes::Env();
    ASSERT_TRUE(sky);
    // The faces start with their top row, unlike the other textures here. Blue is strong at the
    // start, in the sky, and weak in the last pixel, 64 * 64 - 1.
    EXPECT_GT(sky->Pixels(0)[0].B, 200);  // The first row of a face is its top row.
    EXPECT_EQ(sky->Pixels(0)[64 * 64 - 1].B, 30);

    const auto sun = CarCubes::Sun();
    ASSERT_TRUE(sun);
    // Each face has its own red value, from 10 for face 0 to 50 for face 4, so two swapped sides
    // would be noticed.
    for (int face = 0; face < 5; ++face) EXPECT_EQ(sun->Pixels(face)[3].R, 10 * (face + 1));
    EXPECT_EQ(sun->Pixels(5)[0].R, 0);  // The image has the wrong size.

    EXPECT_EQ(CarCubes::Paint(Texture2D::White(), 0.5f)->Order, Material::CutoutOrder);
}

}  // namespace
}  // namespace Velmora::World
