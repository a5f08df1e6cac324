#include "Field.h"

#include <fmt/format.h>

#include <algorithm>

#include "Crowd.h"
#include "Evening.h"
#include "Hud.h"
#include "PartyVoice.h"
#include "base/Futures.h"
#include "base/WorkerPool.h"
#include "boot/screens/LoadingScreen.h"
#include "car/building/CarBuilder.h"
#include "car/building/CarLook.h"
#include "data/GameData.h"
#include "net/messages/Cars.h"
#include "platform/core/Time.h"
#include "world/light/EnvPreset.h"
#include "world/light/PcLook.h"

namespace Velmora::Main {

using namespace Platform;
using World::GameData;

static constexpr const char* area = "kr";
static constexpr Vec3 start{251.5f, 700, 0};  // in game space; the car looks south, along -y
enum Phase { Day = 1, Sunset, Night, Sunrise };

static void DrawLoading() { UI::LoadingScreen::Draw("", -1, "", "FieldGameStage"); }

void Field::BuildCity() {
    World::PcLook::Apply();
    _camera = SceneObject::Create("camera")->Add<Camera>();
    Camera::SetMain(_camera);
    World::PcLook::Camera(_camera);

    _ground->SetFrame({}, start, 0);
    _city = SceneObject::Create("city")->Add<World::CityStreamer>();
    // Workers call the first one, maybe still when this is gone.
    _city->TileParsed().Add([ground = _ground](const std::string& name, const World::KqfTile* tile) {
        ground->Prepare(name, tile);
    });
    _city->TileReady.Add([ground = _ground](const Ref<SceneObject>& tile) { ground->Activate(tile->Name); });
    _city->TileRemoved.Add([ground = _ground](const std::string& name) { ground->Deactivate(name); });
    _city->Area = area;
    _city->LoadAround(GameData::ToEngine(start), false);
}

// All that the first frames show is read before, and beside the loading screen.
Coroutine Field::Enter() {
    Tell("Entering the city");
    const std::uint64_t ownCarId = std::uint64_t{_client.CharacterId()} << 16;  // as SendCarStatus sends it
    _others = Object()->Add<OtherCars>(ownCarId);
    auto entry = _client.EnterFieldAsync(GameClient::CityRegion(start.X, start.Y), start.X, start.Y, start.Z);
    const auto sky = World::EnvPreset::Prepare(World::EnvPreset::ForPhase(Day), area);
    auto files = WorkerPool::Shared().Run(PlayerCar::Files::Read);
    auto roads = WorkerPool::Shared().Run(
        [] { return std::make_shared<const World::RoadNetwork>(GameData::Bytes("field/kr/traffic.0m")); });
    auto shown = Crowd::Prepare();
    shown.push_back(Drive::PortFire::Prepare(0));
    std::vector<std::unique_ptr<World::CarBuilder::Prep>> looks;
    looks.push_back(World::CarLook().Prepare(PlayerCar::Model, 0, true));
    for (std::size_t i = 0; i < Traffic::Paints.size(); ++i)  // each paint is built once
        looks.push_back(World::CarBuilder::Prepare(PlayerCar::Model, 0, {}, 0));
    const auto isRead = [&] {
        return IsReady(files) && IsReady(roads) && std::ranges::all_of(shown, IsReady<std::future<void>>) &&
               std::ranges::all_of(looks, [](const auto& look) { return look->Done(); });
    };
    while (!IsReady(sky)) {
        DrawLoading();
        co_await NextFrame{};
    }
    BuildCity();
    while (_city->Loading() || !isRead() || !IsReady(entry)) {
        DrawLoading();
        co_await NextFrame{};
    }
    _roads = roads.get();
    if (!entry.get() || !_spec) {
        Fail(_spec ? "The server did not let the car into the city." : "The server sent no car.");
        co_return;
    }
    _car = Object()->Add<PlayerCar>(_client, _ground, _roads, *_spec, files.get());
    _city->Target = _car->Body();
    _traffic = Object()->Add<Traffic>(_roads, _ground, _car);
    _car->BeforeTick = [traffic = _traffic](Exact::CarPhysics& physics) { traffic->Meet(physics); };
    _car->Others = [traffic = _traffic, others = _others] {
        auto places = traffic->Places();
        for (const auto& [id, car] : others->All())
            if (car.Model) places.push_back(car.Place);
        return places;
    };
    Object()->Add<Crowd>(_roads, _car);
    Object()->Add<Hud>(_car, _others, _camera);
    Object()->Add<PartyVoice>();
    Tell("Driving");
    RunCoroutine(PassDays());
    RunCoroutine(TellOfDrive());
}

void Field::Take(const std::string& from, const Core::Packets::Packet& message) {
    if (const auto* spec = dynamic_cast<const Protocol::GameServer::MobileCarSpec*>(&message))
        _spec = Exact::CarSpec::FromBytes(spec->Data);
    else
        _others->Take(from, message);
}

// Short ones, so that a player sees them all.
Coroutine Field::PassDays() {
    const double length = IsUnattended() ? 6 : 60;
    for (;;)
        for (const Phase phase : {Day, Sunset, Night, Sunrise}) {
            World::EnvPreset::Apply(World::EnvPreset::ForPhase(phase), area);
            _car->SetLights(phase != Day);
            co_await Seconds(length * 0.8);
            if (phase == Day) TakePicture("5-city-by-day");
            if (phase == Night) TakePicture("6-city-by-night");
            co_await Seconds(length * 0.2);
        }
}

// A line a second for who cannot see it.
Coroutine Field::TellOfDrive() {
    for (;;) {
        co_await Seconds(1);
        ++_seconds;
        _driven = _car->Driven();
        _fastest = std::max(_fastest, _car->Speed());
        std::string line =
            fmt::format("{:4.0f} m  {:3.0f} km/h  gear {}", _driven, _car->Speed() * 3.6f, _car->Gear());
        int others = 0;
        for (const auto& [id, car] : _others->All()) {
            if (!car.Model) continue;
            line += "  " + OtherCars::Label(car, _car->Place());
            _company = std::max(_company, ++others);
        }
        if (IsUnattended()) Report(line);
    }
}

void Field::LateUpdate() {
    if (!_car) return;
    // Behind the car, a little late in bends, and never behind a wall.
    constexpr float farthest = 6.5f, up = 2.3f, edge = 0.2f;
    const Vec3 at = _car->Body()->Position(), ahead = GameData::ToEngine(_car->Ahead());
    _view = Normalised(_view + (ahead - _view) * (1 - std::exp(-5 * Time::Delta())));
    const Vec3 from = GameData::ToGame(at + Vec3::Up() * up), to = -GameData::ToGame(_view);
    const float free =
        _ground->Grid.BoxQuery({from.X, from.Y, from.Z}, {to.X, to.Y, to.Z}, edge, edge, farthest, true);
    const auto eye = _camera->Object();
    eye->SetPosition(at - _view * std::min(free, farthest) + Vec3::Up() * up);
    eye->SetRotation(Quat::LookRotation(at + Vec3::Up() * 1.2f - eye->Position()));
}

void Field::OnDestroyed() {
    if (_city) Destroy(_city->Object());
    if (_camera) Destroy(_camera->Object());
    _client.LeaveField();
    Tell(fmt::format("Drove {:.0f} m, at most {:.0f} km/h, with {} other player{} around", _driven,
                     _fastest * 3.6f, _company, _company == 1 ? "" : "s"));
    if (!IsPlayedOut()) return;
    // The unattended game has run to its end, so its drive is checked. The car needs a few seconds to get
    // going.
    constexpr int secondsToStart = 3;
    constexpr int leastSpeed = 5;  // metres a second
    if (_seconds == 0) return Fail("The time was over before the car could drive.");
    if (_driven < leastSpeed * (_seconds - secondsToStart)) Fail("The car did not get far.");
    if (_company == 0) Fail("No other player was seen.");
}

}  // namespace Velmora::Main
