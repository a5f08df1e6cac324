#include "PlayerCar.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <cmath>
#include <thread>

#include "CarModel.h"
#include "Unattended.h"
#include "car/building/CarLook.h"
#include "car/building/CarParts.h"
#include "data/GameData.h"
#include "formats/Mats.h"
#include "physics/runtime/layout/SimCar.h"
#include "platform/core/Time.h"
#include "platform/device/App.h"
#include "platform/device/Input.h"
#include "scenes/EffectScene.h"

namespace Velmora::Main {

using namespace Platform;
using Exact::X86::SimCar;
using World::GameData, World::GameSound, World::FxPcSys::FxManager;

// The player's car as the effects see it.
class PlayerCar::EffectsCar final : public Drive::IFxCar {
  public:
    EffectsCar(PlayerCar& car, std::vector<Place> wheels) : _car(&car), _wheels(std::move(wheels)) {
        _wheels.resize(4);  // those that the model lacks are null
    }

    Place Transform() const override { return Model(); }
    Place Model() const override { return _car ? _car->_body : Place(); }
    // CarBuilder lists both wheels of one side, then those of the other side. The effects alternate between
    // the sides.
    Place Wheel(int i) const override { return _wheels.at(static_cast<std::size_t>(i % 2 * 2 + i / 2)); }
    bool IsFront(int i) const override { return Wheel(i) && Wheel(i)->LocalPosition().Z < 0; }
    float WheelRadius(int) const override { return 0.33f; }
    bool Ready() const override { return static_cast<bool>(Model()); }
    bool OnGround() const override { return _car->_physics.OnGround(); }
    float SpeedKmh() const override { return _car->_speed * 3.6f; }
    Vec3 Velocity() const override { return GameData::ToEngine(_car->Direction() * _car->_speed); }
    bool Boosting() const override { return _car->_moves.Boosting(); }
    int BoostLevel() const override { return _car->_moves.BoostLevel(); }
    bool Drifting() const override { return _car->_moves.Drifting(); }
    // These events are never raised, because the effects do not use them.
    Event<const std::string&>& MovePerformed() override { return _movePerformed; }
    Event<float>& Landed() override { return _landed; }
    Event<>& TookOff() override { return _tookOff; }

