// Measures the time that messages need between two connections on this machine, and the cost of polling an
// empty inbox.
#include "net/transport/Connection.h"

#include <benchmark/benchmark.h>

#include <asio/ip/tcp.hpp>

#include "base/IoThreads.h"
#include "net/client/GameClient.h"
#include "net/codec/PacketRegistry.h"
#include "net/messages/CarStates.h"
#include "net/messages/Messages.h"
#include "net/transport/TcpStream.h"

namespace Velmora::Core::Net {
namespace {

// The two ends of a connection. `Near` sends encrypted messages to `Far`, which counts them. With `echo`,
// `Far` sends them back instead, and `Near` counts them.
struct Pair {
    explicit Pair(bool echo) {
        Packets::PacketRegistry::RegisterAssembly(Protocol::GameServer::ConnectionMessages());
        asio::ip::tcp::acceptor acceptor(IoThreads::Context(), {asio::ip::address_v4::loopback(), 0});
        auto connecting = Connection::ConnectAsync("127.0.0.1", acceptor.local_endpoint().port());
        Far = std::make_shared<Connection>(std::make_shared<TcpStream>(acceptor.accept()));
        Near = connecting.get();
        auto count = [arrived = Arrived](Connection&, const Connection::Message&) {
            ++*arrived;
            arrived->notify_one();
        };
        if (echo) {
            Far->PacketReceived.Add(
                [](Connection& from, const Connection::Message& message) { from.Send(message); });
            Near->PacketReceived.Add(count);
        } else {
            Far->PacketReceived.Add(count);
        }
        Near->SetSendKey(1);
        Far->SetReceiveKey(1);
        Near->Start();
        Far->Start();
        State->Rest.resize(48);
    }
    ~Pair() {
        Near->DisposeAsync();
        Far->DisposeAsync();
    }

    // Sends `count` car states and waits until all of them have been counted.
    void SendAndWait(int count) {
        const int all = *Arrived + count;
        for (int i = 0; i < count; ++i) Near->Send(State);
        for (int arrived; (arrived = *Arrived) < all;) Arrived->wait(arrived);
    }

    std::shared_ptr<Connection> Near, Far;
    std::shared_ptr<Protocol::GameServer::GopCarStatus> State =
        std::make_shared<Protocol::GameServer::GopCarStatus>();
    std::shared_ptr<std::atomic<int>> Arrived = std::make_shared<std::atomic<int>>(0);
};

void CarStatesOnLoopback(benchmark::State& state) {
    constexpr int Burst = 1000;
    Pair pair(false);
    for (auto _ : state) pair.SendAndWait(Burst);
    state.SetItemsProcessed(state.iterations() * Burst);
}
BENCHMARK(CarStatesOnLoopback)->UseRealTime();

void RoundTripOnLoopback(benchmark::State& state) {
    Pair pair(true);
    for (auto _ : state) pair.SendAndWait(1);
}
BENCHMARK(RoundTripOnLoopback)->UseRealTime();

void PollEmptyInbox(benchmark::State& state) {
    using Protocol::GameServer::GameClient;
    GameClient client;
    const std::function<void(const std::string&, const GameClient::Message&)> handler =
        [](const std::string&, const GameClient::Message&) {};
    for (auto _ : state) client.Poll(handler);
}
BENCHMARK(PollEmptyInbox);

}  // namespace
}  // namespace Velmora::Core::Net
