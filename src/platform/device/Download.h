// Gets an address into a file, off the main thread and for as long as it takes. Letting go of a running
// download ends it.
#pragma once

#include <atomic>
#include <cstdint>
#include <string>
#include <thread>

namespace Velmora::Platform {

class Download {
  public:
    Download(std::string address, std::string path);
    ~Download() { Abort(); }
    Download(const Download&) = delete;
    Download& operator=(const Download&) = delete;

    std::int64_t Received() const { return _received; }  // bytes so far
    bool IsDone() const { return _isDone; }
    // Once it is done: the server's code, 0 without an answer; and why it failed, empty when it did not.
    int StatusCode() const { return _answer; }
    const std::string& Error() const { return _error; }

    // Deletes what has come. Returns when the file is no longer in use.
    void Abort();

  private:
    void Run(const std::stop_token& stop);

    const std::string _address, _path;
    std::atomic<std::int64_t> _received = 0;
    std::atomic<bool> _isDone = false;
    int _answer = 0;
    std::string _error;
    std::jthread _thread;  // last: it uses all of these
};

}  // namespace Velmora::Platform
