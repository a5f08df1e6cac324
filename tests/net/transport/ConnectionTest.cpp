// Tests of connections, network frames and relay datagrams, with and without encryption, against peers that
// may be hostile.
#include "net/transport/Connection.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <future>
#include <thread>

#include "base/Crypto.h"
#include "base/IoThreads.h"
#include "base/Random.h"
#include "net/codec/PacketRegistry.h"
#include "net/messages/FieldEntry.h"
#include "net/messages/Inventory.h"
#include "net/messages/Messages.h"
#include "net/messages/Peers.h"
#include "net/transport/Datagrams.h"
#include "net/transport/PacketCipher.h"
#include "net/transport/TcpStream.h"
#include "tests/support/RawServer.h"
#include "tests/support/Recorded.h"

namespace Velmora::Core::Net {
namespace {

using Packets::PacketRegistry;
using Protocol::GameServer::PcDelPeer;
using Protocol::GameServer::PcUpdateInventory;
using Protocol::GameServer::PqKeepAlive;

// Checks the wire format in two ways: cipher, frames and datagrams directly in memory, then whole
// connections over loopback TCP against a server that sends and receives raw bytes. The fixture
// connects and attaches handlers before a test calls Start, so no report is missed. Its handlers
// record messages and decoding failures, and the closing text arrives through a promise that
// WaitForClose waits for. Plain and Encrypted build the frames by hand, so the connection is
// compared with a second description of the format instead of with its own writer.
constexpr std::uint32_t KeepAliveId = PqKeepAlive::ClassId;

TEST(PacketCipher, TheChecksumDoesNotDependOnTheKey) {
    // These two fixed sums pin the algorithm. The loop below compares results only with one
    // another, so it would still pass if the checksum changed in the same way for both directions.
    ByteBuffer abc = {'a', 'b', 'c'};
    EXPECT_EQ(PacketCipher::Encrypt(abc, 77), 0x129u);
    ByteBuffer tail(15);
    tail[14] = 0x80;
    EXPECT_EQ(PacketCipher::Encrypt(tail, 5), 0x00200000u);
    // The lengths lie on and off multiples of 16 and include empty data.
    for (std::size_t size : {0u, 1u, 16u, 17u, 32u, 47u, 1000u}) {
        ByteBuffer data(size);
        for (std::size_t i = 0; i < size; ++i) data[i] = static_cast<std::uint8_t>(i * 37);
        ByteBuffer encrypted = data;
        // Encrypt works in place, so the second key needs its own copy of the plain bytes.
        ByteBuffer other = data;
        const auto sum = PacketCipher::Encrypt(encrypted, 0x12345679);
        EXPECT_EQ(PacketCipher::Encrypt(other, 3), sum);
        EXPECT_EQ(PacketCipher::Decrypt(encrypted, 0x12345679), sum);
        EXPECT_EQ(encrypted, data);
    }
}

TEST(PacketCipher, ClientAndServerGetTheSameKey) {
    std::uint32_t seed = 1;
    for (int i = 0; i < 200; ++i) {
        // The unsigned shift by 1 clears the top bit, so the generator returns numbers from 0 to
        // 2^31 - 1. The fixed seed makes a failure repeatable.
        const auto made = PacketCipher::MakeFirstAccept(
            [&] { return static_cast<std::int32_t>((seed = seed * 1664525 + 1013904223) >> 1); });
        EXPECT_EQ(PacketCipher::KeyFromFirstAccept(made.V1, made.V2, made.Shift), made.Key);
    }
    // Adding the step to this key would wrap round to 0, but the next key must be 1.
    EXPECT_EQ(PacketCipher::Advance(0u - PacketCipher::KeyStep), 1u);
}

// If the constants of the cipher are deliberately replaced by those of other servers, these bytes must be
// recorded anew.
TEST(PacketCipher, EncryptsNetworkFramesAndDatagramsAsRecorded) {
    std::string text;
    // A shift of 40 exceeds the width of a 32-bit word, so the recording also fixes how such a
    // shift is treated.
    for (const std::uint8_t shift : {0, 1, 31, 40})
        text += fmt::format("key of the first message, shift {}: {:08x}\n", shift,
                            PacketCipher::KeyFromFirstAccept(0x123456789ABCDEF0, 0x0FEDCBA987654321, shift));
    for (const int shift : {0, 5}) {
        // Each call adds to the top byte alone, so the low byte keeps its value: with shift 5 the
        // first number is 0x13345665, the second 0x14345665.
        std::int32_t number = 0x12345660 + shift;
        const auto made = PacketCipher::MakeFirstAccept([&number] { return number += 0x01000000; });
        text += fmt::format("first message of a server: {:016x} {:016x}, shift {}\n", made.V1, made.V2,
                            made.Shift);
    }
    Serialization::PacketWriter bytes(64);
    std::uint32_t key = 0x12345678;
    const auto add = [&](const std::string& what) { text += what + ": " + ToHex(bytes.Written()) + "\n"; };
    PcDelPeer message;
    for (const int count : {0, 2, 7, 8}) {
        message.NetIds.assign(static_cast<std::size_t>(count), 0x01020304);
        Frames::Write(message, key, bytes);
        add(fmt::format("network frame with {} ids", count));
    }
    // A datagram takes its key from Random, so its bytes can be recorded only with a fixed source.
    // The number is even so that the step to an odd key shows.
    Random::SetSource([] { return 0x1234567Au; });  // the key becomes odd
    Datagrams::Write(message, 0x0A0B0C0D, bytes);
    // The source is global, so it must be reset before other tests run.
    Random::SetSource({});
    add("datagram");
    EXPECT_TRUE(Testing::IsAsRecorded("net/transport/Encrypted.txt", text));
}

TEST(Datagrams, HaveAHeaderAndRefuseAWrongChecksum) {
    PacketRegistry::RegisterAssembly(Protocol::GameServer::ConnectionMessages());
    Serialization::PacketWriter writer(64);
    Datagrams::Write(PqKeepAlive(), 7, writer);
    ByteBuffer datagram = writer.ToArray();
    ASSERT_EQ(datagram.size(), 21u);
    EXPECT_EQ(datagram[0] & 1, 1);
    // One byte is missing. The same buffer is decrypted in full below, so the refusal must leave
    // its bytes as they were.
    EXPECT_FALSE(Datagrams::Decrypt(std::span(datagram).first(20)));
    ByteBuffer spoilt = datagram;
    // Byte 20 is the last one and belongs to the checksum, not to the content.
    spoilt[20] ^= 1;
    EXPECT_FALSE(Datagrams::Decrypt(spoilt));
    const auto content = Datagrams::Decrypt(datagram);
    ASSERT_TRUE(content);
    EXPECT_EQ(content->Sender, 7u);
    // Decrypt works in place. Between the first 4 and the last 4 of the 21 bytes lie 13: a header
    // of 9 and the class id in little-endian order. PqKeepAlive adds nothing after its id.
    EXPECT_EQ(ByteBuffer(datagram.begin() + 4, datagram.end() - 4),
              (ByteBuffer{7, 0, 0, 0, 7, 0, 0, 0, 0, KeepAliveId & 255, KeepAliveId >> 8 & 255,
                          KeepAliveId >> 16 & 255, KeepAliveId >> 24}));
}

// Records everything that a connection reports, while the test plays the server and sends raw bytes.
class ConnectionTest : public testing::Test {
  protected:
    void SetUp() override {
        PacketRegistry::RegisterAssembly(Protocol::GameServer::ConnectionMessages());
        auto connecting = Connection::ConnectAsync("127.0.0.1", Server.Port());
        Server.Accept();
        Observe(connecting.get());
    }
    void TearDown() override { Client->DisposeAsync(); }