  private:
    Ref<PlayerCar> _car;
    std::vector<Place> _wheels;
    Event<const std::string&> _movePerformed;
    Event<float> _landed;
    Event<> _tookOff;
};

// ---- Creation

static constexpr const char* headlightsTexture = "headlights";

PlayerCar::Files PlayerCar::Files::Read() {
    World::EffectScene::FetchTexture(headlightsTexture);
    return {GameData::Bytes("physics/world.bin"), GameData::Bytes("physics/pages.bin"),
            GameData::Bytes("physics/aibody.bin")};
}

PlayerCar::PlayerCar(GameClient& client, std::shared_ptr<World::FieldTriangles> ground,
                     std::shared_ptr<const World::RoadNetwork> roads, const Exact::CarSpec& spec,
                     const Files& files)
    : _client(client),
      _ground(std::move(ground)),
      _roads(std::move(roads)),
      _physics(files.World, files.Pages, _ground->Grid) {
    _physics.PutOnRoad({}, 0);
    _physics.Apply(spec);
    _physics.LoadAiTemplate(files.AiBody);  // for the bodies of the traffic
    // Let the car fall onto its wheels before the player sees it.
    for (int tick = 0; tick < 100; ++tick) _physics.Tick();

    const auto built = World::CarLook().Build(CarModel::Folder, 0, true);
    _body = built.Root;
    _drivenCar.emplace(_physics, *_ground, _body, built.Wheels, World::DrivenCar::Nose::AtMinusZ);
    if (const auto parts = World::CarParts::Of(_body)) parts->Own = true;
    _headlights = CreateHeadlights();

    _effectsCar = std::make_shared<EffectsCar>(*this, built.Wheels);
    _smoke = FxManager::SmokeOf(_effectsCar);
    _flames = Drive::PortFire::Attach(_effectsCar);
    _engineSound = GameSound::Begin("engine", _body, 0.4f);
}

// Creates the light of the headlights, switched off: a bright texture on the street in front of the car.
PlayerCar::Object PlayerCar::CreateHeadlights() const {
    // Metres in the space of the model, whose nose points along -z.
    constexpr float halfWidth = 8, near = -2.4f, far = -34, height = 0.12f;
    const auto mesh = Make<Mesh>("headlights");
    mesh->SetPositions(std::array<Vec3, 4>{{{-halfWidth, height, near},
                                            {halfWidth, height, near},
                                            {halfWidth, height, far},
                                            {-halfWidth, height, far}}});
    mesh->SetUv0(std::array<Vec2, 4>{{{0, 0}, {1, 0}, {1, 1}, {0, 1}}});
    // The rectangle is visible from above and from below, with two triangles for each.
    mesh->SetTriangles(std::array<std::uint32_t, 12>{0, 2, 1, 0, 3, 2, 0, 1, 2, 0, 2, 3});
    const auto material = World::Mats::FxAdd();
    material->SetMainTexture(World::EffectScene::TextureIn(headlightsTexture));
    material->Set("_TintColor", World::EffectPlayer::Rest);
    const auto headlights = SceneObject::Create("headlights", _body);
    const auto renderer = headlights->Add<MeshRenderer>(mesh, material);
    renderer->CastsShadow = false;
    renderer->ReceivesShadow = false;
    headlights->SetActive(false);
    return headlights;
}

void PlayerCar::Start() {
    _backgroundHandler = App::BackgroundChanged.Add([this](bool isInBackground) {
        if (isInBackground) SendStop();
    });
}

void PlayerCar::OnDestroyed() {
    App::BackgroundChanged.Remove(_backgroundHandler);
    GameSound::End(_engineSound);
    if (_flames) Destroy(_flames->Object());
    if (_body) Destroy(_body);
}

// ---- State

// The nose of a car model points along -z, opposite to the forward direction of its scene object.
Vec3 PlayerCar::Direction() const { return GameData::ToGame(-_body->Forward()); }

Vec3 PlayerCar::Position() const { return GameData::ToGame(_body->Position()); }

// CarPhysics has no function for the gear, so this reads it from the emulated car.
int PlayerCar::Gear() { return _physics.Machine().Get(Exact::X86::Ptr<SimCar>(_physics.Car)->*SimCar::Gear); }

// ---- Each frame

void PlayerCar::Update() {
    constexpr double tick = Exact::CarPhysics::TickSeconds;
    _isOnAutopilot = IsPlayerAway();
    HandleKeys();
    Steer();
    if (HasGround(Position()))
        _timeToSimulate += Time::Delta();
    else
        _speed = 0;
    for (; _timeToSimulate >= tick; _timeToSimulate -= tick) {
        BeforeTick(_physics);
        _physics.Tick();
        _moves.Update();
        _speed = _moves.Speed();
        if (_physics.OnGround()) _drivenDistance += _speed * tick;  // a car that falls does not drive
    }
    _drivenCar->FollowPhysics();
    FxManager::SetSmoke(_smoke, _moves.Drifting(), 0);
    _flames->On = _moves.Boosting();
    UpdateEngineSound();
    SendStateIfDue();
}

void PlayerCar::Steer() {
    Autopilot::Controls controls;
    if (_isOnAutopilot) {
        controls = _autopilot.Drive(*_roads, Position(), Direction(), _speed, OtherPositions());
    } else {
        const auto isHeld = [](char letter, int arrow) {
            return Input::IsDown(Key::Letter(letter)) || Input::IsDown(arrow) ? 1.0f : 0.0f;
        };
        // A key cannot be pressed halfway, so it steers less at high speed.
        const float keySteer = 1 / (1 + 0.05f * _speed);
        controls = {.Steer = (isHeld('A', Key::Left) - isHeld('D', Key::Right)) * keySteer,
                    .Throttle = isHeld('W', Key::Up),
                    .Brake = isHeld('S', Key::Down)};
    }
    // The physics turn the car with the same force at any speed. Without these limits, a standing or
    // reversing car would spin, and could not get away from a wall.
    constexpr float slowest = 3;  // metres per second
    float steer = std::clamp(controls.Steer, -1.0f, 1.0f);
    if (_speed < slowest)
        steer = 0;
    else if (Gear() < 0)
        steer /= 2;
    _physics.SetSteer(steer);
    _physics.SetThrottle(controls.Throttle);
    _physics.SetBrake(controls.Brake);
}

// Handles the keys for boost, drift, horn and door.
void PlayerCar::HandleKeys() {
    if (Input::WentDown(Key::LeftShift) || Input::WentDown(Key::RightShift)) _moves.Boost();
    if (Input::WentDown(Key::Space)) _moves.DriftStart(_physics.Steer() > 0);
    if (!Input::IsDown(Key::Space) && _moves.Drifting()) _moves.DriftEnd();
    if (Input::WentDown(Key::Letter('H'))) GameSound::Fx("horn", _body->Position(), 1);
    const auto parts = World::CarParts::Of(_body);
    if (Input::WentDown(Key::Letter('E')) && parts) parts->SetDoor(0, !parts->IsOpen(0));
}

void PlayerCar::UpdateEngineSound() {
    if (!_engineSound) return;
    const int rpm = _physics.Machine().Get(Exact::X86::Ptr<SimCar>(_physics.Car)->*SimCar::EngineRpm);
    _engineSound->SetPitch(0.6f + static_cast<float>(rpm) / 3000);
}

// ---- The car as other players see it

// Sends ten states per second.
void PlayerCar::SendStateIfDue() {
    constexpr double interval = 0.1;
    _sinceLastState += Time::Delta();
    if (_sinceLastState < interval) return;
    _sinceLastState = std::fmod(_sinceLastState, interval);
    SendState();
}

// Sends the car's position and direction.
void PlayerCar::SendState() {
    const Vec3 position = Position();
    const Vec3 direction = Direction();
    const float yaw = std::atan2(direction.X, -direction.Y);
    _client.SendCarStatus(position.X, position.Y, position.Z, yaw, _speed);
}

// Shows the other players that the car stands while its player is in another app. Without this, they would
// see it drive on for a moment, perhaps into a house, and stay there.
void PlayerCar::SendStop() {
    // Two states with the same position are enough, but one may get lost. They need different times, which
    // are in milliseconds.
    for (int i = 0; i < 3; ++i) {
        SendState();
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
}

}  // namespace Velmora::Main
