/*
 * Decides when requests are retired and started, and owns the log sink for messages about them.
 * UpdateManager is driven by the time passed to it: retiring and starting have separate intervals,
 * and starting also has a budget in bytes that grows with elapsed time. The manager must be
 * constructed first, since the timers, the lock and the log get their values there.
 */
#include "physics/translated/engine/ObjectManager.h"

#include "physics/translated/engine/RenderDevice.h"
#include "physics/translated/engine/SceneNode.h"
#include "physics/translated/lib/NewAndDelete.h"
#include "physics/translated/lib/Vectors.h"

namespace Velmora::Exact::X86 {

namespace {

using Manager = ObjectManager;

// Whether the interval has passed since the last time, or there was no last time.
bool IsDue(Cpu& cpu, Ptr<u32> last, Ptr<u32> interval, u32 now) {
    // The unsigned difference stays right when the millisecond clock wraps: from 0xFFFFFFF0 to
    // 0x10 is 32. The interval has to be exceeded, so with an interval of 30 a difference of 30 is
    // not yet due.
    return cpu.Get(last) == Manager::Never || now - cpu.Get(last) > cpu.Get(interval);
}

}  // namespace

static Ptr<ObjectManager> ConstructManager(Cpu& cpu, Ptr<ObjectManager> manager) {
    constexpr u32 spinCount = 4000;
    ConstructEngineObject(cpu, manager);
    cpu.Put(manager->*RefCounted::VtablePointer, Manager::Vtable);
    cpu.Put(manager->*Manager::Requests, {});
    cpu.Put(manager->*Manager::Others, {});
    InitializeSection(cpu, manager->*Manager::Lock, spinCount);
    cpu.Put(manager->*Manager::Log, {});
    cpu.Put(manager->*Manager::LastStart, Manager::Never);
    // Both intervals are in milliseconds, like `now` in UpdateManager. The rate of 0x500000 bytes
    // per second is 5 MiB.
    cpu.Put(manager->*Manager::StartInterval, 30);
    cpu.Put(manager->*Manager::LastRetire, Manager::Never);
    cpu.Put(manager->*Manager::RetireInterval, 300);
    cpu.Put(manager->*Manager::BytesPerSecond, 0x500000);
    cpu.Put(manager->*Manager::PausedUntil, Manager::Never);
    const auto sink = New<LogSink>(cpu, From{0xE7F598});
    if (sink) ConstructLogSink(cpu, sink);
    SetHandle(cpu, (manager->*Manager::Log).As<Handle>(), sink);
    return manager;
}
ROUTINE(00E7F598, Thiscall, ConstructManager)

static void DestroyManager(Cpu& cpu, Ptr<ObjectManager> manager) {
    cpu.Put(manager->*RefCounted::VtablePointer, Manager::Vtable);
    // The members go in the reverse order of their construction, and the base class comes last.
    ReleaseReference(cpu, From{0xE7F686}, cpu.Get(manager->*Manager::Log));
    DeleteSection(cpu, manager->*Manager::Lock);
    DestroyVector(cpu, manager->*Manager::Others);
    DestroyVector(cpu, manager->*Manager::Requests);
    DestroyEngineObject(cpu, manager);
}
ROUTINE(00E7F686, Thiscall, DestroyManager)
ROUTINE(00E8086D, Thiscall, DeleteObject<DestroyManager>)

// Starts and retires requests if their intervals have passed. `now` is a time in milliseconds.
static void UpdateManager(Cpu& cpu, Ptr<ObjectManager> manager, u32 now) {
    constexpr u32 budgetWhenIdle = 0x100000, firstElapsed = 1000;
    // Returning before any time is stored means that the suspended time counts as elapsed at the
    // next update.
    if (cpu.Get(TheRenderDevice->*RenderDevice::SuspendsLoading)) return;
    const auto requests = manager->*Manager::Requests;

    const auto lastRetire = manager->*Manager::LastRetire;
    if (IsDue(cpu, lastRetire, manager->*Manager::RetireInterval, now)) {
        cpu.Put(lastRetire, now);
        if (cpu.Get(requests).Count()) RetireRequests(cpu, manager);
    }

    const auto pausedUntil = manager->*Manager::PausedUntil;
    if (cpu.Get(pausedUntil) != Manager::Never) {
        // A pause holds back only the starting of requests; retiring has already been handled
        // above. LastStart is unchanged, so the paused time still earns budget, up to MaxBudget.
        if (now <= cpu.Get(pausedUntil)) return;
        cpu.Put(pausedUntil, Manager::Never);
    }
    const auto lastStart = manager->*Manager::LastStart;
    if (!IsDue(cpu, lastStart, manager->*Manager::StartInterval, now)) return;
    // This has to be computed before LastStart is overwritten. The first start counts as a full
    // second.
    const u32 elapsed = cpu.Get(lastStart) == Manager::Never ? firstElapsed : now - cpu.Get(lastStart);
    // The product needs 64 bits: 1000 ms times 5242880 is more than a u32 can hold. An elapsed
    // time of 31 ms earns 162529 bytes, rounded down.
    const auto earned = static_cast<u32>(u64{elapsed} * cpu.Get(manager->*Manager::BytesPerSecond) / 1000);
    const auto budget = manager->*Manager::Budget;
    cpu.Put(budget, std::min(cpu.Get(budget) + earned, Manager::MaxBudget));
    cpu.Put(lastStart, now);
    // Without requests the budget is set to 1 MiB, so a long idle time does not save up a large
    // burst for the next ones.
    if (cpu.Get(requests).Count())
        StartRequests(cpu, manager, now);
    else
        cpu.Put(budget, budgetWhenIdle);
}
ROUTINE(00E7F6FC, Thiscall, UpdateManager)

void WriteManagerLog(Cpu& cpu, Ptr<ObjectManager> manager, Ptr<u16> text) {
    // The same address as DefaultName in LogSink.cpp, so entries carry the sink's default name as
    // their source.
    constexpr Ptr<u16> source{0x1073138};
    constexpr u32 flags = 0x40000;
    WriteLog(cpu, cpu.Get(manager->*Manager::Log), source, flags, text);
}
ROUTINE(00E80820, Thiscall, WriteManagerLog)

static Ptr<WideString> LogNameOf(Cpu& cpu, Ptr<ObjectManager> manager, Ptr<WideString> out) {
    // FullNameOf constructs a new string at `out`, with a reference that the caller has to
    // release.
    return FullNameOf(cpu, cpu.Get(manager->*Manager::Log), out);
}
ROUTINE(00E8084A, Thiscall, LogNameOf)

}  // namespace Velmora::Exact::X86
