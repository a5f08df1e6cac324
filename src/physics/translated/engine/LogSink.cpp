/*
 * Constructs log sinks, writes entries through them and builds their full names. ConstructLogSink
 * first runs SetUpLogSink for the base part, including the GUID and the lock, and then adds the
 * name and prefix. WriteLog and FullNameOf both enter that lock, so a sink must be constructed
 * before either is called. The output itself is left to the virtual function WriteEntry.
 */
#include "physics/translated/engine/LogSink.h"

namespace Velmora::Exact::X86 {

namespace {

constexpr u32 CreateGuid = 0x1062664, GuidToText = 0x1062660, FreeGuidText = 0x106265C,
              InitializeLock = 0x1062220, GetLocalTime = 0x10620D0, EnterLock = 0x1062228,
              LeaveLock = 0x1062224, CopyTextSafely = 0x10625E0;
constexpr Ptr<u32> ConversionRoutine{0x11870C0};  // converts 8-bit text to UTF-16
constexpr Ptr<u16> DefaultName{0x1073138};

}  // namespace

// Constructs the sink's base class, and gives the sink a new GUID.
static Ptr<LogSink> SetUpLogSink(Cpu& cpu, Ptr<LogSink> sink, Handle target) {
    cpu.Put(sink->*RefCounted::RefCount, 0);
    cpu.Put(sink->*RefCounted::VtablePointer, 0x10E3BA4);
    cpu.Put(sink->*LogSink::Target, target);
    // The field gets its own reference, and the caller's is released at the end, so the count of
    // the target is the same as before the call.
    AddReference(cpu, target);

    StackFrame frame(cpu, From{0xD6E98E});
    const auto guidText = frame.Local<Ptr<u8>>();
    const Ptr<u32> guid = sink->*LogSink::Guid;
    const Ptr<u16> text = sink->*LogSink::GuidText;
    CallImport(cpu, From{0xD6E9F7}, CreateGuid, Ptr<void>(), guid);
    // A result other than 0 means failure. The sink then has an empty GUID text, and there is no
    // converted text to free.
    if (CallImport<u32>(cpu, From{0xD6EA08}, GuidToText, Ptr<void>(), guid, guidText)) {
        cpu.Put(text, 0);
    } else {
        const Ptr<u8> bytes = cpu.Get(guidText);
        u32 length = 0;
        while (cpu.Get(bytes + length)) ++length;
        // The length leaves out the terminating zero, so the conversion does not write one and the
        // next statement has to. A GUID's text has 36 characters; with the zero it takes 37 of the
        // 40 places.
        const auto units = CallAddress<u32>(cpu, From{0xD6EA56}, cpu.Get(ConversionRoutine), Ptr<void>(),
                                            u32{0}, u32{0}, bytes, length, text, u32{40});
        cpu.Put(text + units, 0);
        CallImport(cpu, From{0xD6EA6F}, FreeGuidText, Ptr<void>(), guidText);
    }
    frame.Leave();

    // WriteLog increments the number before passing it on, so the first entry has number 1.
    cpu.Put(sink->*LogSink::Sequence, 0);
    CallImport(cpu, From{0xD6EA86}, InitializeLock, Ptr<void>(), sink->*LogSink::Lock);
    ReleaseReference(cpu, From{0xD6EA9A}, target);
    return sink;
}
ROUTINE(00D6E98E, Thiscall, SetUpLogSink)

Ptr<LogSink> ConstructLogSink(Cpu& cpu, Ptr<LogSink> sink) {
    SetUpLogSink(cpu, sink, Handle());
    // This replaces the vtable that SetUpLogSink stored, so WriteEntry is looked up in the table
    // of the derived class from here on.
    cpu.Put(sink->*RefCounted::VtablePointer, 0x10E40FC);
    ConstructString(cpu, sink->*LogSink::Prefix, DefaultStringManager);
    // 0x3000 is 12288, the full capacity of Name in characters.
    CallImport(cpu, From{0xD6FE42}, CopyTextSafely, Ptr<void>(), sink->*LogSink::Name, u32{0x3000},
               DefaultName);
    return sink;
}
ROUTINE(00D6FDC6, Thiscall, ConstructLogSink)

void WriteLog(Cpu& cpu, Ptr<LogSink> sink, Ptr<u16> source, u32 flags, Ptr<u16> message) {
    StackFrame frame(cpu, From{0xD6EAEC});
    // Four words are 16 bytes, the size of the SYSTEMTIME structure that GetLocalTime fills.
    const auto time = frame.Local<u32>(4);
    const Ptr<u32> sequence = sink->*LogSink::Sequence;
    CallImport(cpu, From{0xD6EAFF}, GetLocalTime, Ptr<void>(), time);
    cpu.Put(sequence, cpu.Get(sequence) + 1);
    CallImport(cpu, From{0xD6EB19}, EnterLock, Ptr<void>(), sink->*LogSink::Lock);
    // The lock is held during the virtual call, so WriteEntry handles one entry of this sink at a
    // time.
    CallSlot(cpu, From{0xD6EB3B}, sink, LogSink::WriteEntry, cpu.Get(sequence), time, source, flags, message,
             u32{0}, u32{0});
    CallImport(cpu, From{0xD6EB48}, LeaveLock, Ptr<void>(), sink->*LogSink::Lock);
    frame.Leave();
}
ROUTINE(00D6EAEC, Thiscall, WriteLog)

Ptr<WideString> FullNameOf(Cpu& cpu, Ptr<LogSink> sink, Ptr<WideString> out) {
    StackFrame frame(cpu, From{0xD6FF97});
    const auto name = frame.Local<WideString>();
    const auto joined = frame.Local<WideString>();
    ConstructString(cpu, name, DefaultStringManager);
    CallImport(cpu, From{0xD6FFBA}, EnterLock, Ptr<void>(), sink->*LogSink::Lock);
    // Prefix and Name are read together under the lock. The result is kept in a local string, so
    // that `out` can be constructed after the lock is left.
    AssignString(cpu, name, JoinText(cpu, joined, sink->*LogSink::Prefix, sink->*LogSink::Name));
    ReleaseString(cpu, From{0xD6FFF7}, cpu.Get(joined).Text);
    CallImport(cpu, From{0xD70004}, LeaveLock, Ptr<void>(), sink->*LogSink::Lock);
    CopyString(cpu, out, cpu.Get(name).Text);
    ReleaseString(cpu, From{0xD70035}, cpu.Get(name).Text);
    frame.Leave();
    return out;
}
ROUTINE(00D6FF97, Thiscall, FullNameOf)

}  // namespace Velmora::Exact::X86
