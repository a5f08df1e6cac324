#include "physics/translated/lib/ObjectReader.h"

#include "physics/translated/lib/HashTables.h"
#include "physics/translated/lib/NewAndDelete.h"

namespace Velmora::Exact::X86 {

namespace {

// The tag of each object in a stream with keys. After KnownObject comes only the key of an object that was
// read earlier.
enum Tag : u16 { NewObject = 0x47AA, KnownObject = 0x47BB };
enum ObjectSlot : u32 { Load = 1 };

// Maps the ids of the PC program's classes to the routines that create their objects.
struct ClassRegistry {
    static constexpr Field<ClassRegistry, Ptr<HashTable>> Factories{8};
};
constexpr Ptr<ClassRegistry> TheClasses{0x1187148};

// Raises the PC program's exception for a damaged stream. If a handler lets the program continue, the caller
// must return without reading on.
void RaiseStreamFailure(Cpu& cpu, From from) {
    constexpr u32 raiseException = 0x10621C0, code = 0xE0001101;
    CallImport(cpu, from, raiseException, Ptr<void>(), code, u32{0}, u32{0}, u32{0});
}

template <class T> T ReadValue(Cpu& cpu, From from, Ptr<ObjectReader> reader) {
    StackFrame frame(cpu, from);
    const auto buffer = frame.Local<T>();
    CallSlot(cpu, from, cpu.Get(reader->*ObjectReader::Stream), ObjectReader::Read, buffer, u32{sizeof(T)});
    const T value = cpu.Get(buffer);
    frame.Leave();
    return value;
}

// Returns where the reader stores the address of the object with this key. The address is 0 if the object has
// not been read yet.
template <class Key> Ptr<u32> ObjectOf(Cpu& cpu, From from, Ptr<ObjectReader> reader, Key key) {
    StackFrame frame(cpu, from);
    const auto keyAddress = frame.Local<Key>();
    cpu.Put(keyAddress, key);
    const auto tree = cpu.Get((reader->*ObjectReader::Trees) + (sizeof(Key) == 4 ? 2 : 0));
    const auto value = FindOrInsertInTree(cpu, tree, keyAddress);
    frame.Leave();
    return value;
}

}  // namespace

// Creates an object of a class. Returns 0 if the class is unknown.
static u32 CreateObject(Cpu& cpu, Ptr<ClassRegistry> classes, u32 classId) {
    const auto node = FindInTable(cpu, cpu.Get(classes->*ClassRegistry::Factories), classId);
    if (!node) return 0;
    return CallAddress<u32>(cpu, From{0xD5D4B0}, cpu.Get(node->*ChainNode::Value), Ptr<void>());
}
ROUTINE(00D5D4B0, Thiscall, CreateObject)

template <class Key> static void ReadKeyedObject(Cpu& cpu, Ptr<ObjectReader> reader, Ptr<u32> out) {
    constexpr From from{sizeof(Key) == 2 ? 0x40BADDu : 0x40BBBAu};
    switch (ReadValue<u16>(cpu, from, reader)) {
        case NewObject: {
            const u32 classId = ReadValue<u32>(cpu, from, reader);
            const Key key = ReadValue<Key>(cpu, from, reader);
            const u32 object = CreateObject(cpu, TheClasses, classId);
            cpu.Put(out, object);
            if (!object) return RaiseStreamFailure(cpu, from);
            cpu.Put(ObjectOf(cpu, from, reader, key), object);
            CallSlot(cpu, from, Ptr<void>(object), Load, reader);
            return;
        }
        case KnownObject:
            cpu.Put(out, cpu.Get(ObjectOf(cpu, from, reader, ReadValue<Key>(cpu, from, reader))));
            return;
        default: RaiseStreamFailure(cpu, from);
    }
}
ROUTINE(0040BADD, Cdecl, ReadKeyedObject<u16>)
ROUTINE(0040BBBA, Cdecl, ReadKeyedObject<u32>)

// Reads an object without a key.
static Ptr<ObjectReader> ReadPlainObject(Cpu& cpu, Ptr<ObjectReader> reader, Ptr<u32> out) {
    constexpr From from{0x40BC99};
    const u32 object = CreateObject(cpu, TheClasses, ReadValue<u32>(cpu, from, reader));
    cpu.Put(out, object);
    if (object)
        CallSlot(cpu, from, Ptr<void>(object), Load, reader);
    else
        RaiseStreamFailure(cpu, from);
    return reader;
}
ROUTINE(0040BC99, Cdecl, ReadPlainObject)

void ReadObject(Cpu& cpu, Ptr<ObjectReader> reader, Ptr<u32> out) {
    const auto trees = reader->*ObjectReader::Trees;
    if (cpu.Get(trees))
        ReadKeyedObject<u16>(cpu, reader, out);
    else if (cpu.Get(trees + 2))
        ReadKeyedObject<u32>(cpu, reader, out);
    else
        cpu.eax = ReadPlainObject(cpu, reader, out).Address;
}
ROUTINE(0040BA87, Cdecl, ReadObject)

// Continues an Adler-32 checksum from a start value.
static u32 Checksum(Cpu& cpu, u32 start, u32 buffer, u32 length) {
    constexpr u32 base = 65521;
    if (!buffer && length != 1) return 1;
    u32 a = start & 0xFFFF, b = start >> 16;
    for (u32 i = 0; i < length; ++i) {
        a = (a + cpu.R8(buffer + i)) % base;
        b = (b + a) % base;
    }
    return b << 16 | a;
}
ROUTINE(00D46800, Cdecl, Checksum)

u32 NameHash(Cpu& cpu, Ptr<WideString> name) {
    const auto length = static_cast<u32>(cpu.Get(HeaderOf(cpu, name)->*StringHeader::Length));
    if (length == 0) return 0;
    const u32 sum = Checksum(cpu, 0, cpu.Get(name).Text.Address, 2 * length);
    return sum ? sum : 1;
}
ROUTINE(0052B56A, Thiscall, NameHash)

Ptr<ObjectReader> ConstructReader(Cpu& cpu, Ptr<ObjectReader> reader, u8 makesTrees, u8 hasLongKeys) {
    const auto trees = reader->*ObjectReader::Trees;
    for (u32 i = 0; i < 4; ++i) {
        Ptr<Tree> tree;
        if (makesTrees && (i >= 2) == (hasLongKeys != 0)) {
            tree = New<Tree>(cpu, From{0x4183D2});
            if (tree) ConstructTree(cpu, tree);
        }
        cpu.Put(trees + i, tree);
    }
    return reader;
}
ROUTINE(004183D2, Thiscall, ConstructReader)

static void DeleteTrees(Cpu& cpu, Ptr<ObjectReader> reader) {
    const auto trees = reader->*ObjectReader::Trees;
    const u32 first = cpu.Get(trees + 2) ? 2 : 0;
    if (!cpu.Get(trees + first)) return;
    for (u32 i = first; i < first + 2; ++i) {
        const auto tree = cpu.Get(trees + i);
        if (!tree) continue;
        ClearTree(cpu, tree);
        Delete(cpu, From{0x418526}, tree);
    }
}
ROUTINE(00418526, Thiscall, DeleteTrees)

void DestroyReader(Cpu& cpu, Ptr<ObjectReader> reader) {
    CallSlot(cpu, From{0x418504}, cpu.Get(reader->*ObjectReader::Stream), ObjectReader::Close);
    DeleteTrees(cpu, reader);
}
ROUTINE(00418504, Thiscall, DestroyReader)

}  // namespace Velmora::Exact::X86
