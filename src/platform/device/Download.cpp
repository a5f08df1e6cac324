#include "platform/device/Download.h"

#include <curl/curl.h>

#include <memory>

#include "base/Authorities.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/WorkerPool.h"

namespace Velmora::Platform {

namespace {

struct Target {
    FileHandle File;
    std::atomic<std::int64_t>& Received;

    // Writes what curl has received. Any result other than `count` makes curl abort the download.
    static std::size_t Write(char* bytes, std::size_t, std::size_t count, Target* target) try {
        target->File.Write({reinterpret_cast<const std::uint8_t*>(bytes), count});
        target->Received += static_cast<std::int64_t>(count);
        return count;
    } catch (const IoException&) {
        return 0;
    }
};

}  // namespace

Download::Download(std::string address, std::string path)
    : _address(std::move(address)),
      _path(std::move(path)),
      _thread(StartThread("download", [this](auto stop) {
          try {
              Run(stop);
          } catch (const std::exception& error) {
              _error = error.what();
          }
          _isDone = true;
      })) {}

void Download::Run(const std::stop_token& stop) {
    Target target{FileHandle(_path, FileHandle::Mode::Write), _received};
    const std::unique_ptr<CURLM, decltype(&curl_multi_cleanup)> requests(curl_multi_init(),
                                                                         curl_multi_cleanup);
    const std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> request(curl_easy_init(), curl_easy_cleanup);
    if (!requests || !request) throw OutOfMemoryException("no memory for a download");
    CURL* const get = request.get();
    curl_easy_setopt(get, CURLOPT_URL, _address.c_str());
    curl_easy_setopt(get, CURLOPT_PROTOCOLS_STR, "http,https");
    curl_easy_setopt(get, CURLOPT_REDIR_PROTOCOLS_STR, "https");
    curl_easy_setopt(get, CURLOPT_FOLLOWLOCATION, 1L);
    curl_easy_setopt(get, CURLOPT_FAILONERROR, 1L);
    curl_easy_setopt(get, CURLOPT_NOSIGNAL, 1L);
    // Abort() must not wait for a name server that does not respond.
    curl_easy_setopt(get, CURLOPT_QUICK_EXIT, 1L);
    // Notices within a minute that the server has closed the connection while the phone had no signal.
    curl_easy_setopt(get, CURLOPT_TCP_KEEPALIVE, 1L);
    const std::string& authorities = TrustedAuthorities();
    curl_blob certificates{const_cast<char*>(authorities.data()), authorities.size(), CURL_BLOB_NOCOPY};
    curl_easy_setopt(get, CURLOPT_CAINFO_BLOB, &certificates);
    curl_easy_setopt(get, CURLOPT_CAPATH, nullptr);
    curl_easy_setopt(get, CURLOPT_WRITEFUNCTION, &Target::Write);
    curl_easy_setopt(get, CURLOPT_WRITEDATA, &target);
    curl_multi_add_handle(requests.get(), get);

    const std::stop_callback wake(stop, [&] { curl_multi_wakeup(requests.get()); });
    int running = 1;
    while (running && !stop.stop_requested()) {
        curl_multi_perform(requests.get(), &running);
        if (running) curl_multi_poll(requests.get(), nullptr, 0, 1000, nullptr);
    }
    if (running) _error = "aborted";
    int left = 0;
    if (const CURLMsg* end = curl_multi_info_read(requests.get(), &left))
        _error = end->data.result == CURLE_OK ? "" : curl_easy_strerror(end->data.result);
    long statusCode = 0;
    curl_easy_getinfo(get, CURLINFO_RESPONSE_CODE, &statusCode);
    _statusCode = static_cast<int>(statusCode);
    curl_multi_remove_handle(requests.get(), get);
}

void Download::Abort() {
    if (_isDone) return;
    _thread.request_stop();
    _thread.join();
    if (_error.empty()) return;  // the download was completed before the thread noticed the request to stop
    try {
        Files::Delete(_path);
    } catch (const IoException&) {
        // The incomplete file does no harm, and the destructor, which calls this function, must not throw.
    }
}

}  // namespace Velmora::Platform
