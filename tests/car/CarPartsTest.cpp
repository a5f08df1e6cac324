// Tests of the moving pieces of cars.
#include "car/building/CarParts.h"

#include "audio/GameSound.h"
#include "platform/assets/Resources.h"
#include "standins/files/SoundFiles.h"
#include "tests/car/CarData.h"
#include "tests/support/RunUntil.h"

namespace Velmora::World {
namespace {

using namespace Platform;

// The base constructor runs before the members are initialised, so the main thread is claimed and
// the game data is written before the car exists. Car must stay declared before Parts, which is
// added to it.
struct CarPartsTest : Testing::CarTest {
    CarPartsTest() { Frame::Run(0.1); }  // so that the next frame has a known length
    ~CarPartsTest() override { Destroy(Car); }

    // Adds a piece whose keys turn it about the vertical axis, by one radian per second.
    Ref<SceneObject> Add(int slot, int index, float seconds) {
        KqModel::Part part{.Slot = slot, .Index = index, .T = {0, seconds}};
        // The angle in radians equals the time within the keys in seconds, so the tests can read
        // the position in a track from the angle.
        part.Euler = {{}, {0, 0, seconds}};
        const auto object = SceneObject::Create("piece", Car);
        Parts->Add(slot, index, object, part);
        return object;
    }
    static float Angle(const Ref<SceneObject>& object) {
        const Vec3 ahead = object->LocalRotation() * Vec3::Forward();
        return std::abs(std::atan2(ahead.X, ahead.Z));
    }
    void Run(int frames) {
        for (int i = 0; i < frames; ++i) Frame::Run(0.1);
    }

