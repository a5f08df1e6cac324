// Distances between points, segments and polylines: in space, or on the map ("flat"), where heights are
// ignored.
#include "physics/runtime/cpu/Routine.h"
#include "physics/runtime/cpu/VectorMath.h"
#include "physics/runtime/layout/Constants.h"
#include "physics/runtime/layout/SimBody.h"

namespace Velmora::Exact::X86 {

namespace {

// Points that are this close to an end of a segment count as points of the segment.
constexpr Ptr<F32> EndTolerance{0x1089E58};

struct ProbeSegment {
    Vec3 P0, P1;
};

F32 FlatLength(double x, double y) { return SquareRoot(F32(x * x + y * y)); }

// The line a x + b y = c through a segment on the map.
struct Line {
    F32 a, b, c;

    explicit Line(const ProbeSegment& s)
        : a(Negate(F32(s.P1.y - s.P0.y))), b(F32(s.P1.x - s.P0.x)), c(F32(a * s.P0.x + b * s.P0.y)) {}
};

double MeanHeight(Cpu& cpu, const ProbeSegment& s) { return (s.P0.z + s.P1.z) / cpu.Get(Constant::Two); }

// Whether a point of the segment's line is between the segment's ends, or close to one of them. Heights are
// ignored.
bool Spans(Cpu& cpu, const ProbeSegment& s, const Vec3& p) {
    auto between = [](F32 a, F32 b, F32 v) { return (a < b ? a : b) <= v && v <= (b < a ? a : b); };
    if (between(s.P0.x, s.P1.x, p.x) && between(s.P0.y, s.P1.y, p.y)) return true;
    const F32 tolerance = cpu.Get(EndTolerance);
    return FlatLength(F32(s.P0.x - p.x), F32(s.P0.y - p.y)) <= tolerance ||
           FlatLength(F32(s.P1.x - p.x), F32(s.P1.y - p.y)) <= tolerance;
}

F32 FlatDistance(Cpu&, Vec3 p, Vec3 q) {
    const F32 dx = F32(p.x - q.x);
    const F32 dy = F32(p.y - q.y);
    return F32(std::sqrt(dx * dx + dy * dy));
}

F32 Distance(Cpu&, Vec3 p, Vec3 q) { return Length(p - q); }

F32 FlatLineDistance(Cpu&, Vec3 p, ProbeSegment s) {
    const Line line(s);
    return F32(Abs(F32(line.b * p.y + line.a * p.x - line.c)) / FlatLength(line.b, line.a));
}

F32 LineDistance(Cpu&, Vec3 p, ProbeSegment s) { return Length(Cross(p - s.P0, Normalised(s.P1 - s.P0))); }

// Whether the point of the segment's line that is nearest to p belongs to the segment.
template <bool Flat> ByteInAl LiesBeside(Cpu& cpu, Vec3 p, ProbeSegment s) {
    if constexpr (Flat) p.z = s.P0.z = s.P1.z = F32();
    const F32 zero = cpu.Get(Constant::Zero);
    return {!(Dot(p - s.P0, s.P1 - s.P0) < zero) && !(Dot(p - s.P1, s.P0 - s.P1) < zero)};
}

template <bool Flat> F32 SegmentDistance(Cpu& cpu, Vec3 p, ProbeSegment s) {
    if (LiesBeside<Flat>(cpu, p, s)) return (Flat ? FlatLineDistance : LineDistance)(cpu, p, s);
    const auto distance = Flat ? FlatDistance : Distance;
    const F32 toP0 = distance(cpu, p, s.P0);
    const F32 toP1 = distance(cpu, p, s.P1);
    return toP1 > toP0 ? toP0 : toP1;
}

// Stores the point where the lines of two segments cross on the map, at the mean height of the segments,
// unless they are parallel. Returns whether the segments themselves cross.
ByteInAl FindCrossing(Cpu& cpu, ProbeSegment s1, ProbeSegment s2, Ptr<Vec3> out) {
    const Line l1(s1), l2(s2);
    const F32 determinant = F32(l1.a * l2.b - l1.b * l2.a);
    if (determinant == 0) return {0};
    const F32 height1 = F32(MeanHeight(cpu, s1));
    const Vec3 crossing{F32((l2.b * l1.c - l1.b * l2.c) / determinant),
                        F32((l1.a * l2.c - l2.a * l1.c) / determinant),
                        F32((MeanHeight(cpu, s2) + height1) / cpu.Get(Constant::Two))};
    cpu.Put(out, crossing);
    return {Spans(cpu, s1, crossing) && Spans(cpu, s2, crossing)};
}

// The distance on the map to the nearest segment of a polyline, or NoUpperBound if it has less than two
// points.
F32 PolylineDistance(Cpu& cpu, Vec3 p, Ptr<VectorOf<Vec3>> polyline) {
    F32 least = cpu.Get(Constant::NoUpperBound);
    const auto [begin, end, capacity] = cpu.Get(polyline);
    const u32 count = static_cast<u32>(static_cast<i32>(end.Address - begin.Address) / 12);
    for (u32 i = 1; i < count; ++i) {
        const F32 distance = SegmentDistance<true>(cpu, p, {cpu.Get(begin + (i - 1)), cpu.Get(begin + i)});
        if (least > distance) least = distance;
    }
    return least;
}

F32 SegmentPairDistance(Cpu& cpu, ProbeSegment s1, ProbeSegment s2) {
    StackFrame frame(cpu, From{0xE68620});
    const ByteInAl cross = FindCrossing(cpu, s1, s2, frame.Local<Vec3>());
    frame.Leave();
    if (cross) return F32();
    auto lesser = [](F32 a, F32 b) { return a < b ? a : b; };
    return lesser(lesser(SegmentDistance<true>(cpu, s2.P0, s1), SegmentDistance<true>(cpu, s2.P1, s1)),
                  lesser(SegmentDistance<true>(cpu, s1.P0, s2), SegmentDistance<true>(cpu, s1.P1, s2)));
}

Ptr<ProbeSegment> ConstructSegment(Cpu& cpu, Ptr<ProbeSegment> self, Vec3 p0, Vec3 p1) {
    cpu.Put(self, {p0, p1});
    return self;
}

void GetLine(Cpu& cpu, Ptr<ProbeSegment> self, Ptr<F32> a, Ptr<F32> b, Ptr<F32> c) {
    const Line line(cpu.Get(self));
    cpu.Put(a, line.a);
    cpu.Put(b, line.b);
    cpu.Put(c, line.c);
}

u32 ReturnSelf(Cpu&, Ptr<void> self) { return self.Address; }

// Stores a vector on the map that is perpendicular to the segment.
Ptr<Vec3> GetPerpendicular(Cpu& cpu, Ptr<ProbeSegment> self, Ptr<Vec3> out) {
    const Line line(cpu.Get(self));
    cpu.Put(out, {line.a, line.b, F32()});
    return out;
}

// The x coordinate at which the segment's line has the given y coordinate.
double XAt(Cpu& cpu, Ptr<ProbeSegment> self, F32 y) {
    const Line line(cpu.Get(self));
    return (line.c - line.b * y) / line.a;
}

ByteInAl SameSegment(Cpu& cpu, Ptr<ProbeSegment> self, Ptr<ProbeSegment> other) {
    const ProbeSegment a = cpu.Get(self);
    const ProbeSegment b = cpu.Get(other);
    auto same = [](const Vec3& p, const Vec3& q) { return p.x == q.x && p.y == q.y && p.z == q.z; };
    return {same(a.P0, b.P0) && same(a.P1, b.P1)};
}

F32 FlatSegmentLength(Cpu& cpu, Ptr<ProbeSegment> self) {
    const ProbeSegment s = cpu.Get(self);
    return FlatDistance(cpu, s.P0, s.P1);
}

double GetMeanHeight(Cpu& cpu, Ptr<ProbeSegment> self) { return MeanHeight(cpu, cpu.Get(self)); }

ByteInAl SegmentSpans(Cpu& cpu, Ptr<ProbeSegment> self, Vec3 p) { return {Spans(cpu, cpu.Get(self), p)}; }

}  // namespace

ROUTINE(00E82191, Thiscall, ConstructSegment)
ROUTINE(00E82185, Thiscall, ReturnSelf)
ROUTINE(00E821E5, Thiscall, GetPerpendicular)
ROUTINE(00E821B8, Thiscall, XAt)
ROUTINE(00E82273, Thiscall, SameSegment)
ROUTINE(00E8233A, Thiscall, FlatSegmentLength)
ROUTINE(00E8222E, Thiscall, GetLine)
ROUTINE(00E823AC, Thiscall, GetMeanHeight)
ROUTINE(00E823C7, Thiscall, SegmentSpans)
ROUTINE(00E681D3, Cdecl, FindCrossing)
ROUTINE(00E68304, Cdecl, FlatDistance)
ROUTINE(00E68838, Cdecl, FlatLineDistance)
ROUTINE(00E68B28, Cdecl, LiesBeside<true>)
ROUTINE(00E68337, Cdecl, SegmentDistance<true>)
ROUTINE(00E68510, Cdecl, PolylineDistance)
ROUTINE(00E68620, Cdecl, SegmentPairDistance)
ROUTINE(00E6889E, Cdecl, Distance)
ROUTINE(00E688DB, Cdecl, LineDistance)
ROUTINE(00E68C31, Cdecl, LiesBeside<false>)
ROUTINE(00E6894F, Cdecl, SegmentDistance<false>)

}  // namespace Velmora::Exact::X86
