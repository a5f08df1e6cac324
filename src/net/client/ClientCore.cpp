#include "net/client/ClientCore.h"

#include <fmt/format.h>

#include <asio/steady_timer.hpp>

#include "base/Clock.h"
#include "base/IoThreads.h"
#include "base/Log.h"
#include "net/messages/CarStates.h"
#include "net/messages/FieldEntry.h"
#include "net/messages/Handshake.h"
#include "net/messages/Relay.h"
#include "net/transport/PacketCipher.h"
#include "net/transport/TcpStream.h"

namespace Velmora::Protocol::GameServer {

using Core::Net::PacketCipher;
using Core::Packets::ClassOf;

std::shared_ptr<ClientCore> ClientCore::Make() {
    auto core = std::make_shared<ClientCore>();
    core->Life.Start(core);
    return core;
}

ClientCore::ClientCore()
    : Executor(asio::make_strand(IoThreads::Context())),
      Waiting(Executor, [this](const std::string& line) { Say(line); }),
      Damaged([this](const std::string& line) { Say(line); }) {}

std::shared_ptr<ClientCore> ClientCore::Hold() {
    const std::scoped_lock lock(Gate);
    return Life ? Life.Hold() : shared_from_this();
}

bool ClientCore::IsDisposed() const {
    const std::scoped_lock lock(Gate);
    return !Life;
}

void ClientCore::Say(const std::string& line) const {
    std::function<void(const std::string&)> log;
    {
        const std::scoped_lock lock(LogGate);
        log = Log;
    }
    try {
        if (log) log(line);
    } catch (...) {
        Velmora::Log::Warning(fmt::format("the log of a game client failed ({}) at: {}",
                                          MessageOf(std::current_exception()), line));
    }
}

asio::awaitable<std::shared_ptr<Connection>> ClientCore::Connect(std::string host, std::int32_t port,
                                                                 std::int32_t timeoutMs) {
    const auto connector = TcpConnector::Make();
    {
        const std::scoped_lock lock(Gate);
        FailIfDisposed();
        Connecting = connector;
    }
    asio::steady_timer limit(Executor);
    if (timeoutMs > 0) {
        limit.expires_after(std::chrono::milliseconds(timeoutMs));
        limit.async_wait([connector](const asio::error_code& cancelled) {
            if (!cancelled) connector->Abort(asio::error::timed_out);
        });
    }
    co_return std::make_shared<Connection>(
        co_await Core::Net::ConnectStream(connector, std::move(host), port));
}

void ClientCore::Hook(const std::shared_ptr<Connection>& connection, Source source, const std::string& name) {
    const auto self = Hold();
    connection->PacketReceived.Add([self, name](Connection& from, const Message& message) {
        if (&message->Class() == &ClassOf<PcFirstAccept>) {
            const auto& accept = static_cast<const PcFirstAccept&>(*message);
            const std::uint32_t key = PacketCipher::KeyFromFirstAccept(accept.V1, accept.V2, accept.Shift);
            from.SetReceiveKey(key);
            from.SetSendKey(key);
        }
        self->Take(name, message, from, from.FrameLength());
    });
    connection->DecodeFailed.Add([self, name](Connection&, const std::string& why) {
        self->Damaged.Add(fmt::format("{}: a message stays raw: {}", name, why));
    });
    connection->Closed.Add([self, name](Connection& closed, const std::exception_ptr& error) {
        self->Say(name + " connection closed" + (error ? ": " + MessageOf(error) : ""));
        self->Waiting.Lose(closed);
        {
            // Where another has taken its place, nothing is lost.
            const std::scoped_lock lock(self->Gate);
            if (std::erase_if(self->Replaced,
                              [&](const auto& replaced) { return replaced.get() == &closed; }))
                return;
        }
        auto notice = std::make_shared<Disconnected>();
        notice->Who = name;
        self->Take(name, notice, closed, 0);
    });
    connection->IsOwnerBehind = [client = weak_from_this()] {
        const auto core = client.lock();
        return core && core->IsGameBehind();
    };
    connection->Tag = self;  // for as long as its loops run
    {
        const std::scoped_lock lock(Gate);
        FailIfDisposed();
        auto& place = source == Source::Game ? Game : AgentNamed(name);
        if (place && place->IsOpen()) Replaced.push_back(place);
        place = connection;
    }
    connection->Start();
}

void ClientCore::RouteTo(const std::shared_ptr<Connection>& agent,
                         const std::vector<std::uint32_t>& classIds) {
    const std::scoped_lock lock(Gate);
    FailIfDisposed();
    for (const std::uint32_t id : classIds) Route[id] = agent;
}

void ClientCore::FailIfDisposed() const {
    if (!Life) throw InvalidOperationException("the client is disposed of");
}

std::shared_ptr<Connection>& ClientCore::AgentNamed(const std::string& name) {
    for (auto& [known, connection] : Agents)
        if (known == name) return connection;
    return Agents.emplace_back(name, nullptr).second;
}

// Clock, relay, wait, inbox, in this order: a caller that has its reply may still have to look into the inbox
// twice to see it there.
void ClientCore::Take(const std::string& name, const Message& message, const Connection& from,
                      std::size_t length) {
    const auto* type = &message->Class();
    if (type == &ClassOf<PcTimeSync_GS>) {
        ServerClockOffset =
            std::int64_t{static_cast<const PcTimeSync_GS&>(*message).F10} - Clock::Milliseconds();
        ClockSynced = true;
    }
    if (type == &ClassOf<MobileUdp>) StartRelay(static_cast<const MobileUdp&>(*message));
    Waiting.Offer(message, &from);
    Keep(name, message, length);
}

// Other players can send anything by the relay, so it has no power here: it shows where they are.
void ClientCore::TakeRelayed(const Message& message, std::size_t length) {
    if (&message->Class() == &ClassOf<GopCarStatus>) Waiting.Offer(message, nullptr);
    if (!IsGameBehind()) Keep("udp", message, length);
}

void ClientCore::Keep(const std::string& name, const Message& message, std::size_t length) {
    constexpr std::size_t least = 300;  // bytes that any message takes
    Unread += least + length;
    Inbox.Push({name, message});
}

bool ClientCore::IsGameBehind() const {
    constexpr std::size_t most = 32'000'000;
    return Unread >= most && !IsDisposed();
}

void ClientCore::StartRelay(const MobileUdp& slot) {
    std::shared_ptr<UdpRelay> relay;
    try {
        const auto self = Hold();
        std::scoped_lock lock(Gate);
        StopRelay();
        if (!Life || !Game || !Game->Remote()) return;
        if (slot.Port > 65535) throw ArgumentException(fmt::format("port {} is out of range", slot.Port));
        UdpSlotPort = static_cast<std::int32_t>(slot.Port);
        relay = std::make_shared<UdpRelay>(
            Core::Net::Endpoint{Game->Remote()->Address, static_cast<std::uint16_t>(slot.Port)}, slot.Token,
            UdpRelay::Owner{.AccountId = [self] { return self->AccountId.load(); },
                            .Say = [self](const std::string& line) { self->Say(line); },
                            .Deliver = std::bind_front(&ClientCore::TakeRelayed, self)});
        CurrentRelay = relay;
    } catch (const std::exception& error) {
        return Say(fmt::format("udp: {}", error.what()));
    }
    relay->Start();
}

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

// What was queued before may still go out, such as the word that the player has left.
void ClientCore::Dispose() {
    constexpr std::chrono::milliseconds patience(200);
    std::shared_ptr<ClientCore> running;  // let go last
    std::vector<std::shared_ptr<Connection>> connections;
    {
        const std::scoped_lock lock(Gate);
        if (!Life) return;
        running = Life.Stop();
        StopRelay();
        if (Connecting) std::exchange(Connecting, nullptr)->Abort();
        connections = Replaced;
        for (const auto& [name, agent] : std::exchange(Agents, {})) connections.push_back(agent);
        if (Game) connections.push_back(std::exchange(Game, nullptr));
        Route.clear();
    }
    Waiting.End();
    const auto limit = std::make_shared<asio::steady_timer>(Executor, patience);
    limit->async_wait([limit, late = std::vector<std::weak_ptr<Connection>>(
                                  connections.begin(), connections.end())](const asio::error_code&) {
        for (const auto& connection : late)
            if (const auto open = connection.lock()) open->CloseAsync();
    });
    for (const auto& connection : connections) connection->Finish();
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

}  // namespace Velmora::Protocol::GameServer
