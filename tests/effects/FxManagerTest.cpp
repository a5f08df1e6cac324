// The newer effects as the game logic shows them, on cars and elsewhere.
#include "effects/manager/FxManager.h"

#include <gtest/gtest.h>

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

constexpr Vec3 size{1.6999348f, 4.125952f, 0.9793223f};  // of the car for which effects are made

constexpr const char* list = R"(<!-- <effectItem name="hidden" fileName="long"/> -->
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
<effectGroup name="lit"><item name="lamp"/><item name="always"/></effectGroup>
<equipffect partName="x" fileName="long"/>)";

StreamWriter FxBody(std::uint32_t length) {
    return StreamWriter().Zeros(12)(std::uint32_t{0}, length).Zeros(2);
}

SceneNode Square(std::string name, std::vector<StreamWriter> properties) {
    return {.Name = std::move(name),
            .Class = "ReTriList",
            .Properties = std::move(properties),
            .Body = Triangles({{0, 0, 0}, {1, 0, 0}, {1, 0, 1}}, {{0, 0}, {1, 0}, {1, 1}}, {0, 1, 2, 0})};
}

SceneNode Sparks(int dst, std::string texture) {
    Testing::FxEmitter e;
    e.Life = 1000, e.Interval = 10, e.Count = 1, e.MaxEmits = 1000, e.Dst = dst, e.SizeMin = {1, 1, 1};
    e.Texture = std::move(texture);
    return {.Class = "ReParticle", .Body = ParticleNode{.End = 5000, .Emitters = {e}}.Written()};
}

struct FxManagerTest : testing::Test {
    FxManagerTest() {
        MainThread::Claim();
        GameData::SetRoot(Folder.Path);
        Files::CreateFolders(Folder / "effect/relement");
        const std::u16string text = ToUtf16(list);
        Files::Replace(Folder / "effect/relement/relementeffect.xml",
                       {reinterpret_cast<const std::uint8_t*>(text.data()), text.size() * 2});
        Save("short", {.Class = "ReFx", .Body = FxBody(100)});
        Save("long", {.Class = "ReFx", .Body = FxBody(60000)});
        Save("wind",
             {.Class = "ReFx",
              .Body = FxBody(100),
              .Children = {Square("regend_wind_obj07_Geom", {}), Square("regend_wind_obj13_Geom", {})}});

        World = SceneObject::Create("world");
        Eye = SceneObject::Create("eye", World)->Add<Camera>();
        Eye->Object()->SetPosition({0, 0, -10});
        Camera::SetMain(Eye);
        Car = std::make_shared<FakeCar>();
        Car->Body = SceneObject::Create("car", World);
        for (std::size_t i = 0; i < 4; ++i) {
            Car->Wheels[i] = SceneObject::Create("wheel", Car->Body);
            Car->Wheels[i]->SetLocalPosition({i % 2 ? 1.0f : -1.0f, 0, i < 2 ? 1.0f : -1.0f});
        }
    }
    ~FxManagerTest() override {
        Destroy(World);
        for (int i = 0; i < 10; ++i) Frame::Run(0);
        EXPECT_TRUE(Manager()->Live().empty());
    }

    void Save(const std::string& name, const SceneNode& root) {
        Files::Replace(Folder / ("effect/" + name + ".0m"), root.Written().Bytes);
    }
    static Ref<FxManager> Manager() { return FxManager::I(); }
    auto Show(std::string_view group, bool loop = false) {
        return FxManager::F5E26B0(group, Car, size, {}, {}, loop);
    }
    std::span<const CommandBuffer::Command> Drawn() {
        Frame::Run(0.01);
        return Eye->AfterBlended.at(0)->Recorded();
    }

    TempFolder Folder;
    Ref<SceneObject> World;
    Ref<Camera> Eye;
    std::shared_ptr<FakeCar> Car;
};

