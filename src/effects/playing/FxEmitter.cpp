/*
 * Creates, moves and sorts the particles of one emitter. Emit catches up on the emissions that are
 * due; each picks start points in the emitter's shape and adds particles to a list ordered by time
 * of death. Update then drops the dead ones, computes movement, size and angle of the others, and
 * lists the visible ones, farthest first. Dead particles go to a pool that all emitters share.
 * Reset starts the emitter over at time 0. One 8-bit counter serves both the even spread over
 * cells and the walk from point to point.
 */
#include "effects/playing/FxEmitter.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <iterator>

#include "base/Forever.h"
#include "effects/playing/FxKeysEval.h"

namespace Velmora::World::FxPcSys {

using Platform::Vec3;

namespace {

constexpr float Pi = 3.141592f, TwoPi = 6.283185f;

// Converts a result of FxMath::Rand() to a number from 0 to 1.
float ToPart(int random) { return static_cast<float>(random % 10001) * 0.0001f; }
float RandomPart() { return ToPart(FxMath::Rand()); }
// Returns -1 with a probability of negatives / all, otherwise 1.
float RandomSign(int negatives, int all) { return FxMath::Rand() % all < negatives ? -1.0f : 1.0f; }

Vec3 Unit(const Vec3& v) {
    // A zero vector comes back unchanged instead of being divided by zero. A shape without an
    // extent or a homing particle at its goal can lead to one.
    const float length = Platform::Length(v);
    return length > 0 ? Vec3{v.X / length, v.Y / length, v.Z / length} : v;
}

Vec3 TransformDirection(const Mat34& m, const Vec3& direction) {
    // Subtracting the translation leaves rotation and scale, so a direction can change its length
    // here.
    return FxMath::TransformPoint(m, direction) - Vec3{m[3], m[7], m[11]};
}

// Returns a point of the unit sphere, from its angle around the z axis and its angle from the upper pole.
Vec3 OnUnitSphere(float around, float fromPole) {
    return {std::sin(around) * std::sin(fromPole), std::cos(around) * std::sin(fromPole), std::cos(fromPole)};
}

// Converts a count that the file stores as a float.
int ToCount(float count, int least) {
    // The value is clamped in 64 bits before the cast, so a huge count cannot overflow an int. A
    // count of 0.2 with a least of 1 gives 1.
    return static_cast<int>(std::clamp<std::int64_t>(FxMath::RoundHalfToEven(count), least, 1'000'000'000));
}

// Returns the number of points on one sphere of a lattice: two poles, and rings of `around` points between
// them.
std::int64_t PointsPerSphere(int around) { return std::int64_t{around} * (around / 2 - 1) + 2; }

void SetAxes(FxEmitter::Particle& particle, const Mat34& toWorld) {
    // Unit takes the scale out again, because the size of a particle is scaled separately.
    particle.AxisX = Unit(TransformDirection(toWorld, {1, 0, 0}));
    particle.AxisY = Unit(TransformDirection(toWorld, {0, 1, 0}));
    particle.AxisZ = Unit(TransformDirection(toWorld, {0, 0, 1}));
}

}  // namespace

std::vector<std::unique_ptr<FxEmitter::Particle>>& FxEmitter::Pool() {
    // All emitters share these spare particles without a lock, so they must run on one thread.
    static auto& pool = Forever<std::vector<std::unique_ptr<Particle>>>();
    return pool;
}

void FxEmitter::Reset() {
    _nextEmission = 0;
    _emissions = 0;
    _cellsLeftOrNextPoint = 0;
    _usedCells = 0;
    // The move leaves null pointers behind, so _particles must be cleared. So must _drawn, as it
    // points to particles that another emitter may now take from the pool.
    std::ranges::move(_particles, std::back_inserter(Pool()));
    _particles.clear();
    _drawn.clear();
}

// ---- Where particles start

Vec3 FxEmitter::ThreeRandoms() {
    const float a = RandomPart();
    const float b = RandomPart();
    const float c = RandomPart();
    if (!Definition->SpreadsEvenly) return {a, b, c};
    // The unit cube is cut into 4 x 4 x 4 cells with one bit each, and a round uses no cell twice.
    // NextPoint may have changed the shared counter, so the second test is needed too: without it,
    // the remainder below could be taken by 0.
    if (_cellsLeftOrNextPoint == 0 || ~_usedCells == 0) {
        _usedCells = 0;
        _cellsLeftOrNextPoint = 64;
    }
    // Picks one of the free cells: with cells 0 and 2 used, a value of 1 skips cell 1 and ends at
    // cell 3.
    int unusedToSkip = FxMath::Rand() % _cellsLeftOrNextPoint-- % std::popcount(~_usedCells);
    int cell = 0;
    while (_usedCells >> cell & 1 || unusedToSkip-- > 0) ++cell;
    _usedCells |= std::uint64_t{1} << cell;
    // Places the random part within one quarter of the axis: for quarter 2, the parts 0 to 1 cover
    // 0.5 to 0.75.
    const auto within = [](float part, int quarter) {
        return (part - 0.5f) * 0.25f + 0.125f + static_cast<float>(quarter) * 0.25f;
    };
    // Two bits of the cell number choose the quarter on each axis: cell 27 means the quarters 1, 2
    // and 3.
    return {within(a, cell >> 4), within(b, cell >> 2 & 3), within(c, cell & 3)};
}

int FxEmitter::PointCount() const {
    constexpr double most = 256;  // the counter has 8 bits
    const auto& [x, y, z] = Definition->ShapeInner;
    // The products are formed in floating point, since three counts of up to a billion each would
    // overflow an integer.
    double points = 1;
    switch (Definition->Shape) {
        case FxEmitterShape::Ring: points = ToCount(x, 1); break;
        case FxEmitterShape::Lattice:
            points = PointsPerSphere(ToCount(x, 4)) * static_cast<double>(ToCount(z, 1));
            break;
        case FxEmitterShape::Grid:
            points = static_cast<double>(ToCount(x, 1)) * ToCount(y, 1) * ToCount(z, 1);
            break;
        default: break;
    }
    return static_cast<int>(std::min(points, most));
}

int FxEmitter::NextPoint() {
    // After the last point the counter equals the point count, and ThreeRandoms can leave it even
    // higher; both start again at 0. With 256 points, the 8-bit counter wraps to 0 by itself.
    if (_cellsLeftOrNextPoint >= PointCount()) _cellsLeftOrNextPoint = 0;
    return _cellsLeftOrNextPoint++;
}

void FxEmitter::SkipPoints(std::uint32_t count) {
    const FxEmitterShape shape = Definition->Shape;
    // The comparison relies on Ring, Lattice and Grid standing together in the enum.
    if (shape < FxEmitterShape::Ring || shape > FxEmitterShape::Grid || count == 0) return;
    if (Definition->SpreadsEvenly && Definition->Scatter != 0) return;  // does not go from point to point
    const auto points = static_cast<std::uint64_t>(PointCount());
    const std::uint64_t from = _cellsLeftOrNextPoint >= points ? 0 : _cellsLeftOrNextPoint;
    // Has the result of `count` calls of NextPoint: with 8 points, a counter of 6 and a count of
    // 5, the points 6, 7, 0, 1 and 2 are passed, and (6 + 5 - 1) % 8 + 1 = 3 comes next.
    _cellsLeftOrNextPoint = static_cast<std::uint8_t>((from + count - 1) % points + 1);
}

// Returns a position and the direction that leads outwards from there. The direction may have any
// length, as NewParticle normalises it. Other shapes start at the origin without a direction.
FxEmitter::Start FxEmitter::StartInShape() {
    const Vec3 &size = Definition->ShapeSize, &inner = Definition->ShapeInner;
    switch (Definition->Shape) {
        case FxEmitterShape::Ellipsoid: {
            const auto [a, b, c] = ThreeRandoms();
            const Vec3 outwards = OnUnitSphere(TwoPi * c, Pi * b);
            // inner.X is the part of the radius that stays empty: with 0.5, particles start
            // between 0.5 and 1 times the size. The direction ignores the stretching by the size.
            return {size * outwards * (inner.X + (1 - inner.X) * a), outwards};
        }
        case FxEmitterShape::BoxShell: {
            const auto [a, b, c] = ThreeRandoms();
            // One random number supplies the signs of all three axes, one bit each. With an inner
            // distance of 1 and a size of 3, a part of 0.5 gives 2 or -2.
            const int signs = FxMath::Rand();
            const auto along = [signs](float from, float to, float part, int bit) {
                const float distance = from + (to - from) * part;
                return signs >> bit & 1 ? -distance : distance;
            };
            const Vec3 p{along(inner.X, size.X, a, 0), along(inner.Y, size.Y, b, 1),
                         along(inner.Z, size.Z, c, 2)};
            return {p, p};
        }
        case FxEmitterShape::Ring: {
            const int points = ToCount(inner.X, 1);
            const float angle = static_cast<float>(NextPoint()) * TwoPi / static_cast<float>(points);
            const Vec3 outwards{std::sin(angle), std::cos(angle), 0};
            return {size * outwards, outwards};
        }
        case FxEmitterShape::Lattice: {
            // With at least 4 points around, there is at least one ring between the poles, and
            // around / 2 is never 0.
            const int around = ToCount(inner.X, 4);
            const int spheres = ToCount(inner.Z, 1);
            // With 8 points around, a sphere has 8 * 3 + 2 = 26 points, so point 30 is point 4 of
            // the second sphere.
            const std::int64_t perSphere = PointsPerSphere(around);
            const int next = NextPoint();
            const auto sphere = static_cast<float>(next / perSphere);
            const int point = static_cast<int>(next % perSphere);  // the poles are points 0 and 1
            Vec3 onSphere{0, 0, point == 0 ? 1.0f : -1.0f};
            // From point 2 on, the points lie on rings. With 8 around, q = 10 is the third point
            // of the second ring, halfway between the poles.
            if (const int q = point - 2; q >= 0)
                onSphere =
                    OnUnitSphere(static_cast<float>(q % around) * TwoPi / static_cast<float>(around),
                                 static_cast<float>(q / around + 1) * Pi / static_cast<float>(around / 2));
            const Vec3 p = size * onSphere;
            return {p * ((sphere + 1) / static_cast<float>(spheres)), p};
        }
        case FxEmitterShape::Grid: {
            const int nx = ToCount(inner.X, 1);
            const int ny = ToCount(inner.Y, 1);
            const int nz = ToCount(inner.Z, 1);
            const int point = NextPoint();
            const auto along = [](int i, int n, float length) {
                // Spreads the points over the whole length around the centre: 5 points over a
                // length of 4 give -2, -1, 0, 1 and 2. A single point sits in the middle, which
                // also avoids a division by zero.
                return n == 1 ? 0 : (static_cast<float>(i) / static_cast<float>(n - 1) - 0.5f) * length;
            };
            const Vec3 p{along(point % nx, nx, size.X), along(point / nx % ny, ny, size.Y),
                         along(point / nx / ny % nz, nz, size.Z)};
            return {p, p};
        }
        default: return {};
    }
}

// ---- New particles

Vec3 FxEmitter::RandomVelocity(const Vec3& outwards) const {
    // All three numbers are drawn even if the particle flies outwards and needs only the last.
    const int r1 = FxMath::Rand();
    const int r2 = FxMath::Rand();
    const int r3 = FxMath::Rand();
    const float speed = ToPart(r3) * Definition->SpeedRandom + Definition->Speed;
    if (Definition->FliesOutwards) return outwards * speed;
    const float around = ToPart(r1) * TwoPi;
    const float aside = ToPart(r2) * Definition->Cone;
    const Vec3& axis = Definition->Direction;
    // w is perpendicular to the axis. Near the y axis another helper direction is used, because
    // the cross product of parallel vectors is zero.
    const Vec3 w = Cross(std::abs(axis.Y) > 0.95f ? Vec3{0, 0, 1} : Vec3{0, 1, 0}, axis);
    return (axis * std::cos(aside) + Cross(w, axis) * (std::cos(around) * std::sin(aside)) +
            w * (std::sin(around) * std::sin(aside))) *
           speed;
}

std::unique_ptr<FxEmitter::Particle> FxEmitter::NewParticle(std::uint32_t bornAt) {
    std::unique_ptr<Particle> particle;
    if (Pool().empty()) {
        particle = std::make_unique<Particle>();
    } else {
        particle = std::move(Pool().back());
        Pool().pop_back();
    }
    const FxEmitterDef& d = *Definition;
    Particle& p = *particle;
    // A particle from the pool still holds the values of its former life.
    p = {};
    p.BornAt = p.UpdatedAt = bornAt;
    p.DiesAt = bornAt + d.Life;
    // Adds 0 to LifeRandom - 1 milliseconds. The test avoids a remainder by zero.
    if (d.LifeRandom) p.DiesAt += static_cast<std::uint32_t>(FxMath::Rand()) % d.LifeRandom;

    const Start start = StartInShape();
    // Order 1 turns (1, 2, 3) into (2, 3, 1), and order 2 turns it into (3, 1, 2). The scatter is
    // added afterwards and is not reordered.
    const auto reorderAxes = [&d](const Vec3& v) {
        return d.AxisOrder == 1 ? Vec3{v.Y, v.Z, v.X} : d.AxisOrder == 2 ? Vec3{v.Z, v.X, v.Y} : v;
    };
    p.BirthPosition = reorderAxes(start.Position);
    if (d.Scatter != 0) {
        // With SpreadsEvenly, this changes the counter that NextPoint uses, which is why
        // SkipPoints leaves that case out.
        const auto [a, b, c] = ThreeRandoms();
        p.BirthPosition = p.BirthPosition + OnUnitSphere(TwoPi * c, Pi * b) * (d.Scatter * a);
    }
    p.BirthVelocity = RandomVelocity(reorderAxes(Unit(start.Direction)));

    const float width = RandomPart() * d.SizeRandom.X + d.Size.X;
    const float height = RandomPart() * d.SizeRandom.Y + d.Size.Y;
    const float factor = RandomPart() * d.SizeRandom.Z + d.Size.Z;
    p.Width = p.BaseWidth = width * factor;
    p.Height = p.BaseHeight = height * factor;

    // Angle and spin share one sign, so a reversed particle is the mirror image of a normal one.
    const float turnSign = RandomSign(d.ReversedTurns, 9999);
    p.BirthAngle = turnSign * (RandomPart() * d.AngleRandom + d.Angle);
    p.Spin = turnSign * (RandomPart() * d.SpinRandom + d.Spin);
    p.Colour = FxKeysEval::MixColours(d.Colour0, d.Colour1, RandomPart());
    if (d.HasSliceAnimation) {
        const float sliceSign = RandomSign(d.ReversedSlices, 1000);
        p.SliceStart = sliceSign * (RandomPart() * d.SliceStartRandom + d.SliceStart);
        p.SliceSpeed = sliceSign * (RandomPart() * d.SliceSpeedRandom + d.SliceSpeed);
    }
    return particle;
}

// ---- Emission

std::uint32_t FxEmitter::NextEmissionAfter(std::uint32_t time) const {
    time += Definition->Interval;
    if (Definition->IntervalRandom == 0) return time;
    const auto random = static_cast<std::uint32_t>(FxMath::Rand());
    // An interval of 100 with a random part of 50 gives gaps of 100 to 150. For the largest random
    // part, the + 1 would wrap to 0, so the random number is taken as it is.
    return time +
           (Definition->IntervalRandom == 0xFFFFFFFF ? random : random % (Definition->IntervalRandom + 1));
}

void FxEmitter::Emit(std::uint32_t time, bool layerStaysInWorld, const Mat34& toWorld, float scale) {
    // Without this limit, the loop could run for minutes: with an interval of 0, _nextEmission never gets
    // past `time`. The remaining emissions follow in the next frames.
    std::size_t work = 0;
    while (_nextEmission <= time && _emissions < Definition->MostEmissions && work < MostParticles) {
        work += EmitOnce(time, layerStaysInWorld && Definition->StaysInWorld, toWorld, scale);
        // Counts on from the planned time, not from the frame's time, so the emissions keep their
        // rhythm at any frame rate.
        const std::uint32_t next = NextEmissionAfter(_nextEmission);
        // An emission that neither creates particles nor advances the time still counts as work;
        // otherwise the limit would never be reached.
        work += next == _nextEmission;
        _nextEmission = next;
        ++_emissions;
    }
}

std::size_t FxEmitter::EmitOnce(std::uint32_t time, bool staysInWorld, const Mat34& toWorld, float scale) {
    const FxEmitterDef& d = *Definition;
    // All particles of this emission would already be dead.
    if (std::uint64_t{_nextEmission} + d.Life + d.LifeRandom <= time) {
        // The next emission then starts at the same point as if these particles had been made.
        SkipPoints(d.Count);
        return 0;
    }
    // Makes room only when it runs short. Particles that still do not fit are not born.
    if (d.Count > MostParticles - _particles.size()) RemoveDead(time);
    const std::size_t births = std::min<std::size_t>(d.Count, MostParticles - _particles.size());
    for (std::size_t left = births; left > 0; --left) {
        std::unique_ptr<Particle> p = NewParticle(_nextEmission);
        // This particle lived and died between two frames. It was made all the same, so its start
        // point is used up.
        if (p->DiesAt <= time) {
            Pool().push_back(std::move(p));
            continue;
        }
        // From here on the particle is in world coordinates and no longer follows the layer. The
        // scale goes into the base size once, so Update must not apply it again.
        if (staysInWorld) {
            p->BirthPosition = FxMath::TransformPoint(toWorld, p->BirthPosition + d.Offset);
            p->BirthVelocity = TransformDirection(toWorld, p->BirthVelocity);
            p->BaseWidth *= scale;
            p->BaseHeight *= scale;
            SetAxes(*p, toWorld);
        }
        p->Position = p->BirthPosition;
        p->Velocity = p->BirthVelocity;
        p->Angle = p->BirthAngle;
        // Keeps the list ordered by time of death, on which RemoveDead relies.
        const auto after = std::ranges::upper_bound(_particles, p->DiesAt, {},
                                                    [](const auto& other) { return other->DiesAt; });
        _particles.insert(after, std::move(p));
    }
    return births;
}

// ---- Life

void FxEmitter::UpdateSize(Particle& particle, std::uint32_t age) const {
    // `age` is in thousandths of the particle's life here, not in milliseconds. A list without
    // keys leaves the size as it is.
    const auto factor = [age](const FxKeyList& keys) {
        return keys.Times.empty() ? 1 : FxKeysEval::FloatAt(keys, age);
    };
    const float both = factor(Definition->SizeKeys);
    particle.Width = factor(Definition->WidthKeys) * both * particle.BaseWidth;
    particle.Height = factor(Definition->HeightKeys) * both * particle.BaseHeight;
}

void FxEmitter::TurnToFlight(Particle& particle, const Vec3& velocity) const {
    const float length = std::sqrt(velocity.X * velocity.X + velocity.Z * velocity.Z);
    // A flight almost straight along the line of sight has no clear direction in the picture.
    // Written this way, the test also catches NaN.
    if (!(length > 0.001f)) return;
    // Flight along the view's z axis adds nothing, along x a quarter turn, and along -x a quarter
    // turn the other way.
    const float angle = std::acos(velocity.Z / length);
    particle.Angle += velocity.X / length < 0 ? -angle : angle;
    if (Definition->Alignment == FxEmitterDef::AcrossFlight) particle.Angle += 1.570796f;
}

void FxEmitter::RemoveDead(std::uint32_t time) {
    // The first living particle ends the search, as all behind it die no earlier. A particle is
    // kept while `time` equals its DiesAt.
    const auto alive = std::ranges::find_if(_particles, [time](const auto& p) { return p->DiesAt >= time; });
    std::move(_particles.begin(), alive, std::back_inserter(Pool()));
    _particles.erase(_particles.begin(), alive);
}

void FxEmitter::Update(std::uint32_t time, bool layerStaysInWorld, const Mat34& toWorld, float scale,
                       const Mat34& view) {
    RemoveDead(time);
    const FxEmitterDef& d = *Definition;
    const bool staysInWorld = layerStaysInWorld && d.StaysInWorld;
    // Particles that stay in the world have world velocities already; the velocities of the others
    // are relative to the layer.
    const Mat34 velocityToView = staysInWorld ? view : FxMath::Product(view, toWorld);
    const Vec3 home{toWorld[3], toWorld[7], toWorld[11]};
    Particle layer;
    SetAxes(layer, toWorld);
    _drawn.clear();
    for (const auto& particle : _particles) {
        Particle& p = *particle;
        const float age = static_cast<float>(time - p.BornAt) * 0.001f;
        // Goes from 0 to 1000: for a particle born at 200 that dies at 700, the time 325 gives 125
        // * 1000 / 500 = 250.
        const std::uint32_t partOfLife =
            p.DiesAt == p.BornAt ? 0 : (time - p.BornAt) * 1000 / (p.DiesAt - p.BornAt);
        // The angle is set anew in each frame, because TurnToFlight adds to it and its turns would
        // otherwise pile up.
        p.Angle = age * p.Spin + p.BirthAngle;
        const float sinceUpdate = static_cast<float>(time - p.UpdatedAt) * 0.001f;
        p.UpdatedAt = time;
        if (!d.IsHoming) {
            // Position and velocity follow from the age alone, so the path does not depend on the
            // frame rate.
            p.Velocity = p.BirthVelocity + d.Acceleration * age;
            p.Position = p.BirthPosition + p.BirthVelocity * age + d.Acceleration * (0.5f * age * age);
        } else if (staysInWorld) {
            // Homing goes step by step instead: BirthPosition holds the position of the last
            // update, and Acceleration.X is the strength of the pull towards the layer's origin.
            p.Position = p.BirthPosition + p.Velocity * sinceUpdate;
            p.Velocity = p.Velocity + Unit(home - p.Position) * (d.Acceleration.X * sinceUpdate);
            p.BirthPosition = p.Position;
        } else {
            p.Position = p.BirthPosition + p.BirthVelocity * age;
        }
        UpdateSize(p, partOfLife);
        // Does in each frame what EmitOnce does just once for particles that stay in the world.
        if (!staysInWorld) {
            p.Position = FxMath::TransformPoint(toWorld, p.Position + d.Offset);
            p.Width *= scale;
            p.Height *= scale;
            p.AxisX = layer.AxisX;
            p.AxisY = layer.AxisY;
            p.AxisZ = layer.AxisZ;
        }
        if (d.Alignment == FxEmitterDef::AlongFlight || d.Alignment == FxEmitterDef::AcrossFlight)
            TurnToFlight(p, TransformDirection(velocityToView, p.Velocity));

        // The second row of the view matrix gives the position along the line of sight, negative
        // in front of the camera, hence the minus sign.
        p.Depth = -(view[4] * p.Position.X + view[5] * p.Position.Y + view[6] * p.Position.Z + view[7]);
        constexpr float farthest = 1000;
        // Particles behind the camera or too far away are left out. The others are inserted in
        // falling order of depth, so that drawing in list order puts near ones over far ones.
        if (p.Depth >= 0 && p.Depth <= farthest)
            _drawn.insert(std::ranges::upper_bound(_drawn, p.Depth, std::greater(), &Particle::Depth), &p);
    }
}

}  // namespace Velmora::World::FxPcSys
