// What a game client waits for: each message goes to the first wait that accepts it.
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

// Any thread may call it.
class Waits {
  public:
    using Connection = Core::Net::Connection;
    using Message = std::shared_ptr<const Core::Packets::Packet>;
    using Test = std::function<bool(const Core::Packets::Packet&)>;
    using Strand = asio::strand<asio::io_context::executor_type>;
    struct Wait;
    using Pending = std::shared_ptr<Wait>;
    enum class By { Asked, Any };  // whose answer counts

    Waits(Strand strand, std::function<void(const std::string& line)> say)
        : _strand(std::move(strand)), _say(std::move(say)) {}

    // Counts from now on: begin it before the request leaves. It ends when the connection that is asked
    // closes; without one any may answer.
    Pending Begin(std::string_view reply, Test accepts, std::int32_t timeoutMs,
                  const Connection* asked = nullptr, By by = By::Asked);
    // On the strand. Null when the time is over, the connection is lost or End was called.
    asio::awaitable<Message> Result(Pending wait);

    // Runs the tests one at a time and without a lock that anything else needs.
    void Offer(const Message& message, const Connection* from);
    void Lose(const Connection& connection);
    // All, and those that begin later, too.
    void End();

  private:
    template <class F> void EndWhere(F isMeant);
    bool Take(const Pending& wait, const Message& message);

    const Strand _strand;
    const std::function<void(const std::string&)> _say;
    std::recursive_mutex _testing;  // a test may do what makes the client report something

    std::mutex _gate;  // for all below
    std::vector<Pending> _open;
    bool _ended = false;
};

struct Waits::Wait {
    Wait(const Strand& strand, std::string_view reply, Test accepts, std::int32_t timeoutMs,
         const Connection* asked, By by)
        : Reply(reply),
          Accepts(std::move(accepts)),
          TimeoutMs(timeoutMs),
          Asked(asked),
          From(by == By::Asked ? asked : nullptr),
          Timer(strand, std::chrono::milliseconds(timeoutMs)) {}

    const std::string Reply;  // the class that is waited for
    const Test Accepts;
    const std::int32_t TimeoutMs;
    const Connection* const Asked;
    const Connection* const From;  // the only one whose answer counts, or null

    // The strand's.
    asio::steady_timer Timer;
    bool HasEnded = false;
    Message Result;
};

}  // namespace Velmora::Protocol::GameServer
