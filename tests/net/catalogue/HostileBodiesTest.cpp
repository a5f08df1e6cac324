// Gives every message class valid bodies, and then the same bodies cut short or damaged. Run it with the
// address sanitizer, too.
#include <gtest/gtest.h>

#include <algorithm>
#include <optional>
#include <random>

#include "net/catalogue/Catalogue.h"
#include "net/codec/PacketRegistry.h"
#include "net/messages/CharacterInfo.h"
#include "net/messages/FieldEntry.h"
#include "net/messages/Messages.h"
#include "standins/phone/HeapUse.h"

namespace Velmora::Protocol::GameServer {
namespace {

using Core::Packets::PacketClass;
using Core::Packets::PacketRegistry;
using Core::Serialization::PacketFormatException;

class HostileBodies : public testing::Test {
  protected:
    HostileBodies() {
        const auto own = ConnectionMessages();
        _classes.insert(_classes.end(), own.begin(), own.end());
        PacketRegistry::RegisterAssembly(_classes);
    }

    // Makes a random valid body with lists, texts and embedded messages, without knowing the fields of the
    // class: if the class refuses a count or a class id, it is replaced until the class accepts the body.
    // Returns nothing if the class accepts no body at all.
    std::optional<ByteBuffer> BodyOf(const PacketClass& type) {
        for (const int zeros : {3, 10, 10, 1000}) {
            ByteBuffer body(1000);
            for (auto& byte : body) byte = _random() % static_cast<unsigned>(zeros) == 0;
            StoreLittle(body.data(), type.Id);
            for (int attempt = 0; attempt < 50; ++attempt) {
                PacketReader reader(body);
                reader.U32();
                try {
                    type.Create()->Read(reader);
                    body.resize(static_cast<std::size_t>(reader.Position()));
                    return body;
                } catch (const PacketFormatException& error) {
                    StoreLittle(&body[static_cast<std::size_t>(reader.Position()) - 4],
                                BetterWord(error.what()));
                }
            }
        }
        return std::nullopt;
    }

    // Returns a value that may avoid this error.
    std::uint32_t BetterWord(std::string_view error) {
        if (error.starts_with("embedded object")) return PqKeepAlive::ClassId;
        if (error.starts_with("expected CharacterInfo")) return CharacterInfo::ClassId;
        return static_cast<std::uint32_t>(_random() % 4);
    }

    // Returns null if the body is refused as malformed. Any other exception fails the test.
    static std::shared_ptr<Packet> Read(std::span<const std::uint8_t> body) {
        try {
            return PacketRegistry::Deserialize(body);
        } catch (const PacketFormatException&) {
            return nullptr;
        }
    }

    std::vector<const PacketClass*> _classes = CatalogueClasses();
    std::mt19937 _random;
};

TEST_F(HostileBodies, EveryClassReadsValidBodiesAndSurvivesDamagedOnes) {
    std::vector<std::string_view> unreadable;
    for (const PacketClass* type : _classes) {
        SCOPED_TRACE(type->Name);
        _random.seed(type->Id);  // so that the bodies of a class do not depend on the other classes
        for (int round = 0; round < 3; ++round) {
            const auto body = BodyOf(*type);
            if (!body) {
                unreadable.push_back(type->Name);
                break;
            }
            const auto message = Read(*body);
            ASSERT_TRUE(message);
            const ByteBuffer written = PacketRegistry::Serialize(*message);
            const auto again = Read(written);
            ASSERT_TRUE(again);
            EXPECT_EQ(PacketRegistry::Serialize(*again), written);

            for (std::size_t length = 0; length < body->size(); ++length)
                Read(std::span(*body).first(length));
            for (std::size_t offset = 4; offset < body->size(); ++offset) {
                ByteBuffer damaged = *body;
                damaged[offset] = static_cast<std::uint8_t>(_random());
                Read(damaged);
            }
        }
    }
    EXPECT_EQ(unreadable, std::vector<std::string_view>{"PrGetCarInfo"});  // this class can only be written
}

// A count can be as large as the number of remaining bytes. Put such a count at each offset where a class may
// read one.
TEST_F(HostileBodies, NoBodyNeedsAHundredTimesItsSizeInMemory) {
    using Testing::HeapUse;
    constexpr std::size_t size = 10'000;
    for (const PacketClass* type : _classes)
        for (std::size_t offset = 4; offset < 100; ++offset) {
            ByteBuffer body(size);
            StoreLittle(body.data(), type->Id);
            StoreLittle(&body[offset], static_cast<std::uint32_t>(size - offset - 4));
            const std::int64_t before = HeapUse::PeakBytesInUse = HeapUse::BytesInUse;
            Read(body);
            ASSERT_LT(HeapUse::PeakBytesInUse - before, std::int64_t{100 * size})
                << type->Name << " at " << offset;
        }
}

}  // namespace
}  // namespace Velmora::Protocol::GameServer
