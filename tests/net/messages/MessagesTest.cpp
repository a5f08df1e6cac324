// Tests of the hand-written messages: fields that depend on other fields, and hostile bodies.
#include "net/messages/Messages.h"

#include <gtest/gtest.h>

#include "base/Text.h"
#include "net/codec/PacketRegistry.h"
#include "net/messages/Agents.h"
#include "net/messages/CarStates.h"
#include "net/messages/Characters.h"
#include "net/messages/FieldEntry.h"
#include "net/messages/Handshake.h"
#include "net/messages/LoginMessages.h"
#include "net/messages/Npcs.h"
#include "net/messages/Peers.h"
#include "net/messages/Propagate.h"
#include "net/messages/Quests.h"
#include "net/messages/ServerTables.h"
#include "net/messages/WorldObjects.h"
#include "net/messages/XmlNode.h"
#include "net/messages/XmlRecord.h"
#include "tests/net/messages/MessageFields.h"

namespace Velmora::Protocol::GameServer {
namespace {

using Core::Packets::PacketRegistry;
using Core::Serialization::PacketFormatException;
using XmlTree = Core::Serialization::XmlNode;

class Messages : public testing::Test {
  protected:
    // Deserialize finds classes by their ids, so they have to be registered first. This runs again
    // before each test.
    void SetUp() override { PacketRegistry::RegisterAssembly(ConnectionMessages()); }

