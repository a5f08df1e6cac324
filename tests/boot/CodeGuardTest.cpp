#include "boot/update/CodeGuard.h"

#include <gtest/gtest.h>

#include "base/Errors.h"
#include "standins/servers/UpdateServer.h"

namespace Velmora::Boot {
namespace {

TEST(CodeGuardTest, OpensOnlyWhatTheMakerHasSealed) {
    const Demo::UpdateServer server;
    server.PutKeysIntoSettings();
    const ByteBuffer module = {1, 2, 3, 4, 5};
    const ByteBuffer sealed = server.EncryptAndSign(module);
    EXPECT_EQ(CodeGuard::VerifyAndDecrypt(sealed), module);

    for (const std::size_t at :
         {std::size_t{3}, std::size_t{10}, std::size_t{20}, std::size_t{30}, sealed.size() - 1}) {
        ByteBuffer damaged = sealed;
        damaged[at] ^= 0x20;
        EXPECT_EQ(CodeGuard::VerifyAndDecrypt(damaged), std::nullopt) << at;
    }
    EXPECT_EQ(CodeGuard::VerifyAndDecrypt(std::span(sealed).first(279)), std::nullopt);
    EXPECT_EQ(CodeGuard::VerifyAndDecrypt(server.EncryptAndSign(module, 1)), std::nullopt);

    ++Settings::CodeKeyPieces[7];
    EXPECT_THROW(CodeGuard::VerifyAndDecrypt(sealed), InvalidDataException);
    Settings::CodeSigningKey = server.SpareAnswerKey.Public();
    EXPECT_EQ(CodeGuard::VerifyAndDecrypt(sealed), std::nullopt);
}

}  // namespace
}  // namespace Velmora::Boot
