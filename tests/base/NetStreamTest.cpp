// Connections for threads that wait: who the server is, and what ends a wait.
#include "base/NetStream.h"

#include <gtest/gtest.h>

#include <asio/write.hpp>

#include "base/Errors.h"
#include "tests/support/TlsServer.h"

namespace Velmora {
namespace {

constexpr NetStream::Timeouts Patient{5000, 5000, 5000};

// Sends back what it gets until the other side ends.
void Echo(TlsServer::Stream& stream) {
    std::uint8_t bytes[1000];
    for (;;) asio::write(stream, asio::buffer(bytes, stream.read_some(asio::buffer(bytes))));
}

TEST(NetStream, TalksToTheServerWithTheRightKey) {
    TlsServer server(Echo);
    auto isRight = [&](std::span<const std::uint8_t> key) { return std::ranges::equal(key, server.Key()); };
    {
        NetStream stream = NetStream::ConnectTls("127.0.0.1", server.Port(), Patient, isRight);
        ByteBuffer sent(100'000), received(sent.size());
        for (std::size_t i = 0; i < sent.size(); ++i) sent[i] = static_cast<std::uint8_t>(i % 251);
        stream.Write(sent);
        for (std::size_t at = 0; at < received.size();) {
            const std::size_t count = stream.Read(std::span(received).subspan(at));
            ASSERT_GT(count, 0u);
            at += count;
        }
        EXPECT_EQ(received, sent);
    }
    EXPECT_THROW(NetStream::ConnectTls("127.0.0.1", server.Port(), Patient, [](auto) { return false; }),
                 IoException);
    EXPECT_THROW(NetStream::ConnectTls("localhost", server.Port(), Patient),
                 IoException);  // signed by nobody
}

TEST(NetStream, EndsEveryWait) {
    TlsServer silent([](TlsServer::Stream& stream) {
        std::uint8_t byte;
        asio::read(stream, asio::buffer(&byte, 1));
    });
    std::uint8_t bytes[10];
    auto open = [&](int readMs) {
        return NetStream::ConnectTls("127.0.0.1", silent.Port(), {5000, readMs, 5000},
                                     [](auto) { return true; });
    };
    {
        NetStream stream = open(50);
        EXPECT_THROW(stream.Read(bytes), TimeoutException);
    }
    {
        NetStream stream = open(60'000);
        std::thread closer([&] {
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
            stream.Close();
        });
        EXPECT_THROW(stream.Read(bytes), IoException);
        closer.join();
    }
    {
        NetStream stream = open(5000);
        stream.Write(std::span(bytes, 1));
        EXPECT_EQ(stream.Read(bytes), 0u);  // the server has gone
    }
    EXPECT_THROW(NetStream::Connect("127.0.0.1", 1, Patient), IoException);
}

}  // namespace
}  // namespace Velmora
