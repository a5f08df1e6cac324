#include "base/IoThreads.h"

#include <asio/executor_work_guard.hpp>
#include <asio/io_context.hpp>

#include "base/WorkerPool.h"

namespace Velmora {

namespace {

struct Runner {
    asio::io_context Context;
    asio::executor_work_guard<asio::io_context::executor_type> Work = asio::make_work_guard(Context);
    std::vector<std::jthread> Threads;

    Runner() {
        for (int i = 0; i < 4; ++i)
            Threads.push_back(StartThread("Io", [this](const std::stop_token&) { Context.run(); }));
    }
    ~Runner() { Stop(); }

    void Stop() {
        Context.stop();
        Threads.clear();
    }

    static Runner& Shared() {
        static Runner runner;
        return runner;
    }
};

}  // namespace

asio::io_context& IoThreads::Context() { return Runner::Shared().Context; }

void IoThreads::Stop() { Runner::Shared().Stop(); }

}  // namespace Velmora
