#include "Field.h"

#include <fmt/format.h>

#include <algorithm>

#include "CarModel.h"
#include "Crowd.h"
#include "Hud.h"
#include "PartyVoice.h"
#include "Reporting.h"
#include "Unattended.h"
#include "base/Files.h"
#include "base/Futures.h"
#include "base/Numbers.h"
#include "base/WorkerPool.h"
#include "boot/screens/LoadingScreen.h"
#include "car/building/CarBuilder.h"
#include "car/building/CarLook.h"
#include "data/GameData.h"
#include "data/StartWords.h"
#include "net/messages/Cars.h"
#include "platform/core/Time.h"
#include "platform/device/Screen.h"
#include "world/city/Breakables.h"
#include "world/light/EnvPreset.h"
#include "world/light/PcLook.h"

namespace Velmora::Main {

using namespace Platform;
using World::CarBuilder, World::EnvPreset, World::GameData, World::StartWords;

static constexpr const char* area = "kr";
enum Phase { Day = 1, Sunset, Night, Sunrise };

// Returns where the player starts, in game space: on a road of the made-up city. The car looks south, along
// -y. "./run --city X,Y" moves that city, and two start words say how far.
static Vec3 StartPosition() {
    const auto metresAfter = [](std::string_view word) {
        return ToNumber<float>(StartWords::After(word).value_or("")).value_or(0);
    };
    return Vec3{251.5f, 700, 0} + Vec3{metresAfter("-cityeast"), metresAfter("-citynorth"), 0};
}

// ---- Entering the city

// The loading screen disappears by itself when this is no longer called.
static void DrawLoadingScreen() { UI::LoadingScreen::Draw("", -1, "", "FieldGameStage"); }

// Starts to load everything that the first frames show, draws the loading screen until it is ready, and
// creates the city and the cars.
Coroutine Field::Enter() {
    ReportStep("Entering the city");
    Screen::KeepAwake();  // drivers do not always touch the screen
    // The object id of the player's own car, as GameClient::SendCarStatus sends it.
    const std::uint64_t ownCarId = std::uint64_t{_client.CharacterId()} << 16;
    _others = Object()->Add<OtherCars>(ownCarId);
    const Vec3 start = StartPosition();
    auto entry = _client.EnterFieldAsync(GameClient::CityRegion(start.X, start.Y), start.X, start.Y, start.Z);

    const auto light = EnvPreset::Prepare(EnvPreset::ForPhase(Day), area);
    // Wait for the disk if it is silent, because nobody can drive without these files.
    auto carFiles = WorkerPool::Shared().Run([stop = _stop.get_token()] {
        const Files::Patience patience(GameData::Root(), stop);
        return PlayerCar::Files::Read();
    });
    auto roads = WorkerPool::Shared().Run([stop = _stop.get_token()] {
        const Files::Patience patience(GameData::Root(), stop);
        const std::string path = fmt::format("field/{}/traffic.0m", area);
        const ByteBuffer bytes = GameData::Bytes(path);
        try {
            return std::make_shared<const World::RoadNetwork>(bytes);
        } catch (const std::exception& error) {
            throw InvalidDataException(path + ": " + error.what());
        }
    });
    auto effectsAndPeople = Crowd::Prepare();
    effectsAndPeople.push_back(Drive::PortFire::Prepare(0));
    std::vector<std::unique_ptr<CarBuilder::Prep>> models;
    models.push_back(World::CarLook().Prepare(CarModel::Folder, 0, true));
    // The traffic needs one model for each paint, and each of them has to be prepared.
    for (std::size_t i = 0; i < Traffic::Paints.size(); ++i)
        models.push_back(CarBuilder::Prepare(CarModel::Folder, 0, {}, 0));
    const auto areFilesReady = [&] {
        return IsReady(carFiles) && IsReady(roads) &&
               std::ranges::all_of(effectsAndPeople, IsReady<std::future<void>>) &&
               std::ranges::all_of(models, [](const auto& model) { return model->Done(); });
    };

    while (!IsReady(light)) {
        DrawLoadingScreen();
        co_await NextFrame{};
    }
    CreateCity(start);
    while (_city->Loading() || !areFilesReady() || !IsReady(entry)) {
        DrawLoadingScreen();
        co_await NextFrame{};
    }
    // The car arrives before the reply, but GameMain may pass it on only in the next frame.
    co_await NextFrame{};
    const bool hasReplied = entry.get();
    if (!hasReplied || !_carSpec) {
        _error = hasReplied ? "The server sent no car." : "The server did not reply.";
        co_return;
    }
    try {
        _roads = roads.get();
        CreateCars(carFiles.get());
    } catch (const std::exception& error) {
        QuitWithError(error.what());  // a file is missing or damaged
        co_return;
    }
    Object()->Add<Crowd>(_roads, _car);
    Object()->Add<Hud>(_car, _others, _camera);
    Object()->Add<PartyVoice>();
    ReportStep("Driving");
    RunCoroutine(ChangeTimeOfDay());
    RunCoroutine(ReportEachSecond());
}

// Creates the light, the camera, and the city, which begins to load its tiles around the start.
void Field::CreateCity(const Vec3& start) {
    _sun = World::PcLook::Apply();
    _camera = SceneObject::Create("camera")->Add<Camera>();
    Camera::SetMain(_camera);
    World::PcLook::Camera(_camera);

    _ground->SetFrame({}, start, 0);  // PlayerCar places the car at the origin of physics space
    _city = SceneObject::Create("city")->Add<World::CityStreamer>();
    // The handlers share ownership of the ground, because worker threads may still call the first one when
    // this object is destroyed.
    _city->TileParsed().Add([ground = _ground](const std::string& name, const World::KqfTile* tile) {
        ground->Prepare(name, tile);
    });
    _city->TileReady.Add([ground = _ground](const Ref<SceneObject>& tile) {
        ground->Activate(tile->Name);
        World::Breakables::Prune();  // forgets the pieces of tiles that were removed
    });
    _city->TileRemoved.Add([ground = _ground](const std::string& name) { ground->Deactivate(name); });
    _city->Area = area;
    _city->LoadAround(GameData::ToEngine(start), /*now*/ false);
}

// Creates the player's car and the traffic, and connects them with each other.
void Field::CreateCars(const PlayerCar::Files& files) {
    _car = Object()->Add<PlayerCar>(_client, _ground, _roads, *_carSpec, files);
    _city->Target = _car->Body();
    _traffic = Object()->Add<Traffic>(_roads, _ground, _car);
    _car->HasGround = [city = _city, ground = _ground](const Vec3& position) {
        const auto [column, row] = World::KqfTile::TileOf(position.X, position.Y);
        // Some tiles have no ground, so only wait while there are tiles to load.
        return !city->Loading() || ground->IsActive(World::KqfTile::Name(area, column, row));
    };
    _car->BeforeTick = [traffic = _traffic](Exact::CarPhysics& physics) { traffic->PrepareTick(physics); };
    _car->OtherPositions = [traffic = _traffic, others = _others] {
        auto positions = traffic->Positions();
        for (const auto& [id, car] : others->All())
            if (car.Model) positions.push_back(car.Motion.Position());
        return positions;
    };
}

void Field::HandleMessage(const std::string& from, const Core::Packets::Packet& message) {
    using namespace Protocol::GameServer;
    if (const auto* spec = dynamic_cast<const MobileCarSpec*>(&message)) {
        _carSpec = Exact::CarSpec::FromBytes(spec->Data);
    } else if (const auto* closed = dynamic_cast<const Disconnected*>(&message)) {
        // The game continues without an agent server, but not without the game server.
        if (closed->Who == "game") _error = "The connection to the server was lost.";
    } else {
        _others->HandleMessage(from, message);
    }
}

// ---- In the city

// Lets the four phases of the day follow each other. They are short, so that the player sees all of them.
Coroutine Field::ChangeTimeOfDay() {
    const double phaseLength = IsUnattended() ? 6 : 60;  // seconds
    for (;;)
        for (const Phase phase : {Day, Sunset, Night, Sunrise}) {
            EnvPreset::Apply(EnvPreset::ForPhase(phase), area);
            _car->SetHeadlights(phase != Day);
            co_await Seconds(phaseLength * 0.8);
            if (phase == Day) SaveScreenshot("5-city-by-day");
            if (phase == Night) SaveScreenshot("6-city-by-night");
            co_await Seconds(phaseLength * 0.2);
        }
}

// Updates the totals for the report at the end. If the app runs unattended, also reports the drive each
// second.
Coroutine Field::ReportEachSecond() {
    for (;;) {
        co_await Seconds(1);
        ++_seconds;
        _drivenDistance = _car->DrivenDistance();
        _highestSpeed = std::max(_highestSpeed, _car->Speed());
        std::string line = fmt::format("{:4.0f} m  {:3.0f} km/h  gear {}", _drivenDistance,
                                       _car->Speed() * 3.6f, _car->Gear());
        int others = 0;
        for (const auto& [id, car] : _others->All()) {
            if (!car.Model) continue;
            ++others;
            line += "  " + OtherCars::Label(car, _car->Position());
        }
        _mostOthers = std::max(_mostOthers, others);
        if (IsUnattended()) ReportDrive(line);
    }
}

// Moves the camera behind the car. It turns more slowly than the car, and stays in front of walls.
void Field::LateUpdate() {
    if (!_car) return;
    constexpr float distance = 6.5f, height = 2.3f;  // metres from the car
    constexpr float lookHeight = 1.2f;               // metres above the car's origin, where the camera looks
    constexpr float margin = 0.2f;                   // metres that must be free on all sides of the camera
    const Vec3 car = _car->Body()->Position();
    const Vec3 carDirection = GameData::ToEngine(_car->Direction());
    const float part = 1 - std::exp(-5 * Time::Delta());
    _followDirection = Normalised(_followDirection + (carDirection - _followDirection) * part);

    // Measure how far behind the car the camera can be.
    const Vec3 from = GameData::ToGame(car + Vec3::Up() * height);
    const Vec3 backwards = -GameData::ToGame(_followDirection);
    const float free =
        _ground->Grid.BoxQuery({from.X, from.Y, from.Z}, {backwards.X, backwards.Y, backwards.Z}, margin,
                               margin, distance, /*skipGround*/ true);
    const auto camera = _camera->Object();
    camera->SetPosition(car - _followDirection * std::min(free, distance) + Vec3::Up() * height);
    camera->SetRotation(Quat::LookRotation(car + Vec3::Up() * lookHeight - camera->Position()));
}

// ---- The end

void Field::OnDestroyed() {
    _stop.request_stop();
    if (_city) Destroy(_city->Object());
    if (_sun) Destroy(_sun->Object());
    if (_camera) Destroy(_camera->Object());
    _client.LeaveField();
    ReportStep(fmt::format("Drove {:.0f} m, at most {:.0f} km/h, with {} other player{} around",
                           _drivenDistance, _highestSpeed * 3.6f, _mostOthers, _mostOthers == 1 ? "" : "s"));
    if (IsUnattendedTimeOver()) CheckUnattendedDrive();
}

// Ends the app with an error if the game did not work as expected. An unattended game is also a test.
void Field::CheckUnattendedDrive() const {
    constexpr int secondsToStart = 3;
    constexpr int leastSpeed = 5;  // metres per second, on average
    if (_seconds == 0) return QuitWithError("The time was over before the car could drive.");
    if (_drivenDistance < leastSpeed * (_seconds - secondsToStart)) QuitWithError("The car did not get far.");
    // Only the stand-in server always has another player.
    if (_mostOthers == 0 && StartWords::Has("-ownserver")) QuitWithError("No other player was seen.");
}

}  // namespace Velmora::Main
