// Loads a table of named objects from a description and its data streams.
#include <gtest/gtest.h>

#include <vector>

#include "physics/translated/lib/ObjectReader.h"
#include "physics/translated/lib/PropertyNode.h"
#include "tests/support/PcLibraries.h"

namespace Velmora::Exact::X86 {
namespace {

constexpr u32 Load = 0xE8091C, Find = 0xE80F35, FindSection = 0xD64AD8, ClassRegistry = 0x1187148;

struct NamedObjectTableTest : testing::Test {
    // Holds only if each emulated call removed the arguments it was given.
    ~NamedObjectTableTest() override { EXPECT_EQ(Machine.esp, StackTop); }

    // Find writes its result through the first argument, so a word is allocated for it. The handle
    // is null if the table has no object under that hash.
    Handle FindByName(const char16_t* name) {
        const u32 out = Machine.Alloc(4);
        Machine.Invoke(Find, Table, {out, NameHash(Machine, Libraries.String(name))});
        return Machine.Get(Ptr<Handle>(out));
    }

    Cpu Machine;
    PcLibraries Libraries{Machine};
    const u32 StackTop = Machine.esp;
    const u32 Table = Machine.Alloc(8);
};

TEST_F(NamedObjectTableTest, LoadsTheNamedEntriesThatHaveData) {
    // These texts must be at their fixed addresses before Load runs, because the program's code
    // refers to them there.
    Libraries.Literal(0x10912C0, u"entry");
    Libraries.Literal(0x107EC90, u"name");
    const auto entry = [this](const char16_t* kind, const char16_t* name) {
        return Libraries.Node(kind, {{u"name", name}});
    };
    const Ptr<PropertyNode> section(Machine.Alloc(64));
    Machine.Put(section->*PropertyNode::Children,
                Libraries.Vector<Ptr<PropertyNode>>({entry(u"entry", u"wheel"), entry(u"comment", u"door"),
                                                     entry(u"entry", u"lamp"), entry(u"entry", u"")}));
    Libraries.Serve(FindSection, [&](Cpu& cpu) {
        cpu.W32(cpu.Arg(0), section.Address);
        cpu.Ret(0);
    });

    // A class whose objects read a number and another object from the stream, registered with the PC program
    // under its id.
    constexpr u32 classId = 0xCAFE, number = 8, other = 12;
    // Slot 1 fills an object that the factory has already made. It takes the number directly from
    // the stream, but the reference through ReadObject, which handles the tags and keys.
    const auto objects =
        Libraries.AddVtable({{1, [&](Cpu& cpu) {
                                  const u32 object = cpu.ecx;
                                  const Ptr<ObjectReader> reader(cpu.Arg(0));
                                  CallSlot(cpu, From{0}, Machine.Get(reader->*ObjectReader::Stream),
                                           ObjectReader::Read, object + number, u32{4});
                                  ReadObject(cpu, reader, Ptr<u32>(object + other));
                                  cpu.Ret(4);
                              }}});
    const auto factories = Libraries.Map(7);
    const Ptr<u32> id(Machine.Alloc(4));
    Machine.Put(id, classId);
    // The factory sets only the vtable. The fields stay unset until slot 1 reads them.
    Machine.Put(FindOrInsertInTable(Machine, factories, id), Libraries.Add([&](Cpu& cpu) {
        cpu.eax = cpu.Alloc(16);
        cpu.W32(cpu.eax, objects);
        cpu.Ret(0);
    }));
    Machine.W32(ClassRegistry + 8, factories.Address);

    // The lamp and the entry without a name have data. Each stream contains the tag of a new object, its
    // class, its key and its number. Then follow the tag of a known object and the same key.
    std::vector<u8> bytes = {0xAA, 0x47, 0xFE, 0xCA, 0, 0, 5, 0, 42, 0, 0, 0, 0xBB, 0x47, 5, 0,
                             0xAA, 0x47, 0xFE, 0xCA, 0, 0, 5, 0, 43, 0, 0, 0, 0xBB, 0x47, 5, 0};
    std::string calls;
    // Opening a stream does not rewind this. The lamp reads bytes 0 to 15 and the nameless entry
    // goes on with 16 to 31, so the order of the elements matters.
    u32 offset = 0;
    const u32 data = Machine.Alloc(16);
    const u32 description = Machine.Alloc(16);
    Machine.W32(data + 8, Libraries.AddVtable({{ObjectReader::Open,
                                                [&](Cpu& cpu) {
                                                    calls += "open ";
                                                    cpu.Ret(0);
                                                }},
                                               {ObjectReader::Close,
                                                [&](Cpu& cpu) {
                                                    calls += "close ";
                                                    cpu.Ret(0);
                                                }},
                                               {ObjectReader::Read, [&](Cpu& cpu) {
                                                    cpu.Map(cpu.Arg(0),
                                                            std::span(bytes).subspan(offset, cpu.Arg(1)));
                                                    offset += cpu.Arg(1);
                                                    cpu.Ret(8);
                                                }}}));
    Machine.W32(description, Libraries.AddVtable({{16, [&](Cpu& cpu) {
                                                       const std::string name =
                                                           Libraries.Text(Ptr<u16>(cpu.Arg(1)));
                                                       // A null stream means that the entry has no data.
                                                       cpu.W32(cpu.Arg(0), name != "wheel" ? data : 0);
                                                       cpu.Ret(16);
                                                   }}}));
    Machine.Invoke(Load, Table, {description});

    // The wheel counts although it has no data, but the comment element does not.
    EXPECT_EQ(Machine.R32(Table), 3u);
    const u32 entries = Machine.R32(Table + 4);
    EXPECT_EQ(Machine.R32(entries - 4), 3u);  // the length of the array
    // Only two pairs, since nothing is opened for the wheel.
    EXPECT_EQ(calls, "open close open close ");
    const Handle lamp = FindByName(u"lamp");
    ASSERT_TRUE(lamp);
    EXPECT_EQ(Machine.R32(lamp.Address + number), 42u);
    // The second tag repeats key 5, so the lamp refers to itself. This works only if an object is
    // known under its key before its fields are read.
    EXPECT_EQ(Machine.R32(lamp.Address + other), lamp.Address);
    const Handle nameless = FindByName(u"entry");  // has the name of its element
    ASSERT_TRUE(nameless);
    EXPECT_EQ(Machine.R32(nameless.Address + number), 43u);
    EXPECT_FALSE(FindByName(u"wheel"));
    EXPECT_FALSE(FindByName(u"door"));

    // The class id changes from 0xCAFE to 0xCA00, for which no factory is registered.
    bytes[2] = 0;  // There is no such class.
    // The first load left this at 32, the end of the bytes.
    offset = 0;
    EXPECT_THROW(Machine.Invoke(Load, Table, {description}), PcException);
    // The exception skips the returns that would restore the stack pointer, which the destructor
    // checks.
    Machine.esp = StackTop;
}

}  // namespace
}  // namespace Velmora::Exact::X86
