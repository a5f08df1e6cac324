// Opens sealed game code: signed with the maker's key, and encrypted with a key that the app carries in
// pieces. Any thread may ask.
#pragma once

#include <array>
#include <optional>
#include <span>

#include "base/Bytes.h"

namespace Velmora::Boot {

class CodeGuard {
  public:
    // The module inside; nothing when it is no intact file for this app. Throws an InvalidDataException for
    // one that is signed well but does not decrypt.
    static std::optional<ByteBuffer> Open(std::span<const std::uint8_t> file);
    // By the key that seals game code.
    static bool VerifySignature(std::span<const std::uint8_t> data, std::span<const std::uint8_t> signature);

    using KeyBytes = std::array<std::uint8_t, 32>;
    // Put together anew each time; whoever asks wipes it.
    static KeyBytes Key();

  private:
    static std::uint32_t Part(int j);
};

}  // namespace Velmora::Boot