    template <class T> static std::shared_ptr<T> WriteAndRead(const T& message) {
        return std::dynamic_pointer_cast<T>(PacketRegistry::Deserialize(PacketRegistry::Serialize(message)));
    }
    // An empty text means that the action succeeded, so tests can expect "" for valid input.
    // Exceptions of other types are not caught here and fail the test.
    template <class F> static std::string ErrorOf(F action) {
        try {
            action();
        } catch (const PacketFormatException& error) {
            return error.what();
        }
        return "";
    }
};

TEST_F(Messages, RefusesPropagatedMessagesThatAreNestedTooDeeply) {
    ByteBuffer body = PacketRegistry::Serialize(PqKeepAlive());
    // Builds from the inside out: each turn wraps the bytes so far in one more PcPropagate,
    // written by hand as the id, four fields and the blob. 100 layers are well beyond the limit of
    // 64.
    for (int i = 0; i < 100; ++i) {
        PacketWriter writer(256);
        FieldWriter{writer}(PcPropagate::ClassId, std::uint8_t{0}, 0u, std::uint8_t{0}, 0u);
        writer.Blob(PackedStream::Wrap(body));
        body = writer.ToArray();
    }
    EXPECT_EQ(ErrorOf([&] { PacketRegistry::Deserialize(body); }), "objects nested deeper than 64");
}

TEST_F(Messages, FirstPacketFindsTheNumberOfHashesFromTheLength) {
    PqFirstPacket first;
    first.Version = 627;
    first.F14 = 191;
    ByteBuffer body = PacketRegistry::Serialize(first);
    // The first 4 bytes are the class id. The 27 values of 4 bytes include the 22 hashes.
    EXPECT_EQ(body.size(), 4 + 4 + 1 + 4 + 4 + 1 + 27 * 4 + 1u);
    EXPECT_EQ(WriteAndRead(first)->HashCount(), 22);
    // Reading derives the number of hashes from the length, so 8 bytes less mean two hashes of 4
    // bytes less: 20 instead of 22.
    body.resize(body.size() - 8);
    EXPECT_EQ(std::dynamic_pointer_cast<PqFirstPacket>(PacketRegistry::Deserialize(body))->HashCount(), 20);
    // A crash dump makes the message longer too. CrashB comes back as 9 only if reading does not
    // take the added bytes for hashes.
    first.CrashDump = Blob{1, 2, 3};
    first.CrashB = 9;
    EXPECT_EQ(WriteAndRead(first)->CrashB, 9u);
}

TEST_F(Messages, TheFirstReplyKeepsTheLastValueOfEachSetting) {
    PrFirstPacket reply;
    reply.Settings = {{u"a", u"1"}, {u"b", u"2"}, {u"a", u"3"}};
    const std::vector<std::pair<std::u16string, std::u16string>> expected = {{u"a", u"3"}, {u"b", u"2"}};
    EXPECT_EQ(WriteAndRead(reply)->Settings, expected);
}

TEST_F(Messages, UserLoginFindsItsLayoutAndHidesThePassword) {
    PqUserLogin login;
    login.S10 = u"abc";
    login.S18 = u"secret";
    login.W50 = u"abc";
    // The flags choose the layout for writing. Reading gets only the bytes and has to find the
    // same flags again. The loop tries neither flag and each one alone, but not both together.
    for (auto [kr, th] : {std::pair{false, false}, {false, true}, {true, false}}) {
        login.Kr2013 = kr;
        login.Th609 = th;
        const auto back = WriteAndRead(login);
        EXPECT_EQ(back->Kr2013, kr);
        EXPECT_EQ(back->Th609, th);
        EXPECT_EQ(back->S18, u"secret");
        EXPECT_EQ(back->W50, u"abc");
        // S18 has just come back intact, so the password is missing only from the text, not from
        // the bytes.
        EXPECT_EQ(back->ToString().find("secret"), std::string::npos);
    }
}

TEST_F(Messages, CharactersKeepTheirSkillsAndInventories) {
    CharacterInfo character;
    character.Name = u"Driver";
    // Reading gives 7 values for each car. {5, 6} is filled up with 1s, and the list of 9 values
    // ends after its seventh.
    character.CarSkills = {{3, {5, 6}}, {4, {1, 2, 3, 4, 5, 6, 7, 8, 9}}};
    PrUserLogin login;
    login.Result = 1;
    login.Objects = {character.ToObjectBytes()};
    login.Kr2013 = true;
    login.Kr46 = 4;
    const auto back = WriteAndRead(login);
    EXPECT_TRUE(back->Kr2013);
    ASSERT_EQ(back->Objects, login.Objects);
    PacketReader reader(back->Objects[0]);
    const CharacterInfo read = CharacterInfo::Read(reader);
    EXPECT_EQ(read.F30, 100);
    EXPECT_EQ(read.CarSkills[0].second, (std::vector<std::uint16_t>{5, 6, 1, 1, 1, 1, 1}));
    EXPECT_EQ(read.CarSkills[1].second.back(), 7);

    // In little-endian order these bytes are the id 0x0000abcd, which the error has to name.
    const ByteBuffer wrong = {0xCD, 0xAB, 0, 0};
    PacketReader wrongReader(wrong);
    EXPECT_EQ(ErrorOf([&] { CharacterInfo::Read(wrongReader); }),
              "expected CharacterInfo, got class 0x0000abcd");

    PrSelectCharacter selected;
    selected.Optional[1].emplace().Id = 8;
    ByteBuffer body = PacketRegistry::Serialize(selected);
    EXPECT_EQ(WriteAndRead(selected)->Optional[1]->Id, 8u);
    body.resize(body.size() - 4);  // removes the flags of the last four inventories
    EXPECT_NO_THROW(PacketRegistry::Deserialize(body));
}

TEST_F(Messages, InventoryItemsHaveTheFieldsOfTheirKind) {
    // These 27 bytes exist for every kind in the loop. The tail is what the kind adds: 8 bytes for
    // kind 5, which makes 35, and nothing for kinds 0 and 7.
    const int head = 8 + 1 + 8 + 4 + 1 + 1 + 4;
    for (auto [kind, tail] : std::initializer_list<std::pair<int, int>>{
             {0, 0}, {1, 16}, {2, 4}, {3, 4}, {4, 4}, {5, 8}, {6, 12}, {7, 0}}) {
        InventoryItem item;
        item.Kind = static_cast<std::uint8_t>(kind);
        PacketWriter writer(64);
        item.Write(writer);
        EXPECT_EQ(writer.Length(), head + tail) << kind;
    }
    InventoryInfo inventory;
    inventory.Id = 5;
    PacketWriter writer(64);
    inventory.Write(writer);
    const auto update = inventory.ToUpdate();
    PacketWriter updateWriter(64);
    update->Write(updateWriter);
    EXPECT_EQ(updateWriter.ToArray(), writer.ToArray());
    // Raw has only the fields of the inventory. Read therefore gets false, and
    // WorldObjects::Object has to complete the fields before they equal the output of Write.
    const ByteBuffer& fields = dynamic_cast<const Inventory&>(*update->V0).Raw;
    PacketReader reader(fields);
    EXPECT_EQ(InventoryInfo::Read(reader, false).Id, 5u);
    PacketWriter object(64);
    WorldObjects::Object(object, "Inventory", [&](PacketWriter& body) { body.Bytes(fields); });
    EXPECT_EQ(object.ToArray(), writer.ToArray());
}

TEST_F(Messages, TrafficMovesHaveTheFieldsOfTheirMode) {
    GopAICarMove move;
    // Returns the size of the fields of Move: the whole message without both class ids, CarId and F20.
    auto size = [&] { return PacketRegistry::Serialize(move).size() - 4 - 8 - 4 - 2; };
    // A new move has a Mode other than 0 and 1, as its 24 additional bytes show. The 11 bytes are
    // there in each mode tried here.
    EXPECT_EQ(size(), 11 + 24u);
    move.Move.Mode = 0;
    EXPECT_EQ(size(), 11u);
    move.Move.Mode = 1;
    EXPECT_EQ(size(), 11 + 33u);
    // Together, ToLane and Flags bring in 4 + 12 bytes, so the size grows from 44 to 60.
    move.Move.ToLane = 2;
    move.Move.Flags = 2;
    EXPECT_EQ(size(), 11 + 33 + 4 + 12u);
    move.F20 = 7;
    ByteBuffer body = PacketRegistry::Serialize(move);
    EXPECT_EQ(WriteAndRead(move)->F20, 7);
    // F20 is the last 2 bytes. Without them the message can still be read, and F20 is 0 instead of
    // 7.
    body.resize(body.size() - 2);
    EXPECT_EQ(std::dynamic_pointer_cast<GopAICarMove>(PacketRegistry::Deserialize(body))->F20, 0);
}

TEST_F(Messages, DescribeThemselvesInTheLog) {
    PcAddPeer peers;
    peers.Peers = {{{.NetId = 5}, std::nullopt}, {{.NetId = 9}, ByteBuffer{3, 0, 0, 0, 1, 2, 3}}};
    EXPECT_EQ(WriteAndRead(peers)->ToString(), "PcAddPeer(5, 9+car)");
    PcDelPeer gone;
    gone.NetIds = {5, 9};
    EXPECT_EQ(gone.ToString(), "PcDelPeer(5, 9)");
    PcAddNpc npcs;
    auto& npc = npcs.Npcs.emplace_back();
    npc.Id = 7;
    npc.Name = u"Guide";
    // Coordinates are rounded to one decimal, and a zero after the point is dropped: 1.26 gives
    // 1.3, and -3.04 gives -3.
    npc.X = 1.26f;
    npc.Y = 2;
    npc.Z = -3.04f;
    EXPECT_EQ(npcs.ToString(), "PcAddNpc(7 'Guide' @1.3,2,-3)");
    PqLoginAgent agent;
    agent.F10 = agent.F18 = 0x10;
    agent.F14 = 0x20;
    agent.Ip = 0x0100007F;
    agent.Name = u"Native";
    EXPECT_EQ(agent.ToString(), "PqLoginAgent(0x10, 0x20, 0x10, 0100007f:0, 'Native')");
    PqEnterField entry;
    entry.Region = 0x8080;
    entry.X = 1.26f;
    entry.Y = 2;
    entry.Z = -3.04f;
    entry.Channel = ~0u;
    EXPECT_EQ(entry.ToString(), "PqEnterField(region 0x8080, 1.3,2,-3, channel -1)");
    GopCarStatus car;
    car.ObjectId = 0x70000;
    car.X = 1.26f;
    car.Y = 2;
    EXPECT_EQ(car.ToString(), "GopCarStatus(70000, 1.3,2,0)");
    PqUserLogin login;
    login.Kr2013 = true;
    login.S10 = u"abc";
    login.KrB = u"x";
    // S18 is empty here and still appears as '***', so the text does not reveal whether there is a
    // password.
    EXPECT_EQ(login.ToString(),
              "PqUserLogin[KR2013](S10='abc' S18='***' S1C='' W50='' KrA='' KrB='x' KrW='' "
              "F14=0 F24=0 F38=0 F3C=0)");
}

// A JSON parser would refuse a text with invalid UTF-8.
TEST_F(Messages, RepairsInvalidUtf8InJsonTexts) {
    MobileSkills skills;
    // FF cannot occur in UTF-8 and becomes EF BF BD, the replacement character U+FFFD. C3 A9 is a
    // valid character and stays.
    skills.Json = "[\"\xFF\xC3\xA9\"]";
    EXPECT_EQ(WriteAndRead(skills)->Json, "[\"\xEF\xBF\xBD\xC3\xA9\"]");
}

// A count may be as large as the number of remaining bytes. The messages end with their counts at these
// offsets.
TEST_F(Messages, ErrorsForImpossibleCountsNameTheList) {
    PcAddNpc npcs;
    npcs.Npcs.emplace_back();
    PcAddNpc quests = npcs;
    quests.Npcs[0].Quests.emplace_back();
    PcPropagate propagate;
    propagate.Inner = std::make_shared<PqKeepAlive>();
    struct Case {
        const Packet& Message;
        std::size_t BytesAfterCount;
        std::string Error;
    };
    for (const Case& c : {Case{npcs, 13, "PcAddNpc: quest list exceeds packet"},
                          Case{quests, 13, "NpcQuest: list exceeds packet"},
                          Case{propagate, 10, "blob of 11 bytes exceeds packet"}}) {
        ByteBuffer body = PacketRegistry::Serialize(c.Message);
        // The lowest byte of the count, whose 4 bytes stand just before the remaining ones.
        // Numbers up to 255 need only this byte.
        std::uint8_t& count = body[body.size() - c.BytesAfterCount - 4];
        count = static_cast<std::uint8_t>(c.BytesAfterCount);
        // A count equal to the remaining bytes may still cause an error later, but not this one.
        // One more has to be refused as a count: 11 for a blob with 10 bytes left.
        EXPECT_NE(ErrorOf([&] { PacketRegistry::Deserialize(body); }), c.Error);
        ++count;
        EXPECT_EQ(ErrorOf([&] { PacketRegistry::Deserialize(body); }), c.Error);
    }
}

TEST_F(Messages, APropagatedMessageMustExistButNeedsNoHeader) {
    EXPECT_THROW(PacketRegistry::Serialize(PcPropagate()), InvalidOperationException);
    PacketWriter writer(64);
    FieldWriter{writer}(PcPropagate::ClassId, std::uint8_t{0}, 0u, std::uint8_t{0}, 0u);
    // This blob is the plain message, without the PackedStream::Wrap that the nesting test uses.
    writer.Blob(PacketRegistry::Serialize(PqKeepAlive()));
    const auto message =
        std::dynamic_pointer_cast<PcPropagate>(PacketRegistry::Deserialize(writer.Written()));
    EXPECT_EQ(message->Inner->Id(), PqKeepAlive::ClassId);
}

TEST_F(Messages, QuestsCanBeWrittenButNotRead) {
    QuestInfo quest;
    quest.Conditions1 = {{8, 1, 2}, {3, 1, 2}};
    quest.Objectives = {std::make_shared<QOjtParamDest>()};
    const auto back = WriteAndRead(quest);
    EXPECT_TRUE(back->Conditions1.empty());
    PacketWriter writer(64);
    QuestInfo::Cond(writer, quest.Conditions1);
    // The two conditions take 9 and 5 bytes after the first 4. Their Value and Second are equal,
    // so the Kind alone causes the difference.
    EXPECT_EQ(writer.Length(), 4 + 9 + 5);
    // The corners lie 2 to each side of the center (10, 20): from 8 to 12 and from 18 to 22, each
    // with 5 as the third coordinate.
    const auto square = DestinationItem::Square(7, u"x", 10, 20, 5, 2);
    EXPECT_EQ(Testing::Describe(square),
              "DestinationItem DestId=7 CX=10 CY=20 CZ=5 NX=-1 Name='x' "
              "Shape=((8 18 5) (12 18 5) (12 22 5) (8 22 5))");
}

TEST_F(Messages, XmlTreesReadDocumentsAndTheirOwnBinaryForm) {
    // The prefixes a: and xmlns: disappear, CDATA is joined to the text before it, and the root's
    // own text t and u is not shown beside its child.
    const auto root = XmlTree::From("<a:n xmlns:a='u' k='v'>t<c x=\"1\">deep<![CDATA[<er>]]></c>u</a:n>");
    EXPECT_EQ(root->ToString(), "<n a='u' k='v'>\n  <c x='1'>deep<er>\n");
    PacketWriter writer(64);
    root->Write(writer);
    PacketReader reader(writer.Written());
    EXPECT_EQ(XmlTree::Read(reader, 0)->ToString(), root->ToString());
    EXPECT_EQ((*root)[u"k"], u"v");
    EXPECT_EQ(root->Child(u"c")->Text(), u"deep<er>");
    EXPECT_EQ(root->Child(u"k"), nullptr);
    XmlTree values(u"v", u"text");
    // Attr adds and does not replace, so a is there twice, and the lookup gives the first one.
    // 0.1f is written as 0.1, without the further digits that it has as a double.
    values.Attr(u"a", 0.1f).Attr(u"a", 0.2).Attr(u"b", 7).Attr(u"c", true);
    EXPECT_EQ(values.ToString(), "<v a='0.1' a='0.2' b='7' c='True'>text\n");
    EXPECT_EQ(values[u"a"], u"0.1");
    EXPECT_EQ(values[u"d"], std::nullopt);

    // 1000 levels are the most that pass. The case of 200'000 shows that the limit acts before
    // deep nesting can exhaust the stack.
    for (const auto& [depth, error] :
         {std::pair(1000, ""), {1001, "xml nesting too deep"}, {200'000, "xml nesting too deep"}}) {
        std::string document;
        for (int i = 0; i < depth; ++i) document += "<a>";
        for (int i = 0; i < depth; ++i) document += "</a>";
        EXPECT_EQ(ErrorOf([&] { XmlTree::From(document); }), error) << depth;
    }
    EXPECT_EQ(ErrorOf([&] { XmlTree::From("<a>\n<b></a>"); }), "xml line 2: mismatched tag");
}

TEST_F(Messages, XmlRecordsAreReadAsXmlTrees) {
    XmlNode chain{u"a", u"text", std::make_shared<XmlNode::AttributeList>(1, std::pair(u"k", u"v")), nullptr};
    const ByteBuffer leaf = chain.ToBytes();
    PacketReader reader(leaf);
    EXPECT_EQ(XmlTree::Read(reader, 0)->ToString(), "<a k='v'>text\n");
    // Each turn puts the chain into a new parent, so depth is the number of nodes in a row.
    // Counted from the 0 that Read gets for the root, the leaf of 65 nodes is at level 64, the
    // last one accepted.
    for (int depth = 2; depth <= 66; ++depth) {
        chain = {u"a", u"", nullptr, std::make_shared<std::vector<XmlNode>>(1, chain)};
        const ByteBuffer bytes = chain.ToBytes();
        PacketReader nested(bytes);
        if (depth <= 65)
            EXPECT_NO_THROW(XmlTree::Read(nested, 0));
        else
            EXPECT_THROW(XmlTree::Read(nested, 0), PacketFormatException);
    }
}

TEST_F(Messages, ACarKeepsItsYawWhenItPitchesAndRolls) {
    CarMotion motion;
    // The first and last numbers alone would give 2 * atan2(0.491751, 0.823028), about 1.08. To
    // get 1, Yaw has to use the other two as well.
    motion.Rotation = {0.823028f, 0.145262f, 0.244347f, 0.491751f};  // yaw 1, then pitch 0.5, then roll 0.3
    EXPECT_NEAR(motion.Yaw(), 1, 1e-5);
}

// Other players can send any bytes.
TEST_F(Messages, OnlyBytesOfTheRightLengthAreACarMotion) {
    GopCarStatus car;
    // Only 48 bytes give a motion. One byte more or less gives an empty optional and no exception.
    for (const std::size_t size : {0u, 47u, 48u, 49u}) {
        car.Rest.resize(size);
        EXPECT_EQ(CarMotion::Of(car).has_value(), size == 48) << size;
    }
}

}  // namespace
}  // namespace Velmora::Protocol::GameServer
