// Downloads a web address into a file, on a thread of its own. Destroying a Download that is still running
// aborts it.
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

    std::int64_t Received() const { return _received; }  // the number of bytes
    bool IsDone() const { return _isDone; }
    // Only valid once IsDone() is true: the HTTP status code, or 0 if there was no response.
    int StatusCode() const { return _statusCode; }
    // Only valid once IsDone() is true: the reason for a failure, or an empty text after a success. After a
    // failure, there may be an incomplete file.
    const std::string& Error() const { return _error; }

    // Stops the download, waits for its thread, and deletes the incomplete file. Does nothing if the download
    // is done.
    void Abort();

  private:
    void Run(const std::stop_token& stop);

    const std::string _address, _path;
    std::atomic<std::int64_t> _received = 0;
    std::atomic<bool> _isDone = false;
    int _statusCode = 0;
    std::string _error;
    std::jthread _thread;  // must be the last field, because the thread uses all others
};

}  // namespace Velmora::Platform
