// Measures how fast large messages are written into a reused buffer, and read into new objects.
#include <benchmark/benchmark.h>

#include "net/catalogue/Catalogue.h"
#include "net/catalogue/party/party.h"
#include "net/catalogue/quests/quests.h"
#include "net/codec/PacketRegistry.h"
#include "net/messages/Messages.h"
#include "net/messages/Npcs.h"

namespace Velmora::Protocol::GameServer {
namespace {

using Core::Packets::PacketRegistry;

// A party with eight members, 760 bytes long.
PcInitParty Party() {
    PcInitParty party;
    for (int i = 0; i < 8; ++i) {
        auto& member = party.L18.emplace_back();
        member.F8 = u"Driver0";
        member.F10 = u"Guild";
        member.L18.resize(4);
    }
    party.F14_8 = u"Night run to the coast and back again";
    return party;
}

// A message with 500 embedded messages.
PcUpdateQuestList QuestList() {
    PcUpdateQuestList quests;
    for (int i = 0; i < 500; ++i) quests.L18.emplace_back().V0 = std::make_shared<QcObjectiveUpdate>();
    return quests;
}

// A thousand NPCs, each of which offers a quest.
PcAddNpc Npcs() {
    PcAddNpc npcs;
    npcs.Npcs.resize(1000);
    for (NpcInfo& npc : npcs.Npcs) {
        npc.Name = u"Fuel station attendant";
        npc.Quests.resize(1);
    }
    return npcs;
}

void Write(benchmark::State& state, const Packet& message) {
    PacketWriter writer(1024);
    for (auto _ : state) {
        writer.Clear();
        PacketRegistry::Serialize(message, writer);
        benchmark::DoNotOptimize(writer.Written().data());
    }
    state.counters["bytes"] = writer.Length();
}
BENCHMARK_CAPTURE(Write, Party, Party());
BENCHMARK_CAPTURE(Write, QuestList, QuestList());
BENCHMARK_CAPTURE(Write, Npcs, Npcs());

void Read(benchmark::State& state, const Packet& message) {
    PacketRegistry::RegisterAssembly(CatalogueClasses());
    PacketRegistry::RegisterAssembly(ConnectionMessages());
    const ByteBuffer body = PacketRegistry::Serialize(message);
    for (auto _ : state) benchmark::DoNotOptimize(PacketRegistry::Deserialize(body));
}
BENCHMARK_CAPTURE(Read, Party, Party());
BENCHMARK_CAPTURE(Read, QuestList, QuestList());
BENCHMARK_CAPTURE(Read, Npcs, Npcs());

}  // namespace
}  // namespace Velmora::Protocol::GameServer
