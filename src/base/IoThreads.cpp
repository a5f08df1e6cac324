/*
 * Runs one io_context on four threads, which the first use starts. Stop() ends the loop and joins
 * the threads, at the latest when static objects are destroyed; after that, WaitFor() runs the
 * handlers on its calling thread. The mutex keeps these two apart.
 */
#include "base/IoThreads.h"

#include <asio/executor_work_guard.hpp>
#include <asio/io_context.hpp>
#include <mutex>

#include "base/Forever.h"
#include "base/Futures.h"
#include "base/WorkerPool.h"

namespace Velmora {

namespace {

struct Runner {
    asio::io_context Context;
    asio::executor_work_guard<asio::io_context::executor_type> Work = asio::make_work_guard(Context);
    std::mutex Mutex;  // guards Threads
    std::vector<std::jthread> Threads;

    Runner() {
        for (int i = 0; i < 4; ++i)
            Threads.push_back(StartThread("Io", [this](const std::stop_token&) { Context.run(); }));
    }

    // The context is never destroyed, because sockets of static objects are closed after the threads have
    // ended.
    static Runner& Shared() {
        static Runner& runner = Forever<Runner>();
        static const struct StopAtExit {
            ~StopAtExit() { IoThreads::Stop(); }
        } stopAtExit;
        return runner;
    }
};

}  // namespace

asio::io_context& IoThreads::Context() { return Runner::Shared().Context; }

void IoThreads::Stop() {
    Runner& runner = Runner::Shared();
    const std::scoped_lock lock(runner.Mutex);
    runner.Context.stop();
    // Joins the threads. This ends only because the context was stopped first: Work would
    // otherwise keep run() from returning. A second call finds no threads.
    runner.Threads.clear();
}

void IoThreads::WaitFor(const std::shared_future<void>& future) {
    constexpr std::chrono::milliseconds step(10);
    Runner& runner = Runner::Shared();
    while (future.wait_for(step) != std::future_status::ready) {
        const std::scoped_lock lock(runner.Mutex);
        if (!runner.Threads.empty()) continue;
        // A stopped context runs no handlers until it is restarted.
        runner.Context.restart();
        while (!IsReady(future) && runner.Context.run_one_for(step)) {
        }
    }
}

}  // namespace Velmora
