// The PC program's log. A sink numbers each entry, adds the time, and passes it to its own virtual function
// WriteEntry.
#pragma once

#include "physics/translated/lib/Handles.h"
#include "physics/translated/lib/Locks.h"
#include "physics/translated/lib/WideString.h"

namespace Velmora::Exact::X86 {

struct LogSink : RefCounted {
    static constexpr u32 Size = 24720;

    static constexpr Field<LogSink, Handle> Target{8};
    static constexpr Field<LogSink, u32> Guid{12};       // 16 bytes
    static constexpr Field<LogSink, u16> GuidText{28};   // 40 characters
    static constexpr Field<LogSink, u32> Sequence{108};  // number of the last entry
    static constexpr Field<LogSink, CriticalSection> Lock{112};
    static constexpr Field<LogSink, u16> Name{136};  // 12288 characters
    static constexpr Field<LogSink, WideString> Prefix{24712};

    enum Slot : u32 { WriteEntry = 1 };
};

Ptr<LogSink> ConstructLogSink(Cpu& cpu, Ptr<LogSink> sink);
void WriteLog(Cpu& cpu, Ptr<LogSink> sink, Ptr<u16> source, u32 flags, Ptr<u16> message);
// Constructs a string from the sink's prefix and name.
Ptr<WideString> FullNameOf(Cpu& cpu, Ptr<LogSink> sink, Ptr<WideString> out);

}  // namespace Velmora::Exact::X86
