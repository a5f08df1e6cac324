// The second half of a world step: groups the constraint rows into islands, solves each island, and moves the
// bodies.
#include <cmath>

#include "physics/runtime/cpu/HostArray.h"
#include "physics/runtime/cpu/PagedArray.h"
#include "physics/runtime/layout/Constants.h"
#include "physics/translated/world/BodyQueries.h"
#include "physics/translated/world/LcpSolver.h"
#include "physics/translated/world/World.h"

namespace Velmora::Exact::X86 {

namespace {

constexpr Ptr<F32> AddedSoftness{0x1088854};  // added to the softness of every row

bool MovesByItself(Cpu& cpu, Ptr<SimBody> body) {
    const i32 kind = cpu.Get(body->*SimBody::Kind);
    return kind == SimBody::Resting || kind == SimBody::Dynamic;
}

// The values of a body that all its rows need.
struct RowBody {
    Ptr<SimBody> Body;
    F32 InvMass;
    Mat3 InvInertia;

    // The velocities that the body would have after the step without constraints, divided by the length of
    // the step.
    Vec3 Linear, Angular;

    RowBody() = default;
    RowBody(Cpu& cpu, Ptr<SimBody> body, F32 invStep)
        : Body(body),
          InvMass(cpu.Get(body->*SimBody::InvMass)),
          InvInertia(cpu.Get(body->*SimBody::WorldInvInertia)),
          Linear(cpu.Get(body->*SimBody::ForceAccum) * InvMass + LinearVelocityTimes(cpu, body, invStep)),
          // The PC program multiplies the torque by the inverse mass, too, not by the inverse inertia.
          Angular(cpu.Get(body->*SimBody::TorqueAccum) * InvMass +
                  cpu.Get(body->*SimBody::AngularVelocity) * invStep) {}
};

// A Vec3 converted to doubles once, because filling the matrix reads each row's vectors many times.
struct WideVec {
    double x, y, z;
};
WideVec Widened(const Vec3& v) { return {v.x, v.y, v.z}; }
double Dot(const WideVec& a, const WideVec& b) { return (a.x * b.x + a.y * b.y) + a.z * b.z; }

struct MatrixRow {
    u32 BodyA, BodyB;
    WideVec LinearA, AngularA, LinearB, AngularB;
};

// How a body accelerates if a row pushes it with a force of 1.
struct Response {
    WideVec Linear, Angular;

    Response(const RowBody& body, const Vec3& linear, const Vec3& angular)
        : Linear(Widened(linear * body.InvMass)),
          Angular(Widened(Rotate(Transposed(body.InvInertia), angular))) {}

    // Adds this acceleration, measured along the vectors of another row, to an element of the matrix.
    F32 AddedTo(F32 element, const WideVec& linear, const WideVec& angular) const {
        return F32((Dot(Angular, angular) + F32(Dot(Linear, linear))) + element);
    }
};

// Solves the rows of one step, island by island.
class RowSolver {
  public:
    RowSolver(Cpu& cpu, Ptr<SimWorld> world, u32 rows)
        : _cpu(cpu),
          _world(world),
          _rows(rows),
          _invStep(cpu.Get(world->*SimWorld::InvDt)),
          _bodyA(RowArray(SimWorld::RowBodyA)),
          _bodyB(RowArray(SimWorld::RowBodyB)),
          _linearA(RowArray(SimWorld::RowLinearA)),
          _angularA(RowArray(SimWorld::RowAngularA)),
          _linearB(RowArray(SimWorld::RowLinearB)),
          _angularB(RowArray(SimWorld::RowAngularB)),
          _order(Paged(SimWorld::IslandRows)),
          _islands(Paged(SimWorld::RowIsland)),
          _indices(Paged(SimWorld::RowIslandIndex)) {}

    void Run();

  private:
    template <class T> HostArray<T> RowArray(Field<SimWorld, Ptr<T>> array) {
        return {_cpu, _cpu.Get(_world->*array), _rows};
    }
    template <class T> PagedArray<T> Paged(Field<SimWorld, Ptr<T>> array) {
        return {_cpu, _cpu.Get(_world->*array)};
    }

    u32 CollectRows(i32 island);
    void FillProblem(u32 n);
    void ApplyForces(u32 n);

