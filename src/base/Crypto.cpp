/*
 * Computes MD5 and SHA-256 hashes, checks RSA signatures, decrypts AES and converts bytes to and
 * from text, mostly through OpenSSL. A Hasher is ready once constructed: Add takes the data in
 * pieces, and Finish returns the hash and prepares for the next one. Failures of hashing throw,
 * whereas a signature, cipher text or Base64 text that is not accepted yields false or nullopt.
 * Smart pointers own the OpenSSL objects, so early returns free them.
 */
#include "base/Crypto.h"

#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/params.h>

#include "base/Errors.h"
#include "base/Files.h"
#include "base/WorkerPool.h"

namespace Velmora {

namespace {

// The size of the result selects the algorithm: 16 bytes mean MD5, all others SHA-256, which
// writes 32 bytes. A result type of another size needs its own case here.
template <class Result> const EVP_MD* Algorithm() { return sizeof(Result) == 16 ? EVP_md5() : EVP_sha256(); }

// Throws if an OpenSSL function did not return 1, which means success.
void Check(int result, const char* action) {
    if (result != 1) throw InvalidOperationException(action);
}

// The size as an int, because OpenSSL accepts no larger ones.
int SizeOf(std::span<const std::uint8_t> bytes) {
    if (bytes.size() > 0x7FFFFFFF) throw ArgumentException("too many bytes at once");
    return static_cast<int>(bytes.size());
}

}  // namespace

template <class Result> void Hasher<Result>::Free::operator()(void* context) const {
    EVP_MD_CTX_free(static_cast<EVP_MD_CTX*>(context));
}

template <class Result> Hasher<Result>::Hasher() : _context(EVP_MD_CTX_new()) {
    Check(EVP_DigestInit_ex(static_cast<EVP_MD_CTX*>(_context.get()), Algorithm<Result>(), nullptr), "hash");
}

template <class Result> void Hasher<Result>::Add(std::span<const std::uint8_t> bytes) {
    Check(EVP_DigestUpdate(static_cast<EVP_MD_CTX*>(_context.get()), bytes.data(), bytes.size()), "hash");
}

template <class Result> Result Hasher<Result>::Finish() {
    auto* context = static_cast<EVP_MD_CTX*>(_context.get());
    Result result;
    Check(EVP_DigestFinal_ex(context, result.data(), nullptr), "hash");
    // A finished context accepts no more data until it is initialised again.
    Check(EVP_DigestInit_ex(context, Algorithm<Result>(), nullptr), "hash");
    return result;
}

template <class Result> Result Hasher<Result>::OfFile(const std::string& path, const std::stop_token& stop) {
    const FileHandle file(path, FileHandle::Mode::Read);
    Hasher hasher;
    ByteBuffer piece(65536);
    std::int64_t position = 0;
    while (const std::size_t count = file.ReadAt(position, piece)) {
        ThrowIfStopped(stop);
        hasher.Add(std::span(piece).first(count));
        position += static_cast<std::int64_t>(count);
    }
    return hasher.Finish();
}

// The templates are defined in this file, so other files can link only to the types instantiated
// here.
template class Hasher<Md5Hash>;
template class Hasher<Sha256Hash>;

template <class Result> static Result HashOf(std::span<const std::uint8_t> bytes) {
    Result result;
    Check(EVP_Digest(bytes.data(), bytes.size(), result.data(), nullptr, Algorithm<Result>(), nullptr),
          "hash");
    return result;
}
Md5Hash Md5(std::span<const std::uint8_t> bytes) { return HashOf<Md5Hash>(bytes); }
Sha256Hash Sha256(std::span<const std::uint8_t> bytes) { return HashOf<Sha256Hash>(bytes); }

bool VerifyRsaSha256(const RsaPublicKey& key, std::span<const std::uint8_t> message,
                     std::span<const std::uint8_t> signature) {
    // OpenSSL expects these numbers in the processor's byte order, which is little-endian.
    ByteBuffer modulus(key.Modulus.rbegin(), key.Modulus.rend());
    ByteBuffer exponent(key.Exponent.rbegin(), key.Exponent.rend());
    // The parameters only point to modulus and exponent, which must live until EVP_PKEY_fromdata
    // has copied them.
    OSSL_PARAM parameters[] = {OSSL_PARAM_construct_BN("n", modulus.data(), modulus.size()),
                               OSSL_PARAM_construct_BN("e", exponent.data(), exponent.size()),
                               OSSL_PARAM_construct_end()};
    const std::unique_ptr<EVP_PKEY_CTX, decltype(&EVP_PKEY_CTX_free)> keyContext(
        EVP_PKEY_CTX_new_from_name(nullptr, "RSA", nullptr), EVP_PKEY_CTX_free);
    EVP_PKEY* newKey = nullptr;
    if (EVP_PKEY_fromdata_init(keyContext.get()) != 1 ||
        EVP_PKEY_fromdata(keyContext.get(), &newKey, EVP_PKEY_PUBLIC_KEY, parameters) != 1)
        return false;
    const std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> rsa(newKey, EVP_PKEY_free);
    const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    // No padding is chosen, so OpenSSL takes its default for RSA, PKCS #1 v1.5. A wrong signature
    // gives 0 and other errors may be negative, hence the comparison with 1.
    return EVP_DigestVerifyInit(context.get(), nullptr, EVP_sha256(), nullptr, rsa.get()) == 1 &&
           EVP_DigestVerify(context.get(), signature.data(), signature.size(), message.data(),
                            message.size()) == 1;
}

std::optional<ByteBuffer> DecryptAesCbc(std::span<const std::uint8_t, 32> key,
                                        std::span<const std::uint8_t, 16> start,
                                        std::span<const std::uint8_t> bytes) {
    const std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> context(EVP_CIPHER_CTX_new(),
                                                                                  EVP_CIPHER_CTX_free);
    // EVP_DecryptUpdate may need room for one block more than the input.
    ByteBuffer plain(bytes.size() + 16);
    int count = 0, lastCount = 0;
    // The last block is held back until EVP_DecryptFinal_ex has checked its padding: for 32 bytes
    // with 4 bytes of padding, count is 16 and lastCount 12. Input that is empty or not a multiple
    // of 16 bytes fails there.
    if (EVP_DecryptInit_ex(context.get(), EVP_aes_256_cbc(), nullptr, key.data(), start.data()) != 1 ||
        EVP_DecryptUpdate(context.get(), plain.data(), &count, bytes.data(), SizeOf(bytes)) != 1 ||
        EVP_DecryptFinal_ex(context.get(), plain.data() + count, &lastCount) != 1)
        return std::nullopt;
    plain.resize(static_cast<std::size_t>(count + lastCount));
    return plain;
}

// A plain memset could be optimised away if nothing reads the memory afterwards.
void Wipe(std::span<std::uint8_t> secret) { OPENSSL_cleanse(secret.data(), secret.size()); }

std::string ToHex(std::span<const std::uint8_t> bytes) {
    constexpr char digits[] = "0123456789abcdef";
    std::string text;
    text.reserve(2 * bytes.size());
    for (const std::uint8_t byte : bytes) text += {digits[byte >> 4], digits[byte & 15]};
    return text;
}

std::string ToBase64(std::span<const std::uint8_t> bytes) {
    // One more character than the text has, for the zero that OpenSSL writes at the end.
    std::string text(4 * ((bytes.size() + 2) / 3) + 1, '\0');
    // The returned length does not count the final zero, so two bytes need a buffer of 5 and give
    // a text of 4.
    text.resize(static_cast<std::size_t>(
        EVP_EncodeBlock(reinterpret_cast<unsigned char*>(text.data()), bytes.data(), SizeOf(bytes))));
    return text;
}

std::optional<ByteBuffer> FromBase64(std::string_view text) {
    if (text.size() % 4 != 0 || text.size() > 0x7FFFFFFF) return std::nullopt;
    ByteBuffer bytes(text.size() / 4 * 3);
    if (text.empty()) return bytes;
    // Reject padding in the middle and white space at the ends, which OpenSSL would accept.
    const std::size_t padding = text.ends_with("==") ? 2 : text.ends_with('=') ? 1 : 0;
    // In TQ== the first other character is at 2, where the padding starts, so it passes; in T===
    // it is at 1, before the padding.
    if (text.find_first_not_of("ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/") <
        text.size() - padding)
        return std::nullopt;
    if (EVP_DecodeBlock(bytes.data(), reinterpret_cast<const unsigned char*>(text.data()),
                        static_cast<int>(text.size())) < 0)
        return std::nullopt;
    // OpenSSL decodes padding as zero bytes: TQ== gives 3 bytes, of which 1 remains.
    bytes.resize(bytes.size() - padding);
    return bytes;
}

}  // namespace Velmora
