// What a game client's operations, connections and loops share. It lives until the last of them has ended.
#pragma once

#include <asio/awaitable.hpp>
#include <asio/io_context.hpp>
#include <asio/steady_timer.hpp>
#include <asio/strand.hpp>
#include <atomic>
#include <deque>
#include <functional>
#include <future>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "net/client/GameClient.h"
#include "net/client/UdpRelay.h"
#include "net/messages/Relay.h"
#include "net/transport/Connection.h"
#include "net/transport/TcpStream.h"

namespace Velmora::Protocol::GameServer {

using Core::Net::Connection;
using Message = GameClient::Message;

struct ClientCore : std::enable_shared_from_this<ClientCore> {
    using Strand = asio::strand<asio::io_context::executor_type>;

    // A pending request. Its result and timer belong to the strand.
    struct Waiter {
        Waiter(const Strand& strand, std::string_view reply, std::int32_t timeoutMs)
            : Reply(reply), TimeoutMs(timeoutMs), Timer(strand, std::chrono::milliseconds(timeoutMs)) {}

        std::string Reply;  // the class that is waited for
        std::int32_t TimeoutMs;
        std::function<bool(const Packet&)> Accepts;
        bool ServersOnly = false;  // takes nothing that came over the relay
        asio::steady_timer Timer;
        bool Ended = false;
        Message Result;
    };
    using Pending = std::shared_ptr<Waiter>;

    static std::shared_ptr<ClientCore> Make();
    ClientCore();

    // Held by whatever runs beside the owner: disposal is complete when the last of them has let go.
    std::shared_ptr<ClientCore> Hold();
    void Dispose();
    bool IsDisposed() const;

    void Say(const std::string& line) const;

    // ---- Connections

    enum class Source { Game, Agent, Relay };

    // Makes a connection and gives it the name under which its messages arrive.
    asio::awaitable<std::shared_ptr<Connection>> Connect(std::string host, std::int32_t port);
    // An earlier connection in the same place stays open until its own end.
    void Hook(const std::shared_ptr<Connection>& connection, Source source, const std::string& name);
    void Deliver(Source source, const std::string& name, const Message& message);
    void StartRelay(const MobileUdp& slot);
    std::int32_t UdpStates() const;

    // ---- Sending

    std::shared_ptr<Connection> ConnectionFor(std::uint32_t classId) const;
    std::vector<std::shared_ptr<Connection>> OpenAgents() const;
    std::shared_ptr<Connection> GameConnection() const;
    std::shared_ptr<UdpRelay> Relay() const;
    void Send(const Message& message);

    // ---- Waiting. Registering comes before the request leaves; Wait runs on the strand.

    Pending Register(std::string_view reply, std::function<bool(const Packet&)> accepts,
                     std::int32_t timeoutMs, bool serversOnly);
    bool Withdraw(const Pending& waiter);
    asio::awaitable<Message> Wait(Pending waiter);

    // For the client's own flows, which take answers of the servers only.
    template <class T> Pending Expect(std::int32_t timeoutMs, std::function<bool(const T&)> match = nullptr) {
        return Register(
            T::SimpleName,
            [match = std::move(match)](const Packet& reply) {
                const auto* typed = dynamic_cast<const T*>(&reply);
                return typed && (!match || match(*typed));
            },
            timeoutMs, true);
    }
    template <class T> asio::awaitable<std::shared_ptr<const T>> Answer(Pending waiter) {
        co_return std::static_pointer_cast<const T>(co_await Wait(std::move(waiter)));
    }
    template <class T>
    asio::awaitable<std::shared_ptr<const T>> Ask(Message request, std::int32_t timeoutMs) {
        auto waiter = Expect<T>(timeoutMs);
        Send(request);
        co_return co_await Answer<T>(std::move(waiter));
    }

    // ---- State

    const Strand Executor;

    std::atomic<std::uint32_t> AccountId = 0;
    std::atomic<std::uint32_t> CharacterId = 0;
    // Written by one operation at a time, read by the owner between them.
    std::u16string CharacterName;
    std::vector<CharacterInfo> Characters;
    std::shared_ptr<const PrSelectCharacter> Selected;

    std::atomic<std::int64_t> ServerClockOffset = 0;  // server minus local milliseconds
    std::atomic<bool> ClockSynced = false;
    std::atomic<std::int32_t> UdpSlotPort = 0;

    std::shared_future<void> AllEnded;

    mutable std::mutex LogGate;
    std::function<void(const std::string&)> Log;

    mutable std::mutex Gate;  // for all below
    std::string Host = "127.0.0.1";
    std::shared_ptr<Connection> Game;
    // In the order of their names' first use.
    std::vector<std::pair<std::string, std::shared_ptr<Connection>>> Agents;
    std::unordered_map<std::uint32_t, std::shared_ptr<Connection>> Route;  // class id to serving agent
    std::vector<std::shared_ptr<Connection>> Replaced;                     // and still open
    std::shared_ptr<Core::Net::Connector> Connecting;
    std::shared_ptr<UdpRelay> CurrentRelay;
    std::int32_t StatesOfLastRelay = 0;
    std::vector<Pending> Waiters;
    std::shared_ptr<ClientCore> Running;  // what Hold gives; none once disposed of

    std::mutex InboxGate;
    std::deque<std::pair<std::string, Message>> Inbox;
    std::atomic<bool> HasMail = false;
    std::deque<std::pair<std::string, Message>> Taken;  // by Poll, on the owner's thread

  private:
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
