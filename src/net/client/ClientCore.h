// The shared state of a game client: its connections, its inbox and the replies that it waits for. GameClient
// is the interface to it. All connections and running operations share it, so it lives until the last of them
// has ended.
#pragma once

#include <asio/awaitable.hpp>
#include <atomic>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "base/Lifetime.h"
#include "base/Queue.h"
#include "base/TcpConnector.h"
#include "net/client/GameClient.h"
#include "net/client/RateLimitedLog.h"
#include "net/client/UdpRelay.h"
#include "net/client/Waits.h"
#include "net/messages/Relay.h"
#include "net/transport/Connection.h"

namespace Velmora::Protocol::GameServer {

using Core::Net::Connection;
using Message = GameClient::Message;

// A value that can be replaced while other threads still read the old one. Get returns a reference to the
// newest version. All versions are kept until the object is destroyed, so old references stay valid.
template <class T> class VersionedValue {
  public:
    const T& Get() const { return *_newest.load(std::memory_order_acquire); }
    void Set(T value) {
        const std::scoped_lock lock(_mutex);
        _newest.store(&_versions.emplace_back(std::move(value)), std::memory_order_release);
    }

  private:
    std::mutex _mutex;
    std::deque<T> _versions = std::deque<T>(1);
    std::atomic<const T*> _newest = &_versions.front();
};

struct ClientCore : std::enable_shared_from_this<ClientCore> {
    static std::shared_ptr<ClientCore> Make();
    ClientCore();

    // Returns the reference that a loop, connection or operation must hold while it runs. Disposal is
    // complete when all of these references have been released.
    std::shared_ptr<ClientCore> Hold();
    void Dispose();
    bool IsDisposed() const;
    // Becomes ready when disposal is complete.
    std::shared_future<void> Ended() const { return Life.Ended(); }

    // Passes the line to the function that was set with GameClient::SetLog.
    void WriteLog(const std::string& line) const;

    // ---- Connections

    enum class ServerKind { Game, Agent };

    // Connects to a server. `connector` must be new, because each one connects only once. Throws an exception
    // on failure, after `timeoutMs`, or if the client is disposed of.
    asio::awaitable<std::shared_ptr<Connection>> Connect(std::shared_ptr<TcpConnector> connector,
                                                         std::string host, std::int32_t port,
                                                         std::int32_t timeoutMs);
    // Starts a connection whose messages the game logic receives under `name`. If the client already has a
    // connection to this server, the new one replaces it. The old one stays open until the server closes it
    // or the client is disposed of. But if it is a connection to the game server whose login has not
    // succeeded, it is closed immediately.
    void AddConnection(const std::shared_ptr<Connection>& connection, ServerKind kind,
                       const std::string& name);
    // Call this when the login on this connection to the game server has succeeded. From then on, the client
    // no longer uses the relay and the agent servers of an earlier login. If a login fails, they stay in use.
    // Does nothing if a newer login has replaced the connection.
    void AcceptLogin(const Connection& connection);
    // Sends messages of these classes to the agent server from now on.
    void RouteTo(const std::shared_ptr<Connection>& agent, const std::vector<std::uint32_t>& classIds);
    // The number of car states received through the relay since it was last opened.
    std::int32_t UdpStates() const;

    // ---- Sending

    // Returns the connection to the agent server that serves this class, or else to the game server. Null
    // before the login and after disposal.
    std::shared_ptr<Connection> ConnectionFor(std::uint32_t classId) const;
    std::vector<std::shared_ptr<Connection>> OpenAgents() const;
    std::shared_ptr<Connection> GameConnection() const;
    // Null if the server has not assigned a relay slot.
    std::shared_ptr<UdpRelay> CurrentRelay() const;
    // Sends a car state through the relay while the relay replies, and all other messages through
    // ConnectionFor. Without a connection, the message is lost.
    void Send(const Message& message);

    // ---- Requests of the client itself. AwaitReply and Request run on the strand.

