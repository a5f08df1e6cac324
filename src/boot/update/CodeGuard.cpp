#include "boot/update/CodeGuard.h"

#include <algorithm>
#include <string_view>

#include "base/Crypto.h"
#include "base/Errors.h"
#include "base/Settings.h"
#include "boot/update/V2Core.h"

namespace Velmora::Boot {

namespace {

// A file consists of a header, the encrypted module, and a signature of both. The header contains the magic
// bytes, the cipher's initialization vector, and the length of the module. Offsets and sizes are in bytes.
constexpr std::string_view magic = "VMZ1";
constexpr std::size_t initializationVectorOffset = 4, lengthOffset = 20, headerSize = 24, signatureSize = 256;

}  // namespace

std::optional<ByteBuffer> CodeGuard::VerifyAndDecrypt(std::span<const std::uint8_t> file) {
    if (file.size() < headerSize + signatureSize || !std::ranges::equal(file.first(magic.size()), magic))
        return std::nullopt;
    const auto signedPart = file.first(file.size() - signatureSize);
    if (!VerifySignature(signedPart, file.last(signatureSize))) return std::nullopt;

    struct WipedKey {
        KeyBytes Bytes = DecryptionKey();
        ~WipedKey() { Wipe(Bytes); }
    } key;
    const auto initializationVector = signedPart.subspan(initializationVectorOffset).first<16>();
    auto module = DecryptAesCbc(key.Bytes, initializationVector, signedPart.subspan(headerSize));
    if (!module) throw InvalidDataException("the sealed code does not open with the app's key");
    if (static_cast<std::int64_t>(module->size()) != LoadLittle<std::int32_t>(&signedPart[lengthOffset]))
        return std::nullopt;
    return module;
}

bool CodeGuard::VerifySignature(std::span<const std::uint8_t> data, std::span<const std::uint8_t> signature) {
    return V2Core::VerifyRsa(data, signature, Settings::CodeSigningKey.Modulus,
                             Settings::CodeSigningKey.Exponent);
}

CodeGuard::KeyBytes CodeGuard::DecryptionKey() {
    KeyBytes key;
    std::uint32_t x = Settings::CodeKeySeed;  // the state of a random number generator (xorshift)
    for (int i = 0; i < 8; ++i) {
        x ^= x << 13;
        x ^= x >> 17;
        x ^= x << 5;
        StoreLittle(&key[static_cast<std::size_t>(4 * i)], KeyPiece(i) ^ x);
    }
    return key;
}

std::uint32_t CodeGuard::KeyPiece(int index) {
    return index >= 0 && index < 8 ? Settings::CodeKeyPieces[static_cast<std::size_t>(index)] : 0;
}

}  // namespace Velmora::Boot
