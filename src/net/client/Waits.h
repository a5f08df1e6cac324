// The replies and notices that a game client is waiting for. Each message that arrives completes the first
// wait that accepts it.
#pragma once

#include <asio/awaitable.hpp>
#include <asio/io_context.hpp>
#include <asio/steady_timer.hpp>
#include <asio/strand.hpp>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "net/transport/Connection.h"

namespace Velmora::Protocol::GameServer {

// Any thread may call it, except for AwaitResult.
class Waits {
  public:
    using Connection = Core::Net::Connection;
    using Message = std::shared_ptr<const Core::Packets::Packet>;
    using Test = std::function<bool(const Core::Packets::Packet&)>;
    using Strand = asio::strand<asio::io_context::executor_type>;
    struct Wait;
    using Pending = std::shared_ptr<Wait>;
    // Which servers may send the reply.
    enum class ReplyFrom { AskedServer, AnyServer };

    Waits(Strand strand, std::function<void(const std::string& line)> writeLog)
        : _strand(std::move(strand)), _writeLog(std::move(writeLog)) {}

    // Starts to wait for a message for which `accepts` returns true. `reply` is the name of its class, for
    // the log. Call this before you send the request, so that the reply cannot be missed. The wait ends early
    // if the connection `asked` closes. If `asked` is null, any server may reply.
    Pending Begin(std::string_view reply, Test accepts, std::int32_t timeoutMs,
                  const Connection* asked = nullptr, ReplyFrom from = ReplyFrom::AskedServer);
    // Waits for the message. Returns null after the time-out, if the connection closed, or after EndAll. Runs
    // on the strand.
    asio::awaitable<Message> AwaitResult(Pending wait);

    // Completes the first wait that accepts the message, if there is one. `sender` is null for messages from
    // the relay. Only one thread at a time calls `accepts` functions, and these may use the client.
    void Offer(const Message& message, const Connection* sender);
    // Ends all waits that Begin has tied to this connection (its argument `asked`).
    void EndWaitsFor(const Connection& connection);
    // Ends all waits. Those that begin later end immediately.
    void EndAll();

  private:
    template <class F> void EndMatching(F matches);
    // Ends a wait with this message, or with null. Returns false if it has already ended.
    bool Complete(const Pending& wait, const Message& message);

    const Strand _strand;
    const std::function<void(const std::string&)> _writeLog;
    // Locked while an `accepts` function runs. It is recursive because that function may call the client,
    // which may then offer another message.
    std::recursive_mutex _acceptsMutex;

    std::mutex _mutex;           // guards the fields below
    std::vector<Pending> _open;  // in the order in which they began
    bool _ended = false;
};

struct Waits::Wait {
    Wait(const Strand& strand, std::string_view reply, Test accepts, std::int32_t timeoutMs,
         const Connection* asked, ReplyFrom from)
        : Reply(reply),
          Accepts(std::move(accepts)),
          TimeoutMs(timeoutMs),
          Asked(asked),
          OnlySender(from == ReplyFrom::AskedServer ? asked : nullptr),
          Timer(strand, std::chrono::milliseconds(timeoutMs)) {}

    const std::string Reply;  // the class name of the expected message
    const Test Accepts;
    const std::int32_t TimeoutMs;
    const Connection* const Asked;       // the wait ends when this connection closes
    const Connection* const OnlySender;  // messages from other connections are ignored; null accepts all

    // Only the strand uses the fields below.
    asio::steady_timer Timer;
    bool HasEnded = false;
    Message Result;
};

}  // namespace Velmora::Protocol::GameServer
