// Tests of hashes, signatures, encryption, Base64 and compression, also with damaged input.
#include "base/Crypto.h"

#include <gtest/gtest.h>
#include <openssl/evp.h>
#include <openssl/rsa.h>

#include "base/Compression.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "standins/files/TempFolder.h"

namespace Velmora {
namespace {

// The span points into the text's own memory, so the text has to outlive it. String literals and
// named strings do.
std::span<const std::uint8_t> BytesOf(std::string_view text) {
    return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

TEST(Crypto, ComputesKnownHashesAndReusesAHasher) {
    EXPECT_EQ(ToHex(Md5(BytesOf("abc"))), "900150983cd24fb0d6963f7d28e17f72");
    Sha256Hasher hasher;
    // The second round gets the same digest only if Finish puts the hasher back into its initial
    // state. Adding "a" and "bc" has to equal hashing "abc" at once.
    for (int round = 0; round < 2; ++round) {
        hasher.Add(BytesOf("a"));
        hasher.Add(BytesOf("bc"));
        EXPECT_EQ(ToHex(hasher.Finish()), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
    }
}

TEST(Crypto, HashesLargeFiles) {
    const Testing::TempFolder folder;
    ByteBuffer bytes(200'000);
    // The pattern repeats after 251 bytes, which doesn't divide block sizes such as 4096, so a
    // skipped or swapped block would change the hash.
    for (std::size_t i = 0; i < bytes.size(); ++i) bytes[i] = static_cast<std::uint8_t>(i % 251);
    Files::Replace(folder / "file", bytes);
    EXPECT_EQ(Md5Hasher::OfFile(folder / "file"), Md5(bytes));
}

TEST(Crypto, ReadsBase64AndRejectsInvalidText) {
    // The lengths 0 to 4 cover each remainder of a division by 3: "f" needs two padding
    // characters, "fo" one and "foo" none.
    for (const std::string text : {"", "f", "fo", "foo", "foob"}) {
        const auto bytes = FromBase64(ToBase64(BytesOf(text)));
        ASSERT_TRUE(bytes);
        EXPECT_EQ(std::string(bytes->begin(), bytes->end()), text);
    }
    EXPECT_EQ(ToBase64(BytesOf("foob")), "Zm9vYg==");
    // "Zm9v Zm9" and "Zm9\n" have 8 and 4 characters, so a check of the length alone would let
    // them pass. One digit, as in "Z===", holds just 6 bits, too few for a byte.
    for (const char* damaged : {"Zm9", "Zm9v Zm9", "Z===", "Zm=v", "Zm9\n"})
        EXPECT_FALSE(FromBase64(damaged)) << damaged;
}

TEST(Crypto, AcceptsOnlyTheRightSignatureAndKey) {
    const std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> key(EVP_RSA_gen(2048), EVP_PKEY_free);
    const auto keyNumber = [&](const char* name) {
        // OpenSSL allocates the number because value is null, so it has to be freed here.
        // BN_bn2bin writes big-endian bytes without leading zeros.
        BIGNUM* value = nullptr;
        EVP_PKEY_get_bn_param(key.get(), name, &value);
        ByteBuffer bytes(static_cast<std::size_t>(BN_num_bytes(value)));
        BN_bn2bin(value, bytes.data());
        BN_free(value);
        return bytes;
    };
    const RsaPublicKey publicKey{keyNumber("n"), keyNumber("e")};
    const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    EVP_DigestSignInit(context.get(), nullptr, EVP_sha256(), nullptr, key.get());
    // An RSA signature is as long as the modulus: 2048 / 8 = 256 bytes. length goes in as the
    // capacity and comes out as the number of bytes written.
    ByteBuffer signature(256);
    std::size_t length = signature.size();
    EVP_DigestSign(context.get(), signature.data(), &length, BytesOf("abc").data(), 3);

    EXPECT_TRUE(VerifyRsaSha256(publicKey, BytesOf("abc"), signature));
    EXPECT_FALSE(VerifyRsaSha256(publicKey, BytesOf("abd"), signature));
    // Swapped or empty key numbers have to yield false, not an exception.
    EXPECT_FALSE(VerifyRsaSha256({publicKey.Exponent, publicKey.Modulus}, BytesOf("abc"), signature));
    EXPECT_FALSE(VerifyRsaSha256({}, BytesOf("abc"), signature));
}

TEST(Crypto, DecryptsCompleteDataOnly) {
    // Padding extends the 20 bytes to the next multiple of 16, so 32 bytes get written and 48 are
    // enough room.
    ByteBuffer key(32, 1), start(16, 2), text(20, 3), encrypted(48);
    const std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> context(EVP_CIPHER_CTX_new(),
                                                                                  EVP_CIPHER_CTX_free);
    int count = 0, lastCount = 0;
    EVP_EncryptInit_ex(context.get(), EVP_aes_256_cbc(), nullptr, key.data(), start.data());
    EVP_EncryptUpdate(context.get(), encrypted.data(), &count, text.data(), 20);
    EVP_EncryptFinal_ex(context.get(), encrypted.data() + count, &lastCount);
    encrypted.resize(static_cast<std::size_t>(count + lastCount));
    const std::span<const std::uint8_t, 32> fixedKey(key);
    const std::span<const std::uint8_t, 16> fixedStart(start);
    EXPECT_EQ(DecryptAesCbc(fixedKey, fixedStart, encrypted), text);
    // The remaining 31 bytes are no whole number of 16-byte blocks.
    encrypted.pop_back();
    EXPECT_FALSE(DecryptAesCbc(fixedKey, fixedStart, encrypted));
}

TEST(Compression, RejectsResultsThatAreTooLargeAndDamagedData) {
    const ByteBuffer bytes(1'000'000, 9), file = Gzip(bytes);
    EXPECT_LT(file.size(), 10'000u);
    EXPECT_EQ(Gunzip(file, bytes.size()), bytes);
    // The limit is inclusive: exactly 1,000,000 bytes pass, and a limit of 999,999 throws.
    EXPECT_THROW(Gunzip(file, bytes.size() - 1), InvalidDataException);
    EXPECT_THROW(Gunzip(std::span(file).first(file.size() / 2), bytes.size()), InvalidDataException);
    EXPECT_THROW(Gunzip(BytesOf("no gzip file"), 100), InvalidDataException);

    // The deflate data in the gzip file has a header of 10 bytes before it, and a checksum behind it.
    const auto deflated = std::span(file).subspan(10);
    // With one spare byte, a result of 1,000,000 shows that inflating stopped at the end of the
    // deflate data, not because the output was full.
    ByteBuffer output(bytes.size() + 1);
    EXPECT_EQ(InflateInto(deflated, output), bytes.size());
    // Unlike Gunzip, a full output or cut-off input is no error here: the count tells how much was
    // written.
    EXPECT_EQ(InflateInto(deflated, std::span(output).first(1000)), 1000u);
    EXPECT_LT(InflateInto(deflated.first(deflated.size() / 2), output), bytes.size());
    // The lowest three bits announce a block of the reserved type 3, so the data is invalid from
    // its first byte.
    EXPECT_THROW(InflateInto(BytesOf("\xFF\xFF\xFF"), output), InvalidDataException);
}

}  // namespace
}  // namespace Velmora
