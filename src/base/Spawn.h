// Starts asio coroutines. Include this file only in .cpp files, because Asio is slow to compile.
#pragma once

#include <asio/bind_executor.hpp>
#include <asio/co_spawn.hpp>
#include <asio/detached.hpp>
#include <asio/use_future.hpp>
#include <utility>

namespace Velmora {

// Like asio::co_spawn, but calls the completion handler on the same executor. Without this, asio would start
// a thread pool of its own, with two threads per core, as soon as one coroutine ends without having waited.
template <class Executor, class T, class Token>
auto Spawn(const Executor& executor, asio::awaitable<T> work, Token&& token) {
    return asio::co_spawn(executor, std::move(work),
                          asio::bind_executor(executor, std::forward<Token>(token)));
}

}  // namespace Velmora
