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

ClientCore::ClientCore() : Executor(asio::make_strand(IoThreads::Context())) {
    auto ended = std::make_shared<std::promise<void>>();
    AllEnded = ended->get_future().share();
    Running = std::shared_ptr<void>(nullptr, [ended](void*) { ended->set_value(); });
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
        if (Disposed) throw InvalidOperationException("the client is disposed of");
        Connecting = connector;
    }
    co_return std::make_shared<Connection>(co_await connector->Connect(std::move(host), port));
}

void ClientCore::Hook(const std::shared_ptr<Connection>& connection, const std::string& name) {
    auto self = shared_from_this();
    connection->PacketReceived.Add([self, name](Connection& from, const Message& message) {
        if (const auto* accept = dynamic_cast<const PcFirstAccept*>(message.get())) {
            const std::uint32_t key = PacketCipher::KeyFromFirstAccept(accept->V1, accept->V2, accept->Shift);
            from.SetReceiveKey(key);
            from.SetSendKey(key);
        }
        self->Deliver(name, message);
    });
    connection->Closed.Add([self, name](Connection& closed, const std::exception_ptr& error) {
        self->Say(name + " connection closed" + (error ? ": " + MessageOf(error) : ""));
        bool replaced = true;
        {
            std::scoped_lock lock(self->Gate);
            if (self->Game.get() == &closed) replaced = false;
            for (const auto& [agent, current] : self->Agents)
                if (current.get() == &closed) replaced = false;
        }
        if (replaced) return;
        auto notice = std::make_shared<Disconnected>();
        notice->Who = name;
        self->Deliver(name, notice);
    });
    connection->Tag = Running;
    {
        std::scoped_lock lock(Gate);
        if (Disposed) throw InvalidOperationException("the client is disposed of");
        Hooked.push_back(connection);
        if (name == "game") {
            Game = connection;
        } else if (auto known = std::ranges::find(Agents, name, &decltype(Agents)::value_type::first);
                   known != Agents.end()) {
            known->second = connection;
        } else {
            Agents.emplace_back(name, connection);
        }
    }
    connection->Start();
}

// Clock, relay, waiter, inbox, in this order: a caller that has its reply may still have to look into the
// inbox twice to see it there.
void ClientCore::Deliver(const std::string& from, const Message& message) {
    const auto* type = &message->Class();
    const bool relayed = from == "udp";
    if (type == &ClassOf<PcTimeSync_GS>) {
        ServerClockOffset =
            std::int64_t{static_cast<const PcTimeSync_GS&>(*message).F10} - Clock::Milliseconds();
        ClockSynced = true;
    }
    // Other players can send anything through the relay, so it neither moves the relay nor answers the
    // client.
    if (type == &ClassOf<MobileUdp> && !relayed) StartRelay(*message);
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
    Inbox.emplace_back(from, message);
    HasMail.store(true, std::memory_order_release);
}

void ClientCore::StartRelay(const Packet& notice) {
    const auto& slot = static_cast<const MobileUdp&>(notice);
    std::shared_ptr<UdpRelay> relay, old;
    try {
        std::scoped_lock lock(Gate);
        old.swap(CurrentRelay);
        if (Game && Game->Remote()) {
            if (slot.Port > 65535) throw ArgumentException(fmt::format("port {} is out of range", slot.Port));
            UdpSlotPort = static_cast<std::int32_t>(slot.Port);
            UdpRelay::Owner owner;
            owner.AccountId = [self = shared_from_this()] { return self->AccountId.load(); };
            owner.Say = [self = shared_from_this(), running = Running](const std::string& line) {
                self->Say(line);
            };
            owner.Deliver = [self = shared_from_this()](const Message& message) {
                self->Deliver("udp", message);
            };
            const Core::Net::Endpoint at{Game->Remote()->Address, static_cast<std::uint16_t>(slot.Port)};
            relay = std::make_shared<UdpRelay>(at, slot.Token, std::move(owner));
            CurrentRelay = relay;
        }
    } catch (const std::exception& error) {
        Say(fmt::format("udp: {}", error.what()));
    }
    if (old) old->Stop();
    if (relay) relay->Start();
}

void ClientCore::Dispose() {
    std::vector<std::shared_ptr<Connection>> connections;
    std::vector<Pending> waiters;
    std::shared_ptr<Core::Net::Connector> connecting;
    std::shared_ptr<UdpRelay> relay;
    {
        std::scoped_lock lock(Gate);
        if (Disposed) return;
        Disposed = true;
        waiters.swap(Waiters);
        connecting.swap(Connecting);
        for (const auto& [name, agent] : Agents) connections.push_back(agent);
        if (Game) connections.push_back(Game);
        connections.insert(connections.end(), Hooked.begin(), Hooked.end());
        relay = std::exchange(CurrentRelay, nullptr);
    }
    if (relay) relay->Stop();
    asio::post(Executor, [waiters = std::move(waiters), connecting] {
        for (const Pending& waiter : waiters) {
            waiter->Ended = true;
            waiter->Timer.cancel();
        }
        if (connecting) connecting->Abort();
    });
    for (const auto& connection : connections) connection->DisposeAsync();
    {
        std::scoped_lock lock(Gate);
        Agents.clear();
        Route.clear();
        Hooked.clear();
        Game = nullptr;
        relay = std::exchange(CurrentRelay, nullptr);  // a last notice may have opened another
    }
    if (relay) relay->Stop();
    Running = nullptr;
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
    if (Disposed)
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
