/*
 * Logs in, enters the field and drives a simulated car there, all from the thread that calls
 * TakeRoad. Field collects what the server sends, and Drive advances the physics and sends the
 * car's own state back. Login, character, field and car must come in this order, because each
 * request builds on the one before and Drive needs the car's parameters. After that, each pass of
 * the loop is one tick of physics followed by one look at the messages. A failure on the way ends
 * the road with a RoadException.
 */
#include "app/Road.h"

#include <fmt/format.h>

#include <chrono>
#include <cmath>
#include <map>
#include <thread>

#include "app/Autopilot.h"
#include "base/Text.h"
#include "net/client/GameClient.h"
#include "net/messages/CarStates.h"
#include "net/messages/Cars.h"
#include "physics/car/CarMoves.h"
#include "physics/runtime/layout/SimCar.h"

namespace Velmora::App {

using namespace std::chrono_literals;
using Exact::CarPhysics;
using Exact::CarSpec;
using Protocol::GameServer::Disconnected;
using Protocol::GameServer::GameClient;
using Protocol::GameServer::GopCarStatus;
using Protocol::GameServer::MobileCarSpec;

namespace {

// A tick is 10 ms, which TakeRoad writes out again where it paces its loop, so change both
// together. Ten ticks for each state make ten states a second.
constexpr int TicksPerSecond = 100, TicksPerState = 10;
constexpr Exact::FieldPoint Start{};

// The answer of a request, or an end to the road as soon as the player wants it.
template <class T> T Await(std::future<T> answer, const std::atomic<bool>& stop) {
    // `stop` is looked at after each 50 ms without an answer, so an answer that is already there
    // is still returned. get() rethrows an exception that the request has stored.
    while (answer.wait_for(50ms) != std::future_status::ready)
        if (stop) throw RoadException("Stopped.");
    return answer.get();
}

// What the field tells about the other cars, and our own car's parameters.
class Field {
  public:
    void Listen(GameClient& client) {
        client.Poll([this](const std::string&, const GameClient::Message& message) {
            switch (message->Id()) {
                case GopCarStatus::ClassId: {
                    const auto& car = static_cast<const GopCarStatus&>(*message);
                    // A newer state of the same car replaces the older one, so the map holds one
                    // place for each id.
                    _cars[car.ObjectId] = {car.X, car.Y};
                    ++States;
                    break;
                }
                case MobileCarSpec::ClassId:
                    // WaitForSpec returns as soon as this is set. Parameters that arrive later
                    // change only this field, because Drive applies its own once, when it is
                    // built.
                    Spec = CarSpec::FromBytes(static_cast<const MobileCarSpec&>(*message).Data);
                    break;
                case Disconnected::ClassId:
                    // Without an agent the game goes on.
                    if (static_cast<const Disconnected&>(*message).Who == "game")
                        throw RoadException("The connection to the server was lost.");
                    break;
            }
        });
    }

    float NearestCar(float x, float y) const {
        // Below 0 means that no car has been compared yet: the first distance is then taken
        // whatever it is, and without cars the result stays -1.
        float nearest = -1;
        for (const auto& [id, place] : _cars) {
            const float distance = std::hypot(place.first - x, place.second - y);
            if (nearest < 0 || distance < nearest) nearest = distance;
        }
        return nearest;
    }

    std::optional<CarSpec> Spec;
    int States = 0;

  private:
    std::map<std::uint64_t, std::pair<float, float>> _cars;
};

class Drive {
  public:
    Drive(GameClient& client, Field& field, const Demo::CarImages& images, const CarSpec& spec)
        : _client(client), _field(field), _car(images.World, images.Pages, Ground()), _moves(_car) {
        _car.Apply(spec);
    }

    // The autopilot steers by the speed of the previous tick, which is 0 at first. The new speed
    // is read only after the physics and then `_moves` have advanced.
    void Tick() {
        _pilot.Steer(_car, _speed);
        _car.Tick();
        _moves.Update();
        _speed = _moves.Speed();
        const float x = _car.Position(0), y = _car.Position(1);
        // Must run before Last is overwritten below. The first tick is left out, because Last then
        // still holds 0, 0 instead of a place where the car has been.
        if (_ticks > 0) Summary.Distance += std::hypot(x - Summary.Last.X, y - Summary.Last.Y);
        Summary.Last.X = x, Summary.Last.Y = y, Summary.Last.Z = _car.Position(2);
        Summary.TopSpeed = std::max(Summary.TopSpeed, _speed);
        if (++_ticks % TicksPerState == 0) SendState();
    }

