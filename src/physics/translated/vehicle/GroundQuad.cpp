// A scene node that draws a square on the ground below it while the camera is near.
#include "physics/runtime/cpu/VectorMath.h"
#include "physics/runtime/layout/Constants.h"
#include "physics/runtime/layout/Terrain.h"
#include "physics/translated/engine/Quads.h"
#include "physics/translated/engine/SceneModel.h"
#include "physics/translated/engine/SceneNode.h"
#include "physics/translated/lib/NewAndDelete.h"

namespace Velmora::Exact::X86 {

namespace {

// Keeps the corners of a square on the ground under a scene node and adds the square to a quad
// batch. UpdateGroundQuad measures how far the node is from the camera, has FitToGround search for
// the ground from time to time, and then hands the node to CollectForDrawing. The time and
// position of the last fit stay in the node between calls. The constructor does not fill the
// corners, so FitValid has to be 0 until the first fit.
struct GroundQuad : RefNode {
    static constexpr u32 Size = 520;
    // Marks a node that has not been fitted yet. It needs its own test, because time - 0xFFFFFFFF
    // wraps to time + 1: at time 50 that is 51, which is below FitInterval, and the first fit
    // would be put off.
    static constexpr u32 Never = 0xFFFFFFFF;

    static constexpr Field<GroundQuad, Pose> Place{264};
    static constexpr Field<GroundQuad, u32> LastFitTime{448};
    static constexpr Field<GroundQuad, Vec3> LastFitPosition{452};
    static constexpr Field<GroundQuad, u8> FitValid{464};
    // The field gives the address of the first point. Four points of 12 bytes end at 516, within
    // the 520 bytes of the object.
    static constexpr Field<GroundQuad, Vec3> Corners{468};  // 4 points
};

constexpr Ptr<Pose> View{0x1188FE4};
constexpr Ptr<QuadBatch> Batch{0x11A0FB0};
constexpr Ptr<F32> HalfSide = Constant::Half, CastHeight = Constant::Two, CastDirection{0x10B83CC};
constexpr Ptr<F32> LeastMove{0x108F924};  // square of a distance

// Distances from the camera up to which the square is drawn and the node is updated.
constexpr u32 DrawnDistance = 100, UpdatedDistance = 500;
// The least time between two searches for the ground, in the unit of UpdateGroundQuad's `time`.
constexpr u32 FitInterval = 200;

Vec3 PositionOf(Cpu& cpu, Ptr<GroundQuad> quad) {
    const Pose place = cpu.Get(quad->*GroundQuad::Place);
    return {place.m[0][3], place.m[1][3], place.m[2][3]};
}

// Finds the ground below the four corners. Does nothing if the node has hardly moved since the last search.
void FitToGround(Cpu& cpu, Ptr<GroundQuad> quad) {
    const Vec3 centre = Transform(cpu.Get(quad->*GroundQuad::Place), Vec3{});
    // Before the first fit, LastFitPosition is only the zero vector of the constructor. Without
    // this test, a node near the origin would count as unmoved and get no corners.
    if (cpu.Get(quad->*GroundQuad::FitValid) == 1) {
        const Vec3 last = cpu.Get(quad->*GroundQuad::LastFitPosition);
        const F32 dx = F32(centre.x - last.x);
        const F32 dy = F32(centre.y - last.y);
        // Height is left out, so a node that moves straight up or down keeps its old corners.
        if (!(dx * dx + dy * dy > cpu.Get(LeastMove))) return;
    }
    cpu.Put(quad->*GroundQuad::LastFitPosition, centre);
    cpu.Put(quad->*GroundQuad::FitValid, 1);
    const Ptr<Vec3> corners = quad->*GroundQuad::Corners;
    // A corner that its ray leaves unwritten then lies at the node's centre and not at a point
    // from an earlier fit.
    for (u32 i = 0; i < 4; ++i) cpu.Put(corners + i, centre);

    const F32 half = cpu.Get(HalfSide);
    const F32 height = F32(centre.z + cpu.Get(CastHeight));
    const F32 left = F32(centre.x - half);
    const F32 right = F32(centre.x + half);
    const F32 back = F32(centre.y - half);
    const F32 front = F32(centre.y + half);
    // The starts go round the square, so neighbours in the array share an edge, and AppendQuad
    // gets the corners in this order. For a centre of (10, 20, 5), a half side of 0.5 and a cast
    // height of 2, the first start is (9.5, 19.5, 7).
    const Vec3 starts[] = {
        {left, back, height}, {right, back, height}, {right, front, height}, {left, front, height}};
    for (u32 i = 0; i < 4; ++i)
        CastRay(cpu, TheCollisionWorld.As<Handle>(), (corners + i).Address, starts[i],
                {F32(), F32(), cpu.Get(CastDirection)}, 1, 0);
}

}  // namespace

static Ptr<GroundQuad> ConstructGroundQuad(Cpu& cpu, Ptr<GroundQuad> quad) {
    ConstructRefNode(cpu, quad);
    SetVtables(cpu, quad, 0x10E849C, 0x10E8488, 0x10E8480);
    cpu.Put(quad->*GroundQuad::LastFitPosition, cpu.Get(Constant::ZeroVector));
    cpu.Put(quad->*GroundQuad::FitValid, 0);
    cpu.Put(quad->*GroundQuad::LastFitTime, GroundQuad::Never);
    return quad;
}
ROUTINE(00E726AF, Thiscall, ConstructGroundQuad)

static void DestroyGroundQuad(Cpu& cpu, Ptr<GroundQuad> quad) {
    SetVtables(cpu, quad, 0x10E849C, 0x10E8488, 0x10E8480);
    DestroyRefNode(cpu, quad);
}
ROUTINE(00E72734, Thiscall, DestroyGroundQuad)
ROUTINE(00E72D15, Thiscall, DeleteObject<DestroyGroundQuad>)

static Ptr<GroundQuad> CreateGroundQuad(Cpu& cpu) {
    // The fields are static offsets that add nothing to sizeof, so the size has to be given
    // explicitly.
    return ConstructGroundQuad(cpu, Ptr<GroundQuad>(cpu.Alloc(GroundQuad::Size)));
}
ROUTINE(00E72D3C, Cdecl, CreateGroundQuad)

static u32 UpdateGroundQuad(Cpu& cpu, Ptr<GroundQuad> quad, u32 time, Ptr<VectorOf<Ptr<u32>>> queue) {
    const Vec4 seen = Transform(ToMat4(cpu.Get(View)), PositionOf(cpu, quad));
    // The distance is the depth along the view's negative y axis, without its fraction: a y of
    // -99.7 gives 99. A node behind the camera gives a negative number, which becomes a huge u32
    // and fails the next test.
    const u32 distance = static_cast<u32>(Truncated(Negate(seen.y)));
    if (distance > UpdatedDistance) return 0;
    if (distance < DrawnDistance) {
        const u32 last = cpu.Get(quad->*GroundQuad::LastFitTime);
        // The unsigned difference stays right when the clock wraps: from 0xFFFFFFF0 to 0x100 it is
        // 272.
        if (last == GroundQuad::Never || time - last > FitInterval) {
            // The time is stored even if FitToGround then finds that the node has hardly moved, so
            // the next check also waits for a full interval.
            cpu.Put(quad->*GroundQuad::LastFitTime, time);
            FitToGround(cpu, quad);
        }
        const Ptr<Vec3> corners = quad->*GroundQuad::Corners;
        if (cpu.Get(quad->*GroundQuad::FitValid) == 1)
            AppendQuad(cpu, Batch, 2, corners, corners + 1, corners + 2, corners + 3, F32(1));
    }
    return CollectForDrawing(cpu, quad, time, queue);
}
ROUTINE(00E72767, Thiscall, UpdateGroundQuad)

}  // namespace Velmora::Exact::X86
