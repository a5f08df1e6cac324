// Hashes, signatures, AES decryption, and binary data as hexadecimal and Base64 text.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>

#include "base/Bytes.h"

namespace Velmora {

using Md5Hash = std::array<std::uint8_t, 16>;
using Sha256Hash = std::array<std::uint8_t, 32>;

// Computes the hash of data that arrives in pieces. After Finish, the hasher can be used for new data.
template <class Result> class Hasher {
  public:
    Hasher();
    void Add(std::span<const std::uint8_t> bytes);
    Result Finish();
    // Returns the hash of a file. Throws an IoException if the file cannot be read, or if a stop is
    // requested: large files take many seconds on a slow phone.
    static Result OfFile(const std::string& path, const std::stop_token& stop = {});

  private:
    struct Free {
        void operator()(void* context) const;
    };
    std::unique_ptr<void, Free> _context;
};
using Md5Hasher = Hasher<Md5Hash>;
using Sha256Hasher = Hasher<Sha256Hash>;

Md5Hash Md5(std::span<const std::uint8_t> bytes);
Sha256Hash Sha256(std::span<const std::uint8_t> bytes);

struct RsaPublicKey {
    ByteBuffer Modulus, Exponent;  // big-endian
};

// Whether this is the key's signature of the message (RSA with PKCS#1 v1.5 padding and SHA-256). Returns
// false if the key itself is invalid.
bool VerifyRsaSha256(const RsaPublicKey& key, std::span<const std::uint8_t> message,
                     std::span<const std::uint8_t> signature);

// Decrypts AES-256-CBC with PKCS#7 padding. `start` is the initialization vector. Returns nullopt if the
// length or the padding is wrong, usually because of a wrong key or damaged data.
std::optional<ByteBuffer> DecryptAesCbc(std::span<const std::uint8_t, 32> key,
                                        std::span<const std::uint8_t, 16> start,
                                        std::span<const std::uint8_t> bytes);

// Overwrites a secret with zeros. Unlike an ordinary loop, the compiler cannot optimize this away.
void Wipe(std::span<std::uint8_t> secret);

// Returns two lower-case digits for each byte.
std::string ToHex(std::span<const std::uint8_t> bytes);
std::string ToBase64(std::span<const std::uint8_t> bytes);
// Returns nullopt if the text is not valid Base64, with all its padding and without white space.
std::optional<ByteBuffer> FromBase64(std::string_view text);

}  // namespace Velmora
