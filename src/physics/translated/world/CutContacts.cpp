// Turns the cut of a hull's triangle through an obstacle into a contact, and merges contacts that are nearly
// equal.
#include "physics/runtime/layout/Constants.h"
#include "physics/translated/world/BodyQueries.h"
#include "physics/translated/world/Contacts.h"

namespace Velmora::Exact::X86 {

namespace {

// A line is parallel to a triangle if the determinant is between these two limits.
constexpr Ptr<F32> ParallelLow{0x108A078};
constexpr Ptr<double> ParallelHigh{0x108A070};

// A corner that is less than LeastDepth behind the obstacle does not count. If it is exactly that far behind,
// its depth is the distance that it moved, but at most GrazingDepth.
constexpr Ptr<double> LeastDepth{0x1087188};
constexpr Ptr<F32> GrazingDepth{0x10E83A0};

// If a corner moved less than SmallMotion, but more than half its depth, its depth is the distance that it
// moved.
constexpr Ptr<double> SmallMotion{0x10E8398};

// The depth of a contact if no corner passed through the obstacle.
constexpr Ptr<F32> DepthWithoutCorner{0x10888A8};

// The PC program's object for the intersection of a line with a triangle.
struct LineHit {
    u8 Hit = 0;
    u8 Unused[3] = {};
    F32 Along;  // the intersection is origin + direction * Along

