// Checks and decrypts files with game code. They are signed with the game maker's key, and encrypted with a
// key that the app stores in pieces. Any thread may call these functions.
#pragma once

#include <array>
#include <optional>
#include <span>

#include "base/Bytes.h"

namespace Velmora::Boot {

class CodeGuard {
  public:
    // Returns the module in the file, or nothing if the file is damaged or not signed with the maker's key.
    // Throws an InvalidDataException if the signature is right but the app's key does not decrypt the file.
    static std::optional<ByteBuffer> VerifyAndDecrypt(std::span<const std::uint8_t> file);
    // Checks a signature that was made with the maker's key for game code.
    static bool VerifySignature(std::span<const std::uint8_t> data, std::span<const std::uint8_t> signature);

    using KeyBytes = std::array<std::uint8_t, 32>;
    // Computes the key from its pieces. The caller must wipe it after use.
    static KeyBytes DecryptionKey();

  private:
    static std::uint32_t KeyPiece(int index);
};

}  // namespace Velmora::Boot
