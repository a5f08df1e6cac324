// Tests of the game client against the stand-in servers: a complete game from the login to the city, and what
// can go wrong on the way.
#include "net/client/GameClient.h"

#include <dlfcn.h>
#include <fmt/format.h>
#include <gtest/gtest.h>
#include <netdb.h>
#include <sys/syscall.h>
#include <time.h>
#include <unistd.h>

#include <asio/io_context.hpp>
#include <asio/ip/udp.hpp>
#include <atomic>
#include <cerrno>
#include <cmath>
#include <map>
#include <thread>

#include "base/Clock.h"
#include "base/Futures.h"
#include "base/Random.h"
#include "base/Text.h"
#include "net/catalogue/field/field.h"
#include "net/client/RateLimitedLog.h"
#include "net/codec/PacketRegistry.h"
#include "net/messages/Agents.h"
#include "net/messages/CarStates.h"
#include "net/messages/Characters.h"
#include "net/messages/FieldEntry.h"
#include "net/messages/Handshake.h"
#include "net/messages/LoginMessages.h"
#include "net/messages/Npcs.h"
#include "net/messages/Peers.h"
#include "net/messages/Relay.h"
#include "net/transport/Connection.h"
#include "net/transport/Datagrams.h"
#include "net/transport/Frames.h"
#include "net/transport/PacketCipher.h"
#include "standins/servers/GameServer.h"
#include "tests/net/messages/MessageFields.h"
#include "tests/support/RawServer.h"
#include "tests/support/Recorded.h"
#include "tests/support/SilentServer.h"
#include "tests/support/Soak.h"

// Atomic because threads of the client may read the clock while a test adds to it. Nothing
// subtracts from it, so a simulated sleep stays in effect for the tests that run later in the same
// process.
static std::atomic<int> secondsAsleep = 0;  // how long the simulated phone has slept so far

// Replaces the function of the C library. Only the clock that counts sleep has advanced while the phone
// slept.
extern "C" int clock_gettime(clockid_t clock, timespec* time) noexcept {
    // Asks the kernel directly, because a call of clock_gettime by name would come back to this
    // function and never end.
    const long result = syscall(SYS_clock_gettime, clock, time);
    // Clocks such as CLOCK_MONOTONIC pass through unchanged. Code that measures a wait with one of
    // them does not notice the simulated sleep, while code that reads CLOCK_BOOTTIME sees the time
    // jump.
    if (clock == CLOCK_BOOTTIME) time->tv_sec += secondsAsleep;
    return static_cast<int>(result);
}

// Replaces the system's function. "two.test" has the addresses 127.0.0.2 and 127.0.0.1.
extern "C" int getaddrinfo(const char* host, const char* service, const addrinfo* hints, addrinfo** found) {
    // RTLD_NEXT finds the next definition after this one, which is the real function. The static
    // variable keeps it, so the search happens once.
    static const auto original = reinterpret_cast<decltype(&getaddrinfo)>(dlsym(RTLD_NEXT, "getaddrinfo"));
    // The null check must come first: a caller may pass no host, and comparing a null pointer with
    // a std::string is undefined.
    if (!host || host != std::string("two.test")) return original(host, service, hints, found);
    const int error = original("127.0.0.2", service, hints, found);
    // Hangs the result of the second lookup behind the first entry, so callers that walk the list
    // try the broken address before the working one. If the first lookup fails, its error is
    // returned and the list is not touched.
    return error ? error : original("127.0.0.1", service, hints, &(*found)->ai_next);
}

// Replaces the system's function. It never knows the address 127.0.0.2, as if that server had reset each
// connection immediately.
extern "C" int getpeername(int socket, sockaddr* address, socklen_t* size) noexcept {
    // The system call is used for the same reason as in clock_gettime. On failure, syscall returns
    // -1 and sets errno, just as getpeername does, so that result can be passed on as it is.
    const long result = syscall(SYS_getpeername, socket, address, size);
    const auto* peer = reinterpret_cast<const sockaddr_in*>(address);
    // The address is examined only after a successful call, because otherwise the buffer may hold
    // nothing useful. ENOTCONN is what the system reports for a socket that has no peer any more.
    if (result != 0 || peer->sin_addr.s_addr != inet_addr("127.0.0.2")) return static_cast<int>(result);
    errno = ENOTCONN;
    return -1;
}

namespace Velmora::Protocol::GameServer {
namespace {

using Core::Packets::RawPacket;
using Demo::GameServer;
using namespace std::chrono_literals;

// Checks the condition up to 2000 times with pauses of 10 ms, so it gives up after about 20
// seconds plus the time that the condition itself takes. A condition that already holds costs no
// wait. It runs repeatedly, so it may have side effects only if these can be repeated, as with
// CountPolled.
template <class F> bool Eventually(F condition) {
    for (int i = 0; i < 2000; ++i) {
        if (condition()) return true;
        std::this_thread::sleep_for(10ms);
    }
    return false;
}

// The first message of a server, which contains the key.
ByteBuffer FirstAcceptFrame() {
    // The message keeps its default fields and is written without a key. A test can therefore work
    // out the key that the client derives from it, as ALoginSendsItsOwnMessageFirst does.
    Core::Packets::PacketWriter frame(64);
    std::uint32_t noKey = 0;
    Core::Net::Frames::Write(PcFirstAccept(), noKey, frame);
    return frame.ToArray();
}

// Gives each test a client of its own, whose log lines and polled messages are collected for later
// checks. The server is not started here, because most tests need special options: call
// StartServer before Login or anything else that uses Server.
class GameClientTest : public testing::Test {
  protected:
    // Log lines can arrive on a thread of the client while the test reads them, so both sides take
    // the mutex.
    GameClientTest() {
        Client.SetLog([this](const std::string& line) {
            std::scoped_lock lock(Mutex);
            Lines.push_back(line);
        });
    }
    // The log function uses the members of this test, so the client must end before they are destroyed.
    ~GameClientTest() override { Client.DisposeAsync().wait(); }

    // Overrides the caller's KeepsMessages, because the tests look at what the server has
    // received. A second call creates the new server before the assignment destroys the previous
    // one, so for a moment both exist, and tests must ask for the current Port().
    void StartServer(GameServer::Options options = {}) {
        options.KeepsMessages = true;
        Server = std::make_unique<GameServer>(std::move(options));
    }
    // Blocks until the login has ended. LoginAsync returns no value on success and a text for the
    // player on failure, so an empty string means success here.
    std::string Login(const std::string& password = "pass") {
        return Client.LoginAsync("127.0.0.1", Server->Port(), "user", password).get().value_or("");
    }
    // Returns how many log lines contain the text.
    std::ptrdiff_t CountLogged(const std::string& text) {
        // The result serves as a number and also as a condition, where 0 means that no line
        // contains the text. Do not call it while holding Mutex, which cannot be locked twice by
        // the same thread.
        std::scoped_lock lock(Mutex);
        return std::ranges::count_if(Lines,
                                     [&](const std::string& line) { return line.find(text) != line.npos; });
    }
    // Polls the client. Returns how many of all messages so far came from this connection and begin with the
    // text.
    int CountPolled(const std::string& from, const std::string& text) {
        // Inbox keeps what earlier calls have polled, whichever connection they asked about. The
        // count therefore covers the whole test and cannot fall, which makes it usable inside
        // Eventually. An empty text matches every message of the connection.
        int count = 0;
        std::size_t before;
        do {  // a single Poll may return before it has delivered everything
            before = Inbox.size();
            Client.Poll([&](const std::string& name, const GameClient::Message& message) {
                // Adds the name of the lost connection, so that tests can look for a text like
                // "Disconnected from game".
                const auto* closed = dynamic_cast<const Disconnected*>(message.get());
                Inbox.emplace_back(name, message->ToString() + (closed ? " from " + closed->Who : ""));
            });
        } while (Inbox.size() != before);
        for (const auto& [name, message] : Inbox) count += name == from && message.starts_with(text);
        return count;
    }

