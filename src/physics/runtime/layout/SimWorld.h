// The rigid-body world as the PC program stores it: the bodies, and the constraints between them in the
// current step.
//
// A constraint row limits the motion of one or two bodies in one direction. Bodies that are connected by rows
// form an island. The solver handles one island after the other, each as a linear complementarity problem
// (LCP).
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
    static constexpr Field<SimWorld, F32> Dt{4};  // length of the current step in seconds
    static constexpr Field<SimWorld, F32> InvDt{8};
    // AdvanceWorld divides the elapsed time into steps of this length, and keeps the rest for the next call.
    static constexpr Field<SimWorld, F32> FixedStep{12};
    static constexpr Field<SimWorld, F32> StepRemainder{16};
    static constexpr Field<SimWorld, BodyNode> Bodies{20};  // head of a circular list; has no body itself
    static constexpr Field<SimWorld, u32> RowCapacity{28};
    static constexpr Field<SimWorld, u32> RowsUsed{32};

    // Arrays with one element per row. A is the first body of a row, B the second.
    static constexpr Field<SimWorld, Ptr<i32>> IslandRows{36};  // the rows of the island that is being solved
    static constexpr Field<SimWorld, Ptr<i32>> RowIsland{40};   // number of the row's island
    static constexpr Field<SimWorld, Ptr<i32>> RowIslandIndex{44};  // index of the row in IslandRows
    static constexpr Field<SimWorld, Ptr<Ptr<SimBody>>> RowBodyA{48};
    // 0 if the row connects A with the terrain.
    static constexpr Field<SimWorld, Ptr<Ptr<SimBody>>> RowBodyB{52};
    // The row's speed is the dot product of Linear and the linear velocity, plus that of Angular and the
    // angular velocity, summed over both bodies.
    static constexpr Field<SimWorld, Ptr<Vec3>> RowLinearA{56};
    static constexpr Field<SimWorld, Ptr<Vec3>> RowAngularA{60};
    static constexpr Field<SimWorld, Ptr<Vec3>> RowLinearB{64};
    static constexpr Field<SimWorld, Ptr<Vec3>> RowAngularB{68};
    static constexpr Field<SimWorld, Ptr<F32>> RowSoftness{72};  // 0 is rigid
    // The speed that the row should have after the step.
    static constexpr Field<SimWorld, Ptr<F32>> RowTarget{76};
    // The least and the greatest force of the row.
    static constexpr Field<SimWorld, Ptr<F32>> RowLo{80};
    static constexpr Field<SimWorld, Ptr<F32>> RowHi{84};
    // The row whose force scales Hi, or -1. If there is one, Lo counts as -Hi.
    static constexpr Field<SimWorld, Ptr<i32>> RowFrictionIndex{88};
    static constexpr Field<SimWorld, Ptr<F32>> RowForce{92};  // the solver's result
    // Factors of the force and the torque on each body.
    static constexpr Field<SimWorld, Ptr<F32>> RowForceScaleA{96};
    static constexpr Field<SimWorld, Ptr<F32>> RowTorqueScaleA{100};
    static constexpr Field<SimWorld, Ptr<F32>> RowForceScaleB{104};
    static constexpr Field<SimWorld, Ptr<F32>> RowTorqueScaleB{108};

    // The linear complementarity problem of the island that is being solved. The matrix has one row and one
    // column for each row of the island.
    static constexpr Field<SimWorld, Ptr<F32>> LcpMatrix{112};
    static constexpr Field<SimWorld, Ptr<F32>> LcpRhs{116};
    static constexpr Field<SimWorld, Ptr<F32>> LcpSolution{120};
    static constexpr Field<SimWorld, Ptr<F32>> LcpSlack{124};
    static constexpr Field<SimWorld, Ptr<F32>> LcpLo{128};
    static constexpr Field<SimWorld, Ptr<F32>> LcpHi{132};
    static constexpr Field<SimWorld, Ptr<i32>> LcpFrictionIndex{136};
};

}  // namespace Velmora::Exact::X86