TEST_F(FxManagerTest, ShowsGroupsAndReusesWhatRepeats) {
    const auto first = Show("ALL"), second = Show("all");
    ASSERT_EQ(first.size(), 3u);
    EXPECT_NE(first[0], second[0]);
    EXPECT_EQ(first[1], second[1]);
    EXPECT_EQ(Show("all", true)[2], first[2]);
    const auto file = FxManager::F5E28B5File("always", "short", Car, size, {}, {}, true);
    EXPECT_NE(file, first[1]);
    EXPECT_EQ(FxManager::F5E28B5File("always", "short", Car, size, {}, {}, true), file);
    EXPECT_FALSE(FxManager::F5E28B5File("", "nowhere", Car, size, {}, {}, true));
    EXPECT_EQ(Show("Equip_Lamp_x").size(), 1u);
    EXPECT_TRUE(Show("none").empty());

    const auto items = EffectGroups::Get("all");
    ASSERT_EQ(items.size(), 3u);
    EXPECT_EQ(items[0].Seq.size(), 3u);
    EXPECT_EQ(EffectGroups::Get("wind").size(), 1u);
    EXPECT_EQ(EffectGroups::Get("WIND").at(0).Speed.size(), 4u);
    EXPECT_NEAR(EffectGroups::Get("wind")[0].SpeedFade(150), 0.25f, 1e-6f);
}

TEST_F(FxManagerTest, GoesThroughItsStepsAndEndsOneInAFrame) {
    const auto players = Show("all");
    const auto& live = Manager()->Live();
    ASSERT_EQ(live.size(), 3u);
    Frame::Run(0.11);
    EXPECT_EQ(live[0]->Len38, 100u);
    EXPECT_EQ(live[0]->Seq30, 2u);
    Frame::Run(0.11);
    EXPECT_EQ(live[0]->Len38, 60000u);
    // Without their car all end, however long they are.
    const Ref<SceneObject> stub = players[2]->Object();
    Destroy(Car->Body);
    for (std::size_t left = 3; left-- > 0;) {
        Frame::Run(0.01);
        EXPECT_EQ(live.size(), left);
    }
    EXPECT_FALSE(stub);
}

TEST_F(FxManagerTest, RepeatsOneThatAlreadyPlaysOnce) {
    const auto once = Show("wheels");
    EXPECT_EQ(Show("wheels", true), once);
    for (const auto& instance : Manager()->Live()) EXPECT_TRUE(instance->Loop11 && instance->Node4C->B1BF);
}

TEST_F(FxManagerTest, EndsWithItsPlayer) {
    const auto player = FxManager::SpawnAnchored("long", World, {1, 2, 3}, true, 7, 500);
    ASSERT_TRUE(player);
    World->SetLocalPosition({5, 0, 0});
    Frame::Run(0.01);
    const FxInstance& instance = *Manager()->Live().at(0);
    EXPECT_EQ(instance.Node4C->T50, (Vec3{6, 2, 3}));
    EXPECT_GE(instance.Node4C->T1C0, 500u);
    Destroy(player->Object());
    Frame::Run(0.01);
    EXPECT_TRUE(Manager()->Live().empty());
}

TEST_F(FxManagerTest, PlacesEffectsByTheCarAndItsSize) {
    Car->Body->SetLocalPosition({10, 0, 0});
    Car->Body->SetLocalRotation(Quat::LookRotation({1, 1, 0}, {-1, 1, 0}));
    FxManager::F5E26B0("all", Car, {3.4f, 4, 2}, {}, {}, false);
    Frame::Run(0.01);
    const auto& live = Manager()->Live();
    const FxNode& body = *live.at(1)->Node4C;
    EXPECT_NEAR(body.S5C.Z, 2.0000768f, 1e-6f);
    EXPECT_NEAR(live[1]->Off40.Z, 2.0413554f, 1e-6f);
    EXPECT_NEAR(body.R2C[1], 1, 1e-6f);  // level, though the car climbs
    EXPECT_NEAR(body.R2C[8], 1, 1e-6f);
    const FxNode& wheel = *live[2]->Node4C;
    const Vec3 at = FxCam::G(Car->Wheels[3]->Position());
    EXPECT_LT(Length(wheel.T50 - at), 1e-5f);
    EXPECT_NEAR(wheel.R2C[3], 1.3f, 1e-5f);  // mirrored, to the right of the car
    Car->Body->SetLocalRotation(Quat::LookRotation({0, -1, 0}, {1, 0, 0}));
    Car->Wheels[3] = nullptr;
    Frame::Run(0.01);
    EXPECT_EQ(body.R2C[4], 1);  // no heading in a dive
    EXPECT_FALSE(wheel.A0);
}

TEST_F(FxManagerTest, RollsWithTheWheels) {
    Show("wheels");
    Car->Speed = {0, 0, 10};
    Frame::Run(0.05);
    float angle = 0;
    for (const auto& instance : Manager()->Live()) {
        angle += 1;  // 0.5 units, as far as the radius, for each of those that were asked for together
        EXPECT_NEAR(instance->Node4C->R2C[4], std::cos(angle), 1e-5f);
        EXPECT_EQ(instance->Node4C->R2C[0], instance->ItemC->Name == "left" ? 1 : -1);
    }
}

