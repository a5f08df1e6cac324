// Reading and writing large messages of the catalogue.
#include <benchmark/benchmark.h>

#include "net/codec/PacketRegistry.h"
#include "protocol/Catalogue.h"
#include "protocol/party/party.h"

namespace Velmora::Protocol::GameServer {
namespace {

using Core::Packets::PacketRegistry;

// 760 bytes with eight members.
PcInitParty FullParty() {
    PcInitParty party;
    for (int i = 0; i < 8; ++i) {
        // The reference is used only until the next emplace_back, which may move the members.
        auto& member = party.L18.emplace_back();
        member.F8 = u"Driver0";
        member.F10 = u"Guild";
        member.L18.resize(4);
    }
    party.F14_8 = u"Night run to the coast and back again";
    return party;
}

void WriteParty(benchmark::State& state) {
    const PcInitParty party = FullParty();
    PacketWriter writer(1024);
    for (auto _ : state) {
        // Without this, the messages would pile up in the writer, and the counter below would
        // report their sum instead of the size of one message.
        writer.Clear();
        PacketRegistry::Serialize(party, writer);
        benchmark::DoNotOptimize(writer.Written().data());
    }
    state.counters["bytes"] = writer.Length();
}
BENCHMARK(WriteParty);

void ReadParty(benchmark::State& state) {
    // Must come before Deserialize, which gets nothing but the bytes and therefore depends on the
    // registry to find the class of the message.
    PacketRegistry::RegisterAssembly(CatalogueClasses());
    const ByteBuffer body = PacketRegistry::Serialize(FullParty());
    // The time includes destroying the message that was read.
    for (auto _ : state) benchmark::DoNotOptimize(PacketRegistry::Deserialize(body));
}
BENCHMARK(ReadParty);

}  // namespace
}  // namespace Velmora::Protocol::GameServer
