// The queue of textures to load: what a budget of bytes lets through, and what a refusal does.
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
        auto answer = [](Cpu& cpu, u32 value, u32 bytes) {
            cpu.eax = value;
            cpu.Ret(bytes);
        };
        // Requests say whether they are done by their word 48, sources how large they are by their word 8.
        RequestClass = Libraries.AddVtable(
            {{ManagedObject::IsFinished, [answer](Cpu& cpu) { answer(cpu, cpu.R32(cpu.ecx + 48), 0); }}});
        SourceClass = Libraries.AddVtable(
            {{TextureRequest::ByteCount, [answer](Cpu& cpu) { answer(cpu, cpu.R32(cpu.ecx + 8), 0); }}});
        StreamClass =
            Libraries.AddVtable({{StreamState::StartLoading, [answer](Cpu& cpu) { answer(cpu, 0, 0); }}});
        // The class record by which a request is known.
        const u32 records = Machine.Alloc(128);
        Machine.W32(RequestClass - 4, records);
        Machine.W32(records + 16, records + 32);
        Machine.W32(records + 32 + 8, 1);
        Machine.W32(records + 32 + 12, records + 64);
        Machine.W32(records + 64, records + 80);
        Machine.W32(records + 80, 0x116E5C0);
        Machine.W32(records + 80 + 12, ~0u);
        Libraries.Serve(StartLoading, [this, answer](Cpu& cpu) {
            const u32 texture = cpu.Arg(0);
            Started += static_cast<char>(cpu.R32(texture + 112));
            if (Refuses) cpu.W8(cpu.Arg(3), WantsPause);
            answer(cpu, !Refuses, 16);
        });
        // The log only needs somewhere to write to.
        Machine.W32(Machine.Get(Machine.Get(Manager->*ObjectManager::Log)->*RefCounted::VtablePointer) + 4,
                    Libraries.Add([answer](Cpu& cpu) { answer(cpu, 0, 28); }));
    }

    void Request(char name, u32 bytes, u32 priority) {
        const Ptr<TextureRequest> request(Machine.Alloc(64));
        const Ptr<TextureResource> texture(Machine.Alloc(TextureResource::Size));
        const u32 source = Machine.Alloc(16);
        Machine.Put(request->*RefCounted::VtablePointer, RequestClass);
        Machine.Put(request->*ManagedObject::State, ManagedObject::TextureToLoad);
        Machine.Put(request->*ManagedObject::Priority, priority);
        Machine.Put(request->*TextureRequest::Texture, Handle(texture));
        Machine.Put(request->*TextureRequest::Source, Handle(source));
        Machine.W32(source, SourceClass);
        Machine.W32(source + 8, bytes);
        Machine.W32(texture.Address + 112, static_cast<u32>(name));
        Machine.Put((texture->*TextureResource::Stream)->*StreamState::VtablePointer, StreamClass);
        Machine.Put(texture->*TextureResource::Name, Machine.Get(Libraries.String(u"road")));
        for (u32 i = 0; i < MessageRing::LineCount; ++i)
            ConstructString(Machine, ((texture->*TextureResource::Messages)->*MessageRing::Lines) + i,
                            DefaultStringManager);
        Machine.Invoke(Add, Manager.Address, {request.Address});
        Last = texture;
    }
    std::string RunUntil(u32 now) {
        Machine.Invoke(Update, Manager.Address, {now});
        return std::exchange(Started, "");
    }

    Cpu Machine;
    PcLibraries Libraries{Machine};
    const Ptr<ObjectManager> Manager{Machine.Alloc(96)};
    u32 RequestClass = 0, SourceClass = 0, StreamClass = 0;
    std::string Started;
    bool Refuses = false, WantsPause = false;
    Ptr<TextureResource> Last;
};

TEST_F(ObjectManagerTest, StartsWhatTheBudgetAllows) {
    EXPECT_EQ(RunUntil(1000), "");
    EXPECT_EQ(Machine.Get(Manager->*ObjectManager::Budget), 0x100000u);
    Request('c', 0x80000, 30);
    Request('a', 0x100000, 10);
    Request('b', 0x600000, 20);  // more than any budget, so it doesn't wait for one, but takes all of it
    EXPECT_EQ(RunUntil(1301), "ab");
    Request('d', 0x400000, 1);
    EXPECT_EQ(RunUntil(1332), "");    // c has to wait
    EXPECT_EQ(RunUntil(1362), "");    // not yet time for another pass
    EXPECT_EQ(RunUntil(2400), "dc");  // sorted anew
}

TEST_F(ObjectManagerTest, PausesWhenItIsToldTo) {
    Refuses = WantsPause = true;
    Request('a', 100, 1);
    Request('b', 100, 2);
    EXPECT_EQ(RunUntil(1000), "a");
    EXPECT_EQ(RunUntil(1500), "");
    WantsPause = false;
    EXPECT_EQ(RunUntil(2001), "b");
    const auto lines = (Last->*TextureResource::Messages)->*MessageRing::Lines;
    EXPECT_EQ(Libraries.Text(Machine.Get(lines).Text).substr(0, 1), "0");  // the time stands in front
}

}  // namespace
}  // namespace Velmora::Exact::X86
