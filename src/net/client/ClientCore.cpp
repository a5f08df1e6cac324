/*
 * Carries messages between the servers and the game logic. AddConnection attaches the handlers
 * before a connection starts; from then on, its messages go through Receive, which updates the
 * clock or the relay, completes waiting requests and then fills the inbox. In the other direction,
 * Send picks the relay, an agent server or the game server. Mutex guards which connections and
 * which relay are current. It is not recursive, so code that holds it must not call Hold,
 * IsDisposed or IsInboxFull. Dispose empties Life, after which new connections are refused.
 */
#include "net/client/ClientCore.h"

#include <fmt/format.h>

#include <asio/steady_timer.hpp>

#include "base/Clock.h"
#include "base/IoThreads.h"
#include "base/Log.h"
#include "net/messages/CarStates.h"
#include "net/messages/FieldEntry.h"
#include "net/messages/Handshake.h"
#include "net/messages/LoginMessages.h"
#include "net/messages/Relay.h"
#include "net/transport/PacketCipher.h"
#include "net/transport/TcpStream.h"

namespace Velmora::Protocol::GameServer {

using Core::Net::PacketCipher;
using Core::Packets::ClassOf;

// Life needs a shared_ptr to the client, and none exists while the constructor runs, so it is
// started in a second step.
std::shared_ptr<ClientCore> ClientCore::Make() {
    auto core = std::make_shared<ClientCore>();
    core->Life.Start(core);
    return core;
}

ClientCore::ClientCore()
    : Executor(asio::make_strand(IoThreads::Context())),
      ReplyWaits(Executor, [this](const std::string& line) { WriteLog(line); }),
      DecodeErrors([this](const std::string& line) { WriteLog(line); }) {}

// After disposal this still returns a plain reference, not null. AddConnection can therefore call
// it first and leave the refusal to FailIfDisposed.
std::shared_ptr<ClientCore> ClientCore::Hold() {
    const std::scoped_lock lock(Mutex);
    return Life ? Life.Hold() : shared_from_this();
}

bool ClientCore::IsDisposed() const {
    const std::scoped_lock lock(Mutex);
    return !Life;
}

// The function is copied under LogMutex and called after the unlock, so it may itself write or
// replace the log without a deadlock. If it throws, the line goes to the general log and the
// caller does not notice.
void ClientCore::WriteLog(const std::string& line) const {
    std::function<void(const std::string&)> log;
    {
        const std::scoped_lock lock(LogMutex);
        log = Log;
    }
    try {
        if (log) log(line);
    } catch (...) {
        Velmora::Log::Warning(fmt::format("the log of a game client failed ({}) at: {}",
                                          MessageOf(std::current_exception()), line));
    }
}

asio::awaitable<std::shared_ptr<Connection>> ClientCore::Connect(std::shared_ptr<TcpConnector> connector,
                                                                 std::string host, std::int32_t port,
                                                                 std::int32_t timeoutMs) {
    {
        // The check and the registration share one lock. So Dispose either finds this connector
        // and aborts it, or has already run and the check throws.
        const std::scoped_lock lock(Mutex);
        FailIfDisposed();
        std::erase_if(Connectors, [](const auto& attempt) { return attempt.expired(); });
        Connectors.push_back(connector);
    }
    // When the coroutine ends, the destructor of the timer cancels the wait and the handler does
    // nothing. If the time runs out first, Abort makes the pending connection attempt fail.
    asio::steady_timer limit(Executor, std::chrono::milliseconds(timeoutMs));
    limit.async_wait([connector](const asio::error_code& cancelled) {
        if (!cancelled) connector->Abort(asio::error::timed_out);
    });
    co_return std::make_shared<Connection>(
        co_await Core::Net::ConnectStream(connector, std::move(host), port));
}

void ClientCore::AddConnection(const std::shared_ptr<Connection>& connection, ServerKind kind,
                               const std::string& name) {
    const auto self = Hold();
    connection->PacketReceived.Add([self, name](Connection& from, const Message& message) {
        // The first accept carries the values for the key, which is used in both directions. It is
        // set before Receive passes the message on, so a reply to this message is already sent
        // with the key.
        if (&message->Class() == &ClassOf<PcFirstAccept>) {
            const auto& accept = static_cast<const PcFirstAccept&>(*message);
            const std::uint32_t key = PacketCipher::KeyFromFirstAccept(accept.V1, accept.V2, accept.Shift);
            from.SetReceiveKey(key);
            from.SetSendKey(key);
        }
        self->Receive(name, message, from, from.FrameLength());
    });
    connection->DecodeFailed.Add([self, name](Connection&, const std::string& why) {
        self->DecodeErrors.Write(fmt::format("{}: a message stays raw: {}", name, why));
    });
    connection->Closed.Add([self, name](Connection& closed, const std::exception_ptr& error) {
        self->WriteLog(name + " connection closed" + (error ? ": " + MessageOf(error) : ""));
        // Waits end even for a replaced connection, because a request may still be waiting on it.
        self->ReplyWaits.EndWaitsFor(closed);
        {
            // If a newer connection has replaced this one, the game logic has lost nothing, so it is not
            // told.
            const std::scoped_lock lock(self->Mutex);
            if (std::erase_if(self->Replaced,
                              [&](const auto& replaced) { return replaced.get() == &closed; }))
                return;
        }
        // The loss reaches the game logic as an ordinary message, behind those already in the
        // inbox.
        auto notice = std::make_shared<Disconnected>();
        notice->Who = name;
        self->Receive(name, notice, closed, 0);
    });
    connection->ShouldPauseReading = [client = weak_from_this()] {
        const auto core = client.lock();
        return core && core->IsInboxFull();
    };
    connection->Tag = self;  // keeps the client alive until the loops of the connection have ended
    std::shared_ptr<Connection> failed;  // the connection of an earlier login that has not succeeded
    {
        const std::scoped_lock lock(Mutex);
        FailIfDisposed();
        // This is a reference into the client's own fields, so the assignment below replaces the
        // stored connection. It is valid only under the lock.
        std::shared_ptr<Connection>& current = kind == ServerKind::Game ? Game : AgentNamed(name);
        if (current && current->IsOpen()) Replaced.push_back(current);
        // For an agent server, the first test fails and IsLoggedIn stays as it is. For the game
        // server, the flag is reset for the new login. If it was true, the old connection stays
        // open in Replaced; if it was false, the old connection is closed below.
        if (kind == ServerKind::Game && !std::exchange(IsLoggedIn, false)) failed = current;
        current = connection;
    }
    // The server may still accept the earlier login, and would then refuse the new one, because the account
    // is already in use.
    if (failed) failed->CloseAsync();
    connection->Start();
}

void ClientCore::RouteTo(const std::shared_ptr<Connection>& agent,
                         const std::vector<std::uint32_t>& classIds) {
    const std::scoped_lock lock(Mutex);
    FailIfDisposed();
    for (const std::uint32_t id : classIds) AgentOfClass[id] = agent;
}

// Call this before adding the agent servers of the new login, since all agents known at this
// moment are retired here.
void ClientCore::AcceptLogin(const Connection& connection) {
    const std::scoped_lock lock(Mutex);
    if (Game.get() != &connection) return;
    IsLoggedIn = true;
    // The server may assign a relay even before its reply to the login.
    if (RelayAssigner != connection.Id()) StopRelay();
    AgentOfClass.clear();
    for (const auto& [name, agent] : std::exchange(Agents, {}))
        if (agent->IsOpen()) Replaced.push_back(agent);
}

void ClientCore::FailIfDisposed() const {
    if (!Life) throw InvalidOperationException("the client is disposed of");
}

// The caller must fill a new null entry before it releases Mutex, because OpenAgents and
// AcceptLogin use the entries without a null check. The next new name can invalidate the returned
// reference.
std::shared_ptr<Connection>& ClientCore::AgentNamed(const std::string& name) {
    for (auto& [known, connection] : Agents)
        if (known == name) return connection;
    return Agents.emplace_back(name, nullptr).second;
}

// The message is added to the inbox last. So the caller of a request can have its reply a moment before Poll
// delivers the same message.
void ClientCore::Receive(const std::string& name, const Message& message, const Connection& from,
                         std::size_t length) {
    const auto* type = &message->Class();
    if (type == &ClassOf<PcTimeSync_GS>) {
        // A server time of 1000 and a local time of 4000 give -3000. The offset is stored before
        // ClockSynced, so whoever sees the flag set also finds an offset.
        ServerClockOffset =
            std::int64_t{static_cast<const PcTimeSync_GS&>(*message).F10} - Clock::MillisecondsWithSleep();
        ClockSynced = true;
    }
    // The relay is replaced before the message is offered, so code that waits for this message
    // finds the new one.
    if (type == &ClassOf<MobileUdp>) StartRelay(static_cast<const MobileUdp&>(*message), from);
    ReplyWaits.Offer(message, &from);
    AddToInbox(name, message, length);
}

// Other players can send any message through the relay. It must not change the state of the client, so only
// car states can complete a wait. If the inbox is full, the message is dropped.
void ClientCore::ReceiveRelayed(const Message& message, std::size_t length) {
    if (&message->Class() == &ClassOf<GopCarStatus>) ReplyWaits.Offer(message, nullptr);
    // Receive has no such check, because connections ask IsInboxFull through ShouldPauseReading
    // instead.
    if (!IsInboxFull()) AddToInbox("udp", message, length);
}

void ClientCore::AddToInbox(const std::string& name, const Message& message, std::size_t length) {
    constexpr std::size_t overhead = 300;  // bytes of memory that even an empty message needs
    // A message of 100 bytes counts as 400. Without the overhead, a flood of tiny messages would
    // hardly count; with it, 106,667 empty ones reach the limit.
    UnreadBytes += overhead + length;
    Inbox.Push({name, message});
}

bool ClientCore::IsInboxFull() const {
    constexpr std::size_t limit = 32'000'000;
    // A disposed client does not count as full, so an unread inbox does not keep its connections
    // paused.
    return UnreadBytes >= limit && !IsDisposed();
}

void ClientCore::StartRelay(const MobileUdp& slot, const Connection& from) {
    std::shared_ptr<UdpRelay> relay;
    try {
        // Hold locks Mutex itself, so it must come before the lock below.
        const auto self = Hold();
        std::scoped_lock lock(Mutex);
        // The connection of an earlier login may still deliver a message.
        if (Game && from.Id() < Game->Id()) return;
        // The old relay stops before the new slot is checked. If the slot is unusable, the client
        // has no relay and car states go through a connection.
        StopRelay();
        if (!Life || !Game || !Game->Remote()) return;
        // Without this check, the cast to 16 bits would turn port 70000 into 4464. The exception
        // ends up as a log line.
        if (slot.Port > 65535) throw ArgumentException(fmt::format("port {} is out of range", slot.Port));
        UdpSlotPort = static_cast<std::int32_t>(slot.Port);
        // The slot supplies only port and token; the address is that of the game server. The
        // callbacks hold the client.
        relay = std::make_shared<UdpRelay>(
            Core::Net::Endpoint{Game->Remote()->Address, static_cast<std::uint16_t>(slot.Port)}, slot.Token,
            UdpRelay::Owner{.AccountId = [self] { return self->AccountId.load(); },
                            .WriteLog = [self](const std::string& line) { self->WriteLog(line); },
                            .Deliver = std::bind_front(&ClientCore::ReceiveRelayed, self)});
        OpenRelay = relay;
        RelayAssigner = from.Id();
    } catch (const std::exception& error) {
        return WriteLog(fmt::format("udp: {}", error.what()));
    }
    // Started after the unlock, because delivering a message can lock Mutex through IsInboxFull.
    relay->Start();
}

void ClientCore::StopRelay() {
    if (!OpenRelay) return;
    OpenRelay->Stop();
    // Saved so that UdpStates still has a count when no relay is open.
    StatesOfLastRelay = OpenRelay->ReceivedStates();
    OpenRelay = nullptr;
}

std::int32_t ClientCore::UdpStates() const {
    std::scoped_lock lock(Mutex);
    return OpenRelay ? OpenRelay->ReceivedStates() : StatesOfLastRelay;
}

// Messages that are already queued, such as a PqLeaveField, are still sent if that takes at most 200 ms.
void ClientCore::Dispose() {
    constexpr std::chrono::milliseconds sendingTime(200);
    std::shared_ptr<ClientCore> running;  // released last, because it may be the last reference
    std::vector<std::shared_ptr<Connection>> connections;
    {
        const std::scoped_lock lock(Mutex);
        if (!Life) return;
        running = Life.Release();
        StopRelay();
        for (const auto& attempt : Connectors)
            if (const auto connector = attempt.lock()) connector->Abort();
        // Replaced is copied but not emptied, so the Closed handlers still recognise these
        // connections and send no notice for them.
        connections = Replaced;
        for (const auto& [name, agent] : std::exchange(Agents, {})) connections.push_back(agent);
        if (Game) connections.push_back(std::exchange(Game, nullptr));
        AgentOfClass.clear();
    }
    ReplyWaits.EndAll();
    const auto timer = std::make_shared<asio::steady_timer>(Executor, sendingTime);
    // The handler owns the timer, which keeps it alive until it fires. It holds the connections
    // only weakly, so those that finish sooner can be freed.
    timer->async_wait([timer, connections = std::vector<std::weak_ptr<Connection>>(
                                  connections.begin(), connections.end())](const asio::error_code&) {
        for (const auto& connection : connections)
            if (const auto open = connection.lock()) open->CloseAsync();
    });
    for (const auto& connection : connections) connection->CloseAfterSending();
}

// A closed agent server falls back to the game server, whose connection may be null or closed too.
std::shared_ptr<Connection> ClientCore::ConnectionFor(std::uint32_t classId) const {
    std::scoped_lock lock(Mutex);
    const auto agent = AgentOfClass.find(classId);
    return agent != AgentOfClass.end() && agent->second->IsOpen() ? agent->second : Game;
}

std::vector<std::shared_ptr<Connection>> ClientCore::OpenAgents() const {
    std::vector<std::shared_ptr<Connection>> open;
    std::scoped_lock lock(Mutex);
    for (const auto& [name, agent] : Agents)
        if (agent->IsOpen()) open.push_back(agent);
    return open;
}

std::shared_ptr<Connection> ClientCore::GameConnection() const {
    std::scoped_lock lock(Mutex);
    return Game;
}

std::shared_ptr<UdpRelay> ClientCore::CurrentRelay() const {
    std::scoped_lock lock(Mutex);
    return OpenRelay;
}

// A car state takes the normal route when the relay is missing or not on.
void ClientCore::Send(const Message& message) {
    if (&message->Class() == &ClassOf<GopCarStatus>)
        if (const auto relay = CurrentRelay(); relay && relay->IsOn()) return relay->Send(*message);
    if (const auto connection = ConnectionFor(message->Id())) connection->Send(message);
}

}  // namespace Velmora::Protocol::GameServer
