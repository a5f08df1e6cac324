// The message catalogue as a whole: ids, and bodies that are cut short, too long or nested too deep.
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

TEST_F(Catalogue, HoldsEveryClassUnderItsOwnId) {
    EXPECT_EQ(CatalogueClasses().size(), 1332u);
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

// A body of zeros is a valid message of most classes: empty texts and lists. Whatever a class makes of it, a
// second pass must give the same bytes, one byte less must fail, and one more must not be lost.
TEST_F(Catalogue, EveryClassReadsWhatItWritesAndNothingElse) {
    int complete = 0;
    for (const auto* type : CatalogueClasses()) {
        const auto message = type->Create();
        ByteBuffer body;
        try {
            body = PacketRegistry::Serialize(*message);
        } catch (const InvalidOperationException& missing) {
            EXPECT_NE(std::string(missing.what()).find(" is required"), std::string::npos);
            continue;
        }
        ++complete;
        const auto back = PacketRegistry::Deserialize(body);
        EXPECT_EQ(&back->Class(), type);
        EXPECT_EQ(PacketRegistry::Serialize(*back), body) << type->Name;
        EXPECT_TRUE(body.size() == 4 || !ErrorOf(std::span(body).first(body.size() - 1)).empty())
            << type->Name;
        body.push_back(0);
        const bool opaque = ErrorOf(body).empty();
        EXPECT_TRUE(opaque || ErrorOf(body) == std::string(type->Name) + " left 1 unread bytes")
            << ErrorOf(body);
    }
    EXPECT_GT(complete, 1200);
}

TEST_F(Catalogue, AMissingObjectIsNamedByItsItemClass) {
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

// One legal frame could hold a quarter of a million of these, one in the other.
TEST_F(Catalogue, ObjectsWithoutEndFailAndDoNotEndTheProcess) {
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