    // Starts to wait for a message of class T. Call this before you send the request, so that the reply
    // cannot be missed. The wait ends early if the connection closes.
    template <class T>
    Waits::Pending BeginWait(std::int32_t timeoutMs, const std::shared_ptr<Connection>& connection,
                             std::function<bool(const T&)> match = nullptr,
                             Waits::ReplyFrom from = Waits::ReplyFrom::AskedServer) {
        return ReplyWaits.Begin(T::SimpleName, GameClient::TestOf<T>(std::move(match)), timeoutMs,
                                connection.get(), from);
    }
    // Returns the message for which BeginWait<T> waits, or null if the wait ended without one.
    template <class T> asio::awaitable<std::shared_ptr<const T>> AwaitReply(Waits::Pending wait) {
        co_return std::static_pointer_cast<const T>(co_await ReplyWaits.AwaitResult(std::move(wait)));
    }
    // Sends a request to this server and returns the reply. Returns null after the time-out, or as soon as
    // the connection closes.
    template <class T>
    asio::awaitable<std::shared_ptr<const T>> Request(std::shared_ptr<Connection> server, Message request,
                                                      std::int32_t timeoutMs,
                                                      Waits::ReplyFrom from = Waits::ReplyFrom::AskedServer) {
        auto wait = BeginWait<T>(timeoutMs, server, nullptr, from);
        if (server) server->Send(request);
        co_return co_await AwaitReply<T>(std::move(wait));
    }

    // ---- State

    const Waits::Strand Executor;  // runs the client's own operations, such as a login
    Waits ReplyWaits;
    RateLimitedLog DecodeErrors;
    // The messages that Poll has not delivered yet, each with the name of its connection.
    Queue<std::pair<std::string, Message>> Inbox;
    std::atomic<std::size_t> UnreadBytes = 0;  // received since Poll last found the inbox empty
    std::atomic<bool> IsClientDestroyed = false;

    std::atomic<std::uint32_t> AccountId = 0;
    std::atomic<std::uint32_t> CharacterId = 0;
    VersionedValue<std::u16string> CharacterName;
    VersionedValue<std::vector<CharacterInfo>> Characters;
    VersionedValue<std::shared_ptr<const PrSelectCharacter>> Selected;

    // The server's time minus Clock::MillisecondsWithSleep().
    std::atomic<std::int64_t> ServerClockOffset = 0;
    std::atomic<bool> ClockSynced = false;
    std::atomic<std::int32_t> UdpSlotPort = 0;

    mutable std::mutex LogMutex;  // guards Log
    std::function<void(const std::string&)> Log;

    mutable std::mutex Mutex;  // guards the fields below
    std::string Host = "127.0.0.1";
    std::shared_ptr<Connection> Game;
    bool IsLoggedIn = false;  // whether the login on Game has succeeded
    // The agent servers with their names, in the order in which the client first connected to them.
    std::vector<std::pair<std::string, std::shared_ptr<Connection>>> Agents;
    // The agent servers that serve certain messages, by the class id of the messages.
    std::unordered_map<std::uint32_t, std::shared_ptr<Connection>> AgentOfClass;
    std::vector<std::shared_ptr<Connection>> Replaced;  // connections that were replaced, but are still open
    // The connectors of all running operations, so that Dispose can abort them. The others have expired.
    std::vector<std::weak_ptr<TcpConnector>> Connectors;
    std::shared_ptr<UdpRelay> OpenRelay;
    std::int32_t RelayAssigner = 0;  // the id of the connection on which the server has assigned OpenRelay
    std::int32_t StatesOfLastRelay = 0;  // car states from the relay that was stopped last
    Lifetime<ClientCore> Life;           // empty after disposal

  private:
    // Handles a message from a server. `name` is the name of the connection.
    void Receive(const std::string& name, const Message& message, const Connection& from, std::size_t length);
    // Handles a message from another player.
    void ReceiveRelayed(const Message& message, std::size_t length);
    void AddToInbox(const std::string& name, const Message& message, std::size_t length);
    // Whether the game logic is so far behind with Poll that connections must stop reading, to save memory.
    bool IsInboxFull() const;
    // Connects to the relay slot that the server has assigned, in place of the previous one. Does nothing if
    // `from`, the connection to that server, belongs to an earlier login.
    void StartRelay(const MobileUdp& slot, const Connection& from);

    // The caller of the following functions must hold Mutex.

    void FailIfDisposed() const;
    // Returns the connection of this agent server in Agents. Adds a null connection for a new name.
    std::shared_ptr<Connection>& AgentNamed(const std::string& name);
    void StopRelay();
};

// The coroutines behind the functions of GameClient with similar names (Login.cpp).
asio::awaitable<std::optional<std::string>> Login(std::shared_ptr<ClientCore> client, std::string host,
                                                  std::int32_t port, std::string user, std::string pass);
asio::awaitable<std::uint8_t> CreateCharacter(std::shared_ptr<ClientCore> client, std::u16string name,
                                              std::uint8_t type);
asio::awaitable<std::optional<std::string>> Select(std::shared_ptr<ClientCore> client,
                                                   std::uint32_t characterId);

}  // namespace Velmora::Protocol::GameServer