    Ref<SceneObject> Car = SceneObject::Create("car");
    Ref<CarParts> Parts = Car->Add<CarParts>();
};

TEST_F(CarPartsTest, OpensAndClosesDoorsByTheirKeys) {
    const auto shortTrack = Add(1, 0, 1.166f), longTrack = Add(1, 1, 2);
    Parts->AddFixedDoor(0);  // does not replace the door that moves
    Parts->AddFixedDoor(2);
    Parts->Own = true;  // The doors make sounds.
    // SetDoor returns the seconds that the movement takes. That is 0 for a door that is already
    // open, does not exist or has no keys, but a door without keys still counts as open.
    EXPECT_EQ(Parts->SetDoor(0, true), 1.166f);
    EXPECT_EQ(Parts->SetDoor(0, true), 0);
    EXPECT_EQ(Parts->SetDoor(9, true), 0);
    EXPECT_EQ(Parts->SetDoor(2, true), 0);
    EXPECT_TRUE(Parts->IsOpen(2));
    Parts->SetDoor(1, true);
    Run(5);
    EXPECT_NEAR(Angle(shortTrack), 0.5f, 0.001f);
    Run(20);
    EXPECT_NEAR(Angle(shortTrack), 1.166f, 0.001f);

    EXPECT_EQ(Parts->SetDoor(0, false), 1.166f);  // opens backwards
    // The longer track has its own keys for closing, which start at 1.166 and take 0.5 seconds.
    // After two frames it is at 1.166 + 0.2 = 1.366, while the short track has run back to 1.166 -
    // 0.2 = 0.966.
    EXPECT_NEAR(Parts->SetDoor(1, false), 0.5f, 0.001f);
    Run(2);
    EXPECT_NEAR(Angle(shortTrack), 0.966f, 0.001f);
    EXPECT_NEAR(Angle(longTrack), 1.366f, 0.001f);
    Parts->SetDoor(0, true);  // while it is still closing
    // Opening starts again at the first key, not at the 0.966 where the door was.
    EXPECT_NEAR(Angle(shortTrack), 0, 0.001f);
    Run(20);
    EXPECT_NEAR(Angle(shortTrack), 1.166f, 0.001f);
    EXPECT_EQ(longTrack->LocalRotation(), Quat());

    // A door that is closed while it opens stays closed.
    Parts->SetDoor(1, true);
    Run(2);
    Parts->SetDoor(1, false);
    Run(20);
    EXPECT_EQ(longTrack->LocalRotation(), Quat());
}

TEST_F(CarPartsTest, MakesTheSoundsOfDoorsAndBoot) {
    EXPECT_TRUE(Testing::RunUntil([] { return GameSound::Has("ef_mi_door_open"); }));
    for (int i = 0; i < 3; ++i) Parts->AddFixedDoor(i);
    Parts->SetDoor(0, true);  // silent, because it is another player's car
    // The third argument goes before Own: true makes a sound even for another player's car, and
    // false below silences the player's own.
    Parts->SetDoor(0, false, true);
    Parts->Own = true;
    Parts->SetDoor(0, true);
    Parts->SetDoor(1, true, false);
    Parts->SetBoot(true);
    // Doors 0 and 1 and the boot are open now, so two door sounds and one of the boot follow. Door
    // 2 was never opened and stays silent.
    Parts->CloseAll();
    std::string sounds;
    for (const std::string& line : Logged.Take())
        if (line.starts_with("sound: ef_mi_")) sounds += line.substr(13, line.find(' ', 13) - 13) + " ";
    EXPECT_EQ(sounds, "door_close door_open trunk_open door_close door_close trunk_close ");
}

TEST_F(CarPartsTest, PlaysTheSoundOfADoorWhereTheCarIs) {
    // GameSound remembers for which sounds there is no file, and other tests have none for doors.
    const auto forgetFiles = [] {
        Destroy(GameSound::Ensure()->Object());
        Frame::Run(0.1);
    };
    forgetFiles();
    const ByteBuffer tone = Testing::OggTone(1);
    const std::string file = "sound/fx/car/door_open";
    Put(file, {reinterpret_cast<const char*>(tone.data()), tone.size()});
    Car->SetPosition({1, 2, 3});
    for (int i = 0; i < 3; ++i) Parts->AddFixedDoor(i);
    Parts->SetDoor(0, true, true);
    // The source can take some frames to appear. ASSERT ends the test if it does not, because the
    // next line uses what Find returns.
    ASSERT_TRUE(Testing::RunUntil([] { return bool(SceneObject::Find("sound")); }));
    const auto sound = SceneObject::Find("sound")->Get<SoundSource>();
    EXPECT_EQ(sound->Object()->Position(), Vec3(1, 2, 3));
    EXPECT_EQ(sound->Volume, GameSound::FxVolume);
    Destroy(sound->Object());
    // The file must go before the sounds are forgotten, so that other tests find it missing again.
    // The test of door sounds reads the log lines about missing files.
    Files::Delete(GameData::Path(file));
    forgetFiles();
}

TEST_F(CarPartsTest, ReadsDoorTimesFromTheCarsFile) {
    const auto door = Add(1, 0, 3);
    Put("times.xml",
        "<doorani door='0' start='1000' open='500' close='1500' more='1'/>"
        "<doorani door='7' start='1' open='1' close='1'/>");
    // The times are in milliseconds: opening takes 500 and runs from angle 0 to 0.5, and start
    // neither delays it nor shifts its keys. Neither the entry for the absent door 7 nor the
    // missing second file disturbs the times of door 0.
    Parts->LoadTimes("times.xml");
    Parts->LoadTimes("nowhere.xml");
    EXPECT_EQ(Parts->SetDoor(0, true), 0.5f);
    EXPECT_NEAR(Angle(door), 0, 0.001f);
    Run(9);
    EXPECT_NEAR(Angle(door), 0.5f, 0.001f);
    EXPECT_EQ(Parts->SetDoor(0, false), 1.5f);
}

TEST_F(CarPartsTest, TellsThePassengerDoorAndTheOpenDoors) {
    EXPECT_FALSE(CarParts::Of({}));
    EXPECT_EQ(Parts->SetBoot(true), 0);
    std::vector<int> passengerDoors;
    for (int count = 0; count < 10; ++count) {
        passengerDoors.push_back(Parts->PassengerDoor());
        Parts->AddFixedDoor(count);
    }
    // With two or three doors the passenger gets door 1, and from four on door 3. Set 12 is beyond
    // the ten doors and gives the last one, 9.
    EXPECT_EQ(passengerDoors, (std::vector{-1, 0, 1, 1, 3, 3, 3, 3, 3, 3}));
    Parts->PassengerSet = 12;
    EXPECT_EQ(Parts->PassengerDoor(), 9);
    for (int i = 0; i < 10; ++i) Parts->SetDoor(i, true);
    // The bits cover only doors 0 to 7, although ten are open, and the argument leaves one door
    // out: 255 - 4 = 251. With -1, none is left out.
    EXPECT_EQ(Parts->DoorBits(2), 251);
    Parts->CloseAll();
    EXPECT_EQ(Parts->DoorBits(-1), 0);
}

TEST_F(CarPartsTest, LetsTheRoofFinishItsMovementButNotTheHeadlights) {
    const auto roof = Add(2, 0, 2);
    const auto headlight = Add(4, 0, 2);
    Parts->SetRoof(true);
    Parts->SetHead(true);
    Run(2);
    EXPECT_NEAR(Angle(roof), 0.2f, 0.001f);
    // The roof ignores this while it moves and goes on to its open position at 0.5. The headlights
    // obey at once: they jump to 0.5, where their closing keys start, and run on to 1.
    Parts->SetRoof(false);
    Parts->SetHead(false);
    EXPECT_TRUE(Parts->RoofOpen());
    EXPECT_FALSE(Parts->HeadOn());
    EXPECT_NEAR(Angle(headlight), 0.5f, 0.001f);
    Run(8);
    EXPECT_NEAR(Angle(roof), 0.5f, 0.001f);
    EXPECT_NEAR(Angle(headlight), 1, 0.001f);
    Parts->SetRoof(false);
    EXPECT_FALSE(Parts->RoofOpen());
    Parts->SetAero(true);
    EXPECT_FALSE(Parts->AeroOn());  // The car has no wings.
}

TEST_F(CarPartsTest, OpensAllDoorsForDevelopersAfterTwoSeconds) {
    Resources::Put("config", "-dooropen");
    GameData::ReloadArgs();
    const auto newCar = SceneObject::Create("new car", Car)->Add<CarParts>();
    for (int i = 0; i < 3; ++i) newCar->AddFixedDoor(i);
    // Checks after 1.5 and 2.5 seconds keep well clear of the limit, so rounding of the frame
    // times does not matter.
    Run(15);
    EXPECT_EQ(newCar->DoorBits(-1), 0);
    Run(10);
    EXPECT_EQ(newCar->DoorBits(-1), 7);
    // The arguments outlive this test, so they are loaded again from the restored config for the
    // tests that follow.
    Resources::Restore();
    GameData::ReloadArgs();
}

TEST_F(CarPartsTest, PicksThePartsThatCanMove) {
    const auto model = [](int slot, int index, bool hasKeys, bool hasShape) {
        auto made = std::make_shared<KqModel>();
        made->Parts.push_back({.Slot = slot, .Index = index});
        if (hasKeys) {
            made->Parts[0].T = {0};
            made->Parts[0].Euler = {{}};
        }
        if (hasShape) made->Submeshes.push_back({.Slot = slot, .Part = index});
        return CarParts::Model(made);
    };
    const std::vector models{model(1, 3, true, false), model(1, 3, true, true), model(1, 3, true, true),
                             model(1, 5, false, true), model(3, 0, true, true), CarParts::Model()};
    std::set<int> doors;
    // A part needs both keys and a shape, and the first such model wins, here model 1 and not 2.
    // Door 5 has no keys and is only listed in doors. Slot 3 is not picked despite its keys and
    // shape, and the empty model is passed over.
    const auto picked = CarParts::Pick(models, doors);
    EXPECT_EQ(doors, (std::set{3, 5}));
    ASSERT_EQ(picked.size(), 1u);
    // The result points into the models, so they must outlive it.
    EXPECT_EQ(picked.at({1, 3}), &models[1]->Parts[0]);
}

}  // namespace
}  // namespace Velmora::World