TEST_F(FxManagerTest, LetsCarsGoThatKeepTheirEffects) {
    struct Owner : FakeCar {
        FxManager::Handle Smoke, Bubbles;
    };
    auto car = std::make_shared<Owner>();
    const std::weak_ptr<Owner> known = car;
    car->Body = Car->Body;
    car->Smoke = FxManager::SmokeOf(car);
    const auto bubbles = car->Bubbles = FxManager::BubbleGenOf(car);
    FxManager::SetBubble(bubbles, car, true, Car->Wheels[0]);
    FxManager::F5E28B5File("", "long", car, size, {}, {}, true);
    car.reset();
    EXPECT_TRUE(known.expired());
    Frame::Run(0.01);
    EXPECT_TRUE(Manager()->Live().empty());
    EXPECT_FALSE(std::dynamic_pointer_cast<FxBubble::Gen>(bubbles)->OnC);
    FxManager::DropBubble(bubbles);
    // One whose lookup of its pipes knows it goes with its model.
    const auto burning = std::make_shared<Owner>();
    burning->Body = SceneObject::Create("model", World);
    burning->Smoke = FxManager::BlackSmokeOf(burning, [burning](int) { return Place(); });
    Destroy(burning->Body);
    Frame::Run(0.01);
    EXPECT_EQ(burning.use_count(), 1);
}

// Whatever one car's answers throw, the others keep their effects, and what is gone is released.
TEST_F(FxManagerTest, LosesTheEffectsOfAFaultyCarAlone) {
    struct Faulty : FakeCar {
        bool IsFaulty = false;
        Place Model() const override {
            if (IsFaulty) throw InvalidOperationException("no model");
            return Body;
        }
    };
    Save("lasting", {.Class = "ReFx", .Body = FxBody(60000), .Children = {Square("part", {})}});
    std::array<std::shared_ptr<Faulty>, 4> cars;
    std::vector<FxManager::Handle> smokes, bubbles;
    for (auto& car : cars) {
        car = std::make_shared<Faulty>();
        car->Body = SceneObject::Create("model", World);
        car->Wheels = Car->Wheels;
        FxManager::F5E28B5File("", "lasting", car, size, {}, {}, true);
        FxManager::SetSmoke(smokes.emplace_back(FxManager::SmokeOf(car)), true, 0);
        FxManager::SetBubble(bubbles.emplace_back(FxManager::BubbleGenOf(car)), car, true, Car->Wheels[0]);
    }
    for (int i = 0; i < 3; ++i) Frame::Run(0.5);
    EXPECT_EQ(Drawn().size(), 9u);  // all bubbles at once
    cars[0]->IsFaulty = cars[3]->IsFaulty = true;
    Destroy(cars[1]->Body);
    EXPECT_EQ(Drawn().size(), 3u);
    EXPECT_EQ(smokes[1].use_count(), 1);
    cars[0]->IsFaulty = cars[3]->IsFaulty = false;
    EXPECT_EQ(Drawn().size(), 7u);
    for (const auto& gen : bubbles) FxManager::DropBubble(gen);
    for (int i = 0; i < 3; ++i) Frame::Run(1);  // until their bubbles have burst
}

// A group goes on without what its lamp has failed for.
TEST_F(FxManagerTest, ShowsTheRestOfAGroupWhoseLampFails) {
    const auto lamp = []() -> Place { throw InvalidOperationException("no lamp"); };
    EXPECT_EQ(FxManager::F5E26B0("lit", Car, size, {}, lamp, false).size(), 1u);
    EXPECT_EQ(Car->Body->ChildCount(), 5u);  // four wheels, and its player
}

TEST_F(FxManagerTest, StartsEffectsWhileItAsksForALamp) {
    int left = 0;
    const auto lamp = [&] {
        for (; left > 0; --left) FxManager::SpawnAnchored("long", World, {}, false, 0, 0);
        return Place();
    };
    FxManager::F5E26B0("Equip_Lamp_x", Car, size, {}, lamp, false);
    left = 100;
    Frame::Run(0.01);
    EXPECT_EQ(Manager()->Live().size(), 101u);
    for (const auto& instance : Manager()->Live())
        if (instance->Stub) Destroy(instance->Stub->Object());
    for (int i = 0; i < 101; ++i) Frame::Run(0);
}

