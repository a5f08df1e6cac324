// What a game client's operations, connections and loops share. It lives until the last of them has ended.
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

#include "base/Queue.h"
#include "base/Running.h"
#include "base/TcpConnector.h"
#include "net/client/Complaints.h"
#include "net/client/GameClient.h"
#include "net/client/UdpRelay.h"
#include "net/client/Waits.h"
#include "net/messages/Relay.h"
#include "net/transport/Connection.h"

namespace Velmora::Protocol::GameServer {

using Core::Net::Connection;
using Message = GameClient::Message;

// A value that is replaced while others look at it: what they got stays as it was, for as long as this lives.
template <class T> class Kept {
  public:
    const T& Get() const { return *_newest.load(std::memory_order_acquire); }
    void Set(T value) {
        const std::scoped_lock lock(_gate);
        _newest.store(&_all.emplace_back(std::move(value)), std::memory_order_release);
    }

  private:
    std::mutex _gate;
    std::deque<T> _all = std::deque<T>(1);
    std::atomic<const T*> _newest = &_all.front();
};

struct ClientCore : std::enable_shared_from_this<ClientCore> {
    static std::shared_ptr<ClientCore> Make();
    ClientCore();

    // Held by whatever runs beside the owner: disposal is complete when the last of them has let go.
    std::shared_ptr<ClientCore> Hold();
    void Dispose();
    bool IsDisposed() const;
    std::shared_future<void> Ended() const { return Life.Ended(); }

    void Say(const std::string& line) const;

    // ---- Connections

    enum class Source { Game, Agent };

    // Fails after the time; 0 stands for the platform's own.
    asio::awaitable<std::shared_ptr<Connection>> Connect(std::string host, std::int32_t port,
                                                         std::int32_t timeoutMs = 0);
    // Starts it; its messages arrive under the name. An earlier connection in the same place stays open until
    // its own end.
    void Hook(const std::shared_ptr<Connection>& connection, Source source, const std::string& name);
    // Sends messages of these classes to the agent from now on.
    void RouteTo(const std::shared_ptr<Connection>& agent, const std::vector<std::uint32_t>& classIds);
    std::int32_t UdpStates() const;

    // ---- Sending

    std::shared_ptr<Connection> ConnectionFor(std::uint32_t classId) const;
    std::vector<std::shared_ptr<Connection>> OpenAgents() const;
    std::shared_ptr<Connection> GameConnection() const;
    std::shared_ptr<UdpRelay> Relay() const;
    void Send(const Message& message);

    // ---- Asking, for the client's own flows. Result runs on the strand.

    template <class T>
    Waits::Pending Expect(std::int32_t timeoutMs, const std::shared_ptr<Connection>& connection,
                          std::function<bool(const T&)> match = nullptr, Waits::By by = Waits::By::Asked) {
        return Waiting.Begin(T::SimpleName, GameClient::TestOf<T>(std::move(match)), timeoutMs,
                             connection.get(), by);
    }
    template <class T> asio::awaitable<std::shared_ptr<const T>> Answer(Waits::Pending wait) {
        co_return std::static_pointer_cast<const T>(co_await Waiting.Result(std::move(wait)));
    }
    // Of one server.
    template <class T>
    asio::awaitable<std::shared_ptr<const T>> Ask(std::shared_ptr<Connection> server, Message request,
                                                  std::int32_t timeoutMs, Waits::By by = Waits::By::Asked) {
        auto wait = Expect<T>(timeoutMs, server, nullptr, by);
        if (server) server->Send(request);
        co_return co_await Answer<T>(std::move(wait));
    }

    // ---- State

    const Waits::Strand Executor;
    Waits Waiting;
    Complaints Damaged;  // messages
    Queue<std::pair<std::string, Message>> Inbox;
    std::atomic<std::size_t> Unread = 0;    // bytes that came since the inbox was last empty
    std::atomic<bool> IsAbandoned = false;  // the client itself has gone

    std::atomic<std::uint32_t> AccountId = 0;
    std::atomic<std::uint32_t> CharacterId = 0;
    Kept<std::u16string> CharacterName;
    Kept<std::vector<CharacterInfo>> Characters;
    Kept<std::shared_ptr<const PrSelectCharacter>> Selected;

    std::atomic<std::int64_t> ServerClockOffset = 0;  // server minus local milliseconds
    std::atomic<bool> ClockSynced = false;
    std::atomic<std::int32_t> UdpSlotPort = 0;

    mutable std::mutex LogGate;
    std::function<void(const std::string&)> Log;

    mutable std::mutex Gate;  // for all below
    std::string Host = "127.0.0.1";
    std::shared_ptr<Connection> Game;
    // In the order of their names' first use.
    std::vector<std::pair<std::string, std::shared_ptr<Connection>>> Agents;
    std::unordered_map<std::uint32_t, std::shared_ptr<Connection>> Route;  // class id to serving agent
    std::vector<std::shared_ptr<Connection>> Replaced;                     // and still open
    std::shared_ptr<TcpConnector> Connecting;
    std::shared_ptr<UdpRelay> CurrentRelay;
    std::int32_t StatesOfLastRelay = 0;
    Running<ClientCore> Life;

  private:
    void Take(const std::string& name, const Message& message, const Connection& from, std::size_t length);
    void TakeRelayed(const Message& message, std::size_t length);
    void Keep(const std::string& name, const Message& message, std::size_t length);
    // Whether so much waits for the next Poll that others have to wait, too, or the memory would fill.
    bool IsGameBehind() const;
    void StartRelay(const MobileUdp& slot);

    // With the gate held.
    void FailIfDisposed() const;
    std::shared_ptr<Connection>& AgentNamed(const std::string& name);
    void StopRelay();
};

// The flows behind the operations of the same names.
asio::awaitable<std::optional<std::string>> Login(std::shared_ptr<ClientCore> client, std::string host,
                                                  std::int32_t port, std::string user, std::string pass);
asio::awaitable<std::uint8_t> CreateCharacter(std::shared_ptr<ClientCore> client, std::u16string name,
                                              std::uint8_t type);
asio::awaitable<std::optional<std::string>> Select(std::shared_ptr<ClientCore> client,
                                                   std::uint32_t characterId);

}  // namespace Velmora::Protocol::GameServer
