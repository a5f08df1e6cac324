// A table of objects with names. Loading it reads the names from a description and the objects from their
// data; an object is found by the hash of its name.
#include "physics/translated/lib/NewAndDelete.h"
#include "physics/translated/lib/ObjectReader.h"
#include "physics/translated/lib/PropertyValues.h"

namespace Velmora::Exact::X86 {

namespace {

struct NamedObjectEntry {
    static constexpr u32 Size = 12;

    static constexpr Field<NamedObjectEntry, WideString> Name{0};
    static constexpr Field<NamedObjectEntry, u32> Hash{4};
    static constexpr Field<NamedObjectEntry, Handle> Object{8};
};

struct NamedObjectTable {
    static constexpr Field<NamedObjectTable, u32> Count{0};
    static constexpr Field<NamedObjectTable, Ptr<NamedObjectEntry>> Entries{4};
};

constexpr Ptr<u8> IsReady{0x14B4A6D};
// ElementName is the name of the description's section, and also of each element in it that describes an
// object. The property NameProperty of such an element contains the name of the object.
constexpr Ptr<u16> ElementName{0x10912C0}, NameProperty{0x107EC90};
constexpr From Loading{0xE8091C};

Ptr<NamedObjectEntry> EntryAt(Cpu& cpu, Ptr<NamedObjectTable> table, u32 i) {
    return Ptr<NamedObjectEntry>(cpu.Get(table->*NamedObjectTable::Entries).Address +
                                 NamedObjectEntry::Size * i);
}

}  // namespace

static ByteInAl StartTable(Cpu& cpu, Ptr<NamedObjectTable> table) {
    cpu.Put(table->*NamedObjectTable::Count, 0);
    cpu.Put(table->*NamedObjectTable::Entries, {});
    cpu.Put(IsReady, 1);
    return {1};
}
ROUTINE(00E808ED, Thiscall, StartTable)

static void StopTable(Cpu& cpu, Ptr<NamedObjectTable>) { cpu.Put(IsReady, 0); }
ROUTINE(00E8090C, Thiscall, StopTable)

static Ptr<NamedObjectEntry> ConstructNamedEntry(Cpu& cpu, Ptr<NamedObjectEntry> entry) {
    ConstructString(cpu, entry->*NamedObjectEntry::Name, DefaultStringManager);
    cpu.Put(entry->*NamedObjectEntry::Object, Handle());
    return entry;
}
ROUTINE(00E80FDA, Thiscall, ConstructNamedEntry)

// Stores the object whose name has this hash, with a reference added, or null.
static Ptr<Handle> FindNamedObject(Cpu& cpu, Ptr<NamedObjectTable> table, Ptr<Handle> out, u32 hash) {
    Handle object;
    for (u32 i = 0; i < cpu.Get(table->*NamedObjectTable::Count); ++i) {
        const auto entry = EntryAt(cpu, table, i);
        if (cpu.Get(entry->*NamedObjectEntry::Hash) != hash) continue;
        object = cpu.Get(entry->*NamedObjectEntry::Object);
        break;
    }
    cpu.Put(out, object);
    AddReference(cpu, object);
    return out;
}
ROUTINE(00E80F35, Thiscall, FindNamedObject)

namespace {

// Returns the section of the description that lists the objects, with a reference added, or null.
Ptr<PropertyNode> FindSection(Cpu& cpu, Handle description) {
    constexpr u32 findSection = 0xD64AD8;
    return WithLiteral(cpu, Loading, ElementName, [&](Ptr<WideString> name) {
        StackFrame frame(cpu, Loading);
        const auto section = frame.Local<Ptr<PropertyNode>>();
        cpu.Put(section, {});
        AddReference(cpu, description);
        CallAddress(cpu, Loading, findSection, Ptr<void>(), section, description, name);
        const auto found = cpu.Get(section);
        frame.Leave();
        return found;
    });
}

// Calls f for each child of the section that describes an object.
template <class F> void ForEachElement(Cpu& cpu, Ptr<PropertyNode> section, F f) {
    const auto children = ChildrenOf(cpu, section);
    for (auto child = cpu.Get(children).Begin; child != cpu.Get(children).End; ++child)
        if (CompareText(cpu, cpu.Get(child)->*PropertyNode::Name, ElementName) == 0) f(cpu.Get(child));
}

void AllocateEntries(Cpu& cpu, Ptr<NamedObjectTable> table, u32 count) {
    const u64 size = u64{count} * NamedObjectEntry::Size + 4;
    const u32 block = NewArray(cpu, Loading, static_cast<u32>(std::min<u64>(size, 0xFFFFFFFF))).Address;
    cpu.Put(table->*NamedObjectTable::Entries, Ptr<NamedObjectEntry>(block ? block + 4 : 0));
    if (!block) return;
    cpu.W32(block, count);
    for (u32 i = 0; i < count; ++i) ConstructNamedEntry(cpu, EntryAt(cpu, table, i));
}

// Sets the name of an entry and the hash of that name. An object without a name gets the name of its element.
void NameEntry(Cpu& cpu, Ptr<NamedObjectEntry> entry, Ptr<PropertyNode> element) {
    const auto name = entry->*NamedObjectEntry::Name;
    WithLiteral(cpu, Loading, NameProperty, [&](Ptr<WideString> property) {
        StackFrame frame(cpu, Loading);
        const auto value = frame.Local<WideString>();
        AssignString(cpu, name, PropertyText(cpu, element, value, property));
        ReleaseString(cpu, Loading, cpu.Get(value).Text);
        frame.Leave();
        return 0;
    });
    if (cpu.Get(HeaderOf(cpu, name)->*StringHeader::Length) == 0)
        AssignText(cpu, name, ElementName, LengthOfText(cpu, ElementName));
    cpu.Put(entry->*NamedObjectEntry::Hash, NameHash(cpu, name));
}

// Asks the description for the data of an object. Returns it with a reference added, or null if there is
// none.
Handle FindData(Cpu& cpu, Handle description, Ptr<WideString> name) {
    constexpr u32 kindOfData = 0x6D30, findSlot = 16;
    StackFrame frame(cpu, Loading);
    const auto key = frame.Local<StringAndValue>();
    const auto data = frame.Local<Handle>();
    cpu.Put(data, Handle());
    const auto copy = ShareHeader(cpu, HeaderOf(cpu, name));
    ConstructStringAndValue(cpu, key, StringHeader::TextOf(copy), kindOfData);
    CallSlot(cpu, Loading, description, findSlot, data, cpu.Get(key), u32{1});
    ReleaseString(cpu, Loading, cpu.Get(key).Text.Text);
    const Handle found = cpu.Get(data);
    frame.Leave();
    return found;
}

// Reads the object of an entry from its data.
void ReadEntry(Cpu& cpu, Ptr<NamedObjectEntry> entry, Handle data) {
    constexpr u32 streamPart = 8;
    const Ptr<void> stream(data.Address + streamPart);
    CallSlot(cpu, Loading, stream, ObjectReader::Open);
    StackFrame frame(cpu, Loading);
    const Ptr<ObjectReader> reader(frame.Local<u32>(ObjectReader::Size / 4).Address);
    const auto object = frame.Local<u32>();
    ConstructReader(cpu, reader, 1, 0);
    cpu.Put(reader->*ObjectReader::Stream, stream);
    ReadObject(cpu, reader, object);
    SetHandle(cpu, entry->*NamedObjectEntry::Object, Handle(cpu.Get(object)));
    DestroyReader(cpu, reader);
    frame.Leave();
}

void LoadSection(Cpu& cpu, Ptr<NamedObjectTable> table, Handle description, Ptr<PropertyNode> section) {
    u32 count = 0, i = 0;
    ForEachElement(cpu, section, [&](Ptr<PropertyNode>) { ++count; });
    cpu.Put(table->*NamedObjectTable::Count, count);
    if (count == 0) return;
    AllocateEntries(cpu, table, count);
    ForEachElement(cpu, section,
                   [&](Ptr<PropertyNode> element) { NameEntry(cpu, EntryAt(cpu, table, i++), element); });
    for (i = 0; i < cpu.Get(table->*NamedObjectTable::Count); ++i) {
        const auto entry = EntryAt(cpu, table, i);
        const Handle data = FindData(cpu, description, entry->*NamedObjectEntry::Name);
        if (data) ReadEntry(cpu, entry, data);
        ReleaseReference(cpu, Loading, data);
    }
}

}  // namespace

// Replaces the contents of the table if the description has a section that lists objects. The old entries are
// not released. Releases the caller's reference to the description.
static void LoadTable(Cpu& cpu, Ptr<NamedObjectTable> table, Handle description) {
    if (const auto section = FindSection(cpu, description)) {
        LoadSection(cpu, table, description, section);
        ReleaseReference(cpu, Loading, section);
    }
    ReleaseReference(cpu, Loading, description);
}
ROUTINE(00E8091C, Thiscall, LoadTable)

}  // namespace Velmora::Exact::X86
