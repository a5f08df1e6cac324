// The queue of textures to load: how many may start within a budget of bytes, and what happens if one is
// refused.
#include "physics/translated/engine/ObjectManager.h"

#include <gtest/gtest.h>

#include "tests/support/PcLibraries.h"

namespace Velmora::Exact::X86 {
namespace {

struct ObjectManagerTest : testing::Test {
    static constexpr u32 StartLoading = 0xDC8F6E, Construct = 0xE7F598, Update = 0xE7F6FC, Add = 0xE806F6;

    ObjectManagerTest() {
        Machine.W32(ObjectManager::Vtable, 0);
        Machine.Invoke(Construct, Manager.Address);
        auto respond = [](Cpu& cpu, u32 value, u32 bytes) {
            cpu.eax = value;
            cpu.Ret(bytes);
        };
        // The tests set the results of these two: a request is finished if its word at 48 is not 0, and a
        // source has the size in its word at 8.
        RequestVtable = Libraries.AddVtable(
            {{ManagedObject::IsFinished, [respond](Cpu& cpu) { respond(cpu, cpu.R32(cpu.ecx + 48), 0); }}});
        SourceVtable = Libraries.AddVtable(
            {{TextureRequest::ByteCount, [respond](Cpu& cpu) { respond(cpu, cpu.R32(cpu.ecx + 8), 0); }}});
        StreamVtable =
            Libraries.AddVtable({{StreamState::StartLoading, [respond](Cpu& cpu) { respond(cpu, 0, 0); }}});
        // The type information (RTTI) of a request, for the PC program's dynamic_cast.
        const u32 records = Machine.Alloc(128);
        Machine.W32(RequestVtable - 4, records);
        Machine.W32(records + 16, records + 32);
        Machine.W32(records + 32 + 8, 1);
        Machine.W32(records + 32 + 12, records + 64);
        Machine.W32(records + 64, records + 80);
        Machine.W32(records + 80, 0x116E5C0);
        Machine.W32(records + 80 + 12, ~0u);
        Libraries.Serve(StartLoading, [this, respond](Cpu& cpu) {
            const u32 texture = cpu.Arg(0);
            Started += static_cast<char>(cpu.R32(texture + 112));
            if (Refuses) cpu.W8(cpu.Arg(3), WantsPause);
            respond(cpu, !Refuses, 16);
        });
        // The log accepts every entry and ignores it.
        Machine.W32(Machine.Get(Machine.Get(Manager->*ObjectManager::Log)->*RefCounted::VtablePointer) + 4,
                    Libraries.Add([respond](Cpu& cpu) { respond(cpu, 0, 28); }));
    }

    // Adds a request to load a texture. A low priority number comes first.
    void Request(char name, u32 bytes, u32 priority) {
        const Ptr<TextureRequest> request(Machine.Alloc(64));
        const Ptr<TextureResource> texture(Machine.Alloc(TextureResource::Size));
        const u32 source = Machine.Alloc(16);
        Machine.Put(request->*RefCounted::VtablePointer, RequestVtable);
        Machine.Put(request->*ManagedObject::State, ManagedObject::TextureToLoad);
        Machine.Put(request->*ManagedObject::Priority, priority);
        Machine.Put(request->*TextureRequest::Texture, Handle(texture));
        Machine.Put(request->*TextureRequest::Source, Handle(source));
        Machine.W32(source, SourceVtable);
        Machine.W32(source + 8, bytes);
        Machine.W32(texture.Address + 112, static_cast<u32>(name));
        Machine.Put((texture->*TextureResource::Stream)->*StreamState::VtablePointer, StreamVtable);
        Machine.Put(texture->*TextureResource::Name, Machine.Get(Libraries.String(u"road")));
        for (u32 i = 0; i < MessageRing::LineCount; ++i)
            ConstructString(Machine, ((texture->*TextureResource::Messages)->*MessageRing::Lines) + i,
                            DefaultStringManager);
        Machine.Invoke(Add, Manager.Address, {request.Address});
        LastTexture = texture;
    }
    // Updates the manager once, and returns the names of the textures whose loading has started.
    std::string UpdateAt(u32 now) {
        Machine.Invoke(Update, Manager.Address, {now});
        return std::exchange(Started, "");
    }

    Cpu Machine;
    PcLibraries Libraries{Machine};
    const Ptr<ObjectManager> Manager{Machine.Alloc(96)};
    u32 RequestVtable = 0, SourceVtable = 0, StreamVtable = 0;
    std::string Started;
    bool Refuses = false, WantsPause = false;
    Ptr<TextureResource> LastTexture;
};

TEST_F(ObjectManagerTest, StartsTexturesByPriorityWithinTheBudget) {
    EXPECT_EQ(UpdateAt(1000), "");
    EXPECT_EQ(Machine.Get(Manager->*ObjectManager::Budget), 0x100000u);
    Request('c', 0x80000, 30);
    Request('a', 0x100000, 10);
    // Exceeds the largest budget, so it starts without waiting, and uses up the whole budget.
    Request('b', 0x600000, 20);
    EXPECT_EQ(UpdateAt(1301), "ab");
    Request('d', 0x400000, 1);
    EXPECT_EQ(UpdateAt(1332), "");    // the budget is too small
    EXPECT_EQ(UpdateAt(1362), "");    // too soon after the last update
    EXPECT_EQ(UpdateAt(2400), "dc");  // the new request has the lowest priority number
}

TEST_F(ObjectManagerTest, PausesIfARefusalAsksForIt) {
    Refuses = WantsPause = true;
    Request('a', 100, 1);
    Request('b', 100, 2);
    EXPECT_EQ(UpdateAt(1000), "a");
    EXPECT_EQ(UpdateAt(1500), "");
    WantsPause = false;
    EXPECT_EQ(UpdateAt(2001), "b");
    const auto lines = (LastTexture->*TextureResource::Messages)->*MessageRing::Lines;
    EXPECT_EQ(Libraries.Text(Machine.Get(lines).Text).substr(0, 1), "0");  // the line starts with the time
}

}  // namespace
}  // namespace Velmora::Exact::X86