    // Replaces the connection by one with this time limit.
    std::shared_ptr<TcpStream> ConnectAgain(std::chrono::seconds maxSilence) {
        // The time limit is an argument of TcpStream, so the socket is connected here by hand. The
        // blocking connect can come before Accept because the system completes the handshake for a
        // listening socket.
        asio::ip::tcp::socket socket(IoThreads::Context());
        socket.connect({asio::ip::address_v4::loopback(), static_cast<std::uint16_t>(Server.Port())});
        Server.Accept();
        auto stream = std::make_shared<TcpStream>(std::move(socket), maxSilence);
        Observe(std::make_shared<Connection>(stream));
        return stream;
    }
    void Observe(std::shared_ptr<Connection> client) {
        Client = std::move(client);
        Client->PacketReceived.Add([this](Connection& from, const Connection::Message& message) {
            Received.push_back(message->ToString());
            // The handler sets the key before the next frame is decoded, so the second frame is
            // the first encrypted one. The exchange with 0 makes this happen once.
            if (KeyAfterFirst) from.SetReceiveKey(std::exchange(KeyAfterFirst, 0));
        });
        Client->DecodeFailed.Add([this](Connection&, const std::string& text) { Failures.push_back(text); });
        Client->Closed.Add([this](Connection&, const std::exception_ptr& error) {
            // A promise takes one value, so a second report of the closing would throw here. An
            // empty error means an orderly end.
            Closed.set_value(error ? MessageOf(error) : "in order");
        });
    }

