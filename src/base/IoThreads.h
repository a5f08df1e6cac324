// The threads on which the sockets and timers of the process run.
#pragma once

#include <future>

namespace asio {
class io_context;
}

namespace Velmora {

class IoThreads {
  public:
    // Starts the threads when it is called for the first time. There are only four, so a handler must not do
    // long work: that belongs on the WorkerPool.
    static asio::io_context& Context();

    // Stops the threads after their current handlers, and waits for that. Handlers that are still queued do
    // not run, except during WaitFor. The program calls this before it ends, because handlers may use static
    // objects, which are destroyed then.
    static void Stop();

    // Waits for a future that these threads complete. If they have been stopped, the calling thread runs
    // their handlers until the future is ready.
    static void WaitFor(const std::shared_future<void>& future);
};

}  // namespace Velmora
