/*
 * Checks that a module comes back only from a file whose signature matches the signing key in the
 * settings, and that other files give no value.
 */
#include "boot/update/CodeGuard.h"

#include <gtest/gtest.h>

#include "base/Errors.h"
#include "standins/servers/UpdateServer.h"

namespace Velmora::Boot {
namespace {

TEST(CodeGuardTest, DecryptsOnlyFilesSignedByTheMaker) {
    const Demo::UpdateServer server;
    server.PutKeysIntoSettings();
    const ByteBuffer module = {1, 2, 3, 4, 5};
    const ByteBuffer file = server.EncryptAndSign(module);
    EXPECT_EQ(CodeGuard::VerifyAndDecrypt(file), module);

    for (const std::size_t offset :
         {std::size_t{3}, std::size_t{10}, std::size_t{20}, std::size_t{30}, file.size() - 1}) {
        // One flipped bit in a fresh copy must spoil the file at each of these places.
        ByteBuffer damaged = file;
        damaged[offset] ^= 0x20;
        EXPECT_EQ(CodeGuard::VerifyAndDecrypt(damaged), std::nullopt) << offset;
    }
    EXPECT_EQ(CodeGuard::VerifyAndDecrypt(std::span(file).first(279)), std::nullopt);
    EXPECT_EQ(CodeGuard::VerifyAndDecrypt(server.EncryptAndSign(module, 1)), std::nullopt);

    // A changed key piece throws, because the signature still fits. With another signing key the
    // same file gives no value instead, so the signature is checked before decryption.
    ++Settings::CodeKeyPieces[7];
    EXPECT_THROW(CodeGuard::VerifyAndDecrypt(file), InvalidDataException);
    Settings::CodeSigningKey = server.SpareAnswerKey.Public();
    EXPECT_EQ(CodeGuard::VerifyAndDecrypt(file), std::nullopt);
}

}  // namespace
}  // namespace Velmora::Boot
