// Sends the data server a report about a download.
#include <fmt/format.h>

#include "base/Text.h"
#include "base/WorkerPool.h"
#include "data/delivery/DataLink.h"
#include "data/delivery/DataPatch.h"
#include "data/delivery/HttpStream.h"
#include "platform/Frame.h"

namespace Velmora::World {

namespace {

// Sends a report on a thread of its own, and then destroys its object.
class ReportSender : public Platform::Component {
  public:
    explicit ReportSender(std::function<void(const std::stop_token&)> send)
        : _thread(StartThread("DataReport", [this, send = std::move(send)](const std::stop_token& stop) {
              send(stop);
              _isDone = true;
          })) {}

    void Update() override {
        if (_isDone) Destroy(Object());
    }

  private:
    std::atomic<bool> _isDone = false;
    std::jthread _thread;  // the last field, so that the thread has ended before _isDone is destroyed
};

}  // namespace

static std::string PercentEncoded(std::string_view text) {
    std::string encoded;
    for (const char c : text) {
        const bool isPlain = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') ||
                             c == '-' || c == '.' || c == '_' || c == '~';
        encoded += isPlain ? std::string(1, c) : fmt::format("%{:02X}", static_cast<unsigned char>(c));
    }
    return encoded;
}

void DataPatch::Send(const std::string& host, std::string_view what, std::string_view device,
                     std::string_view line, const std::stop_token& stop) {
    if (host.empty() || line.empty()) return;
    constexpr std::size_t maxLength = 900;
    const std::u16string message =
        ToUtf16(fmt::format("LOG Log: {} {}: {}", what, device, line)).substr(0, maxLength);
    try {
        HttpStream stream(DataLink::Open(host, {4000, 4000, 4000}, stop));
        stream.Send(fmt::format("GET /perf?d={} HTTP/1.1\r\nConnection: close\r\n\r\n",
                                PercentEncoded(ToUtf8(message))));
        std::uint8_t byte;
        stream.Read({&byte, 1});
    } catch (const std::exception&) {
        // The app works without the report.
    }
}

void DataPatch::SendInBackground(const std::string& host, const std::string& what, const std::string& device,
                                 const std::string& line) {
    // Only the main thread can create objects.
    Platform::Frame::Post([=] {
        const auto object = Platform::SceneObject::Create("DataReport");
        object->SurviveLoads();
        object->Add<ReportSender>([=](const std::stop_token& stop) { Send(host, what, device, line, stop); });
    });
}

}  // namespace Velmora::World
