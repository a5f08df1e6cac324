// Connections for threads that wait: who the server is, and what ends a wait.
#include "base/NetStream.h"

#include <gtest/gtest.h>

#include <asio/write.hpp>
#include <cstdlib>
#include <filesystem>

#include "base/Errors.h"
#include "base/Files.h"
#include "standins/files/TempFolder.h"
#include "tests/support/FreshProcess.h"
#include "tests/support/RawServer.h"
#include "tests/support/TlsServer.h"

namespace Velmora {
namespace {

constexpr NetStream::Timeouts Patient{5000, 5000, 5000};

bool AnyKey(std::span<const std::uint8_t>) { return true; }

NetStream Open(const TlsServer& server, const std::string& host, const NetStream::KeyCheck& isRightKey,
               const NetStream::Timeouts& timeouts = Patient) {
    NetStream stream = NetStream::Connect("127.0.0.1", server.Port(), timeouts);
    stream.StartTls(host, isRightKey);
    return stream;
}

// By the ordinary rules.
bool Accepts(const TlsServer& server, const std::string& host) try {
    Open(server, host, {});
    return true;
} catch (const IoException&) {
    return false;
}

// Sends back what it gets until the other side ends.
void Echo(TlsServer::Stream& stream) {
    std::uint8_t bytes[1000];
    for (;;) asio::write(stream, asio::buffer(bytes, stream.read_some(asio::buffer(bytes))));
}

TEST(NetStream, TalksToTheServerWithTheRightKey) {
    TlsServer server(Echo);
    NetStream stream = Open(server, "127.0.0.1", [&](std::span<const std::uint8_t> key) {
        return std::ranges::equal(key, server.Key());
    });
    ByteBuffer sent(100'000), received(sent.size());
    for (std::size_t i = 0; i < sent.size(); ++i) sent[i] = static_cast<std::uint8_t>(i % 251);
    stream.Write(sent);
    for (std::size_t at = 0; at < received.size();) {
        const std::size_t most = at < 300 ? 1 : 50'000;  // a head byte by byte, then a body
        const std::size_t count =
            stream.Read(std::span(received).subspan(at, std::min(most, received.size() - at)));
        ASSERT_GT(count, 0u);
        at += count;
    }
    EXPECT_EQ(received, sent);
}

TEST(NetStream, RefusesEveryoneElse) {
    TlsServer server(Echo);
    EXPECT_THROW(Open(server, "127.0.0.1", [](auto) { return false; }), IoException);

    Testing::RawServer plain;
    std::thread hangUp([&] {
        plain.Accept();
        plain.Receive(1);
        plain.Close();
    });
    NetStream stream = NetStream::Connect("127.0.0.1", plain.Port(), Patient);
    EXPECT_THROW(stream.StartTls("127.0.0.1", AnyKey), IoException);
    hangUp.join();
}

// In a process of its own: the system's authorities are read once.
TEST(NetStreamDeathTest, TrustsWhomTheSystemTrusts) {
    Testing::InFreshProcess([] {
        TlsServer known(Echo), stranger(Echo);
        const Testing::TempFolder folder;
        const std::string file = folder / "authority.pem";
        Files::Replace(file, known.Certificate());
        setenv("SSL_CERT_FILE", file.c_str(), 1);
        EXPECT_TRUE(Accepts(known, "data.example"));
        EXPECT_FALSE(Accepts(known, "other.example"));
        EXPECT_FALSE(Accepts(stranger, "data.example"));
    });
}

TEST(NetStreamDeathTest, TrustsNoCertificateInTheCurrentFolder) {
    Testing::InFreshProcess([] {
        TlsServer stranger(Echo);
        const Testing::TempFolder folder;
        Files::Replace(folder / "stranger.pem", stranger.Certificate());
        unsetenv("SSL_CERT_FILE");
        std::filesystem::current_path(folder.Path);
        EXPECT_FALSE(Accepts(stranger, "data.example"));
    });
}

TEST(NetStream, EndsEveryWait) {
    TlsServer silent([](TlsServer::Stream& stream) {
        std::uint8_t byte;
        asio::read(stream, asio::buffer(&byte, 1));
    });
    std::uint8_t bytes[10];
    {
        NetStream stream = Open(silent, "127.0.0.1", AnyKey, {5000, 500, 5000});
        EXPECT_THROW(stream.Read(bytes), TimeoutException);
    }
    {
        NetStream stream = Open(silent, "127.0.0.1", AnyKey, {5000, 60'000, 5000});
        std::thread closer([&] {
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
            stream.Close();
        });
        EXPECT_THROW(stream.Read(bytes), IoException);
        closer.join();
    }
    {
        NetStream stream = Open(silent, "127.0.0.1", AnyKey);
        stream.Write(std::span(bytes, 1));
        EXPECT_EQ(stream.Read(bytes), 0u);  // the server has gone
    }
    EXPECT_THROW(NetStream::Connect("127.0.0.1", 1, Patient), IoException);
}

TEST(NetStream, AStopEndsTheHandshake) {
    const Testing::RawServer silent;
    std::stop_source stop;
    NetStream stream =
        NetStream::Connect("127.0.0.1", silent.Port(), {60'000, 60'000, 60'000}, stop.get_token());
    std::thread stopper([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        stop.request_stop();
    });
    EXPECT_THROW(stream.StartTls("127.0.0.1", AnyKey), IoException);
    stopper.join();
    EXPECT_THROW(NetStream::Connect("127.0.0.1", silent.Port(), Patient, stop.get_token()), IoException);
}

}  // namespace
}  // namespace Velmora
