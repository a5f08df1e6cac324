// Tests of NetStream: which servers it trusts, and what ends a call that waits.
#include "base/NetStream.h"

#include <gtest/gtest.h>

#include <array>
#include <asio/write.hpp>
#include <cstdlib>
#include <filesystem>

#include "base/Authorities.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Settings.h"
#include "standins/files/TempFolder.h"
#include "standins/phone/DiskFaults.h"
#include "tests/support/FreshProcess.h"
#include "tests/support/RawServer.h"
#include "tests/support/TlsServer.h"

namespace Velmora {
namespace {

// The values are milliseconds. The second one limits reading, as the timeout test below shows.
constexpr NetStream::Timeouts FiveSeconds{5000, 5000, 5000};

// For tests in which the server's identity doesn't matter.
bool AnyKey(std::span<const std::uint8_t>) { return true; }

NetStream Open(const TlsServer& server, const std::string& host, const NetStream::KeyCheck& isRightKey,
               const NetStream::Timeouts& timeouts = FiveSeconds) {
    // The connection goes to the local machine whatever the host is. The host matters only to TLS,
    // so invented names need no name lookup.
    NetStream stream = NetStream::Connect("127.0.0.1", server.Port(), timeouts);
    stream.StartTls(host, isRightKey);
    return stream;
}

// Whether the server's certificate is accepted without a KeyCheck.
bool IsTrusted(const TlsServer& server, const std::string& host) try {
    // An IoException while connecting counts as "not trusted" too, so a false result is meaningful
    // only if the server is running. Exceptions of other types reach the test.
    Open(server, host, {});
    return true;
} catch (const IoException&) {
    return false;
}

// Sends all received bytes back, until the client closes the connection.
void Echo(TlsServer::Stream& stream) {
    std::uint8_t bytes[1000];
    // read_some runs first and returns the count, so just the received bytes go back. The loop has
    // no other end than the exception thrown when the connection closes.
    for (;;) asio::write(stream, asio::buffer(bytes, stream.read_some(asio::buffer(bytes))));
}

// Returns the text of the IoException that call() throws.
template <class F> std::string ErrorOf(F call) try {
    call();
    // This text makes a call that wrongly succeeds fail the comparison in the test.
    return "no error";
} catch (const IoException& error) {
    return error.what();
}

TEST(NetStream, ExchangesDataWithTheServerThatHasTheRightKey) {
    TlsServer server(Echo);
    NetStream stream = Open(server, "127.0.0.1", [&](std::span<const std::uint8_t> key) {
        return std::ranges::equal(key, server.Key());
    });
    ByteBuffer sent(100'000), received(sent.size());
    for (std::size_t i = 0; i < sent.size(); ++i) sent[i] = static_cast<std::uint8_t>(i % 251);
    // Everything is sent before anything is read, so the echoed bytes have to wait in the buffers
    // of the connection. With much more data, both sides could block in writing.
    stream.Write(sent);
    for (std::size_t position = 0; position < received.size();) {
        // The first 300 bytes are read one by one, like the header of an HTTP response.
        const std::size_t most = position < 300 ? 1 : 50'000;
        const std::size_t count =
            stream.Read(std::span(received).subspan(position, std::min(most, received.size() - position)));
        // A count of 0 means that the connection has ended. The assertion leaves the test then,
        // because the loop would never finish.
        ASSERT_GT(count, 0u);
        position += count;
    }
    EXPECT_EQ(received, sent);
}

TEST(NetStream, RejectsServersWithAnotherKeyOrWithoutTls) {
    TlsServer server(Echo);
    NetStream other = NetStream::Connect("127.0.0.1", server.Port(), FiveSeconds);
    EXPECT_NE(ErrorOf([&] { other.StartTls("127.0.0.1", [](auto) { return false; }); }).find("expected key"),
              std::string::npos);
    // After a rejected key, the stream must not send anything, neither encrypted nor as plain
    // text.
    EXPECT_THROW(other.Write(std::array<std::uint8_t, 1>{}), IoException);

    Testing::RawServer plain;
    std::thread hangUp([&] {
        plain.Accept();
        // The first byte of the handshake shows that StartTls has begun, so the connection closes
        // in the middle of it and not before.
        plain.Receive(1);
        plain.Close();
    });
    NetStream stream = NetStream::Connect("127.0.0.1", plain.Port(), FiveSeconds);
    EXPECT_THROW(stream.StartTls("127.0.0.1", AnyKey), IoException);
    hangUp.join();
}

// Many servers have one address for several hosts, and need to know which one is meant. What arrived before
// the encryption may come from anybody, so it must not be read as if it were encrypted.
TEST(NetStream, NamesTheHostAndForgetsWhatArrivedUnencrypted) {
    const auto sendHost = [](TlsServer::Stream& stream) {
        // This is the name that the client sent in its handshake, so the answer shows what
        // StartTls passed on.
        const char* host = SSL_get_servername(stream.native_handle(), TLSEXT_NAMETYPE_host_name);
        asio::write(stream, asio::buffer(std::string(host ? host : "none")));
    };
    TlsServer server(sendHost, "plain");
    NetStream stream = NetStream::Connect("127.0.0.1", server.Port(), FiveSeconds);
    std::string text(12, ' ');
    const std::span bytes(reinterpret_cast<std::uint8_t*>(text.data()), text.size());
    // Reading a single byte of "plain" lets the rest arrive before the encryption starts. The next
    // Read has to begin with "data", not with "lain".
    EXPECT_EQ(stream.Read(bytes.first(1)), 1u);
    stream.StartTls("data.example", AnyKey);
    EXPECT_EQ(stream.Read(bytes), text.size());
    EXPECT_EQ(text, "data.example");
}

// These need processes of their own, because a process reads the list of authorities only once.
TEST(NetStreamDeathTest, TrustsTheAuthoritiesOfTheDeviceOrOfTheSettingsForTheRightHost) {
    for (const std::string source : {"file", "folder", "settings"})
        Testing::InFreshProcess([&source] {
            TlsServer trusted(Echo), unknown(Echo);
            const Testing::TempFolder folder;
            const std::string file = folder / "authority.pem";
            asio::ssl::context tls(asio::ssl::context::tls_server);
            Files::Replace(folder / "other.pem", SelfSigned::For(tls.native_handle(), "other").Certificate);
            // With "settings", the device's file holds the certificate of the unknown server. That
            // server must still be rejected, so the authorities of the settings replace those of
            // the device instead of adding to them.
            Files::Replace(file, (source == "settings" ? unknown : trusted).Certificate());
            // For "folder" the variable names a folder with two certificates, and the right one
            // has to be found beside other.pem.
            setenv("SSL_CERT_FILE", source == "folder" ? folder.Path.c_str() : file.c_str(), 1);
            if (source == "settings") Settings::Authorities = trusted.Certificate();
            if (source == "file") {
                Demo::DiskFaults::FailReads(1 << 30);
                // A failed attempt must not count as the one reading of the list: the checks below
                // need the real list in the same process.
                EXPECT_THROW(TrustedAuthorities(), IoException);
                Demo::DiskFaults::FailReads(0);
            }
            EXPECT_TRUE(IsTrusted(trusted, "data.example")) << source;
            EXPECT_FALSE(IsTrusted(trusted, "other.example")) << source;
            EXPECT_FALSE(IsTrusted(unknown, "data.example")) << source;
        });
}

TEST(NetStreamDeathTest, IgnoresCertificatesInTheCurrentFolder) {
    Testing::InFreshProcess([] {
        TlsServer unknown(Echo);
        const Testing::TempFolder folder;
        Files::Replace(folder / "unknown.pem", unknown.Certificate());
        // Without the variable, the authorities come from elsewhere. The current folder holds the
        // matching certificate and must not be among the places searched.
        unsetenv("SSL_CERT_FILE");
        std::filesystem::current_path(folder.Path);
        EXPECT_FALSE(IsTrusted(unknown, "data.example"));
    });
}

TEST(NetStream, StopsWaitingAfterATimeoutAClosedConnectionAndARefusal) {
    TlsServer silent([](TlsServer::Stream& stream) {
        std::uint8_t byte;
        // The server says nothing until it gets one byte, then its handler returns and the
        // connection ends. The first two blocks send nothing and so keep it waiting.
        asio::read(stream, asio::buffer(&byte, 1));
    });
    std::uint8_t bytes[10];
    {
        NetStream stream = Open(silent, "127.0.0.1", AnyKey, {5000, 500, 5000});
        EXPECT_TRUE(ErrorOf([&] { stream.Read(bytes); }).ends_with(": reading timed out"));
    }
    {
        // Reading may take a minute here, so it is Close, called from another thread, that ends
        // the wait. The short sleep lets Read begin first.
        NetStream stream = Open(silent, "127.0.0.1", AnyKey, {5000, 60'000, 5000});
        std::thread closer([&] {
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
            stream.Close();
        });
        EXPECT_TRUE(ErrorOf([&] { stream.Read(bytes); }).ends_with(": closed"));
        closer.join();
    }
    {
        NetStream stream = Open(silent, "127.0.0.1", AnyKey);
        stream.Write(std::span(bytes, 1));
        // An orderly end by the server yields 0, while a timeout or a Close of one's own throws.
        EXPECT_EQ(stream.Read(bytes), 0u);  // the server has closed the connection
    }
    // Normally nothing listens on port 1, so the system refuses at once.
    EXPECT_EQ(ErrorOf([] { NetStream::Connect("127.0.0.1", 1, FiveSeconds); }),
              "127.0.0.1:1: Connection refused");
    // These are the numbers just outside the valid range of 1 to 65535. They are errors of the
    // caller, hence another exception than for a failed connection.
    for (const int port : {0, 65536})
        EXPECT_THROW(NetStream::Connect("127.0.0.1", port, FiveSeconds), ArgumentException);
}

TEST(NetStream, AStopRequestEndsTheTlsHandshake) {
    // This server never accepts, but the system completes the TCP connection by itself. Connect
    // therefore succeeds, and StartTls waits for an answer that never comes.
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
    // A stop requested beforehand makes even a new connection fail.
    EXPECT_THROW(NetStream::Connect("127.0.0.1", silent.Port(), FiveSeconds, stop.get_token()), IoException);
}

}  // namespace
}  // namespace Velmora