// A lookup may be the last to know its car.
TEST_F(FxManagerTest, StartsEffectsOfACarThatEndsWithItsEffect) {
    struct Farewell : FakeCar {
        ~Farewell() override {
            for (int i = 0; i < 100; ++i) FxManager::SpawnAnchored("short", Body, {}, false, 0, 0);
        }
    };
    auto car = std::make_shared<Farewell>();
    car->Body = World;
    FxManager::F5E28B5File(
        "", "short", car, size, [car](int) { return Place(); }, {}, false);
    car.reset();
    Show("all");
    Frame::Run(0.11);
    EXPECT_EQ(Manager()->Live().size(), 103u);
    for (int i = 0; i < 103; ++i) Frame::Run(0.2);
}

TEST_F(FxManagerTest, TintsWindBySpeed) {
    Show("wind", true);
    const FxNode& root = *Manager()->Live().at(0)->Node4C;
    const auto tint = [&](float kmh) {
        Car->Kmh = kmh;
        Frame::Run(0.01);
        EXPECT_FALSE(root.Children[1]->HasSpeedTint);
        return root.Children[0]->Tint17C;
    };
    EXPECT_EQ(tint(0), 0xFFFF0000u);
    EXPECT_EQ(tint(25), 0xBE4000BFu);  // its alpha of 1.75 wraps
    EXPECT_EQ(tint(100), 0x800000FFu);
    EXPECT_EQ(Drawn().size(), 2u);
    tint(300);  // without any alpha
    EXPECT_TRUE(Drawn().empty());
}

TEST_F(FxManagerTest, ShowsEffectsAgainThatTheLevelHadHidden) {
    Save("lasting", {.Class = "ReFx", .Body = FxBody(60000), .Children = {Square("part", {})}});
    FxManager::F5E28B5File("", "lasting", Car, size, {}, {}, false);
    for (const int level : {0, 3, 0}) {
        FxManager::EffectLevel119094C = level;
        EXPECT_EQ(Drawn().size(), level == 0 ? 1u : 0u);
    }
}

TEST_F(FxManagerTest, DrawsInAsFewStepsAsTheOrderAllows) {
    const auto add = Blend(5, 2), mix = Blend(5, 6);
    SceneNode root{.Class = "ReFx", .Body = FxBody(60000), .Children = {Square("part", {add})}};
    SceneNode same = root.Children[0];
    same.Body =
        StreamWriter().Zeros(12)(std::uint16_t{0x27BB}, std::uint16_t{5});  // the first one's triangles
    root.Children.insert(root.Children.end(), 599, same);
    root.Children.insert(root.Children.end(), {Square("glass", {mix}), same, same});
    root.Children.insert(root.Children.end(), {Sparks(2, ""), Sparks(2, ""), Sparks(6, ""), Sparks(2, "")});
    Save("many", root);
    ASSERT_TRUE(FxManager::SpawnAnchored("many", World, {}, false, 0, 100));
    std::vector<std::size_t> places;
    std::vector<int> indices;
    for (const auto& command : Drawn()) {
        places.push_back(command.Places.size());
        indices.push_back(command.Shape->SubMeshes().at(command.SubMesh).IndexCount);
    }
    EXPECT_EQ(places, (std::vector<std::size_t>{500, 100, 1, 2, 1, 1, 1}));
    EXPECT_EQ(indices, (std::vector<int>{3, 3, 3, 3, 144, 72, 72}));
    FxRenderer::TestSkip = {"GLASS", "#part"};
    EXPECT_EQ(Drawn().size(), 3u);
    FxRenderer::TestSkip.clear();
}

TEST_F(FxManagerTest, TakesNoMemoryFromFrameToFrame) {
    SceneNode root{
        .Class = "ReFx", .Body = FxBody(60000), .Children = {Sparks(2, "a long name of a texture")}};
    root.Children.push_back(Square("part", {Blend(5, 2), Skin("a long name of a texture")}));
    Save("steady", root);
    FxManager::SpawnAnchored("steady", World, {}, false, 0, 0);
    for (int i = 0; i < 120; ++i) Frame::Run(0.01);
    const std::int64_t before = Testing::HeapUse::Allocations;
    for (int i = 0; i < 20; ++i) Frame::Run(0.01);
    EXPECT_EQ(Testing::HeapUse::Allocations, before);
}

