#include "scenes/FxParticle.h"

#include <numbers>

#include "base/Random.h"
#include "scenes/EffectFlags.h"

namespace Velmora::World {

using namespace Platform;

namespace {

constexpr float pi = std::numbers::pi_v<float>;
constexpr int mostPoints = 256;  // further points of a shape are never used

// Returns a random number from 0 to 1.
float Fraction() { return static_cast<float>(Random::Below(10001)) * 0.0001f; }

// Returns the value without its fraction, or `least` if the value is not above that or is a million or more.
std::int64_t WholeNumber(float value, int least) {
    constexpr float most = 1e6f;
    return value > static_cast<float>(least) && value < most ? static_cast<std::int64_t>(value) : least;
}

// Returns the point of the unit sphere in this direction. The angles are in radians.
Vec3 OnUnitSphere(float polar, float azimuth) {
    return {std::sin(polar) * std::sin(azimuth), std::sin(polar) * std::cos(azimuth), std::cos(polar)};
}

// Where a particle is born, and the direction in which it flies if FxEmitter::DirFromShape is set. Both are
// in the space of the shape.
struct Origin {
    Vec3 Point, Direction;
};

Origin InBox(const FxEmitter& e) {
    const Vec3 part{Fraction(), Fraction(), Fraction()};
    Vec3 p = e.ShapeInner + part * (e.ShapeSize - e.ShapeInner);
    for (float* side : {&p.X, &p.Y, &p.Z})
        if (Random::Unit() < 0.5f) *side = -*side;
    return {p, p};
}

Origin OnRing(const FxEmitter& e, int& nextPoint) {
    float angle;
    if (EffectFlags::Current().PcShapes) {
        const std::int64_t points = WholeNumber(e.ShapeInner.X, 1);
        if (nextPoint >= points) nextPoint = 0;
        angle = 2 * pi * static_cast<float>(nextPoint) / static_cast<float>(points);
        nextPoint = (nextPoint + 1) % mostPoints;
    } else {
        angle = 2 * pi * Fraction();
    }
    const Vec3 direction{std::sin(angle), std::cos(angle), 0};
    return {direction * e.ShapeSize, direction};
}

// Uses the points of the innermost sphere first. On each sphere, the two poles come first, and then one
// circle of latitude after the other.
Origin OnSpheres(const FxEmitter& e, int& nextPoint) {
    const std::int64_t pointsOnCircle = WholeNumber(e.ShapeInner.X, 4);
    const std::int64_t spheres = WholeNumber(e.ShapeInner.Z, 1);
    const std::int64_t pointsOnSphere = pointsOnCircle * (pointsOnCircle / 2 - 1) + 2;
    if (nextPoint >= pointsOnSphere * spheres) nextPoint = 0;
    const std::int64_t sphere = nextPoint / pointsOnSphere;
    const std::int64_t point = nextPoint % pointsOnSphere;
    nextPoint = (nextPoint + 1) % mostPoints;
    Vec3 unit{0, 0, point == 0 ? 1.0f : -1.0f};
    if (point >= 2) {
        const std::int64_t circle = (point - 2) / pointsOnCircle + 1;
        const float polar = pi * static_cast<float>(circle) / static_cast<float>(pointsOnCircle / 2);
        const float azimuth =
            2 * pi * static_cast<float>((point - 2) % pointsOnCircle) / static_cast<float>(pointsOnCircle);
        unit = OnUnitSphere(polar, azimuth);
    }
    const Vec3 direction = e.ShapeSize * unit;
    return {direction * (static_cast<float>(sphere + 1) / static_cast<float>(spheres)), direction};
}

Origin InEllipsoid(const FxEmitter& e) {
    const float depth = Fraction();
    const float polar = pi * Fraction();
    const float azimuth = 2 * pi * Fraction();
    const Vec3 direction = OnUnitSphere(polar, azimuth);
    return {e.ShapeSize * direction * (e.ShapeInner.X + depth * (1 - e.ShapeInner.X)), direction};
}

Origin RandomOrigin(const FxEmitter& e, int& nextPoint) {
    enum { Box = 1, Ring, Spheres };
    if (e.Shape == Box) return InBox(e);
    if (e.Shape == Ring) return OnRing(e, nextPoint);
    if (e.Shape == Spheres && EffectFlags::Current().PcShapes) return OnSpheres(e, nextPoint);
    return InEllipsoid(e);
}

// Converts a vector from the space of the shape to game space. `axis` is FxEmitter::ShapeAxis.
Vec3 ToGameSpace(const Vec3& v, int axis) {
    return axis == 1 ? Vec3{v.Y, v.Z, v.X} : axis == 2 ? Vec3{v.Z, v.X, v.Y} : v;
}

Vec3 RandomDirection() {
    if (EffectFlags::Current().PcShapes) {
        const float polar = pi * Fraction();
        return OnUnitSphere(polar, 2 * pi * Fraction());
    }
    const float height = 2 * Random::Unit() - 1;
    const float azimuth = 2 * pi * Random::Unit();
    const float radius = std::sqrt(1 - height * height);
    return {radius * std::cos(azimuth), radius * std::sin(azimuth), height};
}

// Returns a random direction that differs from the axis by at most this angle, in radians.
Vec3 RandomDirectionInCone(const Vec3& axis, float largestAngle) {
    const float turn = 2 * pi * Fraction();
    const float angle = Fraction() * largestAngle;
    const Vec3 notParallel = std::abs(axis.X) > 0.95f ? Vec3{0, 1, 0} : Vec3{1, 0, 0};
    const Vec3 u = Cross(notParallel, axis);
    const Vec3 w = Cross(u, axis);
    return axis * std::cos(angle) + (u * std::sin(turn) + w * std::cos(turn)) * std::sin(angle);
}

}  // namespace

FxParticle FxParticle::Spawn(const FxEmitter& e, float birth, int& nextPoint) {
    const auto randomFrom = [](float least, float random) { return least + Fraction() * random; };
    FxParticle p;
    p.Birth = birth;
    p.Death = birth + static_cast<float>(e.Life) +
              static_cast<float>(e.LifeRand >= 1 ? Random::Below(e.LifeRand) : 0);
    if (EffectFlags::Current().PcStartColour && (e.Color0 & e.Color1) != 0xFFFFFFFF)
        p.StartColour = Mix(ColourOf(e.Color0), ColourOf(e.Color1), std::min(Fraction(), 1.0f));

    const Origin origin = RandomOrigin(e, nextPoint);
    p.Start = ToGameSpace(origin.Point, e.ShapeAxis);
    if (e.ExtraVel != 0) {
        const float distance = Fraction() * e.ExtraVel;
        p.Start = p.Start + RandomDirection() * distance;
    }
    const float speed = randomFrom(e.SpeedMin, e.SpeedRand);
    if (e.DirFromShape) {
        const Vec3 direction = ToGameSpace(origin.Direction, e.ShapeAxis);
        p.Velocity = Dot(direction, direction) > 1e-6f ? Normalised(direction) * speed : Vec3{};
    } else {
        p.Velocity = RandomDirectionInCone(e.Dir, e.Cone) * speed;
    }

    const float size = randomFrom(e.SizeMin.Z, e.SizeRand.Z);
    p.Width = size * randomFrom(e.SizeMin.X, e.SizeRand.X);
    p.Height = size * randomFrom(e.SizeMin.Y, e.SizeRand.Y);
    const float turnSign = Random::Below(9999) < e.NegRot ? -1 : 1;
    p.Angle = turnSign * randomFrom(e.RotMin, e.RotRand);
    p.Spin = turnSign * randomFrom(e.RotSpdMin, e.RotSpdRand);
    if (e.HasAni) {
        const float directionSign = Random::Below(1000) < e.AniNeg ? -1 : 1;
        p.AnimationStart = directionSign * randomFrom(e.AniMin, e.AniRand);
        p.AnimationsInLife = directionSign * randomFrom(e.AniSpdMin, e.AniSpdRand);
    }
    return p;
}

}  // namespace Velmora::World
