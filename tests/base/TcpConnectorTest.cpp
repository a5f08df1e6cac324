// Tests of TcpConnector with servers that do not respond, and with a replacement for the system's look-up of
// host names. Also tests IoThreads.
#include "base/TcpConnector.h"

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <netdb.h>

#include <asio/post.hpp>
#include <atomic>
#include <chrono>
#include <cstring>
#include <thread>

#include "base/Errors.h"
#include "base/Futures.h"
#include "base/IoThreads.h"
#include "base/NetStream.h"
#include "base/Spawn.h"
#include "tests/support/FreshProcess.h"
#include "tests/support/RawServer.h"
#include "tests/support/SilentServer.h"
#include "tests/support/TlsServer.h"

static std::atomic<bool> isStuckLookUpReleased = false;

// Replaces the system's function. The look-up of "stuck.test" does not return until it is released, and
// "two.test" has the addresses 127.0.0.2 and 127.0.0.1. "v4.test" is found if only IPv4 addresses are looked
// up, but otherwise not until it is released. "v6.test" has no IPv4 address, and is found after 1.5 s. Both
// lead to 127.0.0.1, because not every machine has IPv6. AI_ADDRCONFIG has the same effect as on a machine
// without a network: if only IPv4 addresses are looked up, no host is found.
extern "C" int getaddrinfo(const char* host, const char* service, const addrinfo* hints, addrinfo** found) {
    static const auto original = reinterpret_cast<decltype(&getaddrinfo)>(dlsym(RTLD_NEXT, "getaddrinfo"));
    const std::string name = host ? host : "";
    const bool isOnlyV4 = hints && hints->ai_family == AF_INET;
    if (isOnlyV4 && (hints->ai_flags & AI_ADDRCONFIG)) return EAI_NONAME;
    while ((name == "stuck.test" || (name == "v4.test" && !isOnlyV4)) && !isStuckLookUpReleased)
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    if (name == "v6.test") {
        if (isOnlyV4) return EAI_NONAME;
        std::this_thread::sleep_for(std::chrono::milliseconds(1500));
    }
    if (name == "v4.test" || name == "v6.test") return original("127.0.0.1", service, hints, found);
    if (name != "two.test") return original(host, service, hints, found);
    const int error = original("127.0.0.2", service, hints, found);
    return error ? error : original("127.0.0.1", service, hints, &(*found)->ai_next);
}

namespace Velmora {
namespace {

TEST(TcpConnector, ConnectsDespiteASilentAddressAndABlockedLookUpOfAnotherHost) {
    const Testing::RawServer server;
    const Testing::SilentServer silent("127.0.0.2", server.Port());
    std::stop_source stop;
    std::thread stuck([&] {
        EXPECT_THROW(NetStream::Connect("stuck.test", 80, {60'000, 1, 1}, stop.get_token()), IoException);
    });
    NetStream::Connect("two.test", server.Port(), {5000, 1, 1});
    EXPECT_THROW(NetStream::Connect("127.0.0.2", server.Port(), {100, 1, 1}), TimeoutException);
    stop.request_stop();
    stuck.join();
    isStuckLookUpReleased = true;
}

TEST(TcpConnector, UsesTheFirstAddressesThatArriveIfTheLookUpIsSlow) {
    isStuckLookUpReleased = false;
    const Testing::RawServer server;
    NetStream::Connect("v4.test", server.Port(), {10'000, 1, 1});
    NetStream::Connect("v6.test", server.Port(), {10'000, 1, 1});
    isStuckLookUpReleased = true;
}

// Behind a load balancer, some servers may be down although their addresses still accept connections.
TEST(TcpConnector, BeginsWithAnotherAddressAfterAServerHasNotReplied) {
    const TlsServer server([](TlsServer::Stream&) {});
    Testing::SilentServer silent("127.0.0.2", server.Port());
    silent.AcceptConnections();
    const auto connect = [&](int readMs = 300) {
        return NetStream::Connect("two.test", server.Port(), {5000, readMs, 5000});
    };
    const auto startTls = [](NetStream stream) { stream.StartTls("two.test", [](auto) { return true; }); };
    NetStream first = connect();
    NetStream second = connect();  // two failures at the same time must not lead back to the first address
    EXPECT_THROW(startTls(std::move(first)), TimeoutException);
    EXPECT_THROW(startTls(std::move(second)), TimeoutException);
    EXPECT_NO_THROW(startTls(connect(10'000)));
}

TEST(TcpConnector, ConnectsToLocalhostWithoutANetwork) {
    const Testing::RawServer server;
    const auto connector = TcpConnector::Make();
    const auto port = static_cast<std::uint16_t>(server.Port());
    Spawn(IoThreads::Context().get_executor(),
          connector->Connect("localhost", port, TcpConnector::Addresses::V4), asio::use_future)
        .get();
}

TEST(TcpConnector, SaysWhyThereIsNoConnection) {
    const Testing::SilentServer silent;
    const auto errorOf = [&](const char* host, asio::error_code abortReason) -> std::string {
        const auto connector = TcpConnector::Make();
        auto connecting = Spawn(
            IoThreads::Context().get_executor(),
            connector->Connect(host, static_cast<std::uint16_t>(silent.Port()), TcpConnector::Addresses::V4),
            asio::use_future);
        if (abortReason) connector->Abort(abortReason);
        try {
            connecting.get();
            return "connected";
        } catch (const IoException& error) {
            return error.what();
        }
    };
    EXPECT_EQ(errorOf("127.0.0.1", asio::error::host_unreachable), "No route to host");
    EXPECT_EQ(errorOf("v6.test", {}), "Host not found (authoritative)");
}

TEST(IoThreadsDeathTest, WaitForRunsHandlersEvenAfterTheThreadsWereStopped) {
    Testing::InFreshProcess([] {
        std::promise<void> done;
        IoThreads::Stop();
        asio::post(IoThreads::Context(), [&done] { done.set_value(); });
        const std::shared_future<void> isDone = done.get_future().share();
        IoThreads::WaitFor(isDone);
        EXPECT_TRUE(IsReady(isDone));
    });
}

TEST(TcpConnector, StaysAliveBetweenTheCallOfConnectAndItsStart) {
    std::shared_ptr<TcpConnector> connector = TcpConnector::Make();
    const std::weak_ptr<TcpConnector> observer = connector;
    {
        const auto connecting = connector->Connect("127.0.0.1", 1, TcpConnector::Addresses::All);
        connector.reset();  // a caller may give up before a thread has begun to connect
        EXPECT_FALSE(observer.expired());
    }
    EXPECT_TRUE(observer.expired());
}

}  // namespace
}  // namespace Velmora
