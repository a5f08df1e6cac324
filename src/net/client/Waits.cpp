#include "net/client/Waits.h"

#include <fmt/format.h>

#include <asio/post.hpp>
#include <asio/redirect_error.hpp>
#include <asio/use_awaitable.hpp>

#include "base/Errors.h"

namespace Velmora::Protocol::GameServer {

Waits::Pending Waits::Begin(std::string_view reply, Test accepts, std::int32_t timeoutMs,
                            const Connection* asked, By by) {
    auto wait = std::make_shared<Wait>(_strand, reply, std::move(accepts), timeoutMs, asked, by);
    const std::scoped_lock lock(_gate);
    if (_ended || (asked && !asked->IsOpen()))
        wait->HasEnded = true;
    else
        _open.push_back(wait);
    return wait;
}

asio::awaitable<Waits::Message> Waits::Result(Pending wait) {
    asio::error_code cancelled;
    if (!wait->HasEnded)
        co_await wait->Timer.async_wait(asio::redirect_error(asio::use_awaitable, cancelled));
    if (!wait->HasEnded) {
        if (Take(wait, nullptr)) {
            _say(fmt::format("no {} within {} ms", wait->Reply, wait->TimeoutMs));
            co_return nullptr;
        }
        // Taken at the last moment: what ends it is on its way to this strand.
        co_await asio::post(_strand, asio::use_awaitable);
    }
    co_return wait->Result;
}

// False when somebody else was first.
bool Waits::Take(const Pending& wait, const Message& message) {
    const std::scoped_lock lock(_gate);
    if (std::erase(_open, wait) == 0) return false;
    asio::post(_strand, [wait, message] {
        wait->Result = message;
        wait->HasEnded = true;
        wait->Timer.cancel();
    });
    return true;
}

void Waits::Offer(const Message& message, const Connection* from) {
    std::vector<Pending> open;
    {
        const std::scoped_lock lock(_gate);
        open = _open;
    }
    if (open.empty()) return;
    const std::scoped_lock oneAtATime(_testing);
    for (const Pending& wait : open) {
        if (wait->From && wait->From != from) continue;
        try {
            if (wait->Accepts(*message) && Take(wait, message)) return;
        } catch (...) {
            _say(fmt::format("a test for {} failed: {}", wait->Reply, MessageOf(std::current_exception())));
        }
    }
}

template <class F> void Waits::EndWhere(F isMeant) {
    std::vector<Pending> open;
    {
        const std::scoped_lock lock(_gate);
        open = _open;
    }
    for (const Pending& wait : open)
        if (isMeant(*wait)) Take(wait, nullptr);
}

void Waits::Lose(const Connection& connection) {
    EndWhere([&](const Wait& wait) { return wait.Asked == &connection; });
}

void Waits::End() {
    {
        const std::scoped_lock lock(_gate);
        _ended = true;
    }
    EndWhere([](const Wait&) { return true; });
}

}  // namespace Velmora::Protocol::GameServer