    static ByteBuffer LittleEndian(std::uint32_t value) {
        Serialization::PacketWriter writer(4);
        writer.U32(value);
        return writer.ToArray();
    }
    // The length word does not count itself: the 4-byte body of PqKeepAlive becomes a frame of 8
    // bytes.
    static ByteBuffer Plain(const ByteBuffer& body) {
        Serialization::PacketWriter frame(64);
        frame.Blob(body);
        return frame.ToArray();
    }
    // Takes the body by value because Encrypt changes it in place. The hidden length counts the
    // body and the 4-byte checksum: for a body of 4 bytes it is 8, and the frame has 12. A
    // checksumError other than 0 flips those bits of the trailer.
    static ByteBuffer Encrypted(ByteBuffer body, std::uint32_t key, std::uint32_t checksumError = 0) {
        const auto checksum = PacketCipher::Encrypt(body, key);
        Serialization::PacketWriter frame(64);
        frame.U32((static_cast<std::uint32_t>(body.size()) + 4) ^ key ^ PacketCipher::LengthMask);
        frame.Bytes(body);
        frame.U32(checksum ^ key ^ PacketCipher::TrailerMask ^ checksumError);
        return frame.ToArray();
    }
    std::string WaitForClose() {
        // get_future throws when called again on the same promise, so a test can wait for the
        // closing once.
        auto closed = Closed.get_future();
        // Much longer than the 4 seconds of SilentNetwork, so that a connection that fails to end
        // gives a readable result instead of a hanging test.
        if (closed.wait_for(std::chrono::seconds(20)) != std::future_status::ready) return "still open";
        return closed.get();
    }

