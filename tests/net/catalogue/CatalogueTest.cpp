// Tests of all message classes of the catalogue: their ids, and bodies that are too short, too long or nested
// too deeply.
#include "net/catalogue/Catalogue.h"

#include <gtest/gtest.h>

#include "net/catalogue/chat/chat.h"
#include "net/catalogue/events/events.h"
#include "net/catalogue/field/field.h"
#include "net/codec/PacketRegistry.h"

namespace Velmora::Protocol::GameServer {
namespace {

using Core::Packets::PacketRegistry;
using Core::Serialization::PacketFormatException;

class Catalogue : public testing::Test {
  protected:
    void SetUp() override { PacketRegistry::RegisterAssembly(CatalogueClasses()); }

    static std::string ErrorOf(std::span<const std::uint8_t> body) {
        try {
            PacketRegistry::Deserialize(body);
        } catch (const PacketFormatException& error) {
            return error.what();
        }
        return "";
    }
};

TEST_F(Catalogue, FindsClassesByTheirId) {
    for (auto [id, name] : std::initializer_list<std::pair<std::uint32_t, std::string_view>>{
             {0x150203EF, "GopMovMove"},
             {0x1B490440, "TRD_SingleKQ"},
             {0x4B4B07B3, "PqInvitePartyTovren"},
             {0x4B5D07B4, "PrInvitePartyTovren"},
             {0x767009A8, "PqInviteGuildPartyTovren"},
             {0x768709A9, "PrInviteGuildPartyTovren"}}) {
        ASSERT_TRUE(PacketRegistry::Find(id)) << name;
        EXPECT_EQ(PacketRegistry::Find(id)->Name, name);
    }
}

// Writes a new message of each class, whose texts and lists are empty, and reads it. Writing the result again
// must give the same bytes. A body that lacks a byte or has one too many must be refused, unless the class
// accepts any bytes.
TEST_F(Catalogue, EveryClassReadsExactlyWhatItWrites) {
    int written = 0;
    for (const auto* type : CatalogueClasses()) {
        const auto message = type->Create();
        ByteBuffer body;
        try {
            body = PacketRegistry::Serialize(*message);
        } catch (const InvalidOperationException& missing) {
            EXPECT_NE(std::string(missing.what()).find(" is required"), std::string::npos);
            continue;
        }
        ++written;
        const auto back = PacketRegistry::Deserialize(body);
        EXPECT_EQ(&back->Class(), type);
        EXPECT_EQ(PacketRegistry::Serialize(*back), body) << type->Name;
        EXPECT_TRUE(body.size() == 4 || !ErrorOf(std::span(body).first(body.size() - 1)).empty())
            << type->Name;
        body.push_back(0);
        const bool acceptsAnyBytes = ErrorOf(body).empty();
        EXPECT_TRUE(acceptsAnyBytes || ErrorOf(body) == std::string(type->Name) + " left 1 unread bytes")
            << ErrorOf(body);
    }
    EXPECT_GT(written, 1200);
}

TEST_F(Catalogue, TheErrorForAMissingObjectNamesItsListItem) {
    BingoCardDef card;
    card.L1C.emplace_back();
    EXPECT_THROW(
        {
            try {
                PacketRegistry::Serialize(card);
            } catch (const InvalidOperationException& error) {
                EXPECT_STREQ(error.what(), "L1CItem.V0 is required");
                throw;
            }
        },
        InvalidOperationException);
}

// A network frame of legal size can contain 250,000 embedded messages, each inside the previous one.
TEST_F(Catalogue, RefusesMessagesThatAreNestedTooDeeply) {
    ByteBuffer body;
    for (int i = 0; i < 250'000; ++i) {
        const std::uint32_t id = PcChatMsg::ClassId;
        body.insert(body.end(), reinterpret_cast<const std::uint8_t*>(&id),
                    reinterpret_cast<const std::uint8_t*>(&id + 1));
    }
    EXPECT_EQ(ErrorOf(body), "objects nested deeper than 64");
}

}  // namespace
}  // namespace Velmora::Protocol::GameServer
