#include "net/client/ClientCore.h"

#include <fmt/format.h>

#include <asio/post.hpp>
#include <asio/redirect_error.hpp>
#include <asio/use_awaitable.hpp>

#include "base/Clock.h"
#include "base/IoThreads.h"
#include "net/messages/CarStates.h"
#include "net/messages/FieldEntry.h"
#include "net/messages/Handshake.h"
#include "net/messages/Relay.h"
#include "net/transport/PacketCipher.h"

namespace Velmora::Protocol::GameServer {

using Core::Net::PacketCipher;
using Core::Packets::ClassOf;

std::shared_ptr<ClientCore> ClientCore::Make() {
    auto core = std::make_shared<ClientCore>();
    std::promise<void> ended;
    core->AllEnded = ended.get_future().share();
    core->Running = {core.get(),
                     [core, ended = std::move(ended)](ClientCore*) mutable { ended.set_value(); }};
    return core;
}

ClientCore::ClientCore() : Executor(asio::make_strand(IoThreads::Context())) {}

std::shared_ptr<ClientCore> ClientCore::Hold() {
    std::scoped_lock lock(Gate);
    return Running ? Running : shared_from_this();
}

bool ClientCore::IsDisposed() const {
    std::scoped_lock lock(Gate);
    return !Running;
}

void ClientCore::Say(const std::string& line) const {
    std::function<void(const std::string&)> log;
    {
        std::scoped_lock lock(LogGate);
        log = Log;
    }
    if (log) log(line);
}

asio::awaitable<std::shared_ptr<Connection>> ClientCore::Connect(std::string host, std::int32_t port) {
    auto connector = std::make_shared<Core::Net::Connector>(Executor);
    {
        std::scoped_lock lock(Gate);
        FailIfDisposed();
        Connecting = connector;
    }
    co_return std::make_shared<Connection>(co_await connector->Connect(std::move(host), port));
}

void ClientCore::Hook(const std::shared_ptr<Connection>& connection, Source source, const std::string& name) {
    const auto self = Hold();
    connection->PacketReceived.Add([self, source, name](Connection& from, const Message& message) {
        if (&message->Class() == &ClassOf<PcFirstAccept>) {
            const auto& accept = static_cast<const PcFirstAccept&>(*message);
            const std::uint32_t key = PacketCipher::KeyFromFirstAccept(accept.V1, accept.V2, accept.Shift);
            from.SetReceiveKey(key);
            from.SetSendKey(key);
        }
        self->Deliver(source, name, message);
    });
    connection->Closed.Add([self, source, name](Connection& closed, const std::exception_ptr& error) {
        self->Say(name + " connection closed" + (error ? ": " + MessageOf(error) : ""));
        {
            // Where another has taken its place, nothing is lost.
            std::scoped_lock lock(self->Gate);
            if (std::erase_if(self->Replaced,
                              [&](const auto& replaced) { return replaced.get() == &closed; }))
                return;
        }
        auto notice = std::make_shared<Disconnected>();
        notice->Who = name;
        self->Deliver(source, name, notice);
    });
    connection->Tag = self;  // for as long as its loops run
    {
        std::scoped_lock lock(Gate);
        FailIfDisposed();
        auto& place = source == Source::Game ? Game : AgentNamed(name);
        if (place && place->IsOpen()) Replaced.push_back(place);
        place = connection;
    }
    connection->Start();
}

// With the gate held.
void ClientCore::FailIfDisposed() const {
    if (!Running) throw InvalidOperationException("the client is disposed of");
}

// With the gate held.
std::shared_ptr<Connection>& ClientCore::AgentNamed(const std::string& name) {
    for (auto& [known, connection] : Agents)
        if (known == name) return connection;
    return Agents.emplace_back(name, nullptr).second;
}

// Clock, relay, waiter, inbox, in this order: a caller that has its reply may still have to look into the
// inbox twice to see it there.
void ClientCore::Deliver(Source source, const std::string& name, const Message& message) {
    const auto* type = &message->Class();
    if (type == &ClassOf<PcTimeSync_GS>) {
        ServerClockOffset =
            std::int64_t{static_cast<const PcTimeSync_GS&>(*message).F10} - Clock::Milliseconds();
        ClockSynced = true;
    }
    // Other players can send anything by the relay, so it neither moves the relay nor answers requests.
    const bool relayed = source == Source::Relay;
    if (type == &ClassOf<MobileUdp> && !relayed) StartRelay(static_cast<const MobileUdp&>(*message));
    {
        std::scoped_lock lock(Gate);
        const auto taker = std::ranges::find_if(Waiters, [&](const Pending& waiter) {
            return !(relayed && waiter->ServersOnly) && waiter->Accepts(*message);
        });
        if (taker != Waiters.end()) {
            asio::post(Executor, [waiter = *taker, message] {
                waiter->Result = message;
                waiter->Ended = true;
                waiter->Timer.cancel();
            });
            Waiters.erase(taker);
        }
    }
    std::scoped_lock lock(InboxGate);
    Inbox.emplace_back(name, message);
    HasMail.store(true, std::memory_order_release);
}

void ClientCore::StartRelay(const MobileUdp& slot) {
    std::shared_ptr<UdpRelay> relay;
    try {
        const auto self = Hold();
        std::scoped_lock lock(Gate);
        StopRelay();
        if (!Running || !Game || !Game->Remote()) return;
        if (slot.Port > 65535) throw ArgumentException(fmt::format("port {} is out of range", slot.Port));
        UdpSlotPort = static_cast<std::int32_t>(slot.Port);
        relay = std::make_shared<UdpRelay>(
            Core::Net::Endpoint{Game->Remote()->Address, static_cast<std::uint16_t>(slot.Port)}, slot.Token,
            UdpRelay::Owner{
                .AccountId = [self] { return self->AccountId.load(); },
                .Say = [self](const std::string& line) { self->Say(line); },
                .Deliver = [self](const Message& message) { self->Deliver(Source::Relay, "udp", message); }});
        CurrentRelay = relay;
    } catch (const std::exception& error) {
        return Say(fmt::format("udp: {}", error.what()));
    }
    relay->Start();
}

// With the gate held.
void ClientCore::StopRelay() {
    if (!CurrentRelay) return;
    CurrentRelay->Stop();
    StatesOfLastRelay = CurrentRelay->States();
    CurrentRelay = nullptr;
}

std::int32_t ClientCore::UdpStates() const {
    std::scoped_lock lock(Gate);
    return CurrentRelay ? CurrentRelay->States() : StatesOfLastRelay;
}

void ClientCore::Dispose() {
    std::shared_ptr<ClientCore> running;  // let go last
    std::vector<std::shared_ptr<Connection>> connections;
    {
        std::scoped_lock lock(Gate);
        if (!Running) return;
        running.swap(Running);
        StopRelay();
        asio::post(Executor, [waiters = std::exchange(Waiters, {}), connecting = std::move(Connecting)] {
            for (const Pending& waiter : waiters) {
                waiter->Ended = true;
                waiter->Timer.cancel();
            }
            if (connecting) connecting->Abort();
        });
        for (const auto& [name, agent] : Agents) connections.push_back(agent);
        if (Game) connections.push_back(Game);
        connections.insert(connections.end(), Replaced.begin(), Replaced.end());
    }
    for (const auto& connection : connections) connection->DisposeAsync();
    std::scoped_lock lock(Gate);
    Agents.clear();
    Route.clear();
    Game = nullptr;
}

std::shared_ptr<Connection> ClientCore::ConnectionFor(std::uint32_t classId) const {
    std::scoped_lock lock(Gate);
    const auto agent = Route.find(classId);
    return agent != Route.end() && agent->second->IsOpen() ? agent->second : Game;
}

std::vector<std::shared_ptr<Connection>> ClientCore::OpenAgents() const {
    std::vector<std::shared_ptr<Connection>> open;
    std::scoped_lock lock(Gate);
    for (const auto& [name, agent] : Agents)
        if (agent->IsOpen()) open.push_back(agent);
    return open;
}

std::shared_ptr<Connection> ClientCore::GameConnection() const {
    std::scoped_lock lock(Gate);
    return Game;
}

std::shared_ptr<UdpRelay> ClientCore::Relay() const {
    std::scoped_lock lock(Gate);
    return CurrentRelay;
}

void ClientCore::Send(const Message& message) {
    if (&message->Class() == &ClassOf<GopCarStatus>)
        if (const auto relay = Relay(); relay && relay->IsOn()) return relay->Send(*message);
    if (const auto connection = ConnectionFor(message->Id())) connection->Send(message);
}

ClientCore::Pending ClientCore::Register(std::string_view reply, std::function<bool(const Packet&)> accepts,
                                         std::int32_t timeoutMs, bool serversOnly) {
    auto waiter = std::make_shared<Waiter>(Executor, reply, timeoutMs);
    waiter->Accepts = std::move(accepts);
    waiter->ServersOnly = serversOnly;
    std::scoped_lock lock(Gate);
    if (!Running)
        waiter->Ended = true;
    else
        Waiters.push_back(waiter);
    return waiter;
}

bool ClientCore::Withdraw(const Pending& waiter) {
    std::scoped_lock lock(Gate);
    return std::erase(Waiters, waiter) > 0;
}

asio::awaitable<Message> ClientCore::Wait(Pending waiter) {
    asio::error_code cancelled;
    if (!waiter->Ended)
        co_await waiter->Timer.async_wait(asio::redirect_error(asio::use_awaitable, cancelled));
    if (!waiter->Ended) {
        if (Withdraw(waiter)) {
            Say(fmt::format("no {} within {} ms", waiter->Reply, waiter->TimeoutMs));
            co_return nullptr;
        }
        // Taken at the last moment: what ends it is on its way to this strand.
        co_await asio::post(Executor, asio::use_awaitable);
    }
    co_return waiter->Result;
}

}  // namespace Velmora::Protocol::GameServer