    // Lists the messages that each server has received, with their fields. Left out are the name of this
    // machine, the times from `start` to `end`, and all echo requests after the first one, because these
    // differ each time.
    std::string DescribeReceived(std::uint32_t start, std::uint32_t end) const {
        // Groups the messages by server, in the order of the names. Messages to different servers
        // can overtake each other, but the order within one server matters and is kept.
        std::map<std::string, std::string> texts;
        for (const auto& [server, message] : Server->Received()) {
            std::string text = Testing::Describe(*message);
            if (const auto* first = dynamic_cast<const PqFirstPacket*>(message.get())) {
                // The buffer is filled with zeros and its last byte is withheld from gethostname,
                // so the name is terminated even if it had to be cut.
                char machine[256] = {};
                gethostname(machine, sizeof machine - 1);
                EXPECT_EQ(ToUtf8(first->MachineName), machine);
                // Works on a copy, because the server's record of the message must stay as it was
                // received.
                PqFirstPacket others = *first;
                others.MachineName.clear();
                text = Testing::Describe(others);
            } else if (const auto* car = dynamic_cast<const GopCarStatus*>(message.get())) {
                GopCarStatus others = *car;
                // One unsigned comparison tests both limits. With start 100 and end 150, a time of
                // 120 gives 20 <= 50 and is blanked, but 90 wraps around to 4294967286 and stays
                // visible in the text. It also works if the server's time overflows between start
                // and end.
                if (car->Time - start <= end - start) others.Time = 0;
                text = Testing::Describe(others);
            }
            std::string& all = texts[server];
            // An echo request is kept only as the first message of its server. How many follow
            // depends on the speed of the machine, so they would make the result differ between
            // runs.
            if (message->Id() != PqUdpEcho::ClassId || all.empty()) all += "    " + text + "\n";
        }
        std::string result;
        for (const auto& [server, text] : texts) result += server + "\n" + text;
        return result;
    }