    Cpu& _cpu;
    Ptr<SimWorld> _world;
    u32 _rows;
    F32 _invStep;
    HostArray<Ptr<SimBody>> _bodyA, _bodyB;
    HostArray<Vec3> _linearA, _angularA, _linearB, _angularB;
    PagedArray<i32> _order;    // the rows of the current island
    PagedArray<i32> _islands;  // for each row, the number of its island, or 0 if it has none yet
    PagedArray<i32> _indices;  // for each row, its index in _order
    RowBody _a, _b;            // the bodies of the row that was handled last; the next row often has the same
};

void RowSolver::Run() {
    for (u32 row = 0; row < _rows; ++row) _islands[row] = 0;
    u32 remaining = _rows;
    for (i32 island = 1; remaining > 0; ++island) {
        const u32 n = CollectRows(island);
        remaining -= n;
        FillProblem(n);
        LcpProblem problem{.RowCount = static_cast<i32>(n),
                           .Matrix = _cpu.Get(_world->*SimWorld::LcpMatrix),
                           .Solution = _cpu.Get(_world->*SimWorld::LcpSolution),
                           .Rhs = _cpu.Get(_world->*SimWorld::LcpRhs),
                           .Slack = _cpu.Get(_world->*SimWorld::LcpSlack),
                           .UnboundedCount = 0,
                           .Lo = _cpu.Get(_world->*SimWorld::LcpLo),
                           .Hi = _cpu.Get(_world->*SimWorld::LcpHi),
                           .FrictionIndex = _cpu.Get(_world->*SimWorld::LcpFrictionIndex)};
        SolveLcp(_cpu, problem);
        ApplyForces(n);
    }
}

// Finds the rows of an island, and returns their number. The PC program goes over the rows only once, first
// those of two bodies, then the others. A row that is connected to the island only by a later row therefore
// goes to another island.
u32 RowSolver::CollectRows(i32 island) {
    u32 n = 0;
    auto holds = [&](Ptr<SimBody> body) {
        return _cpu.Get(body->*SimBody::Island) == static_cast<u32>(island);
    };
    for (bool pairs : {true, false})
        for (u32 row = 0; row < _rows; ++row) {
            const Ptr<SimBody> a = _bodyA[row], b = _bodyB[row];
            if (static_cast<bool>(b) != pairs || _islands[row] != 0) continue;
            if (n > 0 && !holds(a) && !(pairs && holds(b))) continue;
            _islands[row] = island;
            _cpu.Put(a->*SimBody::Island, island);
            if (pairs) _cpu.Put(b->*SimBody::Island, island);
            _indices[row] = static_cast<i32>(n);
            _order[n++] = static_cast<i32>(row);
        }
    return n;
}

void RowSolver::FillProblem(u32 n) {
    const auto softness = Paged(SimWorld::RowSoftness);
    const auto target = Paged(SimWorld::RowTarget);
    const auto rowLo = Paged(SimWorld::RowLo);
    const auto rowHi = Paged(SimWorld::RowHi);
    const auto rowFriction = Paged(SimWorld::RowFrictionIndex);
    const auto rhs = Paged(SimWorld::LcpRhs);
    const auto lo = Paged(SimWorld::LcpLo);
    const auto hi = Paged(SimWorld::LcpHi);
    const auto friction = Paged(SimWorld::LcpFrictionIndex);
    const F32 addedSoftness = _cpu.Get(AddedSoftness);
    const i32 capacity = static_cast<i32>(_cpu.Get(_world->*SimWorld::RowCapacity));

    MatrixRow rows[SimWorld::MaxRows];
    for (u32 r = 0; r < n; ++r) {
        const u32 row = static_cast<u32>(_order[r]);
        rows[r] = {_bodyA[row].Address,     _bodyB[row].Address,    Widened(_linearA[row]),
                   Widened(_angularA[row]), Widened(_linearB[row]), Widened(_angularB[row])};
    }
    const Ptr<F32> matrixAddress = _cpu.Get(_world->*SimWorld::LcpMatrix);
    UninitialisedHostArray<F32> matrix(_cpu, matrixAddress, n * n);
    for (u32 r = 0; r < n; ++r) {
        const u32 row = static_cast<u32>(_order[r]);
        if (_a.Body != _bodyA[row]) _a = RowBody(_cpu, _bodyA[row], _invStep);
        if (_b.Body != _bodyB[row]) _b = _bodyB[row] ? RowBody(_cpu, _bodyB[row], _invStep) : RowBody();

        const Response a(_a, _linearA[row], _angularA[row]), b(_b, _linearB[row], _angularB[row]);
        const u32 bodyA = _a.Body.Address, bodyB = _b.Body.Address;
        F32* const elements = &matrix[r * n];
        for (u32 c = 0; c < n; ++c) {
            const MatrixRow& other = rows[c];
            F32 element;
            if (bodyA == other.BodyA) element = a.AddedTo(element, other.LinearA, other.AngularA);
            if (bodyA == other.BodyB && bodyA) element = a.AddedTo(element, other.LinearB, other.AngularB);
            if (bodyB == other.BodyA && bodyB) element = b.AddedTo(element, other.LinearA, other.AngularA);
            if (bodyB == other.BodyB && bodyB) element = b.AddedTo(element, other.LinearB, other.AngularB);
            elements[c] = element;
        }
        elements[r] = F32((softness[row] + addedSoftness) + elements[r]);

        F32 error = F32(target[row] * _invStep);
        error = F32(error - (Dot(_angularA[row], _a.Angular) + F32(Dot(_linearA[row], _a.Linear))));
        if (_b.Body)
            error = F32(error - (Dot(_angularB[row], _b.Angular) + F32(Dot(_linearB[row], _b.Linear))));
        rhs[r] = error;
        lo[r] = rowLo[row];
        hi[r] = rowHi[row];
        const i32 normal = rowFriction[row];
        friction[r] = normal < 0 || normal >= capacity ? -1 : static_cast<i32>(_indices[normal]);
    }
    matrix.Store(_cpu, matrixAddress);
}

void RowSolver::ApplyForces(u32 n) {
    const auto solution = Paged(SimWorld::LcpSolution);
    const auto rowForce = Paged(SimWorld::RowForce);
    auto push = [this](Ptr<SimBody> body, const Vec3& linear, const Vec3& angular, F32 force, F32 forceScale,
                       F32 torqueScale) {
        auto add = [this](Ptr<Vec3> sum, const Vec3& change) { _cpu.Put(sum, _cpu.Get(sum) + change); };
        add(body->*SimBody::ConstraintForce, linear * force * forceScale);
        add(body->*SimBody::ConstraintTorque, angular * force * torqueScale);
    };
    const auto forceScaleA = Paged(SimWorld::RowForceScaleA);
    const auto torqueScaleA = Paged(SimWorld::RowTorqueScaleA);
    const auto forceScaleB = Paged(SimWorld::RowForceScaleB);
    const auto torqueScaleB = Paged(SimWorld::RowTorqueScaleB);
    for (u32 i = 0; i < n; ++i) {
        const F32 force = solution[i];
        if (std::isnan(static_cast<double>(force))) continue;
        const u32 row = static_cast<u32>(_order[i]);
        rowForce[row] = force;
        push(_bodyA[row], _linearA[row], _angularA[row], force, forceScaleA[row], torqueScaleA[row]);
        if (_bodyB[row])
            push(_bodyB[row], _linearB[row], _angularB[row], force, forceScaleB[row], torqueScaleB[row]);
    }
}

}  // namespace

u32 SolveWorld(Cpu& cpu, Ptr<SimWorld> world) {
    const Vec3 zero = cpu.Get(Constant::ZeroVector);
    ForEachBody(cpu, world, [&](Ptr<SimBody> body) {
        cpu.Put(body->*SimBody::Island, 0);
        cpu.Put(body->*SimBody::ConstraintForce, zero);
        cpu.Put(body->*SimBody::ConstraintTorque, zero);
        if (MovesByItself(cpu, body)) CallSlot(cpu, From{0xE661DE}, body, SimBody::UpdateDerived);
    });
    // The arrays have no space for more rows than MaxRows.
    if (const u32 rows = std::min(cpu.Get(world->*SimWorld::RowsUsed), SimWorld::MaxRows))
        RowSolver(cpu, world, rows).Run();
    ForEachBody(cpu, world, [&](Ptr<SimBody> body) {
        if (MovesByItself(cpu, body)) CallSlot(cpu, From{0xE67C71}, body, SimBody::Integrate);
        cpu.Put(body->*SimBody::ForceAccum, zero);
        cpu.Put(body->*SimBody::TorqueAccum, zero);
    });
    return 0;
}
ROUTINE(00E660B9, Thiscall, SolveWorld)

}  // namespace Velmora::Exact::X86
