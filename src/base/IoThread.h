// The thread on which the sockets and timers of the process run.
#pragma once

namespace asio {
class io_context;
}

namespace Velmora {

class IoThread {
  public:
    // Started at first use, joined at exit. Handlers must be short: heavy work belongs on the worker pool.
    static asio::io_context& Context();
};

}  // namespace Velmora