    Testing::RawServer Server;
    std::shared_ptr<Connection> Client;
    // Filled by handlers without a lock. Tests read them after WaitForClose, whose future makes
    // the earlier writes visible.
    std::vector<std::string> Received, Failures;
    std::promise<std::string> Closed;
    std::uint32_t KeyAfterFirst = 0;  // the receive key that is set after the first message, 0 for none
};

TEST_F(ConnectionTest, UsesANewReceiveKeyFromTheNextNetworkFrameOn) {
    KeyAfterFirst = 99;
    Client->Start();
    PcDelPeer gone;
    gone.NetIds = {5, 9};
    const ByteBuffer body = PacketRegistry::Serialize(gone);
    ByteBuffer tooLong = body;
    // The body grows from 16 to 17 bytes. The raw message does not count the 4 bytes of the class
    // id, hence the 13 bytes expected below.
    tooLong.push_back(1);
    std::uint32_t key = 99;
    Server.Send(Plain(body));
    Server.Send(Encrypted(body, key));
    key = PacketCipher::Advance(key);
    Server.Send(Encrypted(tooLong, key));  // arrives raw, and the key must still change after it
    key = PacketCipher::Advance(key);
    // An empty body is a valid encrypted frame, since the checksum alone brings its length to 4.
    // Without a class id it arrives raw with id 0.
    Server.Send(Encrypted({}, key));
    key = PacketCipher::Advance(key);
    // A wrong checksum ends the connection, while the two undecodable bodies before it are merely
    // reported.
    Server.Send(Encrypted(body, key, 1));
    EXPECT_EQ(WaitForClose(), "packet wrap checksum mismatch");
    EXPECT_EQ(Received, (std::vector<std::string>{"PcDelPeer(5, 9)", "PcDelPeer(5, 9)",
                                                  "Raw(0x0fe90354, 13 bytes)", "Raw(0x00000000, 0 bytes)"}));
    EXPECT_EQ(Failures,
              (std::vector<std::string>{"PcDelPeer(5, 9) left 1 unread bytes", "need 4 bytes at 0, have 0"}));
}

TEST_F(ConnectionTest, EncryptsTheMessagesQueuedAfterTheSendKey) {
    std::vector<std::int32_t> lengths;
    std::promise<void> allSent;
    Client->PacketSent.Add([&](Connection&, const Connection::Message&, std::int32_t length) {
        lengths.push_back(length);
        if (lengths.size() == 3) allSent.set_value();
    });
    const auto message = std::make_shared<PqKeepAlive>();
    Client->Send(message);
    // The key takes its place in the queue: the message before it stays plain although nothing has
    // been sent yet.
    Client->SetSendKey(7);
    Client->Send(message);
    Client->Send(message);
    Client->Start();
    const ByteBuffer body = PacketRegistry::Serialize(*message);
    EXPECT_EQ(Server.Receive(8), Plain(body));
    EXPECT_EQ(Server.Receive(12), Encrypted(body, 7));
    EXPECT_EQ(Server.Receive(12), Encrypted(body, PacketCipher::Advance(7)));
    // The server can have the bytes before PacketSent has reported them, so lengths must not be
    // read earlier.
    allSent.get_future().wait();
    EXPECT_EQ(lengths, (std::vector<std::int32_t>{8, 12, 12}));
    Server.Close();
    EXPECT_EQ(WaitForClose(), "in order");
    EXPECT_FALSE(Client->IsOpen());
    EXPECT_FALSE(Client->Send(message));
}

TEST_F(ConnectionTest, SendsQueuedMessagesBeforeItEnds) {
    Client->Start();
    ByteBuffer expected;
    for (std::uint8_t i = 0; i < 20; ++i) {  // more than fits into the buffers of the system
        const auto large = std::make_shared<Packets::RawPacket>(i);
        // With the class id and the length word a frame has 1,000,008 bytes, which stays below the
        // limit of 1,048,576. The differing fill bytes would reveal a wrong order.
        large->Body.assign(1'000'000, i);
        Client->Send(large);
        const ByteBuffer frame = Plain(PacketRegistry::Serialize(*large));
        expected.insert(expected.end(), frame.begin(), frame.end());
    }
    Client->CloseAfterSending();
    EXPECT_FALSE(Client->Send(std::make_shared<PqKeepAlive>()));
    // Asks for one byte more than was sent, so Receive has to meet the end of the stream.
    EXPECT_TRUE(Server.Receive(expected.size() + 1) ==
                expected);  // ends early, because the client sends no more
    // The client has ended its own direction only and waits for the server to close the other.
    EXPECT_TRUE(Client->IsOpen());
    Server.Close();
    EXPECT_EQ(WaitForClose(), "in order");
}

TEST_F(ConnectionTest, LetsTheServerCloseFirstEvenIfNothingIsQueued) {
    Client->Start();
    Client->Send(std::make_shared<PqKeepAlive>());
    // Waiting for these bytes makes sure that the queue is empty before the closing is requested.
    EXPECT_EQ(Server.Receive(8).size(), 8u);
    Client->CloseAfterSending();
    EXPECT_TRUE(Server.Receive(1).empty());
    EXPECT_TRUE(Client->IsOpen());
}

TEST_F(ConnectionTest, EndsAtOnceIfItHasNotStarted) {
    Client->Send(std::make_shared<PqKeepAlive>());
    Client->CloseAfterSending();
    EXPECT_EQ(WaitForClose(), "in order");
    Client->Start();  // does nothing any more
    // The queued message was dropped: the stream ends without a single byte.
    EXPECT_TRUE(Server.Receive(1).empty());
}

TEST_F(ConnectionTest, AMessageThatCannotBeWrittenClosesTheConnection) {
    Client->Start();
    // V0 is unset in a new message. This shows when the message is written, so the error closes
    // the connection instead of coming out of Send.
    Client->Send(std::make_shared<PcUpdateInventory>());
    EXPECT_EQ(WaitForClose(), "PcUpdateInventory.V0 is required");
}

TEST_F(ConnectionTest, KnowsItsAddressesAndSendsWithoutDelay) {
    const auto stream = ConnectAgain(std::chrono::seconds(60));
    EXPECT_EQ((Endpoint{0x01020304, 5}).ToString(), "1.2.3.4:5");
    EXPECT_EQ(Client->Remote()->ToString(), fmt::format("127.0.0.1:{}", Server.Port()));
    EXPECT_EQ(Client->Local()->ToString(),
              fmt::format("127.0.0.1:{}", stream->Reader.local_endpoint().port()));
    asio::ip::tcp::no_delay withoutDelay;
    stream->Reader.get_option(withoutDelay);
    EXPECT_TRUE(withoutDelay.value());
    // One above the highest port. Cut to 16 bits it would become 0, so it must be refused before
    // any conversion.
    EXPECT_THROW(Connection::ConnectAsync("127.0.0.1", 65536).get(), ArgumentException);
}

// A message class of a game logic whose Read throws the exception that the test has chosen.
struct Unreadable : Packets::NamedPacket<Unreadable> {
    PACKET_NAME(Unreadable)
    void Write(Packets::PacketWriter&) const override {}
    void Read(Packets::PacketReader& reader) override {
        // The byte after the class id chooses the exception. Cases 0 to 3 count as errors of the
        // message, the default does not.
        switch (reader.U8()) {
            case 0: throw ArgumentException("argument");
            case 1: throw IndexException("index");
            case 2: throw NotSupportedException("not supported");
            case 3: throw std::out_of_range("logic");
            default: throw IoException("no error of the message");
        }
    }
};

TEST_F(ConnectionTest, OnlyErrorsOfTheMessageItselfLetItArriveRaw) {
    PacketRegistry::Register(Packets::ClassOf<Unreadable>);
    Client->Start();
    for (std::uint8_t error = 0; error <= 4; ++error) {
        ByteBuffer body = LittleEndian(Unreadable::ClassId);
        body.push_back(error);
        Server.Send(Plain(body));
    }
    EXPECT_EQ(WaitForClose(), "no error of the message");
    EXPECT_EQ(Failures, (std::vector<std::string>{"argument", "index", "not supported", "logic"}));
    // Five messages were sent. The last one closed the connection and was not delivered.
    EXPECT_EQ(Received.size(), 4u);
}

class BadLength : public ConnectionTest, public testing::WithParamInterface<std::uint32_t> {};

TEST_P(BadLength, ClosesTheConnection) {
    Client->Start();
    // No body follows, so the length has to be refused as soon as it is read.
    Server.Send(LittleEndian(GetParam()));
    EXPECT_EQ(WaitForClose(), "bad frame length " + std::to_string(GetParam()));
}
// Lengths 0 to 3 cannot hold a class id, and 1,048,577 is one above the largest frame. 0xFFFFFFFF
// would be -1 as a signed number, but the expected text shows it unsigned.
INSTANTIATE_TEST_SUITE_P(Words, BadLength, testing::Values(0, 1, 2, 3, 1'048'577, 0xFFFFFFFF));

// Sends the largest possible network frame, filled with embedded messages, each inside the previous one.
TEST_F(ConnectionTest, AMessageThatIsNestedTooDeeplyArrivesRaw) {
    Client->Start();
    // The 1,048,576 bytes hold 262,144 class ids, each starting another message inside the last.
    // Without a limit on depth, reading them would recurse that often and could exhaust the stack.
    Serialization::PacketWriter body(Connection::MaxFrame);
    while (body.Length() < Connection::MaxFrame) body.U32(PcUpdateInventory::ClassId);
    Server.Send(Plain(body.ToArray()));
    // Shows that the connection goes on after the refused message.
    Server.Send(Plain(PacketRegistry::Serialize(PqKeepAlive())));
    Server.Close();
    EXPECT_EQ(WaitForClose(), "in order");
    EXPECT_EQ(Failures, std::vector<std::string>{"objects nested deeper than 64"});
    ASSERT_EQ(Received.size(), 2u);
    EXPECT_TRUE(Received[0].ends_with(", 1048572 bytes)")) << Received[0];
    EXPECT_EQ(Received[1], "PqKeepAlive");
}

TEST_F(ConnectionTest, AnIncompleteLastMessageIsNoError) {
    Client->Start();
    // Announces the largest allowed body, of which 3 bytes follow before the server closes.
    Server.Send(LittleEndian(1'048'576));
    Server.Send({1, 2, 3});
    Server.Close();
    EXPECT_EQ(WaitForClose(), "in order");
}

TEST_F(ConnectionTest, AnExceptionInAHandlerClosesTheConnection) {
    Client->PacketReceived.Add([](Connection&, const Connection::Message&) { throw IoException("no more"); });
    Client->Start();
    Server.Send(Plain(PacketRegistry::Serialize(PqKeepAlive())));
    EXPECT_EQ(WaitForClose(), "no more");
}

TEST_F(ConnectionTest, SurvivesAnInterruptionOfHalfTheTimeLimit) {
    // The returned pointer is dropped at once, but the handle stays valid because Client holds the
    // stream.
    const int socket = ConnectAgain(std::chrono::seconds(12))->Writer.native_handle();
    int delay = 0;
    socklen_t size = sizeof delay;
    // Reading the option serves as a probe: it fails on a system that does not know it.
    if (getsockopt(socket, IPPROTO_TCP, TcpStream::MaxResendDelayOption, &delay, &size) != 0)
        GTEST_SKIP() << "this system does not let programs choose when lost data is sent again";
    if (!Server.FallSilent()) GTEST_SKIP() << "this system lets only root silence a connection";
    Client->Start();
    Client->Send(std::make_shared<PqKeepAlive>());
    // By default, the system would send the message again after 6.2 seconds, and then after 12.6.
    std::this_thread::sleep_for(std::chrono::seconds(7));
    // With the default times, the attempt after 6.2 seconds would still be lost and the next,
    // after 12.6, would come too late for the limit of 12. The message arrives only if the delay
    // between attempts is capped.
    Server.Recover();
    EXPECT_EQ(Server.Receive(8), Plain(PacketRegistry::Serialize(PqKeepAlive())));
}

class SilentNetwork : public ConnectionTest, public testing::WithParamInterface<bool> {};

TEST_P(SilentNetwork, EndsTheConnection) {
    ConnectAgain(std::chrono::seconds(4));
    if (!Server.FallSilent()) GTEST_SKIP() << "this system lets only root silence a connection";
    Client->Start();
    const bool sends = GetParam();
    // Sent data that stays unconfirmed and a connection that is merely idle are different cases
    // for the system, yet both must end with the same error.
    if (sends) Client->Send(std::make_shared<PqKeepAlive>());
    EXPECT_EQ(WaitForClose(), "Connection timed out");
}
INSTANTIATE_TEST_SUITE_P(WithAndWithoutUnconfirmedData, SilentNetwork, testing::Bool());

}  // namespace
}  // namespace Velmora::Core::Net
