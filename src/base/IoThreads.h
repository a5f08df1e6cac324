// The threads on which the sockets and timers of the process run.
#pragma once

namespace asio {
class io_context;
}

namespace Velmora {

class IoThreads {
  public:
    // Started at first use, joined at exit. There are few: long work belongs on the worker pool.
    static asio::io_context& Context();
};

}  // namespace Velmora