    void Test(Cpu& cpu, const Triangle& triangle, const Vec3& origin, const Vec3& direction, bool wholeLine);
};
static_assert(sizeof(LineHit) == 8);

// Unless `wholeLine` is set, only the segment from the origin to origin + direction counts.
void LineHit::Test(Cpu& cpu, const Triangle& triangle, const Vec3& origin, const Vec3& direction,
                   bool wholeLine) {
    Hit = 0;
    const Vec3 edge1 = triangle[1] - triangle[0];
    const Vec3 edge2 = triangle[2] - triangle[0];
    const Vec3 p = Cross(direction, edge2);
    const F32 determinant = F32(Dot(edge1, p));
    if (cpu.Get(ParallelLow) < determinant && determinant < cpu.Get(ParallelHigh)) return;
    const F32 inverse = F32(1 / determinant);
    const Vec3 s = origin - triangle[0];
    const F32 u = F32(Dot(s, p) * inverse);
    if (u < 0 || u > 1) return;
    const Vec3 q = Cross(s, edge1);
    const F32 v = F32(Dot(direction, q) * inverse);
    if (v < 0 || u + v > cpu.Get(Constant::One)) return;
    Along = F32(Dot(edge2, q) * inverse);
    Hit = wholeLine || (Along >= 0 && Along <= 1);
}

// Whether a corner of the hull passed through the obstacle in this step, in which it moved by `motion`.
// `point` is a point in the obstacle. If so, sets `depth` to the corner's distance behind the obstacle.
bool PassedThrough(Cpu& cpu, const Vec3& point, const Vec3& corner, const Vec3& motion,
                   const Obstacle& obstacle, F32& depth) {
    const double least = cpu.Get(LeastDepth);
    F32 below = F32(Dot(point - corner, obstacle.Normal));
    if (!(below >= least)) return false;
    const F32 moved = Abs(F32(Dot(motion, obstacle.Normal)));
    if (below == least) {
        const F32 graze = cpu.Get(GrazingDepth);
        below = moved > graze ? graze : moved;
    }
    if (moved < cpu.Get(SmallMotion) && cpu.Get(Constant::Two) * moved > below) below = moved;
    if (!(below > least) || !(moved >= below)) return false;
    LineHit hit;
    hit.Test(cpu, obstacle.Corners, corner, obstacle.Normal, true);
    if (hit.Hit) depth = below;
    return hit.Hit;
}

}  // namespace

void AddCutContact(Cpu& cpu, Ptr<SimBody> body, const Vec3& a, const Vec3& b, const Triangle& triangle,
                   const Triangle& before, const Obstacle& obstacle) {
    const F32 half = cpu.Get(Constant::Half);
    const Vec3 middle = (a + b) * half;
    PositionOf(cpu, body);  // for possible side effects of the accessor, like the PC program
    bool found = false;
    for (int i = 0; i < 3; ++i) {
        F32 depth;
        const Vec3& corner = triangle[i];
        if (!PassedThrough(cpu, middle, corner, corner - before[i], obstacle, depth)) continue;
        if (!found) {
            AddContact(cpu, corner, obstacle.Normal, depth);
            found = true;
            continue;
        }
        const u8 last = static_cast<u8>(cpu.Get(ContactBuffer::Count) - 1);
        const Ptr<Vec3> point = ContactBuffer::Point + last;
        const Ptr<F32> lastDepth = ContactBuffer::Depth + last;
        cpu.Put(point, (cpu.Get(point) + corner) * half);
        if (!(cpu.Get(lastDepth) > depth)) cpu.Put(lastDepth, depth);
    }
    if (!found) AddContact(cpu, middle, obstacle.Normal, cpu.Get(DepthWithoutCorner));
}

namespace {

struct Contact {
    Vec3 Point, Normal;
    F32 Depth;
    u8 Material;
};

Contact GetContact(Cpu& cpu, u8 i) {
    return {cpu.Get(ContactBuffer::Point + i), cpu.Get(ContactBuffer::Normal + i),
            cpu.Get(ContactBuffer::Depth + i), cpu.Get(ContactBuffer::Material + i)};
}

void PutContact(Cpu& cpu, u8 i, const Contact& contact) {
    cpu.Put(ContactBuffer::Point + i, contact.Point);
    cpu.Put(ContactBuffer::Normal + i, contact.Normal);
    cpu.Put(ContactBuffer::Depth + i, contact.Depth);
    cpu.Put(ContactBuffer::Material + i, contact.Material);
}

// Removes each contact from index `first` on that is nearly equal to an earlier one, or for which
// isMerged(contact, earlier, index of the earlier) is true. isMerged may replace the earlier contact.
template <class F> void RemoveRepeated(Cpu& cpu, u8 first, F isMerged) {
    // Contacts are nearly equal if both squared distances are less than these.
    constexpr Ptr<F32> BetweenPoints = Constant::Half, BetweenNormals{0x10888A8};
    u8 kept = first;
    auto isKnown = [&](const Contact& contact) {
        for (u8 j = first; j < kept; ++j) {
            const Contact earlier = GetContact(cpu, j);
            if (SquaredLength(contact.Point - earlier.Point) < cpu.Get(BetweenPoints) &&
                SquaredLength(contact.Normal - earlier.Normal) < cpu.Get(BetweenNormals))
                return true;
            if (isMerged(contact, earlier, j)) return true;
        }
        return false;
    };
    const u8 end = cpu.Get(ContactBuffer::Count);
    for (u8 i = first; i < end; ++i)
        if (const Contact contact = GetContact(cpu, i); !isKnown(contact)) PutContact(cpu, kept++, contact);
    cpu.Put(ContactBuffer::Count, kept);
}

}  // namespace

void MergeTerrainContacts(Cpu& cpu, u8 first, Ptr<SimBody> body) {
    constexpr Ptr<F32> OpposedCosine{0x10E8468};
    RemoveRepeated(cpu, first, [&](Contact contact, const Contact& earlier, u8 index) {
        if (!(Dot(contact.Normal, earlier.Normal) < cpu.Get(OpposedCosine))) return false;
        const F32 side = F32(Dot(contact.Point - PositionOf(cpu, body), contact.Normal));
        const F32 earlierSide = F32(Dot(earlier.Point - PositionOf(cpu, body), earlier.Normal));
        if (side < 0 && earlierSide > 0) {
            contact.Material = std::max(contact.Material, earlier.Material);
            PutContact(cpu, index, contact);
            return true;
        }
        return side > 0 && earlierSide < 0;
    });
}

void MergeBodyContacts(Cpu& cpu, u8 first) {
    RemoveRepeated(cpu, first, [](auto&&...) { return false; });
    for (u8 i = first; i < cpu.Get(ContactBuffer::Count); ++i) cpu.Put(ContactBuffer::Material + i, 0);
}

namespace {

Ptr<LineHit> TestLine(Cpu& cpu, Ptr<LineHit> record, Ptr<Vec3> v0, Ptr<Vec3> v1, Ptr<Vec3> v2,
                      Ptr<Vec3> origin, Ptr<Vec3> direction, u8 wholeLine) {
    LineHit hit = cpu.Get(record);
    hit.Test(cpu, {{cpu.Get(v0), cpu.Get(v1), cpu.Get(v2)}}, cpu.Get(origin), cpu.Get(direction),
             wholeLine != 0);
    cpu.Put(record, hit);
    return record;
}

ByteInAl TestCorner(Cpu& cpu, Ptr<Vec3> point, Ptr<Vec3> corner, Ptr<Vec3> motion, Ptr<Vec3> normal,
                    Ptr<Triangle> obstacle, Ptr<F32> out) {
    F32 depth;
    if (!PassedThrough(cpu, cpu.Get(point), cpu.Get(corner), cpu.Get(motion),
                       {cpu.Get(obstacle), cpu.Get(normal)}, depth))
        return {0};
    cpu.Put(out, depth);
    return {1};
}

void ProbeTriangle(Cpu& cpu, Ptr<SimBody> body, Ptr<Vec3> a, Ptr<Vec3> b, Ptr<Triangle> triangle,
                   Ptr<Triangle> before, Ptr<Vec3> /*normal*/, Ptr<Triangle> obstacle,
                   Ptr<Vec3> obstacleNormal) {
    AddCutContact(cpu, body, cpu.Get(a), cpu.Get(b), cpu.Get(triangle), cpu.Get(before),
                  {cpu.Get(obstacle), cpu.Get(obstacleNormal)});
}

}  // namespace

ROUTINE(00E6C9FC, Thiscall, TestLine)
ROUTINE(00E5F060, Cdecl, TestCorner)
ROUTINE(00E5FEEA, Thiscall, ProbeTriangle)

}  // namespace Velmora::Exact::X86
