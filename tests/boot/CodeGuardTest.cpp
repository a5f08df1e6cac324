#include "boot/update/CodeGuard.h"

#include <gtest/gtest.h>

#include "base/Errors.h"
#include "standins/servers/StartDesk.h"

namespace Velmora::Boot {
namespace {

TEST(CodeGuardTest, OpensOnlyWhatTheMakerHasSealed) {
    const Demo::StartDesk maker;
    maker.Trust();
    const ByteBuffer module = {1, 2, 3, 4, 5};
    const ByteBuffer sealed = maker.Seal(module);
    EXPECT_EQ(CodeGuard::Open(sealed), module);

    for (const std::size_t at :
         {std::size_t{3}, std::size_t{10}, std::size_t{20}, std::size_t{30}, sealed.size() - 1}) {
        ByteBuffer damaged = sealed;
        damaged[at] ^= 0x20;
        EXPECT_EQ(CodeGuard::Open(damaged), std::nullopt) << at;
    }
    EXPECT_EQ(CodeGuard::Open(std::span(sealed).first(279)), std::nullopt);
    EXPECT_EQ(CodeGuard::Open(maker.Seal(module, 1)), std::nullopt);

    ++Settings::CodeKeyPieces[7];
    EXPECT_THROW(CodeGuard::Open(sealed), InvalidDataException);
    Settings::CodeSealingKey = maker.Spare.Public();
    EXPECT_EQ(CodeGuard::Open(sealed), std::nullopt);
}

}  // namespace
}  // namespace Velmora::Boot
