/*
 * Simulates the smoke of one car, from its exhaust pipes or its rear wheels. In each frame Update
 * places the emitters, advances their fade states, drops old particles, emits new ones and moves
 * them all, and fills the squares that Draw submits. Particles live in the car's space, so they
 * travel with it while the headwind carries them back, and they are converted to game space only
 * to be drawn. Emitters are placed anew each time, but their array slots keep state and emission
 * time from frame to frame.
 */
#include "effects/cars/FxSmoke.h"

#include <algorithm>

#include "effects/PortPoint.h"

namespace Velmora::World::FxPcSys {

using namespace Platform;

namespace {

constexpr std::uint32_t ParticleLife = 2000;  // milliseconds (PC game: 38)
constexpr std::uint32_t StartDelay = 10;      // milliseconds before an emitter fades in (PC game: 8C)
constexpr std::uint32_t FadeTime = 1000;      // milliseconds (PC game: 90)
constexpr std::uint32_t Images = 64;          // the number of images in the texture (PC game: 32)
constexpr std::uint32_t ImagesPerRow = 8;     // (PC game: 34)
// Emitters that are farther than this in front of the camera do not emit (PC game: 58).
constexpr float FarthestEmitter = 50;

// Returns a random factor from 1 - spread to almost 1 + spread.
float RandomFactor(float spread) {
    // Rand() % 200 / 100 runs from 0 to 1.99, so a spread of 0.3 gives 0.7 to 1.297.
    return static_cast<float>(FxMath::Rand() % 200) / 100 * spread + 1 - spread;
}
// Returns a random number from 0 to 0.999.
float RandomPart() { return static_cast<float>(FxMath::Rand() % 1000) / 1000; }

// The distance along the viewing direction, not the straight distance. It is negative behind the
// camera.
float DepthOf(const Vec3& position, const FxCam& camera) {
    return Dot(position - camera.Eye, camera.Forward);
}

}  // namespace

// Only stores the wish. The emitters react to it in the next Update.
void FxSmoke::Set(bool isOn, int thinness) {
    _isWanted = isOn;
    _thinness = std::clamp(thinness, 0, 2);
}

// 60, 180 or 300 ms. Set limits the thinness, so the result cannot be 0, by which EmitParticles
// would divide.
std::uint32_t FxSmoke::EmissionInterval() const { return static_cast<std::uint32_t>(_thinness) * 120 + 60; }

void FxSmoke::Update(std::uint32_t now, const FxCam& camera) {
    // Removes the squares of the last frame before the game logic's car is asked for anything, because that
    // may throw an exception.
    _quads.Begin(FxCam::ToEngine(camera.Right), FxCam::ToEngine(camera.Up));
    // Holding the pointer keeps the car alive until Update returns.
    const auto car = Car.lock();
    const auto model = car ? car->Model() : nullptr;
    if (!model) return;
    const CarPose pose{FxCam::ToGame(model->Right()), FxCam::ToGame(model->Forward()),
                       FxCam::ToGame(model->Up()), FxCam::ToGame(model->Position())};
    FindGround(*car, model->Up());
    _emitterCount = 0;
    if (Id == Kind::BlackExhaust)
        PutEmittersAtPipes(pose);
    else
        PutEmittersAtRearWheels(*car, pose);
    // Points against the car's motion, at a fiftieth of its speed. MoveParticles turns it into an
    // acceleration.
    const Vec3 headwind = pose.ToCar(FxCam::ToGame(car->Velocity())) * (-1.0f / 50);
    for (std::size_t i = 0; i < _emitterCount; ++i) {
        _emitters[i].Headwind = headwind;
        _emitters[i].WorldPosition = pose.Position + pose.ToGame(_emitters[i].Position);
    }
    // A hidden model counts as switched off, so its smoke fades out in the normal way.
    UpdateEmitterStates(now, _isWanted && model->IsActiveInTree());
    // Comes before emission, so that the places of old particles can be used again at once. The
    // unsigned difference stays right when the clock wraps around.
    std::erase_if(_particles, [now](const Particle& p) { return now - p.BornAt >= ParticleLife; });
    // Comes before MoveParticles, which also fills the squares, so new particles appear in the
    // same frame.
    EmitParticles(now, camera);
    MoveParticles(now, pose, camera);
}

// Without the lookup, later updates place no emitters at pipes.
void FxSmoke::Release() {
    _quads.Release();
    _findPipe = nullptr;
}

// Finds the plane on which the wheels stand. The smoke fades in above it, because otherwise it would end at
// the ground in a hard line.
void FxSmoke::FindGround(const Drive::IFxCar& car, const Vec3& up) {
    constexpr float fadeHeight = 0.6f;
    // The first wheel found decides. If there is none, the previous plane stays.
    for (int i = 0; i < 4; ++i)
        if (const auto wheel = car.Wheel(i)) {
            // Dividing by the fade height makes the plane's value 0 on the ground and 1 at 0.6
            // above it, so 0.3 above gives 0.5. The plane is in engine space, unlike the
            // particles.
            const Vec3 normal = up * (1 / fadeHeight);
            const Vec3 ground = wheel->Position() - up * car.WheelRadius(i);
            _ground = {normal.X, normal.Y, normal.Z, -Dot(normal, ground)};
            return;
        }
}

// ---- Emitters

void FxSmoke::PutEmittersAtPipes(const CarPose& pose) {
    for (int i = 0; i < 4 && _findPipe; ++i) {
        const auto pipe = _findPipe(i);
        // Pipes must be numbered without gaps, because the first missing one ends the search.
        if (!pipe) return;
        const auto marker = pipe->Get<PortPoint>();
        Emitter& emitter = _emitters[_emitterCount++];
        // NewParticle lowers the start by 0.5, so together with the 0.2 here black smoke begins
        // 0.3 below the pipe's position.
        emitter.Position = pose.ToCar(FxCam::ToGame(pipe->Position()) - pose.Position) + Vec3{0, 0.8f, 0.2f};
        // The speed is the marker's Scale, or 1 for a pipe without a marker.
        emitter.Velocity = pose.ToCar(FxCam::ToGame(pipe->Forward())) * (marker ? marker->Scale : 1);
        emitter.BaseSize = 2;
    }
}

void FxSmoke::PutEmittersAtRearWheels(const Drive::IFxCar& car, const CarPose& pose) {
    for (int i = 0; i < 4 && _emitterCount < 2; ++i) {
        // Sets only the position. Velocity and size keep the values that the slot already has.
        if (car.IsFront(i)) continue;
        if (const auto wheel = car.Wheel(i))
            _emitters[_emitterCount++].Position =
                pose.ToCar(FxCam::ToGame(wheel->Position()) - pose.Position);
    }
}

// Returns the start of the opposite fade if a fade is reversed now: a fade-in that has run for 400 ms is
// reversed as if the fade-out had already run for 600 ms.
static std::uint32_t StartOfReversedFade(std::uint32_t now, std::uint32_t start) {
    // The limit keeps the start from lying in the future. An overdue fade counts as complete, so
    // its opposite begins at 0.
    return now - (FadeTime - std::min(now - start, FadeTime));
}

void FxSmoke::SwitchOn(std::uint32_t now, Emitter& emitter) {
    // Otherwise the time spent switched off would count as missed emission, and up to 1999 / 60 =
    // 33 particles would appear at once.
    emitter.LastEmission = NotYet;
    if (emitter.CurrentState == State::Off)
        emitter.StateSince = now;
    else if (emitter.CurrentState == State::FadingOut)
        emitter.StateSince = StartOfReversedFade(now, emitter.StateSince);
    else
        return;
    emitter.CurrentState = State::Starting;
}

void FxSmoke::SwitchOff(std::uint32_t now, Emitter& emitter) {
    switch (emitter.CurrentState) {
        // Nothing has been emitted in this state, so there is nothing to fade out.
        case State::Starting:
            emitter.CurrentState = State::Off;
            emitter.StateSince = now;
            break;
        case State::FadingIn:
            emitter.CurrentState = State::FadingOut;
            emitter.StateSince = StartOfReversedFade(now, emitter.StateSince);
            break;
        case State::On:
            emitter.CurrentState = State::FadingOut;
            emitter.StateSince = now;
            break;
        // Off and FadingOut must stay unchanged, because UpdateEmitterStates calls this in every
        // frame of a fade-out.
        default: break;
    }
}

// Takes at most one step per call, even after a long frame, and the new state is timed from now.
void FxSmoke::AdvanceState(std::uint32_t now, Emitter& emitter) {
    const std::uint32_t since = now - emitter.StateSince;
    const auto changeAfter = [&](std::uint32_t milliseconds, State next) {
        if (since <= milliseconds) return;
        emitter.CurrentState = next;
        emitter.StateSince = now;
    };
    switch (emitter.CurrentState) {
        case State::Starting: changeAfter(StartDelay, State::FadingIn); break;
        case State::FadingIn: changeAfter(FadeTime, State::On); break;
        case State::FadingOut: changeAfter(FadeTime, State::Off); break;
        default: break;
    }
}

void FxSmoke::UpdateEmitterStates(std::uint32_t now, bool isOn) {
    const auto emitters = std::span(_emitters).first(_emitterCount);
    if (isOn != _areEmittersOn)
        for (Emitter& emitter : emitters) isOn ? SwitchOn(now, emitter) : SwitchOff(now, emitter);
    // The flag stays set during a fade-out and is cleared once the first emitter, which speaks for
    // all, is off.
    _areEmittersOn |= isOn;
    if (!emitters.empty() && emitters[0].CurrentState == State::Off) _areEmittersOn = false;
    for (Emitter& emitter : emitters) AdvanceState(now, emitter);
}

// ---- Particles

void FxSmoke::EmitParticles(std::uint32_t now, const FxCam& camera) {
    for (std::size_t i = 0; i < _emitterCount; ++i) {
        Emitter& emitter = _emitters[i];
        // Both fades emit as well, so smoke goes on for about a second after it is switched off.
        if (emitter.CurrentState == State::Off || emitter.CurrentState == State::Starting) continue;
        if (DepthOf(emitter.WorldPosition, camera) > FarthestEmitter) continue;
        // The first pass only starts the clock. The first particle follows after a full interval.
        if (emitter.LastEmission == NotYet) emitter.LastEmission = now;
        // Particles older than their lifetime have already disappeared, so none are created for that time.
        const std::uint32_t since = std::min(now - emitter.LastEmission, ParticleLife - 1);
        // Never more than the free places are filled, which also keeps this subtraction from going
        // below 0.
        const auto most = static_cast<std::uint32_t>(MostParticles - _particles.size());
        const std::uint32_t count = std::min(since / EmissionInterval(), most);
        // LastEmission is left alone, so that short frames add up to a full interval.
        if (count == 0) continue;
        for (std::uint32_t k = 0; k < count; ++k) {
            _particles.push_back(NewParticle(i));
            // Spreads the births evenly over the elapsed time, or a long frame would release a
            // clump. With 130 ms and an interval of 60, two particles are born at now and 65 ms
            // earlier.
            _particles.back().BornAt = now - k * (since / count);
        }
        emitter.LastEmission = now;
    }
}

FxSmoke::Particle FxSmoke::NewParticle(std::size_t emitterIndex) const {
    const Emitter& emitter = _emitters[emitterIndex];
    Particle particle{.Position = emitter.Position, .EmitterIndex = emitterIndex};
    // Scatters the start by up to 0.2 along the car's length.
    particle.Position.Y += (static_cast<float>(FxMath::Rand() % 200) / 100 - 1) * 0.2f;
    particle.Position.Z -= 0.5f;
    const Vec3 velocity = emitter.Velocity * RandomFactor(0.3f);
    particle.BaseSize = emitter.BaseSize * RandomFactor(0.5f);
    // 0.1 radians, so at most about 5.7 degrees.
    const float tilt = 0.1f * 57.29578f * RandomPart();  // degrees
    const float spin = 360 * RandomPart();
    // Tilts the velocity first and then spins it about the emitter's direction, which spreads the
    // particles over a narrow cone. Spinning first would change nothing, since the velocity still
    // lies on that axis.
    particle.Velocity =
        Quat::AngleAxis(spin, Normalised(emitter.Velocity)) * (Quat::AngleAxis(tilt, {0, 0, 1}) * velocity);
    return particle;
}

void FxSmoke::MoveParticles(std::uint32_t now, const CarPose& pose, const FxCam& camera) {
    for (Particle& particle : _particles) {
        const std::uint32_t milliseconds = now - particle.BornAt;
        const float age = static_cast<float>(milliseconds) / 1000;
        const float before = particle.Age;
        particle.Age = age;
        // The headwind's share grows with the square of the age. Taking differences makes it
        // independent of the frame rate: under a steady headwind, two steps of 0.5 s add 2 and 6
        // times the headwind, and one step of 1 s adds 8.
        particle.Position = particle.Position + particle.Velocity * (age - before) +
                            _emitters[particle.EmitterIndex].Headwind * (8 * (age * age - before * before));
        // Grows from 0.2 to 1.8 times the base size over the two seconds.
        const float size = (0.8f * age + 0.2f) * particle.BaseSize;
        const Vec3 centre = pose.Position + pose.ToGame(particle.Position);
        // Skips only the drawing, since the particle has already moved. Size 1 needs a depth of at
        // least 4, and particles behind the camera are skipped too.
        if (3 * size + 1 > DepthOf(centre, camera)) continue;  // too close to the camera
        // Multiplies before dividing to keep the precision. At 1000 ms this is image 32, in column
        // 0 of row 4. Rows count from the top but texture coordinates from the bottom, so its
        // lower edge is at 1 - 5/8 = 0.375.
        const std::uint32_t image = milliseconds * Images / ParticleLife;
        constexpr float edge = 1.0f / ImagesPerRow;
        _quads.Add(FxCam::ToEngine(centre), size,
                   {static_cast<float>(image % ImagesPerRow) * edge,
                    1 - static_cast<float>(image / ImagesPerRow + 1) * edge, edge, edge});
    }
    _quads.End();
}

// Blends by transparency instead of adding light as the bubbles do, so black smoke can darken what
// is behind it.
void FxSmoke::Draw(FxRenderer& renderer) {
    constexpr float alphaReference = 4;
    if (_quads.Mesh())
        renderer.DrawQuads(_quads.Mesh(), FxRenderer::Texture(TextureName(Id)).Texture,
                           FxRenderer::SourceAlpha, FxRenderer::InverseSourceAlpha, alphaReference, _ground);
}

}  // namespace Velmora::World::FxPcSys
