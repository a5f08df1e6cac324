// The stand-in game after its login: a city with traffic and people, in which a car drives.
#pragma once

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "data/StartWords.h"
#include "demo/logic/CarModel.h"
#include "demo/logic/GameMain.h"
#include "demo/logic/Hud.h"
#include "platform/assets/Resources.h"
#include "standins/servers/GameServer.h"
#include "tests/support/CaughtLog.h"
#include "tests/support/GameFolder.h"
#include "tests/support/RunUntil.h"
#include "world/people/Person.h"

namespace Velmora::Testing {

class City {
  public:
    using Object = Platform::Ref<Platform::SceneObject>;

    // Logs in and enters the city. `startWords` say who drives: with "-unattended SECONDS" the autopilot, and
    // with "-ownserver" the test, as long as it presses keys.
    explicit City(const std::string& startWords)
        : Server({.CarSpec = Demo::MakeCarSpec().ToBytes(), .OtherCarPath = {}, .KeepsMessages = true}) {
        using namespace Platform;
        Resources::Put("config", fmt::format("-server 127.0.0.1:{} {}", Server.Port(), startWords));
        World::StartWords::ReloadArgs();
        _game->Add<Main::GameMain>();
        if (!RunUntil([] { return Thing::Count<Main::Hud>() > 0; }))
            throw Exception("the game did not get into the city");
        Logic = Thing::Existing<Main::Field>().at(0);
        Car = Logic->Object()->Get<Main::PlayerCar>();
        View = Camera::Main();
        for (const auto& object : Thing::Existing<SceneObject>())
            if (object->Name == Main::CarModel::Folder && object->IsActiveInTree() && object != Car->Body())
                Traffic.push_back(object);
        for (const auto& person : Thing::Existing<World::Person>()) {
            People.push_back(person->Object());
            person->SetEnabled(false);  // saves the time for the animation
        }
        View->LayerMask = 0;  // saves the time for drawing the city
    }
    ~City() {
        for (const auto& field : Platform::Thing::Existing<Main::Field>()) Platform::Destroy(field->Object());
        Platform::Destroy(_game);
        Platform::Frame::Run(0);
    }

    // Waits until the tiles around the car are loaded. In a test, the car drives faster than that happens.
    void LoadTiles() {
        const auto city = Platform::SceneObject::Find("city")->Get<World::CityStreamer>();
        EXPECT_TRUE(RunUntil([&] { return !city->Loading(); }, 0));
    }
    void RunFrame(double seconds) {
        LoadTiles();
        Seconds += seconds;
        Platform::Frame::Run(seconds);
    }

    Demo::GameServer Server;
    Platform::Ref<Main::Field> Logic;
    Platform::Ref<Main::PlayerCar> Car;
    Platform::Ref<Platform::Camera> View;
    std::vector<Object> Traffic, People;
    double Seconds = 0;  // game time since the start of the drive

  private:
    const CaughtLog _log;  // keeps the log away from the terminal
    const GameFolder _data;
    const Object _game = Platform::SceneObject::Create("game");
};

}  // namespace Velmora::Testing
