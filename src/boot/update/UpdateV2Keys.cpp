/*
 * Supplies the answer keys from the settings, leaves the signatures of code lists to CodeGuard,
 * and tells whether enough answer keys are set.
 */
#include "boot/update/UpdateV2Keys.h"

#include <fmt/format.h>

#include <algorithm>

#include "boot/update/CodeGuard.h"

namespace Velmora::Boot {

std::vector<V2Core::Key> UpdateV2Keys::All() {
    return {Settings::AnswerKeys.begin(), Settings::AnswerKeys.end()};
}

bool UpdateV2Keys::VerifyIndex(std::span<const std::uint8_t> data, std::span<const std::uint8_t> signature) {
    return CodeGuard::VerifySignature(data, signature);
}

bool UpdateV2Keys::LiveReady(std::string& why) {
    // Incomplete keys do not count: one full key and one without a modulus give 1, so the result
    // is false.
    const auto count = std::ranges::count_if(Settings::AnswerKeys, [](const V2Core::Key& key) {
        return V2Core::IsCodeId(key.Id) && !key.Modulus.empty() && !key.Exponent.empty();
    });
    why = count >= 2
              ? ""
              : fmt::format("UpdateV2Keys: {} of 2 answer keys; both must be built in before a store build",
                            count);
    return why.empty();
}

}  // namespace Velmora::Boot
