#include "PlayerCar.h"

#include <array>
#include <cmath>

#include "Evening.h"
#include "car/building/CarLook.h"
#include "car/building/CarParts.h"
#include "data/GameData.h"
#include "formats/Mats.h"
#include "physics/runtime/layout/SimCar.h"
#include "platform/core/Time.h"
#include "platform/device/Input.h"
#include "scenes/EffectScene.h"

namespace Velmora::Main {

using namespace Platform;
using Exact::X86::SimCar;
using World::GameData, World::GameSound, World::FxPcSys::FxManager;

// What the effects want to know of a car. They listen to no event of it so far.
class PlayerCar::ForEffects final : public Drive::IFxCar {
  public:
    ForEffects(PlayerCar& car, std::vector<Place> wheels) : _car(&car), _wheels(std::move(wheels)) {}

    Place Transform() const override { return Model(); }
    Place Model() const override { return _car ? _car->_body : Place(); }
    // The model has one side after the other.
    Place Wheel(int i) const override { return _wheels.at(static_cast<std::size_t>(i % 2 * 2 + i / 2)); }
    bool IsFront(int i) const override { return Wheel(i)->LocalPosition().Z < 0; }
    float WheelRadius(int) const override { return 0.33f; }
    bool Ready() const override { return static_cast<bool>(Model()); }
    bool OnGround() const override { return _car->_physics.OnGround(); }
    float SpeedKmh() const override { return _car->_speed * 3.6f; }
    Vec3 Velocity() const override { return GameData::ToEngine(_car->Ahead() * _car->_speed); }
    bool Boosting() const override { return _car->_moves.Boosting(); }
    int BoostLevel() const override { return _car->_moves.BoostLevel(); }
    bool Drifting() const override { return _car->_moves.Drifting(); }
    Event<const std::string&>& MovePerformed() override { return _moved; }
    Event<float>& Landed() override { return _landed; }
    Event<>& TookOff() override { return _tookOff; }

