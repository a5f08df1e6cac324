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

namespace {

constexpr std::uint8_t Burst = 3;

float R() { return static_cast<float>(FxMath::Rand() % 10001) * 0.0001f; }

}  // namespace

std::shared_ptr<FxBubble::Gen> FxBubble::NewGen() {
    const auto gen = std::make_shared<Gen>();
    const std::string path = "effect/bubbletest.xml";
    const std::string text = ReadOrNothing(path, [&path] { return GameData::Text(path); });
    const auto read = [&]<class T>(std::string_view key, T& value) {
        try {
            if (const auto found = AttributeIn(text, key)) value = NumberIn<T>(*found);
        } catch (const InvalidDataException&) {
            // It keeps its value.
        }
    };
    read("particles", gen->N28);
    read("durationMax", gen->Dur44), read("durationMin", gen->Dur40);
    read("scaleMin", gen->Scl4C), read("scaleMax", gen->Scl50);
    read("speedLimit", gen->Limit30);
    read("windRatio", gen->Wind34), read("randomRatio", gen->Rand38);
    return gen;
}

// Each wind fades into the next one.
Vec3 FxBubble::Wind(std::uint32_t now) {
    if (_84 + _88 < now) {
        _84 = now;
        _64[0] = _64[1];
        _88 = static_cast<std::uint32_t>(FxMath::Rand() % 5000 + 2500);
        const float angle = R() * 6.283185f;
        _64[1] = {std::sin(angle), std::cos(angle),
                  static_cast<float>(FxMath::Rand() % 10001) * 0.0002f - 0.5f};
    }
    const float f = _88 ? static_cast<float>(static_cast<double>(now - _84) / _88) : 1;
    return _64[0] * (1 - f) + _64[1] * f;
}

void FxBubble::F5C2DD0(std::uint32_t now, const FxCam& cam) {
    const float dt = _30 ? static_cast<float>(now - _30) * 0.001f : 0;
    _30 = now;
    std::erase_if(_34, [now](const Item& bubble) {
        const bool isGone = bubble.T3C + bubble.L40 < now;
        if (isGone) --bubble.G44->Alive2C;
        return isGone;
    });

    const Vec3 wind = Wind(now);
    const float damping = std::min(dt, 0.005f);  // so that a long frame doesn't stop them
    for (Item& bubble : _34) {
        const Vec3 v = bubble.V18;
        const float speed = Length(v);
        Vec3 drift = Cross(v, Vec3::One());
        if (speed > 0) drift = Quat::AngleAxis(R() * 360, v * (1 / speed)) * drift;
        const Vec3 pull = wind * bubble.S30 * bubble.G44->Wind34 + Vec3{0, 0, -0.4f};
        bubble.V18 = (v + pull * dt) * (1 - damping) + drift * damping * bubble.G44->Rand38;
        bubble.PC = bubble.PC + bubble.V18 * dt;
        constexpr std::uint32_t burstMs = 50;
        if (bubble.T3C + bubble.L40 - now < burstMs) bubble.F34 = Burst;
    }

    for (const auto& gen : Gens40)
        if (gen->OnC) Spawn(now, gen);

    _quads.Begin(FxCam::U(cam.Right), FxCam::U(cam.Up));
    for (const Item& bubble : _34)
        _quads.Add(FxCam::U(bubble.PC), bubble.S30, {static_cast<float>(bubble.F34) * 0.25f, 0, 0.25f, 1});
    _quads.End();
}

// As many as are missing; they end one after the other.
void FxBubble::Spawn(std::uint32_t now, const std::shared_ptr<Gen>& gen) {
    const std::int64_t missing = std::int64_t{gen->N28} - gen->Alive2C;
    for (std::int64_t i = 0; i < missing && _34.size() < Max24; ++i) {
        const auto shortest = static_cast<float>(gen->Dur40), longest = static_cast<float>(gen->Dur44);
        const auto life = static_cast<std::int64_t>(std::max(0.0f, R() * (longest - shortest) + shortest));
        Item bubble{.PC = gen->P10, .V18 = gen->V1C * 3.5f, .T3C = now, .G44 = gen};
        bubble.L40 = static_cast<std::uint32_t>(life - life / missing * i);
        bubble.S30 = (gen->Scl50 - gen->Scl4C) * R() + gen->Scl4C;
        bubble.F34 = static_cast<std::uint8_t>(FxMath::Rand() % 3);
        _34.push_back(std::move(bubble));
        ++gen->Alive2C;
    }
}

void FxBubble::Draw(FxRenderer& renderer) {
    constexpr int srcAlpha = 5, one = 2;
    if (_quads.Mesh())
        renderer.DrawBuiltin(_quads.Mesh(), FxRenderer::Texture(Texture).Texture, srcAlpha, one, 2);
}

}  // namespace Velmora::World::FxPcSys
