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

float Fraction(int r) { return static_cast<float>(r % 10001) * 0.0001f; }
float R() { return Fraction(FxMath::Rand()); }
int Sign(int negatives, int of) { return FxMath::Rand() % of < negatives ? -1 : 1; }

Vec3 Unit(const Vec3& v) {
    const float length = Platform::Length(v);
    return length > 0 ? Vec3{v.X / length, v.Y / length, v.Z / length} : v;
}

Vec3 Direction(const Mat34& m, const Vec3& v) { return FxMath::F5C1F44(m, v) - Vec3{m[3], m[7], m[11]}; }

// About the z axis and down from it.
Vec3 OnSphere(float around, float down) {
    return {std::sin(around) * std::sin(down), std::cos(around) * std::sin(down), std::cos(down)};
}

// A number of points, from a float of the file.
int AtLeast(int least, float count) {
    return static_cast<int>(std::clamp<std::int64_t>(FxMath::Ftol(count), least, 1'000'000'000));
}

// The points of a lattice with so many around.
std::int64_t OnSphere(int around) { return std::int64_t{around} * (around / 2 - 1) + 2; }

enum { Ellipsoid, BoxShell, Ring, Lattice, Grid };

void SetAxes(FxP& p, const Mat34& m) {
    p.p1C = Unit(Direction(m, {1, 0, 0}));
    p.p1F = Unit(Direction(m, {0, 1, 0}));
    p.p22 = Unit(Direction(m, {0, 0, 1}));
}

}  // namespace

std::vector<std::unique_ptr<FxP>>& FxEmitter::Pool() {
    static auto& pool = Forever<std::vector<std::unique_ptr<FxP>>>();
    return pool;
}

void FxEmitter::E0EA46() {
    _next = _emitted = 0;
    _170 = 0;
    _used = 0;
    std::ranges::move(_live, std::back_inserter(Pool()));
    _live.clear();
    _drawn.clear();
}

// ---- Birth

Vec3 FxEmitter::E0EA7B() {
    float a = R(), b = R(), c = R();
    if (!D->Strat11E) return {a, b, c};
    if (_170 == 0 || ~_used == 0) _used = 0, _170 = 64;
    int n = FxMath::Rand() % _170-- % std::popcount(~_used), cell = 0;
    while (_used >> cell & 1 || n-- > 0) ++cell;
    _used |= std::uint64_t{1} << cell;
    const auto within = [](float x, int part) {
        return (x - 0.5f) * 0.25f + 0.125f + static_cast<float>(part) * 0.25f;
    };
    return {within(a, cell >> 4), within(b, cell >> 2 & 3), within(c, cell & 3)};
}

// Of its ring, lattice or grid: as many as the counter can tell apart.
int FxEmitter::Points() const {
    constexpr double most = 256;
    const auto& [x, y, z] = D->In38;
    double points = 1;
    switch (D->Shape29 & 15) {
        case Ring: points = AtLeast(1, x); break;
        case Lattice: points = OnSphere(AtLeast(4, x)) * static_cast<double>(AtLeast(1, z)); break;
        case Grid: points = static_cast<double>(AtLeast(1, x)) * AtLeast(1, y) * AtLeast(1, z); break;
        default: break;
    }
    return static_cast<int>(std::min(points, most));
}

// After the last one the first.
int FxEmitter::NextPoint() {
    if (_170 >= Points()) _170 = 0;
    return _170++;
}

// As if so many particles had been born.
void FxEmitter::SkipPoints(std::uint32_t births) {
    const int shape = D->Shape29 & 15;
    if (shape < Ring || shape > Grid || births == 0 || (D->Strat11E && D->Extra120 != 0)) return;
    const auto points = static_cast<std::uint64_t>(Points());
    const std::uint64_t from = _170 >= points ? 0 : _170;
    _170 = static_cast<std::uint8_t>((from + births - 1) % points + 1);
}

FxEmitter::Born FxEmitter::InShape() {
    const Vec3 &size = D->Size2C, &inner = D->In38;
    switch (D->Shape29 & 15) {
        case Ellipsoid: {
            const auto [a, b, c] = E0EA7B();
            const Vec3 u = OnSphere(TwoPi * c, Pi * b);
            return {size * u * (inner.X + (1 - inner.X) * a), u};
        }
        case BoxShell: {
            const auto [a, b, c] = E0EA7B();
            const int r = FxMath::Rand();
            const auto along = [r](float from, float to, float part, int bit) {
                const float at = from + (to - from) * part;
                return r >> bit & 1 ? -at : at;
            };
            const Vec3 p{along(inner.X, size.X, a, 0), along(inner.Y, size.Y, b, 1),
                         along(inner.Z, size.Z, c, 2)};
            return {p, p};
        }
        case Ring: {
            const int n = AtLeast(1, inner.X);
            const float angle = static_cast<float>(NextPoint()) * TwoPi / static_cast<float>(n);
            const Vec3 u{std::sin(angle), std::cos(angle), 0};
            return {size * u, u};
        }
        case Lattice: {  // of spheres within one another
            const int n = AtLeast(4, inner.X), shells = AtLeast(1, inner.Z);
            const std::int64_t each = OnSphere(n);
            const int k = NextPoint();
            const auto shell = static_cast<float>(k / each);
            const int point = static_cast<int>(k % each), q = point - 2;
            Vec3 u{0, 0, point == 0 ? 1.0f : -1.0f};
            if (q >= 0)
                u = OnSphere(static_cast<float>(q % n) * TwoPi / static_cast<float>(n),
                             static_cast<float>(q / n + 1) * Pi / static_cast<float>(n / 2));
            const Vec3 p = size * u;
            return {p * ((shell + 1) / static_cast<float>(shells)), p};
        }
        case Grid: {  // a single point lies in the middle
            const int nx = AtLeast(1, inner.X), ny = AtLeast(1, inner.Y), nz = AtLeast(1, inner.Z);
            const int k = NextPoint();
            const auto along = [](int i, int n, float length) {
                return n == 1 ? 0 : (static_cast<float>(i) / static_cast<float>(n - 1) - 0.5f) * length;
            };
            const Vec3 p{along(k % nx, nx, size.X), along(k / nx % ny, ny, size.Y),
                         along(k / nx / ny % nz, nz, size.Z)};
            return {p, p};
        }
        default: return {};
    }
}

Vec3 FxEmitter::Velocity(const Vec3& direction) const {
    const int r1 = FxMath::Rand(), r2 = FxMath::Rand(), r3 = FxMath::Rand();
    const float speed = Fraction(r3) * D->SpeedR68 + D->Speed64;
    if (D->DirShape50) return direction * speed;
    const float around = Fraction(r1) * TwoPi, aside = Fraction(r2) * D->Cone60;
    const Vec3& axis = D->Dir54;
    const Vec3 w = Cross(std::abs(axis.Y) > 0.95f ? Vec3{0, 0, 1} : Vec3{0, 1, 0}, axis);
    return (axis * std::cos(aside) + Cross(w, axis) * (std::cos(around) * std::sin(aside)) +
            w * (std::sin(around) * std::sin(aside))) *
           speed;
}

std::unique_ptr<FxP> FxEmitter::E0ED56(std::uint32_t t) {
    std::unique_ptr<FxP> taken;
    if (Pool().empty()) {
        taken = std::make_unique<FxP>();
    } else {
        taken = std::move(Pool().back());
        Pool().pop_back();
    }
    FxP& p = *taken;
    p = {};
    p.p0 = p.p2 = t;
    p.p1 = t + D->Life10;
    if (D->LifeRand14) p.p1 += static_cast<std::uint32_t>(FxMath::Rand()) % D->LifeRand14;

    auto [place, direction] = InShape();
    direction = Unit(direction);
    const auto turn = [order = D->Shape29 >> 4](const Vec3& v) {
        return order == 1 ? Vec3{v.Y, v.Z, v.X} : order == 2 ? Vec3{v.Z, v.X, v.Y} : v;
    };
    p.p7 = turn(place);
    if (D->Extra120 != 0) {
        const auto [a, b, c] = E0EA7B();
        p.p7 = p.p7 + OnSphere(TwoPi * c, Pi * b) * (D->Extra120 * a);
    }
    p.p11 = Velocity(turn(direction));

    const float width = R() * D->SizeR78.X + D->SizeMin6C.X, height = R() * D->SizeR78.Y + D->SizeMin6C.Y,
                factor = R() * D->SizeR78.Z + D->SizeMin6C.Z;
    p.pA = p.pC = width * factor;
    p.pB = p.pD = height * factor;

    const auto turning = static_cast<float>(Sign(D->NegB8, 9999));
    p.p15 = turning * (R() * D->RotRAC + D->RotA8);
    p.p16 = turning * (R() * D->SpinRB4 + D->SpinB0);
    p.p17 = FxKeysEval::E16893(D->ColCC, D->ColD0, R());
    if (D->HasAni118) {
        const auto running = static_cast<float>(Sign(D->Neg1C, 1000));
        p.p1A = running * (R() * D->AniR10 + D->Ani0C);
        p.p1B = running * (R() * D->SpdR18 + D->Spd14);
    }
    return taken;
}

// ---- Emission

std::uint32_t FxEmitter::E0EA09(std::uint32_t t) const {
    t += D->Int18;
    if (D->IntRand1C == 0) return t;
    const auto r = static_cast<std::uint32_t>(FxMath::Rand());
    return t + (D->IntRand1C == 0xFFFFFFFF ? r : r % (D->IntRand1C + 1));
}

void FxEmitter::E1243A(std::uint32_t t, bool world, const Mat34& m, float scale) {
    // With an interval of 0 time never gets ahead, and particles without a life never fill the emitter: what
    // is too much for one frame waits for the next.
    std::size_t work = 0;
    while (_next <= t && _emitted < D->MaxEmit24 && work < MostLive) {
        work += Emit(t, world && D->World28, m, scale);
        const std::uint32_t next = E0EA09(_next);
        work += next == _next;
        _next = next;
        ++_emitted;
    }
}

std::size_t FxEmitter::Emit(std::uint32_t t, bool world, const Mat34& m, float scale) {
    // Those that have lived while nobody looked.
    if (std::uint64_t{_next} + D->Life10 + D->LifeRand14 <= t) return SkipPoints(D->Count20), 0;
    if (D->Count20 > MostLive - _live.size()) DropDead(t);
    const std::size_t births = std::min<std::size_t>(D->Count20, MostLive - _live.size());
    for (std::size_t left = births; left > 0; --left) {
        std::unique_ptr<FxP> p = E0ED56(_next);
        if (p->p1 <= t) {
            Pool().push_back(std::move(p));
            continue;
        }
        if (world) {
            p->p7 = FxMath::F5C1F44(m, p->p7 + D->Offset44);
            p->p11 = Direction(m, p->p11);
            p->pC *= scale, p->pD *= scale;
            SetAxes(*p, m);
        }
        p->p4 = p->p7, p->pE = p->p11, p->p14 = p->p15;
        const auto after =
            std::ranges::upper_bound(_live, p->p1, {}, [](const auto& one) { return one->p1; });
        _live.insert(after, std::move(p));
    }
    return births;
}

// ---- Life

void FxEmitter::Sizes(FxP& p, std::uint32_t life) const {
    const auto at = [life](const FxKeys8& keys) {
        return keys.T.empty() ? 1 : FxKeysEval::DE0B6B(keys, life);
    };
    const float both = at(D->S9C);
    p.pA = at(D->W84) * both * p.pC;
    p.pB = at(D->H90) * both * p.pD;
}

// Turns the picture to where it flies to on the screen.
void FxEmitter::AlignAngle(FxP& p, const Vec3& v) const {
    const float length = std::sqrt(v.X * v.X + v.Z * v.Z);
    if (!(length > 0.001f)) return;
    const float angle = std::acos(v.Z / length);
    p.p14 += v.X / length < 0 ? -angle : angle;
    if (D->Align11C == 7) p.p14 += 1.570796f;
}

void FxEmitter::DropDead(std::uint32_t t) {
    const auto alive = std::ranges::find_if(_live, [t](const auto& p) { return p->p1 >= t; });
    std::move(_live.begin(), alive, std::back_inserter(Pool()));
    _live.erase(_live.begin(), alive);
}

void FxEmitter::E1086F(std::uint32_t t, bool layerWorld, const Mat34& m, float scale, const Mat34& view) {
    DropDead(t);
    const bool world = layerWorld && D->World28;
    const Mat34 toView = world ? view : FxMath::F630A5F(view, m);
    const Vec3 centre{m[3], m[7], m[11]};
    FxP axes;
    SetAxes(axes, m);
    _drawn.clear();
    for (const auto& one : _live) {
        FxP& p = *one;
        const float age = static_cast<float>(t - p.p0) * 0.001f;
        const std::uint32_t life = p.p1 == p.p0 ? 0 : (t - p.p0) * 1000 / (p.p1 - p.p0);
        p.p14 = age * p.p16 + p.p15;
        const float since = static_cast<float>(t - p.p2) * 0.001f;
        p.p2 = t;
        if (!D->HomingC8) {
            p.pE = p.p11 + D->AccBC * age;
            p.p4 = p.p7 + p.p11 * age + D->AccBC * (0.5f * age * age);
        } else if (world) {
            p.p4 = p.p7 + p.pE * since;
            p.pE = p.pE + Unit(centre - p.p4) * (D->AccBC.X * since);
            p.p7 = p.p4;
        } else {
            p.p4 = p.p7 + p.p11 * age;
        }
        Sizes(p, life);
        if (!world) {
            p.p4 = FxMath::F5C1F44(m, p.p4 + D->Offset44);
            p.pA *= scale, p.pB *= scale;
            p.p1C = axes.p1C, p.p1F = axes.p1F, p.p22 = axes.p22;
        }
        if (D->Align11C == 6 || D->Align11C == 7) AlignAngle(p, Direction(toView, p.pE));

        p.p3 = -(view[4] * p.p4.X + view[5] * p.p4.Y + view[6] * p.p4.Z + view[7]);
        constexpr float farthest = 1000;
        if (p.p3 >= 0 && p.p3 <= farthest)
            _drawn.insert(std::ranges::upper_bound(_drawn, p.p3, std::greater(), &FxP::p3), &p);
    }
}

}  // namespace Velmora::World::FxPcSys
