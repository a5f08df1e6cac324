#include "effects/cars/FxSmoke.h"

#include <algorithm>

#include "effects/PortPoint.h"

namespace Velmora::World::FxPcSys {

using namespace Platform;

namespace {

constexpr std::uint32_t Life38 = 2000, StartDelay8C = 10, Fade90 = 1000;  // ms
constexpr std::uint32_t Frames32 = 64, PerRow34 = 8;                      // pictures of the texture
constexpr float Range58 = 50;  // a source farther in front of the camera spawns nothing

// 1, more or less by up to a part.
float R200(float part) { return static_cast<float>(FxMath::Rand() % 200) / 100 * part + 1 - part; }
float Thousandth() { return static_cast<float>(FxMath::Rand() % 1000) / 1000; }

float InFront(const FxCam& cam, const Vec3& p) { return Dot(p - cam.Eye, cam.Fwd); }

}  // namespace

void FxSmoke::Set(bool on, int level) {
    _flag1DC = on;
    _level = std::clamp(level, 0, 2);
}

std::uint32_t FxSmoke::Int3C() const { return static_cast<std::uint32_t>(_level) * 120 + 60; }

void FxSmoke::F5C86F2(std::uint32_t now, const FxCam& cam) {
    _quads.Begin(FxCam::U(cam.Right), FxCam::U(cam.Up));  // before the car, which may fail, is asked
    const auto car = Car.lock();
    const auto model = car ? car->Model() : nullptr;
    if (!model) return;
    const Frame frame{FxCam::G(model->Right()), FxCam::G(model->Forward()), FxCam::G(model->Up()),
                      FxCam::G(model->Position())};
    FindRoad(*car, model->Up());
    _nSrc = 0;
    if (Id == Kind::BlackExhaust)
        FindPorts(frame);
    else
        FindWheels(*car, frame);
    const Vec3 trail = frame.ToCar(FxCam::G(car->Velocity())) * (-1.0f / 50);
    for (std::size_t i = 0; i < _nSrc; ++i) {
        _src[i].A64 = trail;
        _src[i].P50 = frame.Position + frame.ToGame(_src[i].P10);
    }
    Switch(now, _flag1DC && model->IsActiveInTree());
    std::erase_if(_6C, [now](const P& particle) { return now - particle.p7 >= Life38; });
    Spawn(now, cam);
    Fill(now, frame, cam);
}

// The plane on which the wheels stand: it would cut the smoke off in a hard line.
void FxSmoke::FindRoad(const Drive::IFxCar& car, const Vec3& up) {
    constexpr float fade = 0.6f;  // units above it
    for (int wheel = 0; wheel < 4; ++wheel)
        if (const auto place = car.Wheel(wheel)) {
            const Vec3 normal = up * (1 / fade), ground = place->Position() - up * car.WheelRadius(wheel);
            _road = {normal.X, normal.Y, normal.Z, -Dot(normal, ground)};
            return;
        }
}

// ---- Sources

void FxSmoke::FindPorts(const Frame& frame) {
    for (int port = 0; port < 4 && _port; ++port) {
        const auto place = _port(port);
        if (!place) return;
        const auto marker = place->Get<PortPoint>();
        Src& source = _src[_nSrc++];
        source.P10 = frame.ToCar(FxCam::G(place->Position()) - frame.Position) + Vec3{0, 0.8f, 0.2f};
        source.D1C = frame.ToCar(FxCam::G(place->Forward())) * (marker ? marker->Scale : 1);
        source.S5C = 2;
    }
}

void FxSmoke::FindWheels(const Drive::IFxCar& car, const Frame& frame) {
    for (int wheel = 0; wheel < 4 && _nSrc < 2; ++wheel) {
        if (car.IsFront(wheel)) continue;
        if (const auto place = car.Wheel(wheel))
            _src[_nSrc++].P10 = frame.ToCar(FxCam::G(place->Position()) - frame.Position);
    }
}

// A fade that is turned round goes back from where it had come to.
static std::uint32_t TurnedRound(std::uint32_t now, std::uint32_t start) {
    return now - (Fade90 - std::min(now - start, Fade90));
}

void FxSmoke::CA952(std::uint32_t now, Src& source) {
    source.T28 = NotYet;
    if (source.St70 != State::Off && source.St70 != State::FadingOut) return;
    source.T74 = source.St70 == State::Off ? now : TurnedRound(now, source.T74);
    source.St70 = State::Starting;
}

void FxSmoke::CA9F2(std::uint32_t now, Src& source) {
    switch (source.St70) {
        case State::Starting: source.St70 = State::Off, source.T74 = now; break;
        case State::FadingIn:
            source.St70 = State::FadingOut, source.T74 = TurnedRound(now, source.T74);
            break;
        case State::On: source.St70 = State::FadingOut, source.T74 = now; break;
        default: break;
    }
}

void FxSmoke::Advance(std::uint32_t now, Src& source) {
    const std::uint32_t since = now - source.T74;
    const auto after = [&](std::uint32_t ms, State next) {
        if (since > ms) source.St70 = next, source.T74 = now;
    };
    switch (source.St70) {
        case State::Starting: after(StartDelay8C, State::FadingIn); break;
        case State::FadingIn: after(Fade90, State::On); break;
        case State::FadingOut: after(Fade90, State::Off); break;
        default: break;
    }
}

void FxSmoke::Switch(std::uint32_t now, bool on) {
    const auto sources = std::span(_src).first(_nSrc);
    if (on != _flag1DE)
        for (Src& source : sources) on ? CA952(now, source) : CA9F2(now, source);
    _flag1DE |= on;
    if (!sources.empty() && sources[0].St70 == State::Off) _flag1DE = false;
    for (Src& source : sources) Advance(now, source);
}

// ---- Particles

void FxSmoke::Spawn(std::uint32_t now, const FxCam& cam) {
    for (std::size_t i = 0; i < _nSrc; ++i) {
        Src& source = _src[i];
        if (source.St70 == State::Off || source.St70 == State::Starting) continue;
        if (InFront(cam, source.P50) > Range58) continue;
        if (source.T28 == NotYet) source.T28 = now;
        // What was due earlier is gone by now.
        const std::uint32_t since = std::min(now - source.T28, Life38 - 1);
        const auto room = static_cast<std::uint32_t>(Max28 - _6C.size());
        const std::uint32_t count = std::min(since / Int3C(), room);
        if (count == 0) continue;
        for (std::uint32_t k = 0; k < count; ++k) {
            _6C.push_back(Born(i));
            _6C.back().p7 = now - k * (since / count);
        }
        source.T28 = now;
    }
}

FxSmoke::P FxSmoke::Born(std::size_t number) const {
    const Src& source = _src[number];
    P particle{.p11 = source.P10, .Source = number};
    particle.p11.Y += (static_cast<float>(FxMath::Rand() % 200) / 100 - 1) * 0.2f;
    particle.p11.Z -= 0.5f;
    const Vec3 velocity = source.D1C * R200(0.3f);
    particle.pD = source.S5C * R200(0.5f);
    const float tilt = 0.1f * 57.29578f * Thousandth(), spin = 360 * Thousandth();
    particle.p9 =
        Quat::AngleAxis(spin, Normalised(source.D1C)) * (Quat::AngleAxis(tilt, {0, 0, 1}) * velocity);
    return particle;
}

void FxSmoke::Fill(std::uint32_t now, const Frame& frame, const FxCam& cam) {
    for (P& particle : _6C) {
        const std::uint32_t ms = now - particle.p7;
        const float age = static_cast<float>(ms) / 1000, before = particle.p10;
        particle.p10 = age;
        particle.p11 = particle.p11 + particle.p9 * (age - before) +
                       _src[particle.Source].A64 * (8 * (age * age - before * before));
        const float size = (0.8f * age + 0.2f) * particle.pD;
        const Vec3 centre = frame.Position + frame.ToGame(particle.p11);
        if (3 * size + 1 > InFront(cam, centre)) continue;
        const std::uint32_t picture = ms * Frames32 / Life38;
        constexpr float edge = 1.0f / PerRow34;
        _quads.Add(FxCam::U(centre), size,
                   {static_cast<float>(picture % PerRow34) * edge,
                    1 - static_cast<float>(picture / PerRow34 + 1) * edge, edge, edge});
    }
    _quads.End();
}

void FxSmoke::Draw(FxRenderer& renderer) {
    constexpr int srcAlpha = 5, invSrcAlpha = 6, alphaReference = 4;
    if (_quads.Mesh())
        renderer.DrawBuiltin(_quads.Mesh(), FxRenderer::Texture(Texture(Id)).Texture, srcAlpha, invSrcAlpha,
                             alphaReference, _road);
}

}  // namespace Velmora::World::FxPcSys
