// The threads on which the sockets and timers of the process run.
#pragma once

namespace asio {
class io_context;
}

namespace Velmora {

class IoThreads {
  public:
    // Started at first use. There are few: long work belongs on the worker pool.
    static asio::io_context& Context();

    // Returns when what runs has ended; what waits never happens. Whoever quits the program calls it, since
    // static objects that the handlers use may die before the threads.
    static void Stop();
};

}  // namespace Velmora
