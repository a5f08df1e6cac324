#include "boot/update/CodeGuard.h"

#include <algorithm>
#include <string_view>

#include "base/Crypto.h"
#include "base/Errors.h"
#include "base/Settings.h"
#include "boot/update/V2Core.h"

namespace Velmora::Boot {

namespace {

// The parts of a sealed file, in bytes; the cipher text lies between header and signature.
constexpr std::string_view magic = "VMZ1";
constexpr std::size_t startAt = 4, lengthAt = 20, headerSize = 24, signatureSize = 256;

}  // namespace

std::optional<ByteBuffer> CodeGuard::Open(std::span<const std::uint8_t> file) {
    if (file.size() < headerSize + signatureSize || !std::ranges::equal(file.first(magic.size()), magic))
        return std::nullopt;
    const auto sealed = file.first(file.size() - signatureSize);
    if (!VerifySignature(sealed, file.last(signatureSize))) return std::nullopt;

    struct WipedKey {
        KeyBytes Bytes = Key();
        ~WipedKey() { Wipe(Bytes); }
    } key;
    const auto start = sealed.subspan(startAt).first<16>();
    auto opened = DecryptAesCbc(key.Bytes, start, sealed.subspan(headerSize));
    if (!opened) throw InvalidDataException("the sealed code does not open with the app's key");
    if (static_cast<std::int64_t>(opened->size()) != LoadLittle<std::int32_t>(&sealed[lengthAt]))
        return std::nullopt;
    return opened;
}

bool CodeGuard::VerifySignature(std::span<const std::uint8_t> data, std::span<const std::uint8_t> signature) {
    return V2Core::VerifyRsa(data, signature, Settings::CodeSealingKey.Modulus,
                             Settings::CodeSealingKey.Exponent);
}

CodeGuard::KeyBytes CodeGuard::Key() {
    KeyBytes key;
    std::uint32_t x = Settings::CodeKeySeed;
    for (int j = 0; j < 8; ++j) {
        x ^= x << 13;
        x ^= x >> 17;
        x ^= x << 5;
        StoreLittle(&key[static_cast<std::size_t>(4 * j)], Part(j) ^ x);
    }
    return key;
}

std::uint32_t CodeGuard::Part(int j) {
    return j >= 0 && j < 8 ? Settings::CodeKeyPieces[static_cast<std::size_t>(j)] : 0;
}

}  // namespace Velmora::Boot
