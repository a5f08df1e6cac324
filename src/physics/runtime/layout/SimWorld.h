// The rigid-body world of the emulated program: its bodies, and the constraint rows of one step in parallel
// arrays.
#pragma once

#include "physics/runtime/layout/SimBody.h"

namespace Velmora::Exact::X86 {

struct BodyNode {
    static constexpr Field<BodyNode, Ptr<BodyNode>> Next{0};
    static constexpr Field<BodyNode, Ptr<BodyNode>> Prev{4};
    static constexpr Field<BodyNode, Ptr<SimBody>> Body{8};
};

struct SimWorld {
    static constexpr u32 Vtable = 0x10E8478;
    static constexpr u32 MaxRows = 512;

    static constexpr Field<SimWorld, u32> VtablePointer{0};
    static constexpr Field<SimWorld, F32> Dt{4};
    static constexpr Field<SimWorld, F32> InvDt{8};
    static constexpr Field<SimWorld, F32> FixedStep{12};
    static constexpr Field<SimWorld, F32> StepRemainder{16};
    static constexpr Field<SimWorld, BodyNode> Bodies{20};  // anchor of the ring, without a body
    static constexpr Field<SimWorld, u32> RowCapacity{28};
    static constexpr Field<SimWorld, u32> RowsUsed{32};

    // One element a row.
    static constexpr Field<SimWorld, Ptr<i32>> IslandRows{36};
    static constexpr Field<SimWorld, Ptr<i32>> RowIsland{40};
    static constexpr Field<SimWorld, Ptr<i32>> RowIslandIndex{44};
    static constexpr Field<SimWorld, Ptr<Ptr<SimBody>>> RowBodyA{48};
    static constexpr Field<SimWorld, Ptr<Ptr<SimBody>>> RowBodyB{52};  // null: the static world
    static constexpr Field<SimWorld, Ptr<Vec3>> RowLinearA{56};
    static constexpr Field<SimWorld, Ptr<Vec3>> RowAngularA{60};
    static constexpr Field<SimWorld, Ptr<Vec3>> RowLinearB{64};
    static constexpr Field<SimWorld, Ptr<Vec3>> RowAngularB{68};
    static constexpr Field<SimWorld, Ptr<F32>> RowSoftness{72};
    static constexpr Field<SimWorld, Ptr<F32>> RowTarget{76};
    static constexpr Field<SimWorld, Ptr<F32>> RowLo{80};
    static constexpr Field<SimWorld, Ptr<F32>> RowHi{84};
    static constexpr Field<SimWorld, Ptr<i32>> RowFrictionIndex{88};
    static constexpr Field<SimWorld, Ptr<F32>> RowForce{92};
    static constexpr Field<SimWorld, Ptr<F32>> RowForceScaleA{96};
    static constexpr Field<SimWorld, Ptr<F32>> RowTorqueScaleA{100};
    static constexpr Field<SimWorld, Ptr<F32>> RowForceScaleB{104};
    static constexpr Field<SimWorld, Ptr<F32>> RowTorqueScaleB{108};

    // The problem of the group being solved; the matrix has as many columns as the group has rows.
    static constexpr Field<SimWorld, Ptr<F32>> LcpMatrix{112};
    static constexpr Field<SimWorld, Ptr<F32>> LcpRhs{116};
    static constexpr Field<SimWorld, Ptr<F32>> LcpSolution{120};
    static constexpr Field<SimWorld, Ptr<F32>> LcpSlack{124};
    static constexpr Field<SimWorld, Ptr<F32>> LcpLo{128};
    static constexpr Field<SimWorld, Ptr<F32>> LcpHi{132};
    static constexpr Field<SimWorld, Ptr<i32>> LcpFrictionIndex{136};
};

}  // namespace Velmora::Exact::X86
