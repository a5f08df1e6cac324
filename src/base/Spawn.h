// Starts coroutines on the threads of sockets and timers. For sources alone, since it includes Asio.
#pragma once

#include <asio/bind_executor.hpp>
#include <asio/co_spawn.hpp>
#include <asio/detached.hpp>
#include <asio/use_future.hpp>
#include <utility>

namespace Velmora {

// As asio::co_spawn, with the end reported on the same executor. Asio itself would start two threads a core
// for the end of one that never had to wait, and keep them.
template <class Executor, class T, class Token>
auto Spawn(const Executor& executor, asio::awaitable<T> work, Token&& token) {
    return asio::co_spawn(executor, std::move(work),
                          asio::bind_executor(executor, std::forward<Token>(token)));
}

}  // namespace Velmora