  private:
    Ref<PlayerCar> _car;
    std::vector<Place> _wheels;
    Event<const std::string&> _moved;
    Event<float> _landed;
    Event<> _tookOff;
};

static constexpr const char* lightsPicture = "headlights";

PlayerCar::Files PlayerCar::Files::Read() {
    World::EffectScene::FetchTexture(lightsPicture);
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
    _physics.Apply(spec);
    _physics.LoadAiTemplate(files.AiBody);

    const auto built = World::CarLook().Build(Model, 0, true);
    _body = built.Root;
    _shown.emplace(_physics, *_ground, _body, built.Wheels, World::DrivenCar::Nose::AtMinusZ);
    if (const auto parts = World::CarParts::Of(_body)) parts->Own = true;

    _lights = MakeLights();

    _forEffects = std::make_shared<ForEffects>(*this, built.Wheels);
    _smoke = FxManager::SmokeOf(_forEffects);
    _flames = Drive::PortFire::Attach(_forEffects);
    _engine = GameSound::Begin("engine", _body, 0.4f);
}

// What the headlights show of the street: a picture that lies on it in front of the car.
PlayerCar::Object PlayerCar::MakeLights() const {
    constexpr float half = 8, near = -2.4f, far = -34, height = 0.12f;
    const auto mesh = Make<Mesh>("headlights");
    mesh->SetPositions(std::array<Vec3, 4>{
        {{-half, height, near}, {half, height, near}, {half, height, far}, {-half, height, far}}});
    mesh->SetUv0(std::array<Vec2, 4>{{{0, 0}, {1, 0}, {1, 1}, {0, 1}}});
    mesh->SetTriangles(std::array<std::uint32_t, 12>{0, 2, 1, 0, 3, 2, 0, 1, 2, 0, 2, 3});
    const auto look = World::Mats::FxAdd();
    look->SetMainTexture(World::EffectScene::TextureIn(lightsPicture));
    look->Set("_TintColor", World::EffectPlayer::Rest);
    const auto lights = SceneObject::Create("headlights", _body);
    const auto shown = lights->Add<MeshRenderer>(mesh, look);
    shown->CastsShadow = shown->ReceivesShadow = false;
    lights->SetActive(false);
    return lights;
}

void PlayerCar::OnDestroyed() {
    GameSound::End(_engine);
    if (_flames) Destroy(_flames->Object());
    if (_body) Destroy(_body);
}

Vec3 PlayerCar::Place() const { return GameData::ToGame(_body->Position()); }
Vec3 PlayerCar::Ahead() const { return GameData::ToGame(-_body->Forward()); }
int PlayerCar::Gear() { return _physics.Machine().Get(Exact::X86::Ptr<SimCar>(_physics.Car)->*SimCar::Gear); }

Quat PlayerCar::TurnedTo(const Vec3& ahead) { return Quat::LookRotation(-GameData::ToEngine(ahead)); }

// ---- Each frame

void PlayerCar::Update() {
    constexpr double tick = Exact::CarPhysics::TickSeconds;
    _isOnAutopilot = PlaysByItself();
    TakeKeys();
    Steer();
    for (_time += Time::Delta(); _time >= tick; _time -= tick) {
        BeforeTick(_physics);
        _physics.Tick();
        _moves.Update();
        _speed = _moves.Speed();
        _driven += _speed * tick;
    }
    _shown->FollowPhysics();
    FxManager::SetSmoke(_smoke, _moves.Drifting(), 0);
    _flames->On = _moves.Boosting();
    Sound();
    Report();
}

void PlayerCar::Steer() {
    Autopilot::Pedals pedals;
    if (_isOnAutopilot) {
        pedals = _autopilot.Drive(*_roads, Place(), Ahead(), _speed, Others());
    } else {
        const auto held = [](char letter, int arrow) {
            return Input::IsDown(Key::Letter(letter)) || Input::IsDown(arrow) ? 1.0f : 0.0f;
        };
        const float quick = 1 / (1 + 0.05f * _speed);  // a key is a harsh way to steer
        pedals = {.Steer = (held('A', Key::Left) - held('D', Key::Right)) * quick,
                  .Throttle = held('W', Key::Up),
                  .Brake = held('S', Key::Down)};
    }
    _physics.SetSteer(std::clamp(pedals.Steer, -1.0f, 1.0f));
    _physics.SetThrottle(pedals.Throttle);
    _physics.SetBrake(pedals.Brake);
}

void PlayerCar::TakeKeys() {
    if (Input::WentDown(Key::LeftShift) || Input::WentDown(Key::RightShift)) _moves.Boost();
    if (Input::WentDown(Key::Space)) _moves.DriftStart(_physics.Steer() > 0);
    if (!Input::IsDown(Key::Space) && _moves.Drifting()) _moves.DriftEnd();
    if (Input::WentDown(Key::Letter('H'))) GameSound::Fx("horn", _body->Position(), 1);
    const auto parts = World::CarParts::Of(_body);
    if (Input::WentDown(Key::Letter('E')) && parts) parts->SetDoor(0, !parts->IsOpen(0));
}

void PlayerCar::Sound() {
    if (!_engine) return;  // the game data has no such sound
    const int rpm = _physics.Machine().Get(Exact::X86::Ptr<SimCar>(_physics.Car)->*SimCar::EngineRpm);
    _engine->SetPitch(0.6f + static_cast<float>(rpm) / 3000);
}

// Ten times a second.
void PlayerCar::Report() {
    constexpr double every = 0.1;
    _unreported += Time::Delta();
    if (_unreported < every) return;
    _unreported = std::fmod(_unreported, every);
    const Vec3 place = Place(), ahead = Ahead();
    _client.SendCarStatus(place.X, place.Y, place.Z, std::atan2(ahead.X, -ahead.Y), _speed);
}

}  // namespace Velmora::Main
