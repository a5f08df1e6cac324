// Tests of the codec and the registry of message classes: the exact texts of errors, and hostile input.
#include <gtest/gtest.h>

#include <atomic>
#include <latch>
#include <thread>
#include <vector>

#include "base/Forever.h"
#include "net/codec/Fields.h"
#include "net/codec/PacketRegistry.h"

namespace Velmora::Protocol::GameServer {

struct TestRecord : RecordOf<TestRecord> {
    template <class C> void Each(C& c) { c(Name, Value); }
    std::u16string Name;
    std::uint16_t Value = 0;
};

struct TestMessage : PacketOf<TestMessage> {
    PACKET(TestMessage)
    std::uint8_t Mode = 0;
    std::uint32_t OnlyInModeOne = 0;
    AStr Text;
    Fixed<5> Block;
    List<TestRecord, 1> Records;
    Object Inner;
};
template <class C> void TestMessage::Each(C& c) {
    c(Mode);
    if (Mode == 1) c(OnlyInModeOne);
    c(Text, Block, Records);
    if (Mode != 3) c.Object(Inner, "TestMessage.Inner");
}
PACKET_CODE(TestMessage)

struct TestLocal : Core::Packets::LocalPacket<TestLocal> {
    PACKET_NAME(TestLocal)
};

struct TestClash : PacketOf<TestClash> {
    PACKET_NAME_AS(TestClash, "TestClash", TestMessage::ClassId)
    template <class C> void Each(C&) {}
};

struct TestRenamed : PacketOf<TestRenamed> {
    PACKET_NAME_AS(TestRenamed, "OnTheWire", Core::Packets::HashName("OnTheWire"))
    template <class C> void Each(C&) {}
};

namespace {

using Core::Packets::HashName;
using Core::Packets::PacketRegistry;
using Core::Packets::RawPacket;
using Core::Serialization::PacketFormatException;

template <class E, class F> std::string ErrorOf(F action) {
    try {
        action();
    } catch (const E& error) {
        return error.what();
    }
    return "nothing was thrown";
}

std::string ErrorOfReading(const ByteBuffer& body) {
    return ErrorOf<PacketFormatException>([&] { PacketRegistry::Deserialize(body); });
}

TEST(Codec, ReadsWhatItWrites) {
    PacketRegistry::Register(Core::Packets::ClassOf<TestMessage>);
    auto inner = std::make_shared<TestMessage>();
    inner->Mode = 3;
    TestMessage message;
    message.Mode = 1;
    message.OnlyInModeOne = 77;
    message.Text = u"\u00ff\u0100\u20ac";
    message.Block = ByteBuffer{1, 2, 3};
    message.Records.resize(2);
    message.Records[1].Name = u"name";
    message.Records[1].Value = 5;
    message.Inner = inner;

    const ByteBuffer body = PacketRegistry::Serialize(message);
    const auto back = std::dynamic_pointer_cast<TestMessage>(PacketRegistry::Deserialize(body));
    ASSERT_TRUE(back);
    EXPECT_EQ(back->Text, u"\u00ff??");
    EXPECT_EQ(ByteBuffer(back->Block.begin(), back->Block.end()), (ByteBuffer{1, 2, 3, 0, 0}));
    EXPECT_EQ(back->Records[1].Name, u"name");
    EXPECT_EQ(PacketRegistry::Serialize(*back), body);

    message.Inner = nullptr;
    EXPECT_EQ(ErrorOf<InvalidOperationException>([&] { PacketRegistry::Serialize(message); }),
              "TestMessage.Inner is required");
    for (std::size_t length = 0; length < body.size(); ++length)
        EXPECT_NE(ErrorOfReading({body.begin(), body.begin() + static_cast<long>(length)}),
                  "nothing was thrown");
}

TEST(Codec, ErrorsSayWhatIsMissingAndWhere) {
    PacketRegistry::Register(Core::Packets::ClassOf<TestMessage>);
    EXPECT_EQ(ErrorOfReading({1, 2}), "need 4 bytes at 0, have 2");
    ByteBuffer body = PacketRegistry::Serialize([] {
        TestMessage m;
        m.Mode = 3;
        return m;
    }());
    body.push_back(0);
    EXPECT_EQ(ErrorOfReading(body), "TestMessage left 1 unread bytes");

    const ByteBuffer huge = {0xFF, 0xFF, 0xFF, 0xFF, 0, 0};
    auto fail = [&](auto read) {
        PacketReader reader(huge);
        const std::string text = ErrorOf<PacketFormatException>([&] { read(reader); });
        EXPECT_EQ(reader.Position(), 4) << text;
        return text;
    };
    EXPECT_EQ(fail([](PacketReader& r) { r.Blob(); }), "blob of 4294967295 bytes exceeds packet");
    EXPECT_EQ(fail([](PacketReader& r) { r.WString(); }), "string of 4294967295 chars exceeds packet");
    EXPECT_EQ(fail([](PacketReader& r) { Wire::AStr(r); }), "astr of 4294967295 bytes exceeds packet");
    EXPECT_EQ(fail([](PacketReader& r) { Wire::Count(r, 4); }), "list of 4294967295 elements exceeds packet");
    EXPECT_EQ(fail([](PacketReader& r) { Wire::Obj(r); }), "embedded object of unknown class 0xffffffff");
    PacketReader reader(huge);
    EXPECT_EQ(ErrorOf<PacketFormatException>([&] { reader.Take(-1); }), "need -1 bytes at 0, have 6");
    std::uint32_t first, second;
    EXPECT_EQ(ErrorOf<PacketFormatException>([&] { FieldReader{reader}(first, second); }),
              "need 4 bytes at 4, have 2");
}

TEST(Codec, RefusesEmbeddedMessagesThatAreOnlyUsedInsideTheClient) {
    PacketWriter writer(0);
    Wire::Obj(writer, TestLocal());
    const ByteBuffer bytes = writer.ToArray();
    PacketReader reader(bytes);
    EXPECT_THROW(Wire::Obj(reader), PacketFormatException);
}

TEST(Codec, RefusesMessagesThatAreNestedTooDeeply) {
    PacketRegistry::Register(Core::Packets::ClassOf<TestMessage>);
    auto nested = [](int depth) {
        auto message = std::make_shared<TestMessage>();
        message->Mode = 3;
        for (int i = 1; i < depth; ++i) {
            auto outer = std::make_shared<TestMessage>();
            outer->Inner = message;
            message = outer;
        }
        return PacketRegistry::Serialize(*message);
    };
    EXPECT_NO_THROW(PacketRegistry::Deserialize(nested(64)));
    EXPECT_EQ(ErrorOfReading(nested(65)), "objects nested deeper than 64");
    EXPECT_NO_THROW(PacketRegistry::Deserialize(nested(64)));
}

TEST(Codec, ReplacesInvalidSurrogatesWhenReadingAndWriting) {
    const std::u16string invalid = {0xDC00, u'a', 0xD83D, 0xDE97, 0xD800, u'b'};
    const std::u16string repaired = {0xFFFD, u'a', 0xD83D, 0xDE97, 0xFFFD, u'b'};
    for (const std::size_t size : {1u, 4u, 6u}) {
        const auto bytesOf = [size](const std::u16string& text) {
            PacketWriter units(0);
            units.U32(static_cast<std::uint32_t>(size));
            for (const char16_t unit : text.substr(0, size)) units.U16(unit);
            return units.ToArray();
        };
        PacketWriter writer(0);
        writer.WString(invalid.substr(0, size));
        EXPECT_EQ(writer.ToArray(), bytesOf(repaired));
        const ByteBuffer received = bytesOf(invalid);
        PacketReader reader(received);
        EXPECT_EQ(reader.WString(), repaired.substr(0, size));
    }
    for (const char16_t unit : {0xD7FF, 0xD800, 0xD9AB, 0xDBFF, 0xDC00, 0xDFFF, 0xE000})
        for (const std::size_t before : {0u, 3u}) {
            const std::u16string text = std::u16string(before, u'a') + unit;
            const bool isValid = unit < 0xD800 || unit > 0xDFFF;
            PacketWriter writer(0);
            writer.WString(text);
            const ByteBuffer bytes = writer.ToArray();
            PacketReader reader(bytes);
            EXPECT_EQ(reader.WString().back(), isValid ? unit : char16_t{0xFFFD});
        }
}

TEST(Codec, CutsOrFillsUpBlocksOfFixedSize) {
    PacketWriter writer(0);
    writer.U64(~0ull);
    writer.Clear();  // the buffer still contains these bytes
    writer.Fixed(ByteBuffer{1, 2, 3}, 5);
    writer.Fixed(ByteBuffer{4, 5, 6}, 2);
    EXPECT_EQ(writer.ToArray(), (ByteBuffer{1, 2, 3, 0, 0, 4, 5}));
}

TEST(Registry, RegistersAClassWhenItIsFirstUsed) {
    EXPECT_EQ(TestRenamed().ToString(), "TestRenamed");
    const auto back = PacketRegistry::Deserialize(PacketRegistry::Serialize(TestRenamed()));
    EXPECT_EQ(back->ToString(), "OnTheWire");
    EXPECT_EQ(back->Id(), HashName("OnTheWire"));
}

TEST(Registry, KnowsIdsAndNamesAndRefusesDuplicateIds) {
    EXPECT_EQ(HashName(""), 1u);
    EXPECT_EQ(HashName("abc"), 0x024A0126u);
    EXPECT_EQ(HashName(std::string(1000, 'z')), 0xEE15DC9Fu);
    EXPECT_EQ(HashName("PcFirstAccept"), 0x221A050Bu);
    PacketRegistry::Register(Core::Packets::ClassOf<TestMessage>);
    EXPECT_EQ(ErrorOf<InvalidOperationException>(
                  [] { PacketRegistry::Register(Core::Packets::ClassOf<TestClash>); }),
              "packet id clash TestClash vs TestMessage");
    EXPECT_THROW(TestClash().Id(), InvalidOperationException);
    EXPECT_EQ(PacketRegistry::Find(TestMessage::ClassId), &Core::Packets::ClassOf<TestMessage>);

    const ByteBuffer unknown = {0xEF, 0xBE, 0xAD, 0xDE, 1, 2, 3};
    const auto raw = PacketRegistry::Deserialize(unknown);
    EXPECT_EQ(raw->ToString(), "Raw(0xdeadbeef, 3 bytes)");
    EXPECT_EQ(PacketRegistry::Serialize(*raw), unknown);
}

// Sending the first message of a class registers the class, while other threads look up the classes of
// messages that they have received.
TEST(Registry, FindsClassesWhileOtherThreadsRegisterMore) {
    static auto& classes = Forever<std::vector<Core::Packets::PacketClass>>(20000);
    for (std::uint32_t i = 0; i < classes.size(); ++i) classes[i].Id = i + 1;
    std::atomic<int> missing = 0;
    std::latch start(2);
    const auto registerEveryOther = [&](std::size_t first) {
        start.arrive_and_wait();
        for (std::size_t i = first; i < classes.size(); i += 2) {
            PacketRegistry::Register(classes[i]);
            if (PacketRegistry::Find(classes[first].Id) != &classes[first]) ++missing;
        }
    };
    std::thread even([&] { registerEveryOther(0); });
    registerEveryOther(1);
    even.join();
    for (const auto& type : classes)
        if (PacketRegistry::Find(type.Id) != &type) ++missing;
    EXPECT_EQ(missing, 0);
}

}  // namespace
}  // namespace Velmora::Protocol::GameServer
