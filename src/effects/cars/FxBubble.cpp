/*
 * Simulates the bubbles of all emitters in one shared list and draws them as squares that lie
 * along the camera's right and up axes. Update removes expired bubbles, moves the rest with the
 * wind, refills the emitters that are on and then rebuilds the squares that Draw submits. Each
 * bubble shares ownership of its emitter and is counted in LiveBubbles, so code that adds or
 * removes a bubble must change that count too.
 */
#include "effects/cars/FxBubble.h"

#include <algorithm>
#include <cmath>

#include "base/Errors.h"
#include "base/Scan.h"
#include "data/GameData.h"
#include "effects/files/FxTags.h"
#include "formats/ReadOrNothing.h"

namespace Velmora::World::FxPcSys {

using namespace Platform;

// Returns a random number from 0 to 1.
static float RandomPart() { return static_cast<float>(FxMath::Rand() % 10001) * 0.0001f; }

std::shared_ptr<FxBubble::Emitter> FxBubble::NewEmitter() {
    const auto emitter = std::make_shared<Emitter>();
    const std::string path = "effect/bubbletest.xml";
    const std::string text = ReadOrNothing(path, [&path] { return GameData::Text(path); });
    // T follows from the field, so an int setting is parsed as an int and a float setting as a
    // float. A key that is not found also leaves the default.
    const auto read = [&]<class T>(std::string_view key, T& value) {
        try {
            if (const auto found = AttributeIn(text, key)) value = ToNumberOrThrow<T>(*found);
        } catch (const InvalidDataException&) {
            // A malformed value is ignored, so the emitter keeps its default.
        }
    };
    read("particles", emitter->BubbleCount);
    read("durationMax", emitter->LongestLife);
    read("durationMin", emitter->ShortestLife);
    read("scaleMin", emitter->SmallestRadius);
    read("scaleMax", emitter->LargestRadius);
    read("speedLimit", emitter->SpeedLimit);
    read("windRatio", emitter->WindFactor);
    read("randomRatio", emitter->DriftFactor);
    return emitter;
}

// Chooses a new wind from time to time, which slowly replaces the previous one, and returns the mix of both.
Vec3 FxBubble::UpdateWind(std::uint32_t now) {
    // Both fields start at 0, so the first wind is chosen as soon as the clock is above 0.
    if (_windChangedAt + _windChangeTime < now) {
        _windChangedAt = now;
        // The mix starts again at part 0, which is the wind that has just been reached, so the
        // change causes no jump.
        _winds[0] = _winds[1];
        // From 2500 to 7499 ms.
        _windChangeTime = static_cast<std::uint32_t>(FxMath::Rand() % 5000 + 2500);
        const float angle = RandomPart() * 6.283185f;
        // A horizontal direction of length 1, plus a vertical part from -0.5 to 1.5, so the wind
        // blows upwards more often than downwards.
        _winds[1] = {std::sin(angle), std::cos(angle),
                     static_cast<float>(FxMath::Rand() % 10001) * 0.0002f - 0.5f};
    }
    const double sinceChange = now - _windChangedAt;
    // The change time is 0 until the first wind is chosen, and must not be divided by.
    const float part = _windChangeTime ? static_cast<float>(sinceChange / _windChangeTime) : 1;
    return _winds[0] * (1 - part) + _winds[1] * part;
}

void FxBubble::Update(std::uint32_t now, const FxCam& camera) {
    // The first call has no previous time, so nothing moves in it.
    const float seconds = _updatedAt ? static_cast<float>(now - _updatedAt) * 0.001f : 0;
    _updatedAt = now;
    // The predicate runs exactly once per bubble, so each expired bubble lowers its emitter's
    // count once.
    std::erase_if(_bubbles, [now](const Bubble& bubble) {
        const bool isOver = bubble.BornAt + bubble.Life < now;
        if (isOver) --bubble.CreatedBy->LiveBubbles;
        return isOver;
    });

    const Vec3 wind = UpdateWind(now);
    const float damping = std::min(seconds, 0.005f);  // limited, or a long frame would stop the bubbles
    for (Bubble& bubble : _bubbles) {
        const Vec3 v = bubble.Velocity;
        const float speed = Length(v);
        // At right angles to the velocity. Turning it about the velocity by a random angle keeps
        // it so, which pushes the bubble sideways.
        Vec3 drift = Cross(v, Vec3::One());
        if (speed > 0) drift = Quat::AngleAxis(RandomPart() * 360, v * (1 / speed)) * drift;
        // Large bubbles catch more wind: with radius 0.3 and WindFactor 10, the wind counts three
        // times. The constant part pulls downwards.
        const Vec3 pull = wind * bubble.Radius * bubble.CreatedBy->WindFactor + Vec3{0, 0, -0.4f};
        bubble.Velocity =
            (v + pull * seconds) * (1 - damping) + drift * damping * bubble.CreatedBy->DriftFactor;
        bubble.Position = bubble.Position + bubble.Velocity * seconds;
        constexpr std::uint32_t burstTime = 50;
        constexpr std::uint8_t burstImage = 3;
        // Expired bubbles are already gone, so this unsigned difference cannot wrap below 0. A
        // bubble due to end at 6000 bursts from 5951 on.
        if (bubble.BornAt + bubble.Life - now < burstTime) bubble.Image = burstImage;
    }

    for (const auto& emitter : Emitters)
        if (emitter->IsOn) AddMissingBubbles(now, emitter);

    _quads.Begin(FxCam::ToEngine(camera.Right), FxCam::ToEngine(camera.Up));
    // The texture holds four images side by side, so image 2 starts at 0.5.
    for (const Bubble& bubble : _bubbles)
        _quads.Add(FxCam::ToEngine(bubble.Position), bubble.Radius,
                   {static_cast<float>(bubble.Image) * 0.25f, 0, 0.25f, 1});
    _quads.End();
}

// Gives the bubbles lives of different lengths, so that they do not all burst at once.
void FxBubble::AddMissingBubbles(std::uint32_t now, const std::shared_ptr<Emitter>& emitter) {
    constexpr std::size_t mostBubbles = 1024;  // of all emitters together (PC game: 24)
    // Negative if the emitter has more bubbles than it wants; then the loop does not run.
    const std::int64_t missing = std::int64_t{emitter->BubbleCount} - emitter->LiveBubbles;
    for (std::int64_t i = 0; i < missing && _bubbles.size() < mostBubbles; ++i) {
        const auto shortest = static_cast<float>(emitter->ShortestLife);
        const auto longest = static_cast<float>(emitter->LongestLife);
        const auto life =
            static_cast<std::int64_t>(std::max(0.0f, RandomPart() * (longest - shortest) + shortest));
        Bubble bubble{.Position = emitter->Position,
                      .Velocity = emitter->Velocity * 3.5f,
                      .BornAt = now,
                      .CreatedBy = emitter};
        // With 7 missing bubbles and a life of 1400, the first keeps 1400 ms and the seventh gets
        // 1400 - 200 * 6 = 200. A bubble created alone keeps its whole life.
        bubble.Life = static_cast<std::uint32_t>(life - life / missing * i);
        bubble.Radius =
            (emitter->LargestRadius - emitter->SmallestRadius) * RandomPart() + emitter->SmallestRadius;
        bubble.Image = static_cast<std::uint8_t>(FxMath::Rand() % 3);
        _bubbles.push_back(std::move(bubble));
        ++emitter->LiveBubbles;
    }
}

void FxBubble::Draw(FxRenderer& renderer) {
    constexpr float alphaReference = 2;
    if (_quads.Mesh())
        renderer.DrawQuads(_quads.Mesh(), FxRenderer::Texture(TextureName).Texture, FxRenderer::SourceAlpha,
                           FxRenderer::One, alphaReference);
}

}  // namespace Velmora::World::FxPcSys
