#include "scenes/FxParticle.h"

#include <numbers>

#include "base/Random.h"
#include "scenes/EffectFlags.h"

namespace Velmora::World {

using namespace Platform;

namespace {

constexpr float pi = std::numbers::pi_v<float>;
constexpr int counterEnd = 256;

float Fraction() { return static_cast<float>(Random::Below(10001)) * 0.0001f; }

// A whole number above the least one, or that one.
std::int64_t Whole(float value, int least) {
    constexpr float most = 1e6f;
    return value > static_cast<float>(least) && value < most ? static_cast<std::int64_t>(value) : least;
}

Vec3 OnSphere(float polar, float azimuth) {
    return {std::sin(polar) * std::sin(azimuth), std::sin(polar) * std::cos(azimuth), std::cos(polar)};
}

// Where a particle starts, and which way it may go.
struct Origin {
    Vec3 Point, Way;
};

Origin InBox(const FxEmitter& e) {
    const Vec3 part{Fraction(), Fraction(), Fraction()};
    Vec3 p = e.ShapeInner + part * (e.ShapeSize - e.ShapeInner);
    for (float* side : {&p.X, &p.Y, &p.Z})
        if (Random::Unit() < 0.5f) *side = -*side;
    return {p, p};
}

Origin OnRing(const FxEmitter& e, int& counter) {
    float turn;
    if (EffectFlags::Current().PcShapes) {
        const std::int64_t points = Whole(e.ShapeInner.X, 1);
        if (counter >= points) counter = 0;
        turn = 2 * pi * static_cast<float>(counter) / static_cast<float>(points);
        counter = (counter + 1) % counterEnd;
    } else {
        turn = 2 * pi * Fraction();
    }
    const Vec3 way{std::sin(turn), std::cos(turn), 0};
    return {way * e.ShapeSize, way};
}

// Poles first, then ring by ring, on shells from the innermost outwards.
Origin OnShells(const FxEmitter& e, int& counter) {
    const std::int64_t around = Whole(e.ShapeInner.X, 4), shells = Whole(e.ShapeInner.Z, 1);
    const std::int64_t onShell = around * (around / 2 - 1) + 2;
    if (counter >= onShell * shells) counter = 0;
    const std::int64_t shell = counter / onShell, point = counter % onShell;
    counter = (counter + 1) % counterEnd;
    Vec3 unit{0, 0, point == 0 ? 1.0f : -1.0f};
    if (point >= 2) {
        const std::int64_t ring = (point - 2) / around + 1;
        unit = OnSphere(pi * static_cast<float>(ring) / static_cast<float>(around / 2),
                        2 * pi * static_cast<float>((point - 2) % around) / static_cast<float>(around));
    }
    const Vec3 way = e.ShapeSize * unit;
    return {way * (static_cast<float>(shell + 1) / static_cast<float>(shells)), way};
}

Origin InBall(const FxEmitter& e) {
    const float depth = Fraction(), polar = pi * Fraction(), azimuth = 2 * pi * Fraction();
    const Vec3 way = OnSphere(polar, azimuth);
    return {e.ShapeSize * way * (e.ShapeInner.X + depth * (1 - e.ShapeInner.X)), way};
}

Origin OriginOf(const FxEmitter& e, int& counter) {
    enum { Box = 1, Ring, Shells };
    if (e.Shape == Box) return InBox(e);
    if (e.Shape == Ring) return OnRing(e, counter);
    if (e.Shape == Shells && EffectFlags::Current().PcShapes) return OnShells(e, counter);
    return InBall(e);
}

// The shape's own z axis as the game's z, y or x axis.
Vec3 Stand(const Vec3& v, int axis) {
    return axis == 1 ? Vec3{v.Y, v.Z, v.X} : axis == 2 ? Vec3{v.Z, v.X, v.Y} : v;
}

Vec3 AnyWay() {
    if (EffectFlags::Current().PcShapes) {
        const float polar = pi * Fraction();
        return OnSphere(polar, 2 * pi * Fraction());
    }
    const float height = 2 * Random::Unit() - 1, turn = 2 * pi * Random::Unit(),
                r = std::sqrt(1 - height * height);
    return {r * std::cos(turn), r * std::sin(turn), height};
}

Vec3 InCone(const Vec3& axis, float cone) {
    const float turn = 2 * pi * Fraction(), lean = Fraction() * cone;
    const Vec3 aside = std::abs(axis.X) > 0.95f ? Vec3{0, 1, 0} : Vec3{1, 0, 0};
    const Vec3 u = Cross(aside, axis), w = Cross(u, axis);
    return axis * std::cos(lean) + (u * std::sin(turn) + w * std::cos(turn)) * std::sin(lean);
}

}  // namespace

FxParticle FxParticle::Spawn(const FxEmitter& e, float birth, int& counter) {
    const auto spread = [](float least, float random) { return least + Fraction() * random; };
    FxParticle p;
    p.Birth = birth;
    p.Death = birth + static_cast<float>(e.Life) +
              static_cast<float>(e.LifeRand >= 1 ? Random::Below(e.LifeRand) : 0);
    if (EffectFlags::Current().PcStartColour && (e.Color0 & e.Color1) != 0xFFFFFFFF)
        p.Col0 = Mix(ColourOf(e.Color0), ColourOf(e.Color1), std::min(Fraction(), 1.0f));

    Origin origin = OriginOf(e, counter);
    p.Start = Stand(origin.Point, e.ShapeAxis);
    if (e.ExtraVel != 0) {
        const float far = Fraction() * e.ExtraVel;
        p.Start = p.Start + AnyWay() * far;
    }
    const float speed = spread(e.SpeedMin, e.SpeedRand);
    if (e.DirFromShape) {
        const Vec3 way = Stand(origin.Way, e.ShapeAxis);
        p.Vel = Dot(way, way) > 1e-6f ? Normalised(way) * speed : Vec3{};
    } else {
        p.Vel = InCone(e.Dir, e.Cone) * speed;
    }

    const float size = spread(e.SizeMin.Z, e.SizeRand.Z);
    p.W = size * spread(e.SizeMin.X, e.SizeRand.X);
    p.H = size * spread(e.SizeMin.Y, e.SizeRand.Y);
    const float turns = Random::Below(9999) < e.NegRot ? -1 : 1;
    p.Rot = turns * spread(e.RotMin, e.RotRand);
    p.RotSpd = turns * spread(e.RotSpdMin, e.RotSpdRand);
    if (e.HasAni) {
        const float runs = Random::Below(1000) < e.AniNeg ? -1 : 1;
        p.Ani = runs * spread(e.AniMin, e.AniRand);
        p.AniSpd = runs * spread(e.AniSpdMin, e.AniSpdRand);
    }
    return p;
}

}  // namespace Velmora::World