    // Guards Lines, which the log function fills. Inbox needs no lock, because it is filled inside
    // Poll, which the tests call from their own thread.
    std::mutex Mutex;
    std::vector<std::string> Lines;
    std::vector<std::pair<std::string, std::string>> Inbox;
    std::unique_ptr<GameServer> Server;
    // Declared last, so it is destroyed before the server and the containers above it.
    GameClient Client;
};

TEST_F(GameClientTest, LogsInDrivesAndLeaves) {
    // Listing GopCarStatus here makes the first two car states go to an agent. Later in the test,
    // the same class must switch to the relay.
    StartServer({.ServedByAgents = {GopCarStatus::ClassId, PqEnterField::ClassId}});
    ASSERT_EQ(Login("secret"), "");
    EXPECT_EQ(Client.AccountId(), GameServer::Account);
    const auto& before = Client.Characters();
    ASSERT_EQ(before.size(), 1u);
    const auto [result, characters] = Client.CreateCharacterAsync(u"Mali", 2).get();
    EXPECT_EQ(result, 0);
    EXPECT_EQ(before.size(), 1u);  // the old list must not change, because a screen may still show it
    EXPECT_EQ(characters.back().Name, u"Mali");

    ASSERT_EQ(Client.SelectAsync(GameServer::Character).get(), std::nullopt);
    EXPECT_EQ(Client.CharacterName(), u"Nok");
    EXPECT_EQ(Client.Selected()->Character.Level, 12);
    EXPECT_TRUE(CountLogged("agent agent2@"));

    // Until the relay replies, car states go to the agent that serves them.
    Client.SendCarStatus(1, 2, 3, /*yaw*/ 1, /*speed*/ 9);
    // The arguments all differ, so two fields that were mixed up would show in the recorded text.
    Client.SendCarStatus(1, 2, 3, 0.1f, 0.2f, 0.3f, 0.4f, 5, 6, 7, /*interval*/ 70, 8, 9, 10,
                         /*flags*/ 0x100);

    ASSERT_TRUE(Client.EnterFieldAsync(GameClient::CityRegion(600, 1300), 600, 1300, 5).get());
    // Must be read after the field has been entered and before the next car state is sent, because
    // DescribeReceived blanks only times from here on.
    const std::uint32_t start = Client.ServerNow();
    EXPECT_NEAR(static_cast<double>(start), static_cast<double>(Clock::Milliseconds() + 1'000'000), 10'000);
    ASSERT_TRUE(Eventually([&] { return Client.UdpOn(); }));
    // The relay has replied by now, so this state must arrive as a datagram and no longer at the
    // agent.
    Client.SendCarStatus(4, 5, 6, 0, 0);
    EXPECT_TRUE(Eventually([&] { return Server->Count<GopCarStatus>("udp") == 1; }));
    EXPECT_TRUE(Eventually([&] { return Client.UdpStates() > 0; }));
    EXPECT_TRUE(CountLogged("first udp state from 8"));
    EXPECT_GT(CountPolled("udp", "GopCarStatus"), 0);
    // Replies to echo requests are a matter between the client and the relay, and the game must
    // not see them.
    EXPECT_EQ(CountPolled("udp", "PrUdpEcho"), 0);
    // The reply comes over the connection to the game server, although the agents are listed for
    // PqEnterField.
    EXPECT_EQ(CountPolled("game", "PrEnterField"), 1);

    Client.KeepAlive();
    Client.SendMoveField(GameClient::CityRegion(4, 5), 4, 5, 6);
    const std::uint32_t end = Client.ServerNow();
    // Even if the client is disposed of immediately, the servers must learn that the player has left.
    Client.LeaveField();
    Client.DisposeAsync().wait();
    // The end of DisposeAsync says nothing about how far the servers have got with reading, so
    // their counts need a wait.
    for (const std::string server : {"game", "agent1", "agent2"})
        EXPECT_TRUE(Eventually([&] { return Server->Count<PqLeaveField>(server) == 1; })) << server;
    EXPECT_FALSE(Client.Connected());
    // The messages that report the closed connections can still be polled after the client has
    // been disposed of.
    EXPECT_EQ(CountPolled("game", "Disconnected from game"), 1);
    EXPECT_EQ(CountPolled("agent1", "Disconnected from agent1"), 1);
    EXPECT_GT(Client.UdpStates(), 0);
    // The comparison is possible only now: PqLeaveField was the last message on each TCP
    // connection, so what was sent before it has arrived too, and the datagram was awaited above.
    EXPECT_TRUE(Testing::IsAsRecorded("net/client/Evening.txt", DescribeReceived(start, end)));
}

TEST_F(GameClientTest, KnowsTheTimeOfTheServerAfterThePhoneHasSlept) {
    StartServer();
    ASSERT_EQ(Login(), "");
    ASSERT_TRUE(Client.EnterFieldAsync(0, 0, 0, 0).get());
    const std::uint32_t before = Client.ServerNow();
    const std::int64_t start = Clock::Milliseconds();
    // One hour is 3,600,000 ms. ServerNow must advance by that much, because the server did not
    // sleep, whereas Clock::Milliseconds must not, because the client's waits depend on it.
    secondsAsleep += 3600;
    EXPECT_NEAR(Client.ServerNow() - before, 3'600'000, 10'000);
    EXPECT_LT(Clock::Milliseconds() - start, 10'000) << "Waits must not end because the phone has slept.";
}

TEST_F(GameClientTest, TellsThePlayerWhyTheServerRefused) {
    struct Case {
        GameServer::Options Options;
        std::string Text;
    };
    // Error 4 has a text of its own, while 7 falls back to the general one with its number.
    // LoginResult is refused both as 0 and as 2, so the client cannot take every value other than
    // 0 for success.
    for (const Case& c : {Case{{.FirstResult = 3}, "เซิร์ฟเวอร์ไม่รับ client นี้ (result 3)"},
                          Case{{.LoginResult = 0, .LoginError = 4}, "ไอดีหรือรหัสผ่านไม่ถูกต้อง"},
                          Case{{.LoginResult = 0, .LoginError = 7}, "login ไม่ผ่าน (error 7)"},
                          Case{{.LoginResult = 2}, "login ไม่ผ่าน (error 0)"}}) {
        // The same client is used for all cases, so each login also has to work after a failed
        // one.
        StartServer(c.Options);
        EXPECT_EQ(Login(), c.Text);
    }
}

TEST_F(GameClientTest, KeepsItsCharactersIfTheServerRefusesANewOne) {
    StartServer({.Unanswered = {PqNewCharacter::ClassId}});
    ASSERT_EQ(Login(), "");
    auto creating = Client.CreateCharacterAsync(u"Mali", 2);
    // The refusal must not be sent earlier: a reply that arrives before the client has asked would
    // not end the request.
    ASSERT_TRUE(Eventually([&] { return Server->Count<PqNewCharacter>("game") == 1; }));
    auto refusal = std::make_shared<PrNewCharacter>();
    refusal->Result = 3;
    Server->Broadcast(refusal);
    const auto [result, characters] = creating.get();
    EXPECT_EQ(result, 3);
    EXPECT_EQ(characters.size(), 1u);
}

// A server on the player's own machine often gives a public address for its agents.
TEST_F(GameClientTest, ReachesAllServersAtTheirAddresses) {
    // In the first two cases the server announces an address for its agents at which they are not
    // listening, and the client must use the host of the login instead. In the third, both
    // addresses are the same unusual loopback address, which must be kept.
    struct Case {
        std::string Host, Address, AgentAddress;
    };
    for (const Case& c :
         {Case{"127.0.0.1", "127.0.0.1", "192.0.2.1"}, Case{"localhost", "127.0.0.1", "192.0.2.1"},
          Case{"127.3.7.5", "127.3.7.5", "127.3.7.5"}}) {
        SCOPED_TRACE(c.Host);
        StartServer({.Address = c.Address, .AgentAddress = c.AgentAddress});
        EXPECT_EQ(Client.LoginAsync(c.Host, Server->Port(), "user", "pass").get(), std::nullopt);
        EXPECT_EQ(Client.Host(), c.Host);
        EXPECT_EQ(Client.SelectAsync(GameServer::Character).get(), std::nullopt);
        // The count shows that the login really reached the agent. SelectAsync alone proves
        // nothing, because it also succeeds if no agent answers.
        EXPECT_EQ(Server->Count<PqLoginAgent>("agent1"), 1);
        EXPECT_TRUE(Client.EnterFieldAsync(0, 0, 0, 0).get());
        EXPECT_TRUE(Eventually([&] { return Client.UdpOn(); }));
    }
}

// The cases run at the same time, because each one has to wait for a real time-out.
TEST(GameClientTimeOuts, EachOperationReportsASilentServer) {
    using Flow = std::function<std::string(GameClient&, std::uint16_t port)>;
    // Each flow turns its outcome into a text, so that one table can describe all cases. The other
    // flows ignore the result of this one, because their server falls silent only after the login.
    const Flow login = [](GameClient& client, std::uint16_t port) {
        return client.LoginAsync("127.0.0.1", port, "user", "pass").get().value_or("logged in");
    };
    const Flow create = [&](GameClient& client, std::uint16_t port) {
        login(client, port);
        // After a time-out the result is 255, and the list is still the one from the login.
        const auto [result, characters] = client.CreateCharacterAsync(u"Mali", 2).get();
        return fmt::format("{}, {} character(s)", result, characters.size());
    };
    const Flow select = [&](GameClient& client, std::uint16_t port) {
        login(client, port);
        return client.SelectAsync(GameServer::Character).get().value_or("selected");
    };
    const Flow enter = [&](GameClient& client, std::uint16_t port) {
        login(client, port);
        return client.EnterFieldAsync(0, 0, 0, 0).get() ? "entered" : "not entered";
    };
    const Testing::SilentServer silent;
    struct Case {
        std::uint32_t Unanswered;
        Flow Run;
        std::string Result, Line;
        bool IsAnsweredByGame = false;  // by the game server, which was not asked
    };
    // Its destructor joins the threads at the end of the test. It must therefore stay below the
    // flows and the silent server, which the threads use by reference.
    std::vector<std::jthread> running;
    for (const Case& c :
         {Case{PcFirstAccept::ClassId, login, "เซิร์ฟเวอร์ไม่ตอบ (ไม่มี PcFirstAccept)",
               "no PcFirstAccept within 8000 ms"},
          Case{PqFirstPacket::ClassId, login, "เซิร์ฟเวอร์ไม่ตอบ PqFirstPacket",
               "no PrFirstPacket within 6000 ms"},
          Case{PqUserLogin::ClassId, login, "เซิร์ฟเวอร์ไม่ตอบการ login", "no PrUserLogin within 6000 ms"},
          Case{PqNewCharacter::ClassId, create, "255, 1 character(s)", "no PrNewCharacter within 6000 ms"},
          Case{PqSelectCharacter::ClassId, select, "เลือกตัวละครไม่ได้ (เซิร์ฟเวอร์ไม่ตอบ)",
               "no PrSelectCharacter within 8000 ms"},
          Case{PcGameAgentList::ClassId, select, "selected", "no PcGameAgentList within 8000 ms"},
          Case{PqLoginAgent::ClassId, select, "selected", "agent agent1: login failed"},
          Case{PqLoginAgent::ClassId, select, "selected", "no PrLoginAgent within 6000 ms"},
          Case{PqLoginAgent::ClassId, select, "selected", "no PrLoginAgent within 6000 ms", true},
          Case{0, select, "selected", "agent agent1: Connection timed out"},
          Case{PqEnterField::ClassId, enter, "not entered", "no PrEnterField within 8000 ms"}})
        running.emplace_back([c, &silent] {
            // With a single agent, the expected line can appear just once, which is what the count
            // below demands.
            GameServer::Options options{.Agents = 1};
            (c.IsAnsweredByGame ? options.AnsweredByGame : options.Unanswered) = {c.Unanswered};
            // No class id means that the connection itself is tested: the address of agent1 leads
            // to a server that does not accept connections.
            if (!c.Unanswered) options.OtherAgentPorts["agent1"] = silent.Port();
            GameServer server(options);
            std::mutex mutex;
            // Declared before the client, whose log function writes to it until the client has
            // been destroyed.
            std::vector<std::string> lines;
            GameClient client;
            client.SetLog([&](const std::string& line) {
                std::scoped_lock lock(mutex);
                lines.push_back(line);
            });
            EXPECT_EQ(c.Run(client, server.Port()), c.Result);
            std::scoped_lock lock(mutex);
            EXPECT_EQ(std::ranges::count(lines, c.Line), 1) << c.Line;
        });
}

TEST_F(GameClientTest, ALoginRightAfterARefusedConnectionSucceeds) {
    // The temporary server lives just long enough to tell its port. Afterwards nothing listens
    // there, so the system refuses a connection immediately.
    int closedPort;
    { closedPort = Testing::RawServer().Port(); }
    const auto refusal = Client.LoginAsync("127.0.0.1", closedPort, "user", "pass").get();
    EXPECT_EQ(refusal, "ต่อเซิร์ฟเวอร์ไม่ได้: Connection refused");
    StartServer();
    EXPECT_EQ(Login(), "");
    // The refused attempt must not leave behind a wait for a first message that could never come.
    EXPECT_FALSE(CountLogged("no PcFirstAccept"));
}

TEST_F(GameClientTest, ALoginWithoutANetworkFailsWithinAMinute) {
    const Testing::SilentServer silent;
    auto login = Client.LoginAsync("127.0.0.1", silent.Port(), "user", "pass");
    // Waiting with a limit makes a login that hangs fail here, where get() would block the whole
    // test.
    ASSERT_EQ(login.wait_for(60s), std::future_status::ready);
    EXPECT_EQ(login.get(), "ต่อเซิร์ฟเวอร์ไม่ได้: Connection timed out");
}

TEST_F(GameClientTest, ConnectsToAllAgentsBeforeItLogsInToTheFirst) {
    Testing::RawServer second;
    StartServer({.OtherAgentPorts = {{"agent2", second.Port()}}, .Unanswered = {PqLoginAgent::ClassId}});
    ASSERT_EQ(Login(), "");
    auto selecting = Client.SelectAsync(GameServer::Character);
    // The client has connected to the second agent while the login to the first is still
    // unanswered. The next line confirms that it did not have to fail first.
    second.Accept();
    EXPECT_FALSE(CountLogged("agent agent1: login failed"));
    // Even if the server has already sent its key, the login must arrive unencrypted.
    second.Send(FirstAcceptFrame());
    EXPECT_TRUE(Eventually([&] { return Server->Count<PqLoginAgent>("agent1") == 1; }));
    // Ends the login to agent1 at once, so that the client goes on to the second agent without the
    // time-out of 6 seconds.
    Server->DropConnections("agent1");
    const ByteBuffer login = second.Receive(8);  // the length and the class id
    ASSERT_EQ(login.size(), 8u);
    // The id can be read directly from the received bytes, which proves that the client did not
    // apply the key it had already got.
    EXPECT_EQ(LoadLittle<std::uint32_t>(&login[4]), PqLoginAgent::ClassId);
    // Ends the last login. Selecting the character must succeed even though no agent is left.
    second.Close();
    EXPECT_EQ(selecting.get(), std::nullopt);
}

// The logins to the first two agents take 6 seconds each. The other two close their connections before that.
TEST_F(GameClientTest, LogsInToAllHealthyAgentsEvenIfOthersDoNotAnswer) {
    const Testing::SilentServer unreachable;
    Testing::SilentServer mute;  // accepts connections after a while, but never answers
    // The two real agents close a connection that stays silent for 3 seconds. A client that logged
    // in to the agents one after the other would reach them too late.
    StartServer({.Agents = 4,
                 .OtherAgentPorts = {{"agent1", unreachable.Port()}, {"agent2", mute.Port()}},
                 .MaxAgentSilence = 3s});
    ASSERT_EQ(Login(), "");
    auto selecting = Client.SelectAsync(GameServer::Character);
    // Makes the connection to agent2 slow but successful. That agent must therefore fail at its
    // login and not at connecting, unlike agent1.
    std::this_thread::sleep_for(500ms);
    mute.AcceptConnections();
    ASSERT_EQ(selecting.get(), std::nullopt);
    EXPECT_TRUE(CountLogged("agent agent1: Connection timed out"));
    EXPECT_TRUE(CountLogged("agent agent2: login failed"))
        << "The client did not wait for a slow connection.";
    for (const std::string agent : {"agent3", "agent4"}) {
        EXPECT_TRUE(CountLogged("agent " + agent + "@")) << agent;
        EXPECT_EQ(CountPolled(agent, "Disconnected"), 0);
    }
}

TEST_F(GameClientTest, SendsMessagesToTheAgentThatServesThemWhileItIsConnected) {
    StartServer({.Agents = 3, .ServedByAgents = {GopCarStatus::ClassId}, .RefusingAgents = {"agent1"}});
    ASSERT_EQ(Login(), "");
    ASSERT_EQ(Client.SelectAsync(GameServer::Character).get(), std::nullopt);
    EXPECT_TRUE(CountLogged("agent agent1: login failed"));
    // Two agents serve this class, and the last one to log in gets its messages. When its connection is
    // closed, the game server gets them.
    for (const std::string server : {"agent3", "game"}) {
        // The first round expects the message at agent3 and then cuts that connection, so the
        // second round expects it at the game server. Dropping the connection again changes
        // nothing, and the count of 1 still holds, because CountPolled covers the whole test.
        Client.SendCarStatus(1, 2, 3, 0, 0);
        EXPECT_TRUE(Eventually([&] { return Server->Count<GopCarStatus>(server) == 1; })) << server;
        Server->DropConnections("agent3");
        EXPECT_TRUE(Eventually([&] { return CountPolled("agent3", "Disconnected") == 1; }));
    }
    // The other agent serves the class too, but does not take over from the lost one.
    EXPECT_EQ(Server->Count<GopCarStatus>("agent2"), 0);
}

TEST_F(GameClientTest, AcceptsRepliesAboutCharactersFromAnyServer) {
    const std::vector<std::uint32_t> served = {PqNewCharacter::ClassId, PqSelectCharacter::ClassId};
    // The agents serve both requests, but the replies come over the connection to the game server.
    // The client must accept them from there.
    StartServer({.AnsweredByGame = {served.begin(), served.end()}, .ServedByAgents = served});
    ASSERT_EQ(Login(), "");
    ASSERT_EQ(Client.SelectAsync(GameServer::Character).get(), std::nullopt);
    EXPECT_EQ(Client.CreateCharacterAsync(u"Mali", 2).get().first, 0);
    // Agents are connected only after a character has been selected, so the first selection went
    // to the game server and this one goes to agent2. It also logs in to the agents again, hence
    // the two logins at agent1.
    EXPECT_EQ(Client.SelectAsync(GameServer::OtherCharacter).get(), std::nullopt);
    EXPECT_EQ(Client.CharacterName(), u"Somchai");
    EXPECT_EQ(Server->Count<PqLoginAgent>("agent1"), 2);
    EXPECT_EQ(Server->Count<PqSelectCharacter>("agent2"), 1);
    // The client has replaced its connections to the agents, and must not use the old ones any more.
    Client.LeaveField();
    Client.DisposeAsync().wait();
    EXPECT_TRUE(Eventually([&] { return Server->Count<PqLeaveField>("agent1") > 0; }));
    // The wait above ends with the first message. A second one would mean that the client had also
    // used the replaced connection.
    EXPECT_EQ(Server->Count<PqLeaveField>("agent1"), 1);
}

TEST_F(GameClientTest, RequestsEndWithTheFirstMatchingReplyOrTimeOut) {
    StartServer();
    ASSERT_EQ(Login(), "");
    auto nine =
        Client.WaitAsync<PcDelPeer>([](const PcDelPeer& gone) { return gone.NetIds.at(0) == 9; }, 20000);
    // The test calls the client itself, which must not lead to a deadlock. It accepts the first
    // message, so this wait ends with 5, while the one above passes over 5 and takes 9.
    auto any = Client.WaitAsync<PcDelPeer>([this](const PcDelPeer&) { return Client.Connected(); }, 20000);
    auto none = Client.WaitAsync<PcDelPeer>(nullptr, 50);
    for (std::uint32_t id : {5u, 9u}) {
        auto gone = std::make_shared<PcDelPeer>();
        gone->NetIds = {id};
        Server->Broadcast(gone);
    }
    EXPECT_EQ(any.get()->NetIds[0], 5u);
    EXPECT_EQ(nine.get()->NetIds[0], 9u);
    EXPECT_EQ(none.get(), nullptr);
    EXPECT_TRUE(CountLogged("no PcDelPeer within 50 ms"));
    // Waits only look at messages. The game still gets both of them through Poll.
    EXPECT_EQ(CountPolled("game", "PcDelPeer"), 2);

    // A test that throws an exception accepts nothing.
    auto faulty = Client.WaitAsync<PrFirstPacket>(
        [](const PrFirstPacket&) -> bool { throw IoException("oops"); }, 20000);
    // The reply is offered to both waits. This one accepts it although the test of the other has
    // thrown, and the faulty one goes on waiting.
    EXPECT_TRUE(Client.RequestAsync<PrFirstPacket>(std::make_shared<PqFirstPacket>(), nullptr, 20000).get());
    EXPECT_FALSE(IsReady(faulty));
    EXPECT_TRUE(CountLogged("a test for PrFirstPacket failed: oops"));
    EXPECT_THROW(Client.Send(nullptr), ArgumentException);
    EXPECT_THROW(Client.SendGame(nullptr), ArgumentException);
}

// Nothing else in this process has used these classes before.
TEST_F(GameClientTest, KnowsAllMessageClassesFromTheStart) {
    StartServer();
    ASSERT_EQ(Login(), "");
    // Sends a body of zeros of the given size, bypassing the message classes, so that decoding
    // depends on what the client itself has registered.
    const auto send = [&](std::uint32_t id, std::size_t size) {
        const auto message = std::make_shared<RawPacket>(id);
        message->Body.resize(size);
        Server->Broadcast(message);
    };
    send(PcDelNpc::ClassId, 4);
    send(GopAlive::ClassId, 8);
    // One byte less than the class needs. The error says "at 4" because the first four bytes are
    // the class id. The client must hand over the message undecoded, and since it is the last one,
    // the two before it have been polled as well when it appears.
    send(GopAlive::ClassId, 7);
    EXPECT_TRUE(Eventually([&] { return CountPolled("game", "Raw") == 1; }));
    EXPECT_TRUE(CountLogged("game: a message stays raw: need 8 bytes at 4, have 7"));
    EXPECT_EQ(CountPolled("game", "PcDelNpc"), 1);
    EXPECT_EQ(CountPolled("game", "GopAlive"), 1);
    for (const char* name : {"NoRequest", "Disconnected"})  // game logics may look up their ids
        EXPECT_TRUE(Core::Packets::PacketRegistry::Find(Core::Packets::HashName(name))) << name;
}

TEST_F(GameClientTest, DisposalEndsAllWaitsWithoutLoggingTimeOuts) {
    StartServer({.Unanswered = {PqSelectCharacter::ClassId}});
    ASSERT_EQ(Login(), "");
    // Waits for an hour, so that only the disposal can end it within the test.
    auto waiting = Client.WaitAsync<PcDelPeer>(nullptr, 3'600'000);
    auto selecting = Client.SelectAsync(1);
    Client.DisposeAsync().wait();
    EXPECT_EQ(waiting.get(), nullptr);
    EXPECT_TRUE(selecting.get().has_value());
    EXPECT_FALSE(CountLogged("within"));
    // A wait that begins after the disposal must end as well, without a message.
    EXPECT_EQ(Client.WaitAsync<PcDelPeer>(nullptr, 3'600'000).get(), nullptr);
}

// Disposal must always end, whatever the client is doing, and afterwards nothing of the client may still run.
// The environment variable SOAK_ROUNDS sets the number of rounds.
TEST_F(GameClientTest, CanBeDisposedOfAtAnyMoment) {
    StartServer({.ServedByAgents = {GopCarStatus::ClassId, PqMoveField::ClassId}});
    const int rounds = Testing::SoakRounds(50);
    for (int round = 0; round < rounds; ++round) {
        // The order of these three variables matters. The thread is joined before the client is
        // destroyed, and the flag outlives the client, whose log function reads it.
        std::atomic<bool> hasEnded = false;
        GameClient client;
        client.SetLog([&hasEnded](const std::string& line) { EXPECT_FALSE(hasEnded) << line; });
        // Each step must come to an end even if the client is disposed of before or during it.
        // Otherwise the round hangs when this thread is joined.
        const std::jthread player([&] {
            client.LoginAsync("127.0.0.1", Server->Port(), "user", "pass").get();
            client.SelectAsync(GameServer::Character).get();
            client.EnterFieldAsync(0, 0, 0, 0).get();
            client.SendCarStatus(0, 0, 0, 0, 0);
        });
        // Waits for 0 to 2999 microseconds, so that the disposal hits another moment of the login
        // or the later steps in each round.
        std::this_thread::sleep_for(std::chrono::microseconds(Random::Next() % 3000));
        ASSERT_EQ(client.DisposeAsync().wait_for(20s), std::future_status::ready) << "in round " << round;
        hasEnded = true;
    }
}

TEST_F(GameClientTest, ABusyServerStillLearnsThatAPlayerLeft) {
    StartServer();
    // Keeps the client busy with reading while it has to send its last message. The destructor of
    // the thread asks it to stop and waits for it.
    const std::jthread talker([&](const std::stop_token& stop) {
        const auto crowd = std::make_shared<PcDelPeer>();
        crowd->NetIds.resize(5000);
        for (; !stop.stop_requested(); std::this_thread::sleep_for(300us)) Server->Broadcast(crowd);
    });
    constexpr int rounds = 50;
    for (int i = 0; i < rounds; ++i) {
        GameClient client;
        client.LoginAsync("127.0.0.1", Server->Port(), "user", "pass").get();
        // The client is destroyed right after this call, without DisposeAsync, so its destructor
        // must see to it that the message still goes out.
        client.LeaveField();
    }
    EXPECT_TRUE(Eventually([&] { return Server->Count<PqLeaveField>("game") == rounds; }));
}

TEST_F(GameClientTest, DisposalDoesNotWaitForAServerThatDoesNotRead) {
    Testing::RawServer server;
    auto login = Client.LoginAsync("127.0.0.1", server.Port(), "user", "pass");
    server.Accept();
    server.Send(FirstAcceptFrame());
    server.Receive(1);  // from now on, the client also sends the messages of the game
    const auto large = std::make_shared<RawPacket>(1);
    large->Body.resize(1'000'000);
    // These 20 MB are far more than socket buffers usually hold. Since the server has stopped
    // reading, much of it is still unsent when the disposal begins.
    for (int i = 0; i < 20; ++i) Client.Send(large);
    EXPECT_EQ(Client.DisposeAsync().wait_for(5s), std::future_status::ready);
    // The outcome does not matter, but the login must have one, or the test would hang here.
    login.get();
}

TEST_F(GameClientTest, DisposalDoesNotWaitForAServerThatCannotBeReached) {
    const Testing::SilentServer silent;
    auto login = Client.LoginAsync("127.0.0.1", silent.Port(), "user", "pass");
    EXPECT_EQ(login.wait_for(100ms), std::future_status::timeout);  // is still trying to connect
    EXPECT_EQ(Client.DisposeAsync().wait_for(5s), std::future_status::ready);
    // The login returns a text, which means that it failed. It must not stay without a result.
    EXPECT_TRUE(login.get());
}

TEST_F(GameClientTest, TheGameMayDestroyTheClientInsidePoll) {
    StartServer();
    auto client = std::make_unique<GameClient>();
    // A log function that throws must not disturb the login.
    client->SetLog([](const std::string&) { throw IoException("the disk is full"); });
    ASSERT_EQ(client->LoginAsync("127.0.0.1", Server->Port(), "user", "pass").get(), std::nullopt);
    int calls = 0;
    client->Poll([&](const std::string&, const GameClient::Message&) {
        ++calls;
        // Several messages are waiting after a login. Poll must notice that the client is gone,
        // and must neither call this function again nor touch the client when it returns.
        client.reset();
    });
    EXPECT_EQ(calls, 1);
}

// A game that calls Poll too rarely must not be blocked for long, lose messages or fill the memory.
TEST_F(GameClientTest, ASlowGameGetsAllMessagesInOrder) {
    StartServer();
    ASSERT_EQ(Login(), "");
    ASSERT_TRUE(Client.EnterFieldAsync(0, 0, 0, 0).get());
    ASSERT_TRUE(Eventually([&] { return Client.UdpOn(); }));
    // First many small messages, then fewer large ones.
    for (const auto& [count, size] : {std::pair(110'000u, 1u), {400u, 30'000u}}) {
        auto last = Client.WaitAsync<PcDelPeer>(
            [count = count](const PcDelPeer& gone) { return gone.NetIds[0] == count; }, 600'000);
        for (std::uint32_t id = 1; id <= count; ++id) {
            auto gone = std::make_shared<PcDelPeer>();
            // Each id in the list is the number of the message, so the first one is enough to
            // check the order later.
            gone->NetIds.assign(size, id);
            Server->Broadcast(gone);
        }
        // The wait accepts any PcDelPeer and returns null once none has arrived for a second. By
        // then the inbox is full and the client has stopped reading.
        while (Client.WaitAsync<PcDelPeer>(nullptr, 1000).get()) {  // wait until the client reads no more
        }
        EXPECT_FALSE(IsReady(last));  // the server must wait before it can send the last message
        PcDelPeer relayed;
        // The numbers of the real messages begin with 1. If this one reached the game, it would
        // take a place in the sequence and the final count would be wrong.
        relayed.NetIds = {0};
        Server->SendByRelay(relayed);  // the client must drop it, because the inbox is full
        const int before = Client.UdpStates();
        // Wait for car states that were sent after that message, because then it must have arrived, too.
        EXPECT_TRUE(Eventually([&] { return Client.UdpStates() > before + 1; }));
        std::uint32_t seen = 0, inOrder = 0;
        const auto poll = [&](std::chrono::milliseconds work) {
            Client.Poll([&](const std::string&, const GameClient::Message& message) {
                std::this_thread::sleep_for(work);
                // States of other cars arrive in between and are skipped. The n-th PcDelPeer must
                // carry the number n, so a lost, repeated or swapped message leaves inOrder below
                // count.
                if (const auto* gone = dynamic_cast<const PcDelPeer*>(message.get()))
                    inOrder += gone->NetIds[0] == ++seen;
            });
        };
        // With 1 ms of work per message, a single Poll must return long before it has delivered
        // everything, or the game would freeze.
        poll(1ms);
        EXPECT_LT(seen, 200u);
        EXPECT_TRUE(Eventually([&] {
            poll(0ms);
            return seen == count;
        }));
        EXPECT_EQ(inOrder, count);
    }
}

// The server may be so far away that the game sends messages before the server has sent its key.
TEST_F(GameClientTest, ALoginSendsItsOwnMessageFirst) {
    Testing::RawServer server;
    auto login = Client.LoginAsync("127.0.0.1", server.Port(), "user", "pass");
    server.Accept();
    ASSERT_TRUE(Eventually([&] { return Client.Connected(); }));
    // The connection exists, but the login has not sent anything yet because it lacks the key.
    // This message must wait behind that of the login.
    Client.KeepAlive();
    server.Send(FirstAcceptFrame());
    std::uint32_t key = Core::Net::PacketCipher::KeyFromFirstAccept(0, 0, 0);
    // The inner Receive takes the four bytes of the length, and LengthOf tells from them how much
    // the outer one has to read. The class id is at the beginning of the decrypted body.
    ByteBuffer content = server.Receive(Core::Net::Frames::LengthOf(server.Receive(4), key));
    const auto first = Core::Net::Frames::DecryptBody(content, key);
    EXPECT_EQ(LoadLittle<std::uint32_t>(first.data()), PqFirstPacket::ClassId);
    server.Close();
    login.get();
}

TEST_F(GameClientTest, ALoginBeginsWithAnotherAddressAfterAServerHasNotReplied) {
    StartServer();
    // Listens on the same port as the real server, but at the address that the lookup of
    // "two.test" lists first.
    Testing::RawServer broken("127.0.0.2", Server->Port());
    auto login = Client.LoginAsync("two.test", Server->Port(), "user", "pass");
    broken.Accept();
    broken.Close();
    EXPECT_EQ(login.get(), "เซิร์ฟเวอร์ไม่ตอบ (ไม่มี PcFirstAccept)");
    // getpeername did not reveal the address of the broken server, so the client must remember by
    // itself which one it tried.
    EXPECT_EQ(Client.LoginAsync("two.test", Server->Port(), "user", "pass").get(), std::nullopt);
}

TEST_F(GameClientTest, ALoginIgnoresMessagesFromOtherConnections) {
    StartServer();
    ASSERT_EQ(Login(), "");
    Testing::RawServer other;
    auto second = Client.LoginAsync("127.0.0.1", other.Port(), "user", "pass");
    other.Accept();
    // Comes over the connection of the first login, while the second login is waiting for the same
    // class from another server.
    Server->Broadcast(std::make_shared<PcFirstAccept>());
    ASSERT_TRUE(Eventually([&] { return CountPolled("game", "PcFirstAccept") == 2; }));
    other.Close();
    // If the login had taken the foreign message for its own, it would have gone on and failed
    // with another text. The absence of a logged time-out shows that closing the connection ended
    // the wait.
    EXPECT_EQ(second.get(), "เซิร์ฟเวอร์ไม่ตอบ (ไม่มี PcFirstAccept)");
    EXPECT_FALSE(CountLogged("within"));
}

// The servers of the last login still run, but the new game server has neither agents nor a relay.
TEST_F(GameClientTest, UsesNoRelayAndNoAgentsOfAnEarlierLogin) {
    StartServer({.ServedByAgents = {GopCarStatus::ClassId}});
    ASSERT_EQ(Login(), "");
    ASSERT_EQ(Client.SelectAsync(GameServer::Character).get(), std::nullopt);
    ASSERT_TRUE(Client.EnterFieldAsync(0, 0, 0, 0).get());
    ASSERT_TRUE(Eventually([&] { return Client.UdpOn(); }));

    // Keeps the old server alive, because StartServer would otherwise destroy it.
    const std::unique_ptr<GameServer> old = std::move(Server);
    StartServer({.Agents = 0});
    ASSERT_EQ(Login(), "");
    old->Broadcast(std::make_shared<MobileUdp>());  // a late reply
    ASSERT_TRUE(Eventually([&] { return CountPolled("game", "MobileUdp") == 2; }));
    // The late message is delivered to the game, but must not open the old relay again. The one
    // line in the log is from the first login.
    EXPECT_EQ(CountLogged("udp: relay slot"), 1);
    Client.SendCarStatus(1, 2, 3, 0, 0);
    Client.LeaveField();
    EXPECT_TRUE(Eventually([&] { return Server->Count<PqLeaveField>("game") == 1; }));
    EXPECT_EQ(Server->Count<GopCarStatus>("game"), 1);
    old->DropConnections();
    // Here nothing is supposed to happen, so there is no condition to wait for. The pause gives a
    // wrong message time to show up.
    std::this_thread::sleep_for(50ms);
    EXPECT_EQ(old->Count<PqLeaveField>("agent1"), 0);
    EXPECT_EQ(CountPolled("agent1", "Disconnected"), 0);
}

// The player drives on while the game logs in again.
TEST_F(GameClientTest, SendsNoCarStatesToANewServerBeforeItHasAcceptedTheLogin) {
    StartServer();
    ASSERT_EQ(Login(), "");
    ASSERT_TRUE(Client.EnterFieldAsync(0, 0, 0, 0).get());
    ASSERT_TRUE(Eventually([&] { return Client.UdpOn(); }));

    // Leaves the login waiting for its last reply, which is the moment that this test is about.
    GameServer next({.KeepsMessages = true, .Unanswered = {PqUserLogin::ClassId}});
    auto login = Client.LoginAsync("127.0.0.1", next.Port(), "user", "pass");
    ASSERT_TRUE(Eventually([&] { return next.Count<PqUserLogin>("game") == 1; }));
    Client.SendCarStatus(1, 2, 3, 0, 0);
    EXPECT_TRUE(Eventually([&] { return Server->Count<GopCarStatus>("udp") == 1; }));
    // Ends the login right away, without the time-out.
    next.DropConnections();
    login.get();
}

TEST_F(GameClientTest, KeepsARelayThatTheServerAssignsDuringTheLogin) {
    StartServer({.AssignsRelayEarly = true});
    ASSERT_EQ(Login(), "");
    // The test does not enter a field, so the relay can only be the one assigned during the login.
    // Completing the login must not discard it.
    EXPECT_TRUE(Eventually([&] { return Client.UdpOn(); }));
}

// The server may still accept a failed login, and would then refuse the next one.
TEST_F(GameClientTest, AFailedLoginLeavesTheRelayAloneAndEndsWithTheNextLogin) {
    StartServer();
    ASSERT_EQ(Login(), "");
    ASSERT_TRUE(Client.EnterFieldAsync(0, 0, 0, 0).get());
    ASSERT_TRUE(Eventually([&] { return Client.UdpOn(); }));
    const GameServer refusing({.LoginResult = 0});
    // The returned text means that the login was refused. The first server's session must go on as
    // before.
    EXPECT_TRUE(Client.LoginAsync("127.0.0.1", refusing.Port(), "user", "pass").get());
    EXPECT_TRUE(Client.UdpOn());
    // The connection of the failed login stays open for now. The next login has to close it.
    EXPECT_EQ(CountLogged("game connection closed"), 0);
    ASSERT_EQ(Login(), "");
    EXPECT_EQ(CountLogged("game connection closed"), 1)
        << "Only the connection of the failed login must end.";
    EXPECT_EQ(CountPolled("game", "Disconnected"), 0);
}

TEST_F(GameClientTest, ALostServerIsReportedOnce) {
    StartServer({.Unanswered = {PqEnterField::ClassId}});
    ASSERT_EQ(Login(), "");
    ASSERT_EQ(Login(), "");  // replaces the first connection, whose end must not be reported
    auto entering = Client.EnterFieldAsync(0, 0, 0, 0);
    Server->DropConnections();
    // Covers a request that was pending when the connection broke and one that begins afterwards.
    // Both must fail because of the lost connection, not by a time-out.
    EXPECT_FALSE(entering.get() || Client.EnterFieldAsync(0, 0, 0, 0).get());
    EXPECT_FALSE(CountLogged("within"));
    EXPECT_TRUE(Eventually([&] { return !Client.Connected(); }));
    EXPECT_TRUE(Eventually([&] { return CountPolled("game", "Disconnected") == 1; }));
    // Gives a second report time to arrive before the count is checked again.
    std::this_thread::sleep_for(50ms);
    EXPECT_EQ(CountPolled("game", "Disconnected"), 1);
}

// Whatever other players send through the relay, the client must only accept the states of their cars.
TEST_F(GameClientTest, OtherPlayersCannotControlTheClientThroughTheRelay) {
    StartServer({.OtherCarPath = {}});
    ASSERT_EQ(Login(), "");
    ASSERT_TRUE(Client.EnterFieldAsync(0, 0, 0, 0).get());
    ASSERT_TRUE(Eventually([&] { return Client.UdpOn(); }));
    const int port = Client.UdpSlotPort();
    EXPECT_TRUE(CountLogged(fmt::format("udp: relay slot 127.0.0.1:{},", port)));
    const std::uint32_t now = Client.ServerNow();
    auto answer = Client.WaitAsync<PrSelectCharacter>(nullptr, 20000);
    auto state = Client.WaitAsync<GopCarStatus>(nullptr, 20000);
    MobileUdp elsewhere;
    elsewhere.Port = 9;
    Server->SendByRelay(elsewhere);
    Server->SendByRelay(PcTimeSync_GS());
    Server->SendByRelay(RawPacket(Disconnected::ClassId));
    Server->SendByRelay(PrSelectCharacter());
    // Sent last, so that its arrival shows that the client has already dealt with the datagrams
    // before it.
    Server->SendByRelay(GopCarStatus());
    EXPECT_NE(state.get(), nullptr);
    ASSERT_TRUE(Eventually([&] { return CountPolled("udp", "GopCarStatus") == 1; }));
    EXPECT_EQ(CountPolled("udp", "Raw"), 1);
    EXPECT_EQ(CountPolled("udp", "Disconnected"), 0);
    EXPECT_FALSE(IsReady(answer));
    // The subtraction is unsigned, so a clock that was set back would give a huge number and fail
    // as well.
    EXPECT_LT(Client.ServerNow() - now, 100'000u);
    EXPECT_EQ(Client.UdpSlotPort(), port);
    EXPECT_TRUE(Client.UdpOn());
    ASSERT_TRUE(Eventually([&] {
        // Sends 20 damaged states for each intact one. More than 50 intact ones must arrive, one
        // of which has been counted before, so at least 1000 damaged ones are sent.
        for (int i = 0; i < 20; ++i) Server->SendByRelay(RawPacket(GopCarStatus::ClassId));
        Server->SendByRelay(GopCarStatus());
        return CountPolled("udp", "GopCarStatus") > 50;
    }));
    EXPECT_TRUE(CountLogged("udp datagram: "));
    EXPECT_LT(CountLogged("udp datagram: "), 100);  // damaged datagrams must not fill the log

    auto impossible = std::make_shared<MobileUdp>();
    // One more than the highest port. Cut to 16 bits, it would become 0. It comes from the game
    // server, which may change the relay, so the client must give up the old one.
    impossible->Port = 65536;
    Server->Broadcast(impossible);
    EXPECT_TRUE(Eventually([&] { return CountLogged("udp: port 65536 is out of range"); }));
    EXPECT_FALSE(Client.UdpOn());
}

TEST_F(GameClientTest, AcceptsDatagramsOnlyFromTheAddressOfTheRelay) {
    StartServer({.OtherCarPath = {}});
    ASSERT_EQ(Login(), "");
    ASSERT_TRUE(Client.EnterFieldAsync(0, 0, 0, 0).get());
    ASSERT_TRUE(Eventually([&] { return Client.UdpOn(); }));
    int port = 0;  // of the client's socket, which is only in the log
    {
        // The lock must end before the checks below, because CountLogged takes the same mutex.
        std::scoped_lock lock(Mutex);
        for (const std::string& line : Lines)
            if (const auto at = line.find("local port "); at != line.npos)
                port = std::stoi(line.substr(at + 11));
    }
    asio::io_context context;
    GopCarStatus car;
    for (const char* sender : {"127.0.0.2", "127.0.0.1"}) {  // the relay uses another port of the second one
        asio::ip::udp::socket socket(context, {asio::ip::make_address(sender), 0});
        // The senders use the ids 1 and 2, so the text "GopCarStatus(2," identifies the state that
        // came from the address of the relay.
        ++car.ObjectId;
        Core::Packets::PacketWriter datagram(256);
        Core::Net::Datagrams::Write(car, 8, datagram);
        const asio::ip::udp::endpoint client(asio::ip::address_v4::loopback(),
                                             static_cast<std::uint16_t>(port));
        socket.send_to(asio::buffer("damaged, and longer than the shortest datagram"), client);
        socket.send_to(asio::buffer(datagram.ToArray()), client);
    }
    EXPECT_TRUE(Eventually([&] { return CountPolled("udp", "GopCarStatus(2,") == 1; }));
    // The empty text matches everything from the relay, so neither the state of the first sender
    // nor a damaged datagram has reached the game.
    EXPECT_EQ(CountPolled("udp", ""), 1);
    EXPECT_FALSE(CountLogged("udp datagram: "));
}

TEST_F(GameClientTest, SendsCarStatesByTcpWhileTheRelayIsSilent) {
    StartServer({.OtherCarPath = {}});
    ASSERT_EQ(Login(), "");
    ASSERT_TRUE(Client.EnterFieldAsync(0, 0, 0, 0).get());
    ASSERT_TRUE(Eventually([&] { return Client.UdpOn(); }));
    Server->SetRelaySilent(true);
    ASSERT_TRUE(Eventually([&] { return CountLogged("udp: nothing from the relay for 5 s"); }));
    EXPECT_FALSE(Client.UdpOn());
    // No character has been selected and so no agent is connected, which leaves the game server as
    // the receiver.
    Client.SendCarStatus(1, 2, 3, 0, 0);
    EXPECT_TRUE(Eventually([&] { return Server->Count<GopCarStatus>("game") == 1; }));
    Server->SetRelaySilent(false);
    EXPECT_TRUE(Eventually([&] { return Client.UdpOn(); }));
    // The client must return to the relay by itself, without entering the field a second time.
    EXPECT_EQ(Server->Count<PqEnterField>("game"), 1);
}

TEST_F(GameClientTest, AsksTheRelayOnceASecondForASignOfLife) {
    StartServer({.OtherCarPath = {}});
    ASSERT_EQ(Login(), "");
    const std::int64_t start = Clock::Milliseconds();
    ASSERT_TRUE(Client.EnterFieldAsync(0, 0, 0, 0).get());
    ASSERT_TRUE(Eventually([&] { return Server->Count<PqUdpEcho>("udp") >= 2; }));
    // The time was taken before the field was entered. A slow start can only lengthen the measured
    // time, so the check does not depend on the speed of the machine.
    EXPECT_GE(Clock::Milliseconds() - start, 1000);
}

// The clients of the stand-in server may run in other processes.
TEST(GameServerTest, ReadsMessagesWithoutAGameClientInItsProcess) {
    // If the server does not send its first message, it does not encrypt.
    const GameServer server({.KeepsMessages = true, .Unanswered = {PcFirstAccept::ClassId}});
    const auto connection = Core::Net::Connection::ConnectAsync("127.0.0.1", server.Port()).get();
    connection->Start();
    // Sending a PqKeepAlive object would register its class in this process.
    connection->Send(std::make_shared<RawPacket>(PqKeepAlive::ClassId));
    EXPECT_TRUE(Eventually([&] { return server.Count<PqKeepAlive>("game") == 1; }));
    connection->CloseAsync();
}

TEST(RateLimitedLogTest, SaysHowManyLinesItHasSkipped) {
    std::vector<std::string> lines;
    RateLimitedLog log([&](const std::string& line) { lines.push_back(line); });
    // The first line is written immediately. If the next 3 are skipped and the one after them is
    // written, the loop runs 4 times and ends with -1 + 4 = 3.
    int skipped = -1;  // the line that is written in the end does not count
    for (log.Write("fault"); lines.size() < 2; ++skipped) {
        std::this_thread::sleep_for(1ms);
        log.Write("fault");
    }
    EXPECT_EQ(lines, (std::vector<std::string>{"fault", fmt::format("fault, and {} more before", skipped)}));
}

TEST(GameClientStatics, CalculatesRegionsAndReadsCarParameters) {
    // The low byte belongs to the first coordinate and the high byte to the second, both counted
    // from 0x80: 1000 gives 0x81 and 3000 gives 0x85. Since -1 gives 0x7F, the regions are rounded
    // down and not towards zero.
    EXPECT_EQ(GameClient::CityRegion(0, 0), 0x8080u);
    EXPECT_EQ(GameClient::CityRegion(-1, -1), 0x7F7Fu);
    EXPECT_EQ(GameClient::CityRegion(1000, 3000), 0x8581u);
    EXPECT_EQ(GameClient::CityRegion(NAN, NAN), 0x8080u);
    // No particular value is expected. The call only has to cope with infinity, whose plain
    // conversion to an integer is undefined.
    GameClient::CityRegion(INFINITY, -INFINITY);

    ByteBuffer block(300);
    StoreLittle<std::uint64_t>(&block[9], 77);
    StoreLittle<std::int32_t>(&block[212], 2);
    // The length of the text in UTF-16 units. The text follows after these four bytes, at 277,
    // with two bytes per unit, of which the upper ones stay zero here.
    StoreLittle<std::int32_t>(&block[273], 2);
    block[277] = 'x';
    block[279] = 'y';
    EXPECT_EQ(GameClient::CarParamInfo(block), (std::pair<std::uint64_t, std::u16string>(77, u"xy")));
    // A negative length, one that exceeds the block, and one that overflows 32 bits when it is
    // doubled to get the number of bytes. The first value of the result must be 0 for each of
    // them.
    for (std::int32_t bad : {-1, 1000, 0x7FFFFFFF}) {
        StoreLittle(&block[273], bad);
        EXPECT_EQ(GameClient::CarParamInfo(block).first, 0u);
    }
    // Cuts the block inside the number at 212, of which three of the four bytes are left.
    EXPECT_EQ(GameClient::CarParamInfo(std::span(block).first(215)).first, 0u);
}

}  // namespace
}  // namespace Velmora::Protocol::GameServer
