// Compares the bytes of every message class with recorded ones. Servers and other clients rely on them.
#include <gtest/gtest.h>

#include <filesystem>
#include <map>

#include "base/Files.h"
#include "net/catalogue/Catalogue.h"
#include "net/catalogue/field/field.h"
#include "net/catalogue/login/login.h"
#include "net/codec/PacketRegistry.h"
#include "net/messages/CarStates.h"
#include "net/messages/Cars.h"
#include "net/messages/Characters.h"
#include "net/messages/LoginMessages.h"
#include "net/messages/Messages.h"
#include "net/messages/Peers.h"
#include "net/messages/Quests.h"
#include "net/messages/Relay.h"
#include "net/messages/ServerTables.h"
#include "tests/net/messages/MessageFields.h"
#include "tests/support/Recorded.h"
#include "tools/schema/Schema.h"

namespace Velmora::Protocol::GameServer {
namespace {

using Core::Packets::ClassOf;
using Core::Packets::PacketClass;
using Core::Packets::PacketRegistry;
using Testing::FieldMarks;
using Testing::MarkedMessage;

class Layouts : public testing::Test {
  protected:
    void SetUp() override {
        PacketRegistry::RegisterAssembly(ConnectionMessages());
        PacketRegistry::RegisterAssembly(CatalogueClasses());
    }
};

// Returns the layout of a message, and what becomes of it when a client reads it, if that is not the same
// message.
std::string LayoutOf(const MarkedMessage& marked) {
    const ByteBuffer bytes = PacketRegistry::Serialize(*marked.Message);
    std::string text = marked.Marks.LayoutOf(bytes) + "\n";
    try {
        const auto message = PacketRegistry::Deserialize(bytes);
        PacketReader reader(bytes);
        reader.U32();           // the class id
        message->Read(reader);  // must replace everything that was read before
        const ByteBuffer again = PacketRegistry::Serialize(*message);
        if (again == bytes) return text;
        if (again == PacketRegistry::Serialize(*marked.Message->Class().Create()))
            return text + "    (is read as a new message)\n";
        return text + "    (is read as " + marked.Marks.LayoutOf(again) + ")\n";
    } catch (const Exception& error) {
        return text + "    (cannot be read: " + error.what() + ")\n";
    }
}

// Some fields are only sent if other fields have certain values. `change` sets them.
template <class T, class F> std::string LayoutIf(std::string condition, F change) {
    const MarkedMessage marked = Testing::MakeMarked(ClassOf<T>);
    change(static_cast<T&>(*marked.Message));
    return "\nif " + condition + ":\n" + LayoutOf(marked);
}

TEST_F(Layouts, HandWrittenMessagesHaveTheirFieldsInTheRecordedOrder) {
    std::string text;
    for (const PacketClass* type : ConnectionMessages()) text += LayoutOf(Testing::MakeMarked(*type));
    text += LayoutIf<PqUserLogin>("Kr2013", [](auto& login) { login.Kr2013 = true; });
    text += LayoutIf<PqUserLogin>("Th609", [](auto& login) { login.Th609 = true; });
    text += LayoutIf<PrUserLogin>("Kr2013", [](auto& login) { login.Kr2013 = true; });
    text += LayoutIf<PrUserLogin>("Result is 0", [](auto& login) { login.Result = 0; });
    text += LayoutIf<PcAddPeer>("the car data is complete", [](auto& peers) {
        peers.Peers[0].second->insert(peers.Peers[0].second->begin(), {1, 0, 0, 0});
    });
    text += LayoutIf<PrGetAuctionEntry>("F30 is 0", [](auto& entry) { entry.F30 = 0; });
    text += LayoutIf<QrReward>("there is no next quest", [](auto& reward) { reward.Next = nullptr; });
    text += LayoutIf<QuestInfo>("the kinds of conditions are 7 and 8", [](auto& quest) {
        quest.Conditions1[0].Kind = 7;
        quest.Conditions2[0].Kind = 8;
    });
    for (std::uint8_t mode = 0; mode <= 5; ++mode)
        text += LayoutIf<GopAICarMove>("Mode is " + std::to_string(mode),
                                       [mode](auto& car) { car.Move.Mode = mode; });
    text += LayoutIf<GopAICarMove>("Mode is 1, Flags is 2 and the lanes are the same", [](auto& car) {
        car.Move.Mode = 1;
        car.Move.Flags = 2;
        car.Move.ToLane = car.Move.FromLane;
    });
    text += LayoutIf<PrSelectCharacter>("Inv14 contains items of the kinds 0 to 7", [](auto& selected) {
        auto& items = selected.Inv14.Items;
        items.resize(8, items[0]);
        for (std::uint8_t kind = 0; kind < 8; ++kind) items[kind].Kind = kind;
    });
    EXPECT_TRUE(Testing::IsAsRecorded("net/messages/Layouts.txt", text))
        << "If a message has a new field, add its name to MessageFields.cpp before you record anew.";
}

// Writes the fields of a schema with their marks.
void WriteMarked(const Schema::Record& record, const std::string& owner, FieldMarks& marks,
                 PacketWriter& bytes) {
    for (const Schema::Field& field : record.Fields) {
        const std::string name = owner + field.Name;
        if (field.Type == "list") {
            Wire::Count(bytes, field.Size, 1);
            WriteMarked(*field.Item, name + ".", marks, bytes);
            continue;
        }
        static const std::map<std::string, int> sizes = {{"u8", 1},   {"u16", 2},  {"u32", 4},  {"u64", 8},
                                                         {"wstr", 2}, {"astr", 1}, {"rest", 1}, {"obj", 4}};
        if (field.Type == "wstr" || field.Type == "astr") bytes.U32(1);  // the length of the text
        if (field.Type == "obj") bytes.U32(PrUdpEcho::ClassId);
        const int size = field.Type == "byte" ? field.Size : sizes.at(field.Type);
        std::ranges::fill(bytes.Grow(size), marks.Add(name));
    }
}

TEST_F(Layouts, GeneratedMessagesHaveTheFieldsOfTheirSchemaAsRecorded) {
    std::map<std::string, Schema::Class, std::less<>> schemas;
    const std::filesystem::path folder = Testing::RecordPath("../src/net/catalogue");
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder))
        if (entry.path().extension() == ".msg")
            for (Schema::Class& type : Schema::Parse(entry.path(), Files::ReadText(entry.path())).Classes)
                schemas.emplace(type.Name, std::move(type));
    std::string text;
    for (const PacketClass* type : CatalogueClasses()) {
        FieldMarks marks;
        PacketWriter bytes(256);
        bytes.U32(type->Id);
        WriteMarked(schemas.at(std::string(type->Name)), "", marks, bytes);
        text += LayoutOf({PacketRegistry::Deserialize(bytes.Written()), marks});
    }
    EXPECT_TRUE(Testing::IsAsRecorded("net/catalogue/Layouts.txt", text));

    // The text would be the same if the generated code swapped the names of two fields. So the fields of some
    // messages are also marked by their names in C++.
    for (const MarkedMessage& marked :
         {Testing::MakeMarked(ClassOf<GopObsPosition>), Testing::MakeMarked(ClassOf<GopMovMove>),
          Testing::MakeMarked(ClassOf<GopMovTrafficRoute>), Testing::MakeMarked(ClassOf<PcShutdownEvent>)})
        EXPECT_NE(text.find("\n" + LayoutOf(marked)), std::string::npos) << LayoutOf(marked);
}

}  // namespace
}  // namespace Velmora::Protocol::GameServer
