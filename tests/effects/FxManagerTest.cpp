// The newer effects through the functions that game logics call.
#include "effects/manager/FxManager.h"

#include <gtest/gtest.h>

#include <limits>

#include "base/Files.h"
#include "data/GameData.h"
#include "effects/PortPoint.h"
#include "effects/files/EffectGroups.h"
#include "platform/Frame.h"
#include "standins/files/FakeCar.h"
#include "standins/files/SceneWriter.h"
#include "standins/files/TempFolder.h"
#include "standins/phone/DiskFaults.h"
#include "standins/phone/HeapUse.h"
#include "tests/support/CaughtLog.h"
#include "tests/support/RunUntil.h"

namespace Velmora::World::FxPcSys {
namespace {

using namespace Platform;
using namespace Testing;

// The size of the car for which all effects were made.
constexpr Vec3 ModelSize{1.6999348f, 4.125952f, 0.9793223f};

// The tests ask for many of these names in another case. No file called unused is ever saved: it
// shows that the first seq is passed over, because the item already starts with its own file, and
// it lets the item broken fail at its second seq. The group all has four entries but three
// effects, as the item missing does not exist.
constexpr const char* EffectList = R"(<!-- <effectItem name="hidden" fileName="long"/> -->
<preset name="equipLamp" attatchType="kAttatchLamp" loop="true" posOffset=" 1  2 3 "/>
<effectItem name="Once" fileName="short"><seq fileName="unused"/><seq fileName="short" next="2"/>
    <seq fileName="long"/></effectItem>
<effectItem name="always" fileName="long" loop="true" posType="kPosType_Z" posOffset="0 1 0" sclType="kSclType_XXX"
    rotType="kRotType_Z"/>
<effectItem name="wheel" fileName="long" attatchType="kAttatchWheel3" posOffset="1 2"></effectItem>
<effectItem name="lamp" preset="EQUIPLAMP" fileName="long" loop="false"><val s="0" v="1 1 1 1"/></effectItem>
<effectItem name="wind" fileName="wind" loop="true"><val s="0" v="1 0 0 1"/><val s="1" v="1 1 1"/>
    <val s="100" v="0 0 1 0.5"/><val s="200" v="0 0 1 0"/></effectItem>
<effectGroup name="all"><item name="ONCE"/><Item name="always"/><item name="missing"/><item name="wheel"/></effectGroup>
<effectItem name="left" fileName="long" attatchType="kAttatchWheel0"/>
<effectItem name="right" fileName="long" attatchType="kAttatchWheel1"/>
<effectGroup name="wheels"><item name="left"/><item name="right"/></effectGroup>
<effectGroup name="wind"><item name="wind"/><item name="wind"/></effectGroup>
<effectItem name="pipe" fileName="long" attatchType="kAttatchPort1"/>
<effectItem name="broken" fileName="short"><seq fileName="short"/><seq fileName="unused"/></effectItem>
<effectGroup name="broken"><item name="broken"/></effectGroup>
<effectGroup name="lit"><item name="lamp"/><item name="always"/></effectGroup>
<equipffect partName="x" fileName="long"/>)";

// In spite of its name this is one triangle, which is enough for a draw. Tests that count indices
// therefore expect three for it.
SceneNode Square(std::string name, std::vector<StreamWriter> properties) {
    return {.Name = std::move(name),
            .Class = "ReTriList",
            .Properties = std::move(properties),
            .Body = Triangles({{0, 0, 0}, {1, 0, 0}, {1, 0, 1}}, {{0, 0}, {1, 0}, {1, 1}}, {0, 1, 2, 0})};
}

constexpr int AddsLight = 2, CoversOthers = 6;  // destination factors for blending

constexpr int Add = 129, AddToo = 128;  // two numbers for the same way to blend
constexpr int Subtract = 130;

SceneNode Sparks(int destinationFactor, std::string texture, int blend = Add) {
    // Qualified because this namespace has an FxEmitter of its own, which plays particles. This
    // one describes them for a file.
    Testing::FxEmitter e;
    e.Life = 1000;
    // One particle per 10 ms with a life of 1000 ms: the number grows for a second and then stays
    // the same. The test of memory and the one of joined draws depend on these numbers.
    e.Interval = 10;
    e.Count = 1;
    e.MaxEmits = 1000;
    e.Blend = blend;
    e.Dst = destinationFactor;
    e.SizeMin = {1, 1, 1};
    e.Texture = std::move(texture);
    return {.Class = "ReParticle", .Body = ParticleNode{.End = 5000, .Emitters = {e}}.Written()};
}

// Gives each test a folder with the list and three effects, and a scene with a camera and a car.
// The manager is shared by all tests, so each one has to leave it without effects.
struct FxManagerTest : testing::Test {
    FxManagerTest() {
        MainThread::Claim();
        GameData::SetRoot(Folder.Path);
        Files::CreateFolders(Folder / "effect/relement");
        // The list is written as UTF-16, so the size in bytes is twice the number of characters.
        const std::u16string text = ToUtf16(EffectList);
        Files::Replace(Folder / "effect/relement/relementeffect.xml",
                       {reinterpret_cast<const std::uint8_t*>(text.data()), text.size() * 2});
        // The lengths are in milliseconds. The tests run frames of 0.11 s to get past short, while
        // long outlasts most of them.
        Save("short", {.Class = "ReFx", .Body = EffectBody(100)});
        Save("long", {.Class = "ReFx", .Body = EffectBody(60000)});
        Save("wind",
             {.Class = "ReFx",
              .Body = EffectBody(100),
              .Children = {Square("regend_wind_obj07_Geom", {}), Square("regend_wind_obj13_Geom", {})}});

        // Camera and car are below this object, so the destructor can remove the whole scene
        // through it.
        World = SceneObject::Create("world");
        Eye = SceneObject::Create("eye", World)->Add<Camera>();
        Eye->Object()->SetPosition({0, 0, -10});
        Camera::SetMain(Eye);
        Car = std::make_shared<FakeCar>();
        Car->Body = SceneObject::Create("car", World);
        // Even wheels are at x = -1 and odd ones at 1. The first two are in front, so 2 and 3 are
        // the rear wheels.
        for (std::size_t i = 0; i < 4; ++i) {
            Car->Wheels[i] = SceneObject::Create("wheel", Car->Body);
            Car->Wheels[i]->SetLocalPosition({i % 2 ? 1.0f : -1.0f, 0, i < 2 ? 1.0f : -1.0f});
        }
    }
    // The manager ends one effect per frame, so ten frames suffice for up to ten effects. A test
    // that leaves more has to run further frames itself, or this check fails.
    ~FxManagerTest() override {
        Destroy(World);
        for (int i = 0; i < 10; ++i) Frame::Run(0);
        EXPECT_TRUE(Manager()->Live().empty());
    }

