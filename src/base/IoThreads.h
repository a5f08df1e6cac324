// The threads on which the sockets and timers of the process run.
#pragma once

#include <future>

namespace asio {
class io_context;
}

namespace Velmora {

class IoThreads {
  public:
    // Started at first use. There are few: long work belongs on the worker pool.
    static asio::io_context& Context();

    // Returns when what runs has ended; what waits has to wait for ever. Whoever ends the program calls it,
    // since static objects that the handlers use may go before the threads do.
    static void Stop();

    // Waits for something that these threads bring about. Once they are stopped, the caller does their work.
    static void Await(const std::shared_future<void>& end);
};

}  // namespace Velmora
