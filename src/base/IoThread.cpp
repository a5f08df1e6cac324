/*
 * Runs one io_context on one background thread, started by the first call of Context(). At exit,
 * the destructor stops the loop before it joins.
 */
#include "base/IoThread.h"

#include <asio/executor_work_guard.hpp>
#include <asio/io_context.hpp>

#include "base/WorkerPool.h"

namespace Velmora {

namespace {

struct Runner {
    asio::io_context Context{1};
    asio::executor_work_guard<asio::io_context::executor_type> Work = asio::make_work_guard(Context);
    // The last field, because the thread uses Context at once.
    std::jthread Thread = StartThread("Io", [this](const std::stop_token&) { Context.run(); });

    ~Runner() {
        Context.stop();
        Thread.join();
    }
};

}  // namespace

asio::io_context& IoThread::Context() {
    static Runner runner;
    return runner.Context;
}

}  // namespace Velmora