    // Takes the name as the list of effects has it, without folder and extension.
    void Save(const std::string& name, const SceneNode& root) {
        Files::Replace(Folder / ("effect/" + name + ".0m"), root.Written().Bytes);
    }
    static Ref<FxManager> Manager() { return FxManager::I(); }
    static const std::vector<std::unique_ptr<FxInstance>>& Playing() { return Manager()->Live(); }

    // The prescribed functions with names that say what they do.
    enum Times { Once, Repeatedly };
    // Uses the size of the model, so that effects are not scaled. The car may be null here, unlike
    // in ShowGroup, which takes the car of the fixture.
    static auto ShowGroupOn(const CarRef& car, std::string_view group, FxManager::LampLookup findLamp = {}) {
        return FxManager::F5E26B0(group, car, ModelSize, {}, std::move(findLamp), false);
    }
    auto ShowGroup(std::string_view group, Times times = Once) {
        return FxManager::F5E26B0(group, Car, ModelSize, {}, {}, times == Repeatedly);
    }
    // The file comes first here, while the manager wants the item before it. The item decides
    // where on the car the effect is, and without one it is on the body.
    static auto ShowFileOn(const CarRef& car, std::string_view file, Times times, std::string_view item = "",
                           PortLookup findPipe = {}) {
        return FxManager::F5E28B5File(item, file, car, ModelSize, std::move(findPipe), {},
                                      times == Repeatedly);
    }
    // The level is a static value that outlives the test, so a test that changes it must end with
    // 0.
    static void SetEffectLevel(int level) { FxManager::EffectLevel119094C = level; }

    // Runs a frame and returns what it has drawn.
    std::span<const CommandBuffer::Command> DrawFrame() {
        Frame::Run(0.01);
        // Throws if the camera has no command buffer. The result does not own the commands, so it
        // should be used before the next frame.
        return Eye->AfterBlended.at(0)->Recorded();
    }

