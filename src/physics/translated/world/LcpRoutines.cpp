// The PC program's routines for the single steps of the constraint solver, which work on emulated memory.
// SolveLcp does not call them: it uses the same templates directly.
#include "physics/runtime/cpu/Routine.h"
#include "physics/translated/world/LcpPivoting.h"

namespace Velmora::Exact::X86 {

namespace {

using State = Lcp::State<Lcp::PagedView>;
using Floats = PagedArray<F32>;
using Ints = PagedArray<i32>;

// The solver's state as the PC program stores it. See Lcp::State for the meaning of the fields.
struct LcpState {
    // Address of the class's method table in the PC program's memory. ConstructState stores it
    // through the default of VtablePointer, and DestroyState writes it again.
    static constexpr u32 Vtable = 0x10E8BC8;

    // Holds the first word of the object. The default fills it in each record built with named
    // fields, so ConstructState doesn't have to mention it.
    u32 VtablePointer = Vtable;
    // RowStride is the distance between rows in elements, not bytes. These two sizes have no
    // default, so whoever builds a record must set both.
    i32 RowCount, RowStride, UnboundedCount = 0;
    Ptr<Ptr<F32>> RowPointers;
    Ptr<F32> Matrix{}, Solution{}, Rhs{}, Slack{}, Lo{}, Hi{};
    Ptr<F32> Factor{}, InvDiag{}, NewRowTimesD{}, NewRow{}, Scratch{};
    Ptr<i32> BoundSide{}, FrictionIndex{}, Permutation{}, FactorVariables{};
    // Both counts start at 0: no variable is classified until the steps run.
    i32 FreeCount = 0, AtBoundCount = 0;
};
// The record is copied to and from emulated memory as a whole, so it must match the PC layout: 22
// words of 4 bytes make 88.
static_assert(sizeof(LcpState) == 88);

// Working memory for the kernels: three elements for each row, below the top of the stack.
Floats Spare(Cpu& cpu, i32 rows) { return {cpu, cpu.esp - 12 * static_cast<u32>(rows)}; }

// Builds a State whose arrays write straight through to emulated memory, while its three counts
// are plain copies. A step's changes to the counts are therefore lost unless the caller stores
// them. Spare is placed below esp without moving esp: for 10 rows it starts 120 bytes down and
// holds 30 floats.
State View(Cpu& cpu, const LcpState& s) {
    // The element type is deduced from the pointer, so one lambda serves both the float and the
    // integer arrays.
    auto paged = [&](auto array) { return PagedArray(cpu, array); };
    return {.RowCount = s.RowCount,
            .RowStride = s.RowStride,
            .UnboundedCount = s.UnboundedCount,
            .A = {cpu, s.RowPointers.Address},
            .Matrix = paged(s.Matrix),
            .X = paged(s.Solution),
            .B = paged(s.Rhs),
            .W = paged(s.Slack),
            .Lo = paged(s.Lo),
            .Hi = paged(s.Hi),
            .Factor = paged(s.Factor),
            .InvDiag = paged(s.InvDiag),
            .NewRowTimesD = paged(s.NewRowTimesD),
            .NewRow = paged(s.NewRow),
            .Scratch = paged(s.Scratch),
            .AtHigh = paged(s.BoundSide),
            .Friction = paged(s.FrictionIndex),
            .Permutation = paged(s.Permutation),
            .FactorVariables = paged(s.FactorVariables),
            .FreeCount = s.FreeCount,
            .AtBoundCount = s.AtBoundCount,
            .Spare = Spare(cpu, s.RowCount),
            .PcConstants = Lcp::Constants(cpu)};
}

// For steps run through this overload, nothing writes the counts back. A step that changes a count
// has to go through ChangeState.
State View(Cpu& cpu, Ptr<LcpState> state) { return View(cpu, cpu.Get(state)); }

// Calls step with the state, and stores the numbers of variables that step changes.
template <class Step> void ChangeState(Cpu& cpu, Ptr<LcpState> self, Step step) {
    // The record is a local copy. It must be read before the view is made, because the view takes
    // its counts and addresses from it.
    LcpState record = cpu.Get(self);
    State state = View(cpu, record);
    step(state);
    // Only the counts are taken back. The addresses in the record stay as they were read, so the
    // Put below rewrites them unchanged.
    record.UnboundedCount = state.UnboundedCount;
    record.FreeCount = state.FreeCount;
    record.AtBoundCount = state.AtBoundCount;
    cpu.Put(self, record);
}

// The arrays belong to the caller: this stores their addresses and allocates nothing. RowStride is
// set to the row count, so rows follow each other without padding.
Ptr<LcpState> ConstructState(Cpu& cpu, Ptr<LcpState> self, i32 rows, i32 unbounded, Ptr<F32> matrix,
                             Ptr<F32> solution, Ptr<F32> rhs, Ptr<F32> slack, Ptr<F32> lo, Ptr<F32> hi,
                             Ptr<F32> factor, Ptr<F32> invDiag, Ptr<F32> newRowTimesD, Ptr<F32> newRow,
                             Ptr<F32> scratch, Ptr<i32> boundSide, Ptr<i32> friction, Ptr<i32> permutation,
                             Ptr<i32> factorVariables, Ptr<Ptr<F32>> rowPointers) {
    cpu.Put(self, {.RowCount = rows,
                   .RowStride = rows,
                   .UnboundedCount = unbounded,
                   .RowPointers = rowPointers,
                   .Matrix = matrix,
                   .Solution = solution,
                   .Rhs = rhs,
                   .Slack = slack,
                   .Lo = lo,
                   .Hi = hi,
                   .Factor = factor,
                   .InvDiag = invDiag,
                   .NewRowTimesD = newRowTimesD,
                   .NewRow = newRow,
                   .Scratch = scratch,
                   .BoundSide = boundSide,
                   .FrictionIndex = friction,
                   .Permutation = permutation,
                   .FactorVariables = factorVariables});
    // Prepare works on the stored record, so the Put above has to come first. It runs through
    // ChangeState so that counts it changes reach the object.
    ChangeState(cpu, self, [](State& state) { state.Prepare(); });
    // A constructor of this calling convention hands back the address of its object.
    return self;
}

// Writes only the first word. The counts and addresses stay, and no array is freed.
void DestroyState(Cpu& cpu, Ptr<LcpState> self) { cpu.Put(self.As<u32>(), LcpState::Vtable); }

// This step and the two moves below go through ChangeState, because the next routine reads the
// counts from emulated memory again.
void AppendFree(Cpu& cpu, Ptr<LcpState> self, i32 i) {
    ChangeState(cpu, self, [i](State& state) { state.AppendFree(i); });
}
void MoveToFree(Cpu& cpu, Ptr<LcpState> self, i32 i) {
    ChangeState(cpu, self, [i](State& state) { state.MoveToFree(i); });
}
void MoveToBound(Cpu& cpu, Ptr<LcpState> self, i32 i) {
    ChangeState(cpu, self, [i](State& state) { state.MoveToBound(i); });
}

// The PC program passes integers here. A direction of 1 becomes true, while -1 and 0 both become
// false. For onlyNewRow, each nonzero value counts as true.
void ComputeDirection(Cpu& cpu, Ptr<LcpState> self, Ptr<F32> dx, i32 i, i32 direction, i32 onlyNewRow) {
    View(cpu, self).ComputeDirection({cpu, dx}, i, direction > 0, onlyNewRow != 0);
}
// Needs no ChangeState for its results in the arrays, since the views write to emulated memory
// directly.
void RestoreOrder(Cpu& cpu, Ptr<LcpState> self) { View(cpu, self).RestoreOrder(); }

void MultiplyAtBound(Cpu& cpu, Ptr<LcpState> self, Ptr<F32> p, Ptr<F32> q) {
    View(cpu, self).MultiplyAtBound({cpu, p}, {cpu, q});
}
// A sign of 0 is treated like a negative one, as with the direction in ComputeDirection.
void AddMatrixRowAtBound(Cpu& cpu, Ptr<LcpState> self, Ptr<F32> p, i32 i, i32 sign) {
    View(cpu, self).AddMatrixRowAtBound({cpu, p}, i, sign > 0);
}
void AddScaledAtBound(Cpu& cpu, Ptr<LcpState> self, Ptr<F32> p, F32 s, Ptr<F32> q) {
    View(cpu, self).AddScaledAtBound({cpu, p}, s, {cpu, q});
}
F32 RowTimesFree(Cpu& cpu, Ptr<LcpState> self, i32 i, Ptr<F32> q) {
    return View(cpu, self).RowTimesFree(i, {cpu, q});
}
F32 RowTimesAtBound(Cpu& cpu, Ptr<LcpState> self, i32 i, Ptr<F32> q) {
    return View(cpu, self).RowTimesAtBound(i, {cpu, q});
}

// The PC program has this as a free function that gets the arrays one by one. A temporary record
// gathers them so that the State method can be reused.
void ExchangeVariables(Cpu& cpu, Ptr<Ptr<F32>> rowPointers, Ptr<F32> x, Ptr<F32> b, Ptr<F32> w, Ptr<F32> lo,
                       Ptr<F32> hi, Ptr<i32> permutation, Ptr<i32> boundSide, Ptr<i32> friction, i32 rows,
                       i32 i, i32 j, i32 stride, i32 swapPointers) {
    // This record exists only on the host and is never stored in emulated memory. Fields not named
    // here, such as Matrix and Factor, stay empty, so only a method that does without them may be
    // called on it.
    const LcpState state{.RowCount = rows,
                         .RowStride = stride,
                         .RowPointers = rowPointers,
                         .Solution = x,
                         .Rhs = b,
                         .Slack = w,
                         .Lo = lo,
                         .Hi = hi,
                         .BoundSide = boundSide,
                         .FrictionIndex = friction,
                         .Permutation = permutation};
    View(cpu, state).ExchangeVariables(i, j, swapPointers != 0);
}
// Works like ExchangeVariables but has only the row pointers, so it can exchange matrix rows and
// columns and none of the vectors.
void ExchangeRowsAndColumns(Cpu& cpu, Ptr<Ptr<F32>> rowPointers, i32 rows, i32 i, i32 j, i32 stride,
                            i32 swapPointers) {
    const LcpState state{.RowCount = rows, .RowStride = stride, .RowPointers = rowPointers};
    View(cpu, state).ExchangeRowsAndColumns(i, j, swapPointers != 0);
}

// Overwrites a with the factor and fills d. SolveFactorised then takes these as its l and d, with
// the same n and stride. The template argument is written out because it can't be deduced from
// braces.
void Factorise(Cpu& cpu, Ptr<F32> a, Ptr<F32> d, i32 n, i32 stride) {
    Lcp::Factorise<Floats>({cpu, a}, {cpu, d}, n, stride);
}
void SolveLowerByPairsTwice(Cpu& cpu, Ptr<F32> l, Ptr<F32> b, i32 n, i32 stride) {
    Lcp::SolveLowerByPairsTwice<Floats>({cpu, l}, {cpu, b}, n, stride);
}
void SolveLowerByPairs(Cpu& cpu, Ptr<F32> l, Ptr<F32> b, i32 n, i32 stride) {
    Lcp::SolveLowerByPairs<Floats>({cpu, l}, {cpu, b}, n, stride);
}
void SolveLower(Cpu& cpu, Ptr<F32> l, Ptr<F32> b, i32 n, i32 stride) {
    Lcp::SolveLower<Floats>({cpu, l}, {cpu, b}, n, stride);
}
void SolveLowerTransposed(Cpu& cpu, Ptr<F32> l, Ptr<F32> b, i32 n, i32 stride) {
    Lcp::SolveLowerTransposed<Floats>({cpu, l}, {cpu, b}, n, stride);
}
// Call it after Factorise. The result replaces the right-hand side in b, so a caller that still
// needs the old values must copy them first.
void SolveFactorised(Cpu& cpu, Ptr<F32> l, Ptr<F32> d, Ptr<F32> b, i32 n, i32 stride) {
    Lcp::SolveFactorised<Floats>({cpu, l}, {cpu, d}, {cpu, b}, n, stride);
}
// Spare is sized by n here: 12 * n bytes below esp, which must not hold anything the caller still
// needs.
void AddToFirstRowAndColumn(Cpu& cpu, Ptr<F32> l, Ptr<F32> d, Ptr<F32> a, i32 n, i32 stride) {
    Lcp::AddToFirstRowAndColumn<Floats>({cpu, l}, {cpu, d}, {cpu, a}, n, stride, Spare(cpu, n),
                                        Lcp::Constants(cpu));
}
void RemoveRowAndColumn(Cpu& cpu, Ptr<F32> a, i32 n, i32 stride, i32 r) {
    Lcp::RemoveRowAndColumn<Floats>({cpu, a}, n, stride, r);
}
// The unused parameter must stay: arguments are found by their place on the stack, so without it
// m, r and stride would each be read one word too early. The working memory is sized by m, not by
// the unused count.
void RemoveFactorRow(Cpu& cpu, Ptr<Ptr<F32>> rowPointers, Ptr<i32> chosen, Ptr<F32> l, Ptr<F32> d, i32 /*n*/,
                     i32 m, i32 r, i32 stride) {
    // The row pointers are an array whose elements are themselves arrays of floats, hence the
    // nested view.
    Lcp::RemoveFactorRow(PagedArray<Floats>(cpu, rowPointers.Address), Ints(cpu, chosen), Floats(cpu, l),
                         Floats(cpu, d), m, r, stride, Spare(cpu, m), Lcp::Constants(cpu));
}

}  // namespace

// Each entry ties a PC address to a function. Thiscall takes self from ecx and Cdecl takes all
// arguments from the stack, so the convention and parameter list must match the PC caller.
ROUTINE(00E8CBDB, Thiscall, ConstructState)
ROUTINE(00E8D33E, Thiscall, DestroyState)
ROUTINE(00E8D350, Thiscall, AppendFree)
ROUTINE(00E8D4B9, Thiscall, MoveToFree)
ROUTINE(00E8D6D4, Thiscall, MoveToBound)
ROUTINE(00E8D992, Thiscall, ComputeDirection)
ROUTINE(00E8DB29, Thiscall, RestoreOrder)
ROUTINE(00E8D84E, Thiscall, MultiplyAtBound)
ROUTINE(00E8D8E1, Thiscall, AddMatrixRowAtBound)
ROUTINE(00E8EB66, Thiscall, AddScaledAtBound)
ROUTINE(00E8EA8C, Thiscall, RowTimesFree)
ROUTINE(00E8EAF0, Thiscall, RowTimesAtBound)
ROUTINE(00E8CFE8, Cdecl, ExchangeVariables)
ROUTINE(00E8D16E, Cdecl, ExchangeRowsAndColumns)
ROUTINE(00E8B95C, Cdecl, Factorise)
ROUTINE(00E8C219, Cdecl, SolveLowerByPairsTwice)
ROUTINE(00E8C075, Cdecl, SolveLowerByPairs)
ROUTINE(00E8B04F, Cdecl, SolveLower)
ROUTINE(00E8AAAC, Cdecl, SolveLowerTransposed)
ROUTINE(00E8C49F, Cdecl, SolveFactorised)
ROUTINE(00E8C501, Cdecl, AddToFirstRowAndColumn)
ROUTINE(00E8C817, Cdecl, RemoveRowAndColumn)
ROUTINE(00E8C936, Cdecl, RemoveFactorRow)

}  // namespace Velmora::Exact::X86
