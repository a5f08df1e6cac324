/*
 * Stores each row as one index across a set of parallel arrays that belong to the world. The two
 * registered functions gather their arguments into a ConstraintRow and leave the storing to
 * AppendRow. The index returned matters to callers, because a friction row names its normal row by
 * it, so the normal row has to be added first.
 */
#include "physics/translated/world/ConstraintRows.h"

namespace Velmora::Exact::X86 {

i32 AppendRow(Cpu& cpu, Ptr<SimWorld> world, const ConstraintRow& row) {
    // RowsUsed is both the count and the next free index. With a capacity of 4, the last row gets
    // index 3, and a fifth is refused before anything is written.
    const u32 i = cpu.Get(world->*SimWorld::RowsUsed);
    if (i >= cpu.Get(world->*SimWorld::RowCapacity)) return -1;
    auto put = [&](auto array, const auto& value) { cpu.Put(cpu.Get(world->*array) + i, value); };
    put(SimWorld::RowBodyA, row.A.Body);
    put(SimWorld::RowBodyB, row.B.Body);
    put(SimWorld::RowLinearA, row.A.Linear);
    put(SimWorld::RowAngularA, row.A.Angular);
    put(SimWorld::RowSoftness, row.Softness);
    put(SimWorld::RowTarget, row.Target);
    put(SimWorld::RowLo, row.Lo);
    put(SimWorld::RowHi, row.Hi);
    put(SimWorld::RowFrictionIndex, row.FrictionIndex);
    put(SimWorld::RowForceScaleA, row.A.ForceScale);
    put(SimWorld::RowTorqueScaleA, row.A.TorqueScale);
    // RowBodyB has been stored even if null. Without a second body, the other arrays of B keep
    // their old contents at this index, so they mean something only if RowBodyB is set.
    if (row.B.Body) {
        put(SimWorld::RowLinearB, row.B.Linear);
        put(SimWorld::RowAngularB, row.B.Angular);
        put(SimWorld::RowForceScaleB, row.B.ForceScale);
        put(SimWorld::RowTorqueScaleB, row.B.TorqueScale);
    }
    cpu.Put(world->*SimWorld::RowsUsed, i + 1);
    return static_cast<i32>(i);
}

namespace {

// Side B keeps its default, a null body.
i32 AppendOneBodyRow(Cpu& cpu, Ptr<SimWorld> world, Ptr<SimBody> body, Ptr<Vec3> linear, Ptr<Vec3> angular,
                     F32 softness, F32 target, F32 lo, F32 hi, i32 friction, F32 forceScale,
                     F32 torqueScale) {
    return AppendRow(cpu, world,
                     {.A = {body, cpu.Get(linear), cpu.Get(angular), forceScale, torqueScale},
                      .Softness = softness,
                      .Target = target,
                      .Lo = lo,
                      .Hi = hi,
                      .FrictionIndex = friction});
}

i32 AppendTwoBodyRow(Cpu& cpu, Ptr<SimWorld> world, Ptr<SimBody> a, Ptr<SimBody> b, Ptr<Vec3> linearA,
                     Ptr<Vec3> angularA, Ptr<Vec3> linearB, Ptr<Vec3> angularB, F32 softness, F32 target,
                     F32 lo, F32 hi, i32 friction, F32 forceScaleA, F32 torqueScaleA, F32 forceScaleB,
                     F32 torqueScaleB) {
    return AppendRow(cpu, world,
                     {.A = {a, cpu.Get(linearA), cpu.Get(angularA), forceScaleA, torqueScaleA},
                      .B = {b, cpu.Get(linearB), cpu.Get(angularB), forceScaleB, torqueScaleB},
                      .Softness = softness,
                      .Target = target,
                      .Lo = lo,
                      .Hi = hi,
                      .FrictionIndex = friction});
}

}  // namespace

ROUTINE(00E64F7B, Thiscall, AppendOneBodyRow)
ROUTINE(00E65088, Thiscall, AppendTwoBodyRow)

}  // namespace Velmora::Exact::X86
