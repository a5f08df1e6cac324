// How the object manager adds, sorts, starts and retires its requests. Each step adds a message to the
// texture, and most steps also write a line to the log.
#include "physics/translated/engine/ObjectManager.h"
#include "physics/translated/lib/NumberText.h"
#include "physics/translated/lib/RangeSort.h"
#include "physics/translated/lib/Vectors.h"

namespace Velmora::Exact::X86 {

namespace {

// The texts of a step, in emulated memory: the texture's message, and the format of the log line.
struct Step {
    Ptr<u16> Message, Format;
};
constexpr Step Added{Ptr<u16>(0x10E89A4), Ptr<u16>(0x10E898C)};
// RetireRequests reports a finished request with this step, and HandleFirst with the next one.
constexpr Step FoundFinished{Ptr<u16>(0x10E8820), Ptr<u16>(0x10E8804)};
constexpr Step Finished{Ptr<u16>(0x10E893C), Ptr<u16>(0x10E8920)};
constexpr Step Waits{Ptr<u16>(0x10E890C), Ptr<u16>(0x10E88F0)};
constexpr Step Started{Ptr<u16>(0x10E88E0), Ptr<u16>(0x10E88C0)};
constexpr Step RefusedWithPause{Ptr<u16>(0x10E88B0), Ptr<u16>(0x10E8898)};
constexpr Step Refused{Ptr<u16>(0x10E8888), Ptr<u16>(0x10E8870)};
// Retired is only a message for a texture. The other two go only to the log, and StartPassBegins
// is a format that takes the clock and the number of requests.
constexpr Ptr<u16> Retired{0x10E8858}, RetirePassBegins{0x10E883C}, StartPassBegins{0x10E895C};

using Manager = ObjectManager;

// An empty type that gives the factory's address a pointer type of its own.
struct TextureFactory {};
constexpr Ptr<TextureFactory> TheTextureFactory{0x1191548};

// Writes a line to the manager's log.
template <class... V> void Log(Cpu& cpu, Ptr<ObjectManager> manager, Ptr<u16> format, V... values) {
    constexpr From from{0xE80820};
    StackFrame frame(cpu, from);
    const auto line = frame.Local<WideString>();
    // The extra word keeps the array from being empty when there are no values, as for Finished.
    const auto arguments = frame.Local<u32>(sizeof...(V) + 1);
    // The values are stored from left to right, so they must be passed in the order in which the
    // format uses them.
    u32 i = 0;
    (cpu.Put(arguments + i++, u32{values}), ...);
    FormatText(cpu, line, format, arguments);
    WriteManagerLog(cpu, manager, cpu.Get(line).Text);
    ReleaseString(cpu, from, cpu.Get(line).Text);
    frame.Leave();
}

void AddMessageTo(Cpu& cpu, Ptr<TextureResource> texture, Ptr<u16> message) {
    StackFrame frame(cpu, From{0xE7FE46});
    const auto line = frame.Local<WideString>();
    ConstructFromCopy(cpu, line, message);
    AddMessage(cpu, texture->*TextureResource::Messages, cpu.Get(line));
    frame.Leave();
}

// Returns a bare address without a reference, so it is valid only while the texture keeps its
// name.
u32 NameOf(Cpu& cpu, Ptr<TextureResource> texture) {
    return cpu.Get(texture->*TextureResource::Name).Text.Address;
}

// Adds no reference. The result is null for a request without a texture, for example after Retire.
Ptr<TextureResource> TextureOf(Cpu& cpu, Ptr<TextureRequest> request) {
    return Ptr<TextureResource>(cpu.Get(request->*TextureRequest::Texture).Address);
}

// Returns the object as a TextureRequest with a reference added, or null if it is of another class.
Ptr<TextureRequest> CastToRequest(Cpu& cpu, From from, Handle object) {
    constexpr u32 dynamicCast = 0xD5BACC, managedType = 0x116E598, requestType = 0x116E5C0;
    // The last 0 asks for a cast of a pointer, not of a reference, so an object of another class
    // gives null instead of an exception.
    const auto request = CallAddress<Ptr<TextureRequest>>(cpu, from, dynamicCast, Ptr<void>(), object, u32{0},
                                                          managedType, requestType, u32{0});
    AddReference(cpu, request);
    return request;
}

// Calls f with the object if it is a TextureRequest.
template <class F> void IfRequest(Cpu& cpu, From from, Ptr<ManagedObject> object, F f) {
    // An object in another state is skipped even if its class is TextureRequest.
    if (cpu.Get(object->*ManagedObject::State) != ManagedObject::TextureToLoad) return;
    const auto request = CastToRequest(cpu, from, object);
    if (request) f(request);
    // A return inside f leaves only f, so this release runs in that case too.
    ReleaseReference(cpu, from, request);
}

bool IsFinished(Cpu& cpu, From from, Ptr<ManagedObject> object) {
    return CallSlot<ByteInAl>(cpu, from, object, ManagedObject::IsFinished) != 0;
}

Ptr<RawVector> RequestsOf(Ptr<ObjectManager> manager) { return Raw(manager->*Manager::Requests); }

}  // namespace

// The reference that CastToRequest adds passes to `out`. The old content of `out` is overwritten
// without a release, so it must not hold a reference.
static Ptr<Handle> StoreRequest(Cpu& cpu, Ptr<Handle> out, Ptr<Handle> object) {
    cpu.Put(out, Handle(CastToRequest(cpu, From{0xE80894}, cpu.Get(object))));
    return out;
}
ROUTINE(00E80894, Cdecl, StoreRequest)

static void ComputeSortKey(Cpu& cpu, Ptr<ManagedObject> object) {
    const auto parent = cpu.Get(object->*ManagedObject::Parent);
    // An object with priority 5, whose parent has 100 in the word at offset 12, gets the key 105.
    // Without a parent, the key is the priority alone.
    cpu.Put(object->*ManagedObject::SortKey,
            cpu.Get(object->*ManagedObject::Priority) + (parent ? cpu.R32(parent.Address + 12) : 0));
}
ROUTINE(00E88C43, Thiscall, ComputeSortKey)

// Adds an object to the queue. Releases the caller's reference to it.
static void AddRequest(Cpu& cpu, Ptr<ObjectManager> manager, Ptr<ManagedObject> object) {
    constexpr From from{0xE806F6};
    EnterSection(cpu, manager->*Manager::Lock);
    StackFrame frame(cpu, from);
    const auto handle = frame.Local<Handle>();
    cpu.Put(handle, Handle(object));
    // The object goes to the end whatever its priority. RetireRequests computes the keys and sorts
    // the queue.
    Append<HandleElement>(cpu, RequestsOf(manager), handle.Address);
    frame.Leave();
    IfRequest(cpu, from, object, [&](Ptr<TextureRequest> request) {
        const auto texture = TextureOf(cpu, request);
        AddMessageTo(cpu, texture, Added.Message);
        const u32 name = NameOf(cpu, texture);
        Log(cpu, manager, Added.Format, ReadClock(cpu, from), name);
    });
    LeaveSection(cpu, manager->*Manager::Lock);
    // This comes last because the code above still uses the object. If the release destroys it,
    // that happens outside the lock.
    ReleaseReference(cpu, from, object);
}
ROUTINE(00E806F6, Thiscall, AddRequest)

// Clears the texture and the link of a request that leaves the queue, and releases the caller's reference to
// the request.
static void Retire(Cpu& cpu, Ptr<ObjectManager>, Ptr<ManagedObject> object) {
    constexpr From from{0xE7FD88};
    IfRequest(cpu, from, object, [&](Ptr<TextureRequest> request) {
        // The message must be added before the next line clears the handle to the texture.
        if (const auto texture = TextureOf(cpu, request)) AddMessageTo(cpu, texture, Retired);
        SetHandle(cpu, request->*TextureRequest::Texture, Handle());
        const auto link = cpu.Get(request->*TextureRequest::Link);
        if (!link) return;
        // The linked object is changed as well as the request. Afterwards the request has neither
        // texture nor link, so retiring it again would only release another reference.
        cpu.W32(link.Address + 4, 0);
        cpu.Put(request->*TextureRequest::Link, {});
    });
    ReleaseReference(cpu, from, object);
}
ROUTINE(00E7FD88, Thiscall, Retire)

namespace {

// Does the same as Retire, but the caller keeps its reference.
void RetireAndKeep(Cpu& cpu, Ptr<ObjectManager> manager, Ptr<ManagedObject> object) {
    // Makes up for the reference that Retire releases.
    AddReference(cpu, object);
    Retire(cpu, manager, object);
}

void SortRequests(Cpu& cpu, Ptr<ObjectManager> manager) {
    const auto list = cpu.Get(manager->*Manager::Requests);
    auto element = [&](i32 i) { return list.Begin + static_cast<u32>(i); };
    // Both bounds are inclusive, so five requests give 0 and 4. The swaps do not change the size
    // of the list, so the copy of its bounds stays valid.
    SortRange(
        0, static_cast<i32>(list.Count()) - 1,
        [&](i32 i) { return cpu.Get(cpu.Get(element(i))->*ManagedObject::SortKey); },
        [&](i32 i, i32 j) { SwapHandles(cpu, element(i).As<Handle>(), element(j).As<Handle>()); });
}

}  // namespace

void RetireRequests(Cpu& cpu, Ptr<ObjectManager> manager) {
    constexpr From from{0xE7F83B};
    const auto list = manager->*Manager::Requests;
    EnterSection(cpu, manager->*Manager::Lock);
    WriteManagerLog(cpu, manager, RetirePassBegins);
    // The loop header does not advance: an unfinished object moves on with ++, a finished one with
    // the result of Erase. End is read anew in each round because Erase changes it.
    for (auto element = cpu.Get(list).Begin; element != cpu.Get(list).End;) {
        const auto object = cpu.Get(element);
        if (!IsFinished(cpu, from, object)) {
            // Finished objects leave the list, so after the loop each object still in it has a
            // fresh key for SortRequests.
            ComputeSortKey(cpu, object);
            ++element;
            continue;
        }
        IfRequest(cpu, from, object, [&](Ptr<TextureRequest> request) {
            const auto texture = TextureOf(cpu, request);
            if (!texture) return;
            AddMessageTo(cpu, texture, FoundFinished.Message);
            Log(cpu, manager, FoundFinished.Format, NameOf(cpu, texture));
        });
        // This must come before Erase, because the loop holds no reference of its own to the
        // object.
        RetireAndKeep(cpu, manager, object);
        // If B is finished in A, B, C, then C moves to B's place, and the result points to it. A
        // further ++ would skip C.
        element = Ptr<Ptr<ManagedObject>>(Erase<HandleElement>(cpu, RequestsOf(manager), element.Address));
    }
    if (cpu.Get(list).Count() >= 2) SortRequests(cpu, manager);
    LeaveSection(cpu, manager->*Manager::Lock);
}
ROUTINE(00E7F83B, Thiscall, RetireRequests)

namespace {

// What StartRequests does after it has handled the first object of the queue.
struct Decision {
    // The defaults remove the object and go on. A decision must remove the object or stop the
    // pass, otherwise StartRequests would handle the same object forever.
    bool RemoveFirst = true, Stop = false;
};

// The result of the texture factory: it can refuse a request, and can ask for a pause.
struct StartResult {
    // StartRequest looks at WantsPause only if loading did not start.
    bool IsStarted, WantsPause;
};

StartResult StartLoading(Cpu& cpu, Ptr<TextureRequest> request) {
    constexpr u32 startLoading = 0xDC8F6E;
    constexpr From from{0xE7FE46};
    StackFrame frame(cpu, from);
    const auto pause = frame.Local<u32>();
    // Only this byte is read back. It is cleared first, so it counts as "no pause" if the factory
    // does not write it.
    cpu.W8(pause.Address, 0);
    const Handle source = cpu.Get(request->*TextureRequest::Source);
    const Handle texture = cpu.Get(request->*TextureRequest::Texture);
    // Both references go along with the call; no release follows in this function.
    AddReference(cpu, source);
    AddReference(cpu, texture);
    // Only the low byte is the flag. A request at 0x00A41230 with flag 1 passes 0x00A41201.
    const u32 flag = (request.Address & ~0xFFu) | cpu.Get(request->*TextureRequest::Flag);
    const auto started =
        CallAddress<ByteInAl>(cpu, from, startLoading, TheTextureFactory, texture, source, flag, pause);
    // The pause byte lies in the stack frame, so it must be read before the frame is left.
    const StartResult result{started != 0, cpu.R8(pause.Address) != 0};
    frame.Leave();
    return result;
}

// Starts to load a texture if the budget allows it. `object` and `request` are the same object, before and
// after the cast.
Decision StartRequest(Cpu& cpu, Ptr<ObjectManager> manager, Ptr<ManagedObject> object,
                      Ptr<TextureRequest> request, u32 now) {
    constexpr u32 pause = 1000;
    const auto texture = TextureOf(cpu, request);
    const auto budget = manager->*Manager::Budget;
    auto report = [&](const Step& step, auto... values) {
        Log(cpu, manager, step.Format, NameOf(cpu, texture), values...);
    };
    const u32 size = CallSlot<u32>(cpu, From{0xE7FE46}, cpu.Get(request->*TextureRequest::Source),
                                   TextureRequest::ByteCount);
    // A texture that is too large for any budget starts immediately.
    if (cpu.Get(budget) < size && size < Manager::MaxBudget) {
        // With a budget of 3000, a texture of 5000 bytes waits if 5000 is below MaxBudget. It
        // stays first in the queue and ends the pass, so smaller requests behind it cannot
        // overtake it.
        AddMessageTo(cpu, texture, Waits.Message);
        report(Waits);
        return {.RemoveFirst = false, .Stop = true};
    }
    const StartResult result = StartLoading(cpu, request);
    if (result.IsStarted) {
        AddMessageTo(cpu, texture, Started.Message);
        SetLoading(cpu, texture->*TextureResource::Stream);
        // The subtraction stops at 0: a budget of 3000 becomes 2000 after 1000 bytes, and 0 after
        // an oversized texture of 5000 bytes instead of wrapping around.
        cpu.Put(budget, cpu.Get(budget) - std::min(size, cpu.Get(budget)));
        report(Started, cpu.Get(budget));
        // This clears the request's handle to the texture, so it must follow the last use of
        // `texture`.
        RetireAndKeep(cpu, manager, object);
        return {};
    }
    // A refusal at 5000 sets PausedUntil to 6000. The current pass ends through Stop in the
    // result, not through this value.
    if (result.WantsPause) cpu.Put(manager->*Manager::PausedUntil, now + pause);
    AddMessageTo(cpu, texture, result.WantsPause ? RefusedWithPause.Message : Refused.Message);
    SetRefused(cpu, texture->*TextureResource::Stream);
    if (result.WantsPause) {
        report(RefusedWithPause);
    } else {
        // Takes a share of the name for the time of the log call, and releases it afterwards.
        const auto name =
            StringHeader::TextOf(ShareHeader(cpu, HeaderOf(cpu, texture->*TextureResource::Name)));
        Log(cpu, manager, Refused.Format, name.Address);
        ReleaseString(cpu, From{0xE7FE46}, name);
    }
    // A refused request is removed without Retire, so it keeps its texture and its link. Without a
    // wish for a pause, the next request gets its turn in the same pass.
    return {.Stop = result.WantsPause};
}

Decision HandleFirst(Cpu& cpu, Ptr<ObjectManager> manager, Ptr<ManagedObject> object, u32 now) {
    constexpr From from{0xE7FE46};
    Decision decision;
    if (IsFinished(cpu, from, object)) {
        IfRequest(cpu, from, object, [&](Ptr<TextureRequest> request) {
            AddMessageTo(cpu, TextureOf(cpu, request), Finished.Message);
            Log(cpu, manager, Finished.Format);
        });
        RetireAndKeep(cpu, manager, object);
    } else {
        // An object that IfRequest skips keeps the default decision, so it leaves the queue
        // without being started.
        IfRequest(cpu, from, object, [&](Ptr<TextureRequest> request) {
            decision = StartRequest(cpu, manager, object, request, now);
        });
    }
    return decision;
}

}  // namespace

void StartRequests(Cpu& cpu, Ptr<ObjectManager> manager, u32 now) {
    constexpr From from{0xE7FE46};
    const auto list = manager->*Manager::Requests;
    EnterSection(cpu, manager->*Manager::Lock);
    // Counted before the loop, so the log shows the length of the queue at the start of the pass.
    const u32 count = cpu.Get(list).Count();
    Log(cpu, manager, StartPassBegins, ReadClock(cpu, from), count);
    // The current object. Its reference is released only when the next object follows, or after the lock is
    // released.
    Ptr<ManagedObject> object;
    for (bool stop = false; !stop && cpu.Get(list).Count();) {
        const auto first = cpu.Get(list).Begin;
        const auto previous = std::exchange(object, cpu.Get(first));
        // The new object gets its reference before the previous one loses its own, so an object
        // that is queued twice in a row stays alive.
        AddReference(cpu, object);
        ReleaseReference(cpu, from, previous);
        // A null entry is removed and ends the pass.
        const Decision decision =
            object ? HandleFirst(cpu, manager, object, now) : Decision{.RemoveFirst = true, .Stop = true};
        // The object may lose its place in the list here, but the reference held by this function
        // keeps it valid until the next round.
        if (decision.RemoveFirst) Erase<HandleElement>(cpu, RequestsOf(manager), first.Address);
        stop = decision.Stop;
    }
    LeaveSection(cpu, manager->*Manager::Lock);
    ReleaseReference(cpu, from, object);
}
ROUTINE(00E7FE46, Thiscall, StartRequests)

}  // namespace Velmora::Exact::X86
