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
        Libraries.SetClass(RequestVtable, 0x116E5C0);
        Libraries.Serve(StartLoading, [this, respond](Cpu& cpu) {
            const u32 texture = cpu.Arg(0);
            Started += static_cast<char>(cpu.R32(texture + 112));
            if (Refuses) cpu.W8(cpu.Arg(3), WantsPause);
            respond(cpu, !Refuses, 16);
        });
        Machine.W32(Machine.Get(Machine.Get(Manager->*ObjectManager::Log)->*RefCounted::VtablePointer) + 4,
                    Libraries.Add([this, respond](Cpu& cpu) {
                        Log += Libraries.Text(Ptr<u16>(cpu.Arg(4))) + "\n";
                        respond(cpu, 0, 28);
                    }));
    }

    ~ObjectManagerTest() override { EXPECT_EQ(Machine.esp, StackTop); }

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
        Machine.Put(texture->*TextureResource::Name,
                    Machine.Get(Libraries.String(std::u16string(1, static_cast<char16_t>(name)))));
        for (u32 i = 0; i < MessageRing::LineCount; ++i)
            ConstructString(Machine, ((texture->*TextureResource::Messages)->*MessageRing::Lines) + i,
                            DefaultStringManager);
        Machine.Invoke(Add, Manager.Address, {request.Address});
        LastTexture = texture;
        LastRequest = request;
    }
    // Returns the messages of the texture that was requested last.
    std::string Messages() {
        const auto ring = LastTexture->*TextureResource::Messages;
        std::string messages;
        for (i32 i = 0; i < Machine.Get(ring->*MessageRing::Next); ++i)
            messages +=
                Libraries.Text(Machine.Get((ring->*MessageRing::Lines) + static_cast<u32>(i)).Text) + "; ";
        return messages;
    }
    // Updates the manager once, and returns the names of the textures whose loading has started.
    std::string UpdateAt(u32 now) {
        Machine.Invoke(Update, Manager.Address, {now});
        return std::exchange(Started, "");
    }

    Cpu Machine;
    PcLibraries Libraries{Machine};
    const u32 StackTop = Machine.esp;
    const Ptr<ObjectManager> Manager{Machine.Alloc(96)};
    u32 RequestVtable = 0, SourceVtable = 0, StreamVtable = 0;
    std::string Started, Log;
    bool Refuses = false, WantsPause = false;
    Ptr<TextureResource> LastTexture;
    Ptr<TextureRequest> LastRequest;
};

TEST_F(ObjectManagerTest, StartsTexturesByPriorityWithinTheBudget) {
    EXPECT_EQ(UpdateAt(1000), "");
    EXPECT_EQ(Machine.Get(Manager->*ObjectManager::Budget), 0x100000u);
    Request('c', 0x80000, 30);
    Request('a', 0x100000, 10);
    // As large as the largest budget, so it starts without waiting, and uses up the whole budget.
    Request('b', 0x500000, 20);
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
}

TEST_F(ObjectManagerTest, ReportsWhatHappensToEachTexture) {
    // The texts of the PC program are in its memory image. These stand for them.
    for (const auto& [address, text] : std::initializer_list<std::pair<u32, const char16_t*>>{
             {0x107C138, u":"},
             {0x10E89A4, u"added"},
             {0x10E898C, u"%u: add %s"},
             {0x10E8820, u"found"},
             {0x10E8804, u"%s is found"},
             {0x10E893C, u"finished"},
             {0x10E8920, u"finished"},
             {0x10E890C, u"waits"},
             {0x10E88F0, u"%s waits"},
             {0x10E88E0, u"started"},
             {0x10E88C0, u"%s starts, %u"},
             {0x10E88B0, u"pause"},
             {0x10E8898, u"%s pauses"},
             {0x10E8888, u"refused"},
             {0x10E8870, u"%s refused"},
             {0x10E8858, u"retired"},
             {0x10E883C, u"retire"},
             {0x10E895C, u"%u: start %u"},
         })
        Libraries.Literal(address, text);
    Libraries.Now = 5;
    auto finish = [&] { Machine.W32(LastRequest.Address + 48, 1); };

    Request('a', 0x300000, 1);
    Request('b', 0x200000, 2);  // uses up the budget
    const u32 link = Machine.Alloc(8);
    Machine.W32(link + 4, 1);
    Machine.Put(LastRequest->*TextureRequest::Link, Ptr<void>(link));
    UpdateAt(1000);
    EXPECT_EQ(Messages(), "5:added; 5:started; 5:retired; ");
    EXPECT_EQ(Machine.Get((LastTexture->*TextureResource::Stream)->*StreamState::State),
              StreamState::Loading);
    EXPECT_FALSE(Machine.Get(LastRequest->*TextureRequest::Texture));
    EXPECT_FALSE(Machine.Get(LastRequest->*TextureRequest::Link));
    EXPECT_EQ(Machine.R32(link + 4), 0u);

    Request('c', 0x4FFFFF, 1);
    UpdateAt(1031);
    finish();
    UpdateAt(1062);
    EXPECT_EQ(Messages(), "5:added; 5:waits; 5:finished; 5:retired; ");

    Request('d', 100, 1);
    finish();
    UpdateAt(1301);  // looks for finished requests before it starts others
    EXPECT_EQ(Messages(), "5:added; 5:found; 5:retired; ");

    Refuses = true;
    Request('e', 100, 1);
    UpdateAt(1332);
    EXPECT_EQ(Messages(), "5:added; 5:refused; ");
    EXPECT_EQ(Machine.Get((LastTexture->*TextureResource::Stream)->*StreamState::State),
              StreamState::Refused);

    WantsPause = true;
    Request('f', 100, 1);
    UpdateAt(1363);
    EXPECT_EQ(Messages(), "5:added; 5:pause; ");

    EXPECT_EQ(Log,
              "5: add a\n5: add b\nretire\n5: start 2\na starts, 2097152\nb starts, 0\n"
              "5: add c\n5: start 1\nc waits\n5: start 1\nfinished\n"
              "5: add d\nretire\nd is found\n"
              "5: add e\n5: start 1\ne refused\n"
              "5: add f\n5: start 1\nf pauses\n");
}

}  // namespace
}  // namespace Velmora::Exact::X86