    // Declared first and thus destroyed last, after the references to the scene.
    TempFolder Folder;
    Ref<SceneObject> World;
    Ref<Camera> Eye;
    std::shared_ptr<FakeCar> Car;
};

TEST_F(FxManagerTest, DoesNotStartARepeatingEffectTwice) {
    const auto first = ShowGroup("ALL");
    // Of the three effects, always repeats and is found again. The other two play once, so they
    // are started a second time.
    const auto second = ShowGroup("all");
    ASSERT_EQ(first.size(), 3u);
    EXPECT_NE(first[0], second[0]);
    EXPECT_EQ(first[1], second[1]);
    // If an effect is asked for repeatedly, even one that was started to play once is taken over
    // instead of a new one.
    EXPECT_EQ(ShowGroup("all", Repeatedly)[2], first[2]);
    // The same item with another file is another effect. Only the same pair of item and file is
    // found again.
    const auto file = ShowFileOn(Car, "short", Repeatedly, "always");
    EXPECT_NE(file, first[1]);
    EXPECT_EQ(ShowFileOn(Car, "short", Repeatedly, "always"), file);
    // From here on something is missing: the file, the group, the car or the name. The results are
    // then empty and nothing is thrown.
    EXPECT_FALSE(ShowFileOn(Car, "nowhere", Repeatedly));
    EXPECT_EQ(ShowGroup("Equip_Lamp_x").size(), 1u);
    EXPECT_TRUE(ShowGroup("none").empty());
    EXPECT_TRUE(ShowGroupOn(nullptr, "all").empty());
    EXPECT_FALSE(ShowFileOn(nullptr, "long", Once));
    EXPECT_FALSE(ShowFileOn(Car, "", Once));
}

TEST_F(FxManagerTest, GivesGameLogicsTheListOfEffects) {
    const auto items = EffectGroups::Get("all");
    ASSERT_EQ(items.size(), 3u);
    EXPECT_EQ(items[0].Seq.size(), 3u);
    // The group names the same item twice, but it is given once.
    EXPECT_EQ(EffectGroups::Get("wind").size(), 1u);
    EXPECT_EQ(EffectGroups::Get("WIND").at(0).Speed.size(), 4u);
    // Halfway between the alpha of 0.5 at 100 km/h and 0 at 200 km/h.
    EXPECT_NEAR(EffectGroups::Get("wind")[0].SpeedFade(150), 0.25f, 1e-6f);
}

TEST_F(FxManagerTest, ShowsTheStepsOfAnItemAndEndsOneEffectPerFrame) {
    const auto players = ShowGroup("all");
    ASSERT_EQ(Playing().size(), 3u);
    EXPECT_EQ(players[1]->File, "long");
    // Just over the 100 ms of the first file. The next step shows the same file again, so the
    // length stays at 100 and only the number of the step tells them apart.
    Frame::Run(0.11);
    EXPECT_EQ(Playing()[0]->Length, 100u);
    EXPECT_EQ(Playing()[0]->NextStep, 2u);
    Frame::Run(0.11);
    EXPECT_EQ(Playing()[0]->Length, 60000u);
    // Kept to see that the object of a player disappears together with its effect.
    const Ref<SceneObject> playerObject = players[2]->Object();
    Destroy(Car->Body);
    // All three have lost their car at once, but one is removed per frame, so 2, 1 and 0 are left.
    for (std::size_t left = 3; left-- > 0;) {
        Frame::Run(0.01);
        EXPECT_EQ(Playing().size(), left);
    }
    EXPECT_FALSE(playerObject);
}

TEST_F(FxManagerTest, EndsIfTheFileOfTheNextStepIsMissing) {
    const auto player = ShowGroup("broken").at(0);
    EXPECT_EQ(player->Object()->Name, "fxpc broken");
    // After its 100 ms the effect moves on to the file unused, which does not exist. It has to end
    // instead of staying without a file.
    Frame::Run(0.11);
    EXPECT_TRUE(Playing().empty());
    EXPECT_FALSE(player);
}

TEST_F(FxManagerTest, RepeatsAnEffectThatWasStartedOnce) {
    const auto once = ShowGroup("wheels");
    // Gives back the same players, and the change must reach both the instance and the root of
    // what it plays.
    EXPECT_EQ(ShowGroup("wheels", Repeatedly), once);
    for (const auto& instance : Playing()) EXPECT_TRUE(instance->Repeats && instance->Root->Repeats);
}

TEST_F(FxManagerTest, EndsAnEffectWhosePlayerIsDestroyed) {
    // The last argument is the time in milliseconds that has already passed, so the effect starts
    // 500 ms into its file.
    const auto player = FxManager::SpawnAnchored("long", World, {1, 2, 3}, true, 7, 500);
    ASSERT_TRUE(player);
    // The anchor moves after the start. The offset of 1 2 3 is added to its new place, which gives
    // 6 2 3.
    World->SetLocalPosition({5, 0, 0});
    Frame::Run(0.01);
    const FxInstance& instance = *Playing().at(0);
    EXPECT_EQ(instance.Root->Position, (Vec3{6, 2, 3}));
    EXPECT_GE(instance.Root->EffectTime, 500u);
    EXPECT_TRUE(instance.Root->Repeats);
    EXPECT_EQ(player->File, "long");
    Destroy(player->Object());
    Frame::Run(0.01);
    EXPECT_TRUE(Playing().empty());

    const auto steps = ShowGroup("all");
    Destroy(steps[0]->Object());  // although further steps would follow
    Frame::Run(0.01);
    EXPECT_EQ(Playing().size(), 2u);
}

TEST_F(FxManagerTest, EndsAnEffectThatWasOverBeforeTheAppStarted) {
    // A billion milliseconds are more than eleven days, so the start lies before the clock of the
    // app began. The difference between now and the start must still come out as far more than 100
    // ms.
    const auto player = FxManager::SpawnAnchored("short", World, {}, false, 0, 1'000'000'000);
    Frame::Run(0.01);
    EXPECT_FALSE(player);
}

TEST_F(FxManagerTest, EndsAnEffectWhoseLengthHasWrappedAround) {
    // The file ends a minute before it begins, and the app has been running for less than that.
    Save("wrapped", {.Class = "ReFx", .Body = EffectBody(0u - 60000)});
    // As an unsigned number the length is 4294907296 ms, almost 50 days. If it were taken
    // literally, the effect would practically stay for good.
    const auto player = ShowFileOn(Car, "wrapped", Once);
    Frame::Run(0.01);
    EXPECT_FALSE(player);
}

TEST_F(FxManagerTest, ShowsGroupsAtAnchors) {
    const auto first = FxManager::ShowGroupAnchored("all", World, false, 60);
    ASSERT_EQ(first.size(), 3u);
    const auto again = FxManager::ShowGroupAnchored("all", World, false, 60);
    // The first effect of the group lasts for 100 ms, of which 60 were skipped. One effect ends in each
    // frame.
    for (int i = 0; i < 2; ++i) Frame::Run(0.05);
    EXPECT_FALSE(first[0] || again[0]) << "An effect that was shown twice at one place does not end.";
    // The effects always and wheel are still there and are taken over. The first one has ended and
    // is started anew.
    const auto second = FxManager::ShowGroupAnchored("ALL", World, true, 0);
    ASSERT_EQ(second.size(), 3u);
    EXPECT_EQ(second[1], first[1]);
    EXPECT_EQ(second[2], first[2]);
    // These 90 seconds are longer than the 60 of the file long, so whatever plays once is gone by
    // the end.
    for (int i = 0; i < 3; ++i) Frame::Run(30);
    EXPECT_EQ(Playing().size(), 3u);  // all of them repeat now

    // In turn there is no anchor, no such group, no anchor, no name and no such file.
    EXPECT_TRUE(FxManager::ShowGroupAnchored("all", nullptr, true, 0).empty());
    EXPECT_TRUE(FxManager::ShowGroupAnchored("none", World, true, 0).empty());
    EXPECT_FALSE(FxManager::SpawnAnchored("long", nullptr, {}, true, 0, 0));
    EXPECT_FALSE(FxManager::SpawnAnchored("", World, {}, true, 0, 0));
    EXPECT_FALSE(FxManager::SpawnAnchored("nowhere", World, {}, true, 0, 0));
}

// ---- Positions on the car

TEST_F(FxManagerTest, PlacesEffectsByTheCarAndItsSize) {
    Car->Body->SetLocalPosition({10, 0, 0});
    // The car heads along x and climbs by 45 degrees.
    Car->Body->SetLocalRotation(Quat::LookRotation({1, 1, 0}, {-1, 1, 0}));
    // The width is 3.4 / 1.6999348 = 2.0000768 times that of the model, and the scale type of the
    // item always applies it to all axes. The expected offset equals twice the difference in
    // height, 2 * (2 - 0.9793223).
    FxManager::F5E26B0("all", Car, {3.4f, 4, 2}, {}, {}, false);
    Frame::Run(0.01);
    const FxNode& onBody = *Playing().at(1)->Root;
    EXPECT_NEAR(onBody.Scale.Z, 2.0000768f, 1e-6f);
    EXPECT_NEAR(Playing()[1]->Offset.Z, 2.0413554f, 1e-6f);
    EXPECT_NEAR(onBody.Rotation[1], 1, 1e-6f);  // level, although the car climbs
    EXPECT_NEAR(onBody.Rotation[8], 1, 1e-6f);
    const FxNode& onWheel = *Playing()[2]->Root;
    const Vec3 wheel = FxCam::ToGame(Car->Wheels[3]->Position());
    EXPECT_LT(Length(onWheel.Position - wheel), 1e-5f);
    EXPECT_NEAR(onWheel.Rotation[3], 1.3f, 1e-5f);  // mirrored: its x axis points to the left of the car

    Car->Body->SetLocalRotation(Quat::LookRotation({0, -1, 0}, {1, 0, 0}));
    // An effect whose wheel is gone is hidden but not removed, so its node may still be looked at.
    Car->Wheels[3] = nullptr;
    Frame::Run(0.01);
    EXPECT_EQ(onBody.Rotation[4], 1);  // a car that points straight down has no heading
    EXPECT_FALSE(onWheel.IsActive);
}

TEST_F(FxManagerTest, TurnsEffectsWithTheWheels) {
    ShowGroup("wheels");
    // At 10 m/s a frame of 0.05 s covers 0.5 units, which is one radian for a wheel with a radius
    // of 0.5.
    Car->MetresPerSecond = {0, 0, 10};
    Frame::Run(0.05);
    float angle = 0;
    for (const auto& instance : Playing()) {
        angle += 1;  // 0.5 units at a radius of 0.5, and each effect of the group adds to the same angle
        EXPECT_NEAR(instance->Root->Rotation[4], std::cos(angle), 1e-5f);
        // The effects on the left and the right are mirrored. The rotation is around x, so the
        // wheel's turning does not touch this number.
        EXPECT_EQ(instance->Root->Rotation[0], instance->Item->Name == "left" ? 1 : -1);
    }

    const auto angleOfFirst = [] {
        const Mat33& rotation = Playing()[0]->Root->Rotation;
        // These two numbers are the sine and the cosine of the rotation around x, which give the
        // angle back without its full turns.
        return std::atan2(rotation[7], rotation[4]);
    };
    constexpr float infinity = std::numeric_limits<float>::infinity();
    // At the second speed, the car covers in one frame what usually takes hours.
    for (const float speed : {infinity, 1e7f}) {
        // The second speed makes a million radians in a frame. Floats of that size are 0.0625
        // apart, so a sum that was left to grow could no longer take up small turns, and an
        // infinite one would spoil all later angles.
        Car->MetresPerSecond = {0, 0, speed};
        Frame::Run(0.05);
    }
    Car->MetresPerSecond = {0, 0, 0.1f};
    Frame::Run(0.05);
    for (int i = 0; i < 5; ++i) {
        const float before = angleOfFirst();
        Frame::Run(0.05);
        // The remainder brings the difference into half a turn either way, in case the angle has
        // passed the end of its range. At 0.1 m/s each of the two effects adds 0.01, which makes
        // 0.02 per frame.
        const float turned = std::remainder(angleOfFirst() - before, 2 * std::numbers::pi_v<float>);
        EXPECT_NEAR(turned, 0.02f, 1e-4f);
    }
}

TEST_F(FxManagerTest, HidesEffectsWithTheirPartOfTheCar) {
    // With one square in the file, the number of draws equals the number of visible effects.
    Save("lasting", {.Class = "ReFx", .Body = EffectBody(60000), .Children = {Square("part", {})}});
    const auto pipe = SceneObject::Create("pipe", Car->Body);
    bool hasPipe = true;
    ShowFileOn(Car, "lasting", Once);  // on the body
    ShowFileOn(Car, "lasting", Once, "wheel");
    // The item pipe is at port 1. An empty Place means that the car has no such pipe, and the
    // lookup is asked again in later frames, so the flag can hide the effect.
    ShowFileOn(Car, "lasting", Once, "pipe", [&](int i) { return i == 1 && hasPipe ? pipe : Place(); });
    const auto anchor = SceneObject::Create("anchor", World);
    FxManager::SpawnAnchored("lasting", anchor, {}, false, 0, 0);
    EXPECT_EQ(DrawFrame().size(), 4u);
    hasPipe = false;
    EXPECT_EQ(DrawFrame().size(), 3u);
    // The wheels are below the body and become inactive with it. That hides the effect on the
    // wheel, while the one on the body stays.
    Car->Body->SetActive(false);  // effects on the body stay
    EXPECT_EQ(DrawFrame().size(), 2u);
    anchor->SetActive(false);
    EXPECT_EQ(DrawFrame().size(), 1u);
    Car->Body->SetActive(true);
    anchor->SetActive(true);
    EXPECT_EQ(DrawFrame().size(), 3u);
}

// ---- Cars that disappear or throw exceptions

TEST_F(FxManagerTest, DoesNotKeepCarsAliveThatOwnTheirEffects) {
    // The car holds handles to its effects. If these held the car in turn, neither would ever be
    // released.
    struct Owner : FakeCar {
        FxManager::Handle Smoke, Bubbles;
    };
    auto car = std::make_shared<Owner>();
    const std::weak_ptr<Owner> known = car;
    // Borrows the body of the other car, so the model is still there when the car itself is gone.
    // The effects must end because of the car alone.
    car->Body = Car->Body;
    car->Smoke = FxManager::SmokeOf(car);
    const auto bubbles = car->Bubbles = FxManager::BubbleGenOf(car);
    FxManager::SetBubble(bubbles, car, true, Car->Wheels[0]);
    ShowFileOn(car, "long", Repeatedly);
    car.reset();
    EXPECT_TRUE(known.expired());
    Frame::Run(0.01);
    EXPECT_TRUE(Playing().empty());
    // The handle is still held here, so the emitter exists, but it must have stopped without its
    // car.
    EXPECT_FALSE(std::dynamic_pointer_cast<FxBubble::Emitter>(bubbles)->IsOn);
    FxManager::DropBubble(bubbles);

    // The function that finds the pipes owns the car. It is released when the car's model is gone.
    const auto smoking = std::make_shared<Owner>();
    smoking->Body = SceneObject::Create("model", World);
    smoking->Smoke = FxManager::BlackSmokeOf(smoking, [smoking](int) { return Place(); });
    Destroy(smoking->Body);
    // The car still exists but its model does not, and asking for an effect must not fail.
    EXPECT_NO_THROW(ShowFileOn(smoking, "long", Repeatedly));
    Frame::Run(0.01);
    // Only the local pointer is left: the manager has dropped the lookup, which held the car,
    // although the car still holds its smoke.
    EXPECT_EQ(smoking.use_count(), 1);
    EXPECT_TRUE(Playing().empty());
}

TEST_F(FxManagerTest, ShowsEffectsAlsoInTheNextScene) {
    // The car and the camera are kept, so their effects have to go on as well when an empty scene
    // is loaded.
    World->SurviveLoads();
    ShowFileOn(Car, "long", Repeatedly);
    Scenes::Load(Scenes::Add([] {}));
    Frame::Run(0.01);
    EXPECT_EQ(Playing().size(), 1u);
}

TEST_F(FxManagerTest, HidesOnlyTheEffectsOfACarThatThrows) {
    // Stands for a car that fails in the middle of a frame. The switch allows it to fail only
    // after everything has been started.
    struct Faulty : FakeCar {
        bool IsFaulty = false;
        Place Model() const override {
            if (IsFaulty) throw InvalidOperationException("no model");
            return Body;
        }
    };
    Save("lasting", {.Class = "ReFx", .Body = EffectBody(60000), .Children = {Square("part", {})}});
    std::array<std::shared_ptr<Faulty>, 4> cars;
    std::vector<FxManager::Handle> smokes, bubbles;
    for (auto& car : cars) {
        car = std::make_shared<Faulty>();
        car->Body = SceneObject::Create("model", World);
        car->Wheels = Car->Wheels;
        ShowFileOn(car, "lasting", Repeatedly);
        FxManager::SetSmoke(smokes.emplace_back(FxManager::SmokeOf(car)), true, 0);
        FxManager::SetBubble(bubbles.emplace_back(FxManager::BubbleGenOf(car)), car, true, Car->Wheels[0]);
    }
    for (int i = 0; i < 3; ++i) Frame::Run(0.5);
    EXPECT_EQ(DrawFrame().size(), 9u);  // for each car an effect and smoke, and one draw for all bubbles
    cars[0]->IsFaulty = cars[3]->IsFaulty = true;
    Destroy(cars[1]->Body);
    // What remains is the effect and the smoke of car 2, and the draw that the bubbles share.
    EXPECT_EQ(DrawFrame().size(), 3u);
    // The model of this car is destroyed and not just faulty, so the manager lets go of its smoke
    // for good.
    EXPECT_EQ(smokes[1].use_count(), 1);
    cars[0]->IsFaulty = cars[3]->IsFaulty = false;
    // Two cars work again and get their effects back. Car 1 stays away, which makes three cars
    // with two draws each, and the bubbles.
    EXPECT_EQ(DrawFrame().size(), 7u);
    for (const auto& emitter : bubbles) FxManager::DropBubble(emitter);
    for (int i = 0; i < 3; ++i) Frame::Run(1);  // until all bubbles have burst
}

TEST_F(FxManagerTest, ShowsTheRestOfAGroupIfTheLampCannotBeFound) {
    const auto findLamp = []() -> Place { throw InvalidOperationException("no lamp"); };
    // The lamp is left out, but the exception must not keep the item always from being shown. The
    // check below finds no object left over from the failed one.
    EXPECT_EQ(ShowGroupOn(Car, "lit", findLamp).size(), 1u);
    EXPECT_EQ(Car->Body->ChildCount(), 5u);  // four wheels, and one player
}

TEST_F(FxManagerTest, AllowsNewEffectsWhileItAsksForALamp) {
    // Zero while the effect is started, so that the new effects are created during a later frame,
    // when the manager is going through its list and asks for the lamp.
    int left = 0;
    const auto findLamp = [&] {
        for (; left > 0; --left) FxManager::SpawnAnchored("long", World, {}, false, 0, 0);
        return Place();
    };
    ShowGroupOn(Car, "Equip_Lamp_x", findLamp);
    left = 100;
    Frame::Run(0.01);
    EXPECT_EQ(Playing().size(), 101u);
    for (const auto& instance : Playing())
        if (instance->Player) Destroy(instance->Player->Object());
    // More effects than the ten frames of the destructor could end.
    for (int i = 0; i < 101; ++i) Frame::Run(0);
}

TEST_F(FxManagerTest, AllowsNewEffectsWhileACarIsDestroyedWithItsLastEffect) {
    struct Farewell : FakeCar {
        ~Farewell() override {
            // The car dies in the moment when the manager removes the effect that holds its last
            // reference, so these calls reach the manager while it is changing its list.
            for (int i = 0; i < 100; ++i) FxManager::SpawnAnchored("short", Body, {}, false, 0, 0);
        }
    };
    auto car = std::make_shared<Farewell>();
    car->Body = World;
    ShowFileOn(car, "short", Once, "", [car](int) { return Place(); });  // owns the car
    car.reset();
    ShowGroup("all");
    // The effect with the car ends after 100 ms and leaves 100 new ones. With the three of the
    // group, of which the first goes on with its next step, there are 103.
    Frame::Run(0.11);
    EXPECT_EQ(Playing().size(), 103u);
    for (int i = 0; i < 103; ++i) Frame::Run(0.2);
}

// ---- Tints and the effect level

TEST_F(FxManagerTest, TintsWindBySpeed) {
    ShowGroup("wind", Repeatedly);
    const FxNode& root = *Playing().at(0)->Root;
    // Runs a frame at the given speed and also checks that the second square of the file is never
    // tinted. The tint has alpha, red, green and blue from the highest byte to the lowest.
    const auto tintAt = [&](float kmh) {
        Car->Kmh = kmh;
        Frame::Run(0.01);
        EXPECT_FALSE(root.Children[1]->HasSpeedTint);
        return root.Children[0]->SpeedTint;
    };
    EXPECT_EQ(tintAt(0), 0xFFFF0000u);
    EXPECT_EQ(tintAt(25), 0xBE4000BFu);  // the alpha of 1.75 does not fit into its byte
    EXPECT_EQ(tintAt(100), 0x800000FFu);
    EXPECT_EQ(DrawFrame().size(), 2u);
    tintAt(300);  // with an alpha of 0
    // Beyond the last row its alpha of 0 holds. The whole effect is then left out, including the
    // square without a tint.
    EXPECT_TRUE(DrawFrame().empty());
}

TEST_F(FxManagerTest, ShowsEffectsAgainWhenTheLevelNoLongerHidesThem) {
    Save("lasting", {.Class = "ReFx", .Body = EffectBody(60000), .Children = {Square("part", {})}});
    ShowFileOn(Car, "lasting", Once);
    // Ends with 0, which also restores the level for later tests.
    for (const int level : {0, 3, 0}) {
        SetEffectLevel(level);
        EXPECT_EQ(DrawFrame().size(), level == 0 ? 1u : 0u);
    }
}

// ---- Drawing

TEST_F(FxManagerTest, DrawsOnlyThroughTheMainCamera) {
    Save("lasting", {.Class = "ReFx", .Body = EffectBody(60000), .Children = {Square("part", {})}});
    ShowFileOn(Car, "lasting", Once);
    const auto other = SceneObject::Create("mirror", World)->Add<Camera>();
    EXPECT_EQ(DrawFrame().size(), 1u);
    EXPECT_TRUE(other->AfterBlended.empty());
    Camera::SetMain(other);
    // DrawFrame reads the buffer of the first camera, which must be gone now, so it cannot be used
    // here.
    Frame::Run(0.01);
    EXPECT_TRUE(Eye->AfterBlended.empty());
    EXPECT_EQ(other->AfterBlended.at(0)->Recorded().size(), 1u);
}

TEST_F(FxManagerTest, DrawsParticlesUpToADistance) {
    Save("sparks", {.Class = "ReFx", .Body = EffectBody(60000), .Children = {Sparks(AddsLight, "")}});
    const auto anchor = SceneObject::Create("anchor", World);
    FxManager::SpawnAnchored("sparks", anchor, {}, false, 0, 0);
    for (const Vec3& direction : {Vec3{1, 0, 0}, Vec3{0, 1, 0}, Vec3{0, 0, 1}}) {
        // For a direction along an axis, moving its numbers on by one place gives another axis.
        // The up vector is thus never parallel to the view.
        Eye->Object()->SetRotation(Quat::LookRotation(direction, {direction.Y, direction.Z, direction.X}));
        // The limit of 300 itself is still drawn. Three directions show that it does not depend on
        // a single axis.
        for (const float distance : {300.0f, 301.0f}) {
            anchor->SetLocalPosition(Eye->Object()->Position() + direction * distance);
            EXPECT_EQ(DrawFrame().size(), distance <= 300 ? 1u : 0u) << direction.X << direction.Y;
        }
    }
}

TEST_F(FxManagerTest, DrawsParticlesIfTheBoxOfTheirEffectIsInView) {
    struct Case {
        Vec3 Position;         // in engine space; the camera is at z = -10 and looks forward
        Vec3 BoxLow, BoxHigh;  // in game space, relative to the position
        bool IsDrawn;
    };
    // The anchors are out of view, 30 units to a side or behind the camera, so the box decides. At
    // x = 30, a box from -40 to -29 reaches from -10 to 1 and thus into the view. Height is the
    // third number in game space but the second in engine space.
    const Case cases[] = {
        {{30, 0, 0}, {}, {}, true},  // without a box, all particles are drawn
        {{30, 0, 0}, {1e-38f, 0, 0}, {}, true},
        {{30, 0, 0}, {-1, -9, -25}, {1, 9, 25}, false},
        {{0, 30, 0}, {-25, -9, -1}, {25, 9, 1}, false},
        {{0, 0, -30}, {-25, -1, -25}, {25, 1, 25}, false},
        {{30, 0, 0}, {-40, -1, -1}, {-29, 1, 1}, true},
        {{-30, 0, 0}, {29, -1, -1}, {40, 1, 1}, true},
        {{0, 30, 0}, {-1, -1, -40}, {1, 1, -29}, true},
        {{0, -30, 0}, {-1, -1, 29}, {1, 1, 40}, true},
        {{0, 0, -30}, {-1, 29, -1}, {1, 40, 1}, true},
    };
    for (std::size_t i = 0; i < std::size(cases); ++i) {
        const std::string name = "box" + std::to_string(i);
        Save(name, {.Class = "ReFx",
                    .Body = EffectBody(60000),
                    .Children = {Sparks(AddsLight, "")},
                    .BoxLow = cases[i].BoxLow,
                    .BoxHigh = cases[i].BoxHigh});
        const auto anchor = SceneObject::Create("anchor", World);
        anchor->SetLocalPosition(cases[i].Position);
        FxManager::SpawnAnchored(name, anchor, {}, false, 0, 0);
        Frame::Run(0.01);
        // Particles out of view are not even created, so their number shows the decision without a
        // look at the draws.
        EXPECT_EQ(Playing().at(0)->Root->Children[0]->Emitters[0].LiveCount() > 0, cases[i].IsDrawn) << name;
        // The next case expects its effect at the first place of the list.
        Destroy(anchor);
        Frame::Run(0);
    }
}

TEST_F(FxManagerTest, JoinsDrawsAsFarAsTheirOrderAllows) {
    const auto additive = Blend(5, AddsLight);
    const auto covering = Blend(5, CoversOthers);
    SceneNode root{.Class = "ReFx", .Body = EffectBody(60000), .Children = {Square("part", {additive})}};
    SceneNode same = root.Children[0];
    // Refers to the triangles of the first node.
    same.Body = StreamWriter().Zeros(12)(std::uint16_t{0x27BB}, std::uint16_t{5});
    // Makes 600 equal squares together with the first one, more than fit into one draw.
    root.Children.insert(root.Children.end(), 599, same);
    // Glass covers what is behind it, so the two squares that follow must not be joined with those
    // before it.
    root.Children.insert(root.Children.end(), {Square("glass", {covering}), same, same});
    root.Children.insert(root.Children.end(),
                         {Sparks(AddsLight, ""), Sparks(AddsLight, "", AddToo), Sparks(AddsLight, ""),
                          Sparks(CoversOthers, ""), Sparks(AddsLight, ""), Sparks(AddsLight, "", Subtract),
                          Sparks(AddsLight, "")});
    Save("many", root);
    // Starts 100 ms into the effect, since there would hardly be any particles at its beginning.
    ASSERT_TRUE(FxManager::SpawnAnchored("many", World, {}, false, 0, 100));
    std::vector<std::size_t> meshes;
    std::vector<int> indices;
    for (const auto& command : DrawFrame()) {
        meshes.push_back(command.Transforms.size());
        indices.push_back(command.Shape->SubMeshes().at(command.SubMesh).IndexCount);
    }
    // The 600 squares become 500 and 100, then come the glass and the two squares after it. The
    // seven emitters need six draws. After 110 ms each has 12 particles of 6 indices, which makes
    // 72, and 144 for the two that are joined.
    EXPECT_EQ(meshes, (std::vector<std::size_t>{500, 100, 1, 2, 1, 1, 1, 1, 1, 1}));
    EXPECT_EQ(indices, (std::vector<int>{3, 3, 3, 3, 144, 72, 72, 72, 72, 72}));
    // Names are compared without regard to case. Ten draws without the glass and the six of the
    // particles leave three, so the second entry stands for particles and not for the squares
    // called part.
    FxRenderer::TestSkip = {"GLASS", "#part"};
    EXPECT_EQ(DrawFrame().size(), 3u);
    // The setting is static and would hide parts in later tests.
    FxRenderer::TestSkip.clear();
}

TEST_F(FxManagerTest, AllocatesNoMemoryInASteadyFrame) {
    // The name is too long to fit into a std::string without an allocation.
    const std::string texture = "a long name of a texture";
    SceneNode root{.Class = "ReFx", .Body = EffectBody(60000), .Children = {Sparks(AddsLight, texture)}};
    root.Children.push_back(Square("part", {Blend(5, AddsLight), TextureProperty(texture)}));
    Save("steady", root);
    FxManager::SpawnAnchored("steady", World, {}, false, 0, 0);
    // These 1.2 seconds are longer than a particle lives. From then on as many die as are born,
    // and the buffers need not grow any more.
    for (int i = 0; i < 120; ++i) Frame::Run(0.01);
    // Read before the allocations are counted. The same number at the end shows that the frames in
    // between really were alike.
    const std::size_t indices = DrawFrame().back().Shape->Indices().size();
    const std::int64_t before = Testing::HeapUse::Allocations;
    for (int i = 0; i < 20; ++i) Frame::Run(0.01);
    EXPECT_EQ(Testing::HeapUse::Allocations, before);
    EXPECT_EQ(DrawFrame().back().Shape->Indices().size(), indices);
}

// ---- Smoke and bubbles

TEST_F(FxManagerTest, SmokesFromTheRearWheelsAndBlowsBubblesAtLowSpeed) {
    const auto smoke = FxManager::SmokeOf(Car);
    EXPECT_EQ(FxManager::SmokeOf(Car), smoke);
    // The reference stays valid because the handle above keeps the smoke alive.
    const auto& particles = std::dynamic_pointer_cast<FxSmoke>(smoke)->Particles();
    FxManager::SetSmoke(smoke, true, -5);
    for (int i = 0; i < 2; ++i) Frame::Run(0.02);
    EXPECT_TRUE(particles.empty());
    Frame::Run(1);
    // With 62 ms between two particles, a second gives 16 for each wheel. The newest one comes
    // first.
    EXPECT_EQ(particles.size(), 32u);  // of both rear wheels
    EXPECT_EQ(particles[0].BornAt - particles[1].BornAt, 62u);
    EXPECT_EQ(DrawFrame().size(), 1u);
    // Beyond 50 m from the camera, cars do not smoke. One that comes closer after a minute has no more
    // particles than live at the same time.
    Car->Body->SetLocalPosition({0, 0, 41.5f});
    for (int i = 0; i < 60; ++i) Frame::Run(1);
    EXPECT_TRUE(particles.empty());
    Car->Body->SetLocalPosition({0, 0, 40.5f});
    Frame::Run(0.01);
    // 33 for each wheel cover about two seconds, not the whole minute that has passed.
    EXPECT_EQ(particles.size(), 66u);

    const auto bubbles = FxManager::BubbleGenOf(Car);
    const auto& emitter = *std::dynamic_pointer_cast<FxBubble::Emitter>(bubbles);
    // The limit itself is already too fast for bubbles.
    Car->Kmh = emitter.SpeedLimit;
    FxManager::SetBubble(bubbles, Car, true, Car->Wheels[0]);
    EXPECT_FALSE(emitter.IsOn);
    Car->Kmh = 20;
    FxManager::SetBubble(bubbles, Car, true, Car->Wheels[0]);
    FxManager::SetBubble(smoke, Car, true, Car->Wheels[0]);  // a wrong handle has no effect
    FxManager::DropBubble(smoke);
    Frame::Run(0.01);
    EXPECT_EQ(emitter.LiveBubbles, 7);
    EXPECT_EQ(DrawFrame().size(), 2u);
    FxManager::SetBubble(bubbles, Car, true, nullptr);  // the car has lost its lamp
    EXPECT_FALSE(emitter.IsOn);
    FxManager::DropBubble(bubbles);
    FxManager::SetSmoke(smoke, false, 0);
    for (int i = 0; i < 5; ++i) Frame::Run(1);
    EXPECT_EQ(emitter.LiveBubbles, 0);
    EXPECT_TRUE(particles.empty());

    // Smoke without a car may be drawn before a LateUpdate removes it.
    FxManager::SmokeOf(nullptr);
    // Called directly, because a normal frame would run LateUpdate first. It must cope with smoke
    // that has no car.
    Manager()->OnPreCullCam(*Eye);
}

// ---- Files and diagnostics

TEST_F(FxManagerTest, ReadsFilesAgainThatTheDiskCouldNotRead) {
    // The known list is kept for each type of list. A type that exists only in this test cannot
    // have been read by an earlier one.
    struct List {
        std::string Text;
        void Read(std::string_view text) { Text = text; }
    };
    Files::Replace(Folder / "effect/bubbletest.xml", "<bubble particles='3'/>");
    Demo::DiskFaults::FailReads(1 << 30);
    // The file says 3, but it cannot be read, so the default of 7 applies. It must not be
    // remembered, as the next emitter has to find the 3.
    EXPECT_EQ(FxBubble::NewEmitter()->BubbleCount, 7);
    EXPECT_EQ(KnownEffectList<List>().Text, "");
    Demo::DiskFaults::FailReads(0);
    EXPECT_EQ(FxBubble::NewEmitter()->BubbleCount, 3);
    // The list is not read again at once, so the test waits for it, while it asks anew each time.
    EXPECT_TRUE(Testing::RunUntil([] { return !KnownEffectList<List>().Text.empty(); }));
}

TEST_F(FxManagerTest, RunsConsoleCommands) {
    ShowGroup("all");
    const Testing::CaughtLog log;
    // Both values round to zero. The log must show them without a minus sign, which plain
    // formatting would keep.
    Playing()[0]->Root->Scale = {-0.0001f, 1, -0.0f};
    EXPECT_EQ(FxManager::TestCmd({"fx"}), "instances 3");
    EXPECT_EQ(log.Count("FXD inst item=always file=long"), 1);
    EXPECT_EQ(log.Count("rootScl 0.000 1.000 0.000"), 1);
    // The list names the files short, long, wind and unused, of which the last does not exist.
    EXPECT_EQ(FxManager::TestCmd({"fx", "scan"}), "FXSCAN files 4 read 3 missing 1 with DESTALPHA 0");
    EXPECT_EQ(FxManager::TestCmd({"fx", "skip", "a,,b"}), "skip a,,b");
    // The empty entry between the commas is kept. The command without names below clears the list
    // again.
    EXPECT_EQ(FxRenderer::TestSkip, (std::vector<std::string>{"a", "", "b"}));
    EXPECT_EQ(FxManager::TestCmd({"fx", "skip"}), "skip none");
    EXPECT_EQ(FxManager::TestCmd({"fx", "tf", "128"}), "tf 128");
    Save("lasting", {.Class = "ReFx", .Body = EffectBody(60000), .Children = {Square("part", {})}});
    ShowFileOn(Car, "lasting", Once);
    // The number is given as a byte, and 128 / 255 = 0.502.
    EXPECT_NEAR(DrawFrame()[0].Block.Get("_TF").Vector().X, 0.502f, 0.001f);
    EXPECT_THROW(FxManager::TestCmd({"fx", "tf", "x"}), InvalidDataException);
    // Without a number the command returns to -1, which also restores the setting for other tests.
    EXPECT_EQ(FxManager::TestCmd({"fx", "tf"}), "tf -1");
    EXPECT_EQ(FxManager::TestCmd({"fx", "probed"}), "not yet");
    EXPECT_THROW(FxManager::TestCmd({"fx", "probe", "0.5"}), ArgumentException);
    EXPECT_EQ(FxManager::TestCmd({"fx", "probe", "0.5", "0.5"}), "probe set");
    // The probe is taken while a frame is drawn, so there is no result before. Setting a new one
    // also discards the old result.
    Frame::Run(0.01);
    EXPECT_TRUE(FxManager::TestCmd({"fx", "probed"}).starts_with("probe 0.500 0.500 target backbuffer"));
    FxManager::TestCmd({"fx", "probe", "0.5", "0.5"});
    EXPECT_EQ(FxManager::TestCmd({"fx", "probed"}), "not yet");
    // Lets the second probe finish here, so that it is not still waiting when another test draws.
    Frame::Run(0.01);
}

}  // namespace
}  // namespace Velmora::World::FxPcSys
