/*
 * Hands arriving messages to the coroutines that wait for them. Begin puts a wait into _open, and
 * a message, the time-out, a closed connection or EndAll takes it out again through Complete.
 * Whoever removes it decides the result, which is then stored on the strand, where AwaitResult
 * reads it.
 */
#include "net/client/Waits.h"

#include <fmt/format.h>

#include <asio/post.hpp>
#include <asio/redirect_error.hpp>
#include <asio/use_awaitable.hpp>

#include "base/Errors.h"

namespace Velmora::Protocol::GameServer {

Waits::Pending Waits::Begin(std::string_view reply, Test accepts, std::int32_t timeoutMs,
                            const Connection* asked, ReplyFrom from) {
    auto wait = std::make_shared<Wait>(_strand, reply, std::move(accepts), timeoutMs, asked, from);
    // Under this lock a wait is either refused because _ended is set, or already in _open when
    // EndAll copies the list, so none is left behind.
    const std::scoped_lock lock(_mutex);
    if (_ended || (asked && !asked->IsOpen()))
        wait->HasEnded = true;
    else
        _open.push_back(wait);
    return wait;
}

asio::awaitable<Waits::Message> Waits::AwaitResult(Pending wait) {
    asio::error_code cancelled;
    if (!wait->HasEnded)
        co_await wait->Timer.async_wait(asio::redirect_error(asio::use_awaitable, cancelled));
    if (!wait->HasEnded) {
        if (Complete(wait, nullptr)) {
            _writeLog(fmt::format("no {} within {} ms", wait->Reply, wait->TimeoutMs));
            co_return nullptr;
        }
        // Another thread completed the wait at the last moment. It has already posted the result to this
        // strand, so the result is there when this coroutine continues.
        co_await asio::post(_strand, asio::use_awaitable);
    }
    co_return wait->Result;
}

bool Waits::Complete(const Pending& wait, const Message& message) {
    const std::scoped_lock lock(_mutex);
    if (std::erase(_open, wait) == 0) return false;
    // Posted while _mutex is still held, so a caller that gets false knows that the result is
    // already queued on the strand.
    asio::post(_strand, [wait, message] {
        wait->Result = message;
        wait->HasEnded = true;
        wait->Timer.cancel();
    });
    return true;
}

void Waits::Offer(const Message& message, const Connection* sender) {
    std::vector<Pending> open;
    {
        const std::scoped_lock lock(_mutex);
        open = _open;
    }
    if (open.empty()) return;
    const std::scoped_lock oneAtATime(_acceptsMutex);
    for (const Pending& wait : open) {
        if (wait->OnlySender && wait->OnlySender != sender) continue;
        try {
            // Complete returns false if the wait ended after the list was copied, for example by
            // its time-out. The message then goes on to the next wait.
            if (wait->Accepts(*message) && Complete(wait, message)) return;
        } catch (...) {
            _writeLog(
                fmt::format("a test for {} failed: {}", wait->Reply, MessageOf(std::current_exception())));
        }
    }
}

template <class F> void Waits::EndMatching(F matches) {
    std::vector<Pending> open;
    {
        // Complete locks _mutex itself, and this mutex is not recursive, so the loop must run on a
        // copy, without the lock.
        const std::scoped_lock lock(_mutex);
        open = _open;
    }
    for (const Pending& wait : open)
        if (matches(*wait)) Complete(wait, nullptr);
}

void Waits::EndWaitsFor(const Connection& connection) {
    // Compares Asked and not OnlySender, so that waits begun with AnyServer end too.
    EndMatching([&](const Wait& wait) { return wait.Asked == &connection; });
}

void Waits::EndAll() {
    {
        const std::scoped_lock lock(_mutex);
        _ended = true;
    }
    EndMatching([](const Wait&) { return true; });
}

}  // namespace Velmora::Protocol::GameServer
