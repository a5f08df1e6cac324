// Hashes, signatures, ciphers and the texts that carry them.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/Bytes.h"

namespace Velmora {

using Md5Hash = std::array<std::uint8_t, 16>;
using Sha256Hash = std::array<std::uint8_t, 32>;

// Takes its input piece by piece. Finish leaves it ready for the next input.
template <class Result> class Hasher {
  public:
    Hasher();
    void Add(std::span<const std::uint8_t> bytes);
    Result Finish();
    static Result OfFile(const std::string& path);  // throws an IoException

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
    ByteBuffer Modulus, Exponent;  // first byte highest
};

// PKCS#1 v1.5 over SHA-256. A damaged key verifies nothing.
bool VerifyRsaSha256(const RsaPublicKey& key, std::span<const std::uint8_t> message,
                     std::span<const std::uint8_t> signature);

// AES-256 with PKCS#7 padding; nothing where key or text are wrong.
std::optional<ByteBuffer> DecryptAesCbc(std::span<const std::uint8_t, 32> key,
                                        std::span<const std::uint8_t, 16> start,
                                        std::span<const std::uint8_t> bytes);

// Overwrites a secret; the compiler may not leave this out.
void Wipe(std::span<std::uint8_t> secret);

std::string ToHex(std::span<const std::uint8_t> bytes);  // lower case
std::string ToBase64(std::span<const std::uint8_t> bytes);
std::optional<ByteBuffer> FromBase64(std::string_view text);  // nothing where it is none

}  // namespace Velmora