    // Reads what the screen shows.
    const DriveStatus& Look() {
        // Tick and SendState keep the position and StatesSent up to date in Summary.Last. The
        // other values are filled in here, so they are as old as the latest call.
        const Exact::X86::Ptr<Exact::X86::SimCar> car(_car.Car);
        DriveStatus& status = Summary.Last;
        status.Seconds = static_cast<double>(_ticks) / TicksPerSecond;
        status.Speed = _speed;
        status.Gear = _car.Machine().Get(car->*Exact::X86::SimCar::Gear);
        status.EngineRpm = _car.Machine().Get(car->*Exact::X86::SimCar::EngineRpm);
        status.OnGround = _car.OnGround();
        status.StatesReceived = _field.States;
        status.RelayOn = _client.UdpOn();
        status.NearestCar = _field.NearestCar(status.X, status.Y);
        return status;
    }

    int Ticks() const { return _ticks; }

    DriveSummary Summary;

  private:
    // Runs within the constructor's initializer list, so that the grid has its ground before the
    // physics receive it.
    Exact::FieldGrid& Ground() {
        Demo::AddGround(_ground, false);
        return _ground;
    }

    void SendState() {
        float pose[12];
        _car.Pose(_car.Car, pose);
        const Exact::FieldPoint place = _ground.ToGame({pose[3], pose[7], pose[11]});
        // The heading comes from the first column of the rotation: 0 for an unturned car, and
        // about 1.57 after a quarter turn to the left, where pose[0] is 0 and pose[4] is 1.
        _client.SendCarStatus(place.X, place.Y, place.Z, std::atan2(pose[4], pose[0]), _speed);
        ++Summary.Last.StatesSent;
    }

    GameClient& _client;
    Field& _field;
    // Must stay declared before `_car`, and `_car` before `_moves`: members are built in this
    // order, and each of these is handed to the next.
    Exact::FieldGrid _ground;
    CarPhysics _car;
    Exact::CarMoves _moves;
    Autopilot _pilot;
    float _speed = 0;
    int _ticks = 0;
};

// Waits for the car that the server gives to who enters the field.
CarSpec WaitForSpec(GameClient& client, Field& field, const std::atomic<bool>& stop) {
    // Nothing else reads the messages yet, so this loop polls for them itself, every 10 ms for at
    // most 5 seconds.
    for (const auto until = std::chrono::steady_clock::now() + 5s;
         !stop && std::chrono::steady_clock::now() < until; std::this_thread::sleep_for(10ms)) {
        field.Listen(client);
        if (field.Spec) return *field.Spec;
    }
    throw RoadException("The server sent no car.");
}

void EnterField(GameClient& client, const RoadOptions& options, const RoadListener& listener,
                const std::atomic<bool>& stop) {
    listener.Step(fmt::format("Logging in to {}:{} as {}", options.Host, options.Port, options.User));
    // The answer holds a text only if the server refused; an empty optional means success. The
    // same goes for SelectAsync below.
    if (const auto refusal =
            Await(client.LoginAsync(options.Host, options.Port, options.User, options.Password), stop))
        throw RoadException(*refusal);
    if (client.Characters().empty()) throw RoadException("The account has no character.");
    const auto& character = client.Characters().front();
    listener.Step(fmt::format("Selecting {}, level {}", ToUtf8(character.Name), character.Level));
    if (const auto refusal = Await(client.SelectAsync(character.CharacterId), stop))
        throw RoadException(*refusal);
    listener.Step("Entering the city field");
    const auto region = GameClient::CityRegion(Start.X, Start.Y);
    if (!Await(client.EnterFieldAsync(region, Start.X, Start.Y, Start.Z), stop))
        throw RoadException("The server did not let the car into the field.");
}

}  // namespace

DriveSummary TakeRoad(const RoadOptions& options, const RoadListener& listener,
                      const std::atomic<bool>& stop) {
    GameClient client;
    Field field;
    EnterField(client, options, listener, stop);
    const CarSpec spec = WaitForSpec(client, field, stop);
    listener.Step("Building the car: " + spec.ToString());
    Drive drive(client, field, options.Images, spec);

    listener.Step("Driving");
    const auto start = std::chrono::steady_clock::now();
    // 20 seconds become 2000 ticks; a fraction of a tick is cut off.
    const int ticks = static_cast<int>(options.Seconds * TicksPerSecond);
    while (!stop && drive.Ticks() < ticks) {
        drive.Tick();
        field.Listen(client);
        if (drive.Ticks() % TicksPerState == 0) listener.Status(drive.Look());
        // Each deadline counts from the start, so that delays do not add up: tick 250 is due after
        // 2.5 seconds, and a late loop does not sleep until it has caught up.
        if (options.RealTime) std::this_thread::sleep_until(start + drive.Ticks() * 10ms);
    }
    // The loop can end between two reports, for example at tick 57 after the one at 50, so the
    // summary is brought up to date. This comes before leaving, because it also asks the client
    // about the relay.
    drive.Look();
    client.LeaveField();
    client.DisposeAsync().wait();
    return drive.Summary;
}

}  // namespace Velmora::App