TEST_F(FxManagerTest, SmokesAndBubbles) {
    const auto smoke = FxManager::SmokeOf(Car);
    EXPECT_EQ(FxManager::SmokeOf(Car), smoke);
    const auto& particles = std::dynamic_pointer_cast<FxSmoke>(smoke)->Live();
    FxManager::SetSmoke(smoke, true, -5);
    for (int i = 0; i < 2; ++i) Frame::Run(0.02);
    EXPECT_TRUE(particles.empty());
    Frame::Run(1);
    EXPECT_EQ(particles.size(), 32u);  // of both rear wheels
    EXPECT_EQ(particles[0].p7 - particles[1].p7, 62u);
    EXPECT_EQ(Drawn().size(), 1u);
    // Back in sight after a minute: nothing older than its life.
    Car->Body->SetLocalPosition({0, 0, 100});
    for (int i = 0; i < 60; ++i) Frame::Run(1);
    EXPECT_TRUE(particles.empty());
    Car->Body->SetLocalPosition(Vec3());
    Frame::Run(0.01);
    EXPECT_EQ(particles.size(), 66u);

    const auto gen = FxManager::BubbleGenOf(Car);
    const auto& source = *std::dynamic_pointer_cast<FxBubble::Gen>(gen);
    Car->Kmh = source.Limit30;
    FxManager::SetBubble(gen, Car, true, Car->Wheels[0]);
    EXPECT_FALSE(source.OnC);
    Car->Kmh = 20;
    FxManager::SetBubble(gen, Car, true, Car->Wheels[0]);
    FxManager::SetBubble(smoke, Car, true, Car->Wheels[0]);
    Frame::Run(0.01);
    EXPECT_EQ(source.Alive2C, 7);
    EXPECT_EQ(Drawn().size(), 2u);
    FxManager::DropBubble(gen);
    FxManager::SetSmoke(smoke, false, 0);
    for (int i = 0; i < 5; ++i) Frame::Run(1);
    EXPECT_EQ(source.Alive2C, 0);
    EXPECT_TRUE(particles.empty());

    FxManager::SmokeOf(nullptr);
    Manager()->OnPreCullCam(*Eye);  // asked for after the late steps of the frame
}

TEST_F(FxManagerTest, TakesNoFileForMissingThatTheDiskRefuses) {
    struct List {
        std::string Text;
        void Read(std::string_view text) { Text = text; }
    };
    Files::Replace(Folder / "effect/bubbletest.xml", "<bubble particles='3'/>");
    Demo::DiskFaults::FailReads(1 << 30);
    EXPECT_EQ(FxBubble::NewGen()->N28, 7);
    EXPECT_EQ(KnownEffectList<List>().Text, "");
    Demo::DiskFaults::FailReads(0);
    EXPECT_EQ(FxBubble::NewGen()->N28, 3);
    EXPECT_TRUE(Testing::RunUntil([] { return !KnownEffectList<List>().Text.empty(); }));
}

TEST_F(FxManagerTest, AnswersDevelopers) {
    Show("all");
    const Testing::CaughtLog log;
    Manager()->Live()[0]->Node4C->S5C = {-0.0001f, 1, -0.0f};
    EXPECT_EQ(FxManager::TestCmd({"fx"}), "instances 3");
    EXPECT_EQ(log.Count("FXD inst item=always file=long"), 1);
    EXPECT_EQ(log.Count("rootScl 0.000 1.000 0.000"), 1);
    EXPECT_EQ(FxManager::TestCmd({"fx", "scan"}), "FXSCAN files 4 read 3 missing 1 with DESTALPHA 0");
    EXPECT_EQ(FxManager::TestCmd({"fx", "skip", "a,,b"}), "skip a,,b");
    EXPECT_EQ(FxRenderer::TestSkip, (std::vector<std::string>{"a", "", "b"}));
    EXPECT_EQ(FxManager::TestCmd({"fx", "skip"}), "skip none");
    EXPECT_EQ(FxManager::TestCmd({"fx", "tf", "128"}), "tf 128");
    EXPECT_THROW(FxManager::TestCmd({"fx", "tf", "x"}), InvalidDataException);
    EXPECT_EQ(FxManager::TestCmd({"fx", "tf"}), "tf -1");
    EXPECT_EQ(FxManager::TestCmd({"fx", "probed"}), "not yet");
    EXPECT_EQ(FxManager::TestCmd({"fx", "probe", "0.5", "0.5"}), "probe set");
    Frame::Run(0.01);
    EXPECT_TRUE(FxManager::TestCmd({"fx", "probed"}).starts_with("probe 0.500 0.500 target backbuffer"));
}

}  // namespace
}  // namespace Velmora::World::FxPcSys
