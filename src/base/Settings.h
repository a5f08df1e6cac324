// What a deployment sets once, before anything else runs.
#pragma once

#include <array>
#include <cstdint>
#include <string>

namespace Velmora {

// An RSA key of 2048 bits; modulus and exponent in Base64, highest byte first.
struct SigningKey {
    std::string Id;  // 16 lower-case hexadecimal digits
    std::string Modulus, Exponent = "AQAB";
    std::string Note;
};

struct Settings {
    // Base64 of the SHA-256 of the data server's public key; an empty one refuses every server.
    static inline std::string DataServerPin;
    // Where the game data lies on a computer; phones keep it in the app's own folder.
    static inline std::string DevelopmentDataRoot = "gamedata";

    // Sign the data server's answers at the start: the one in use, then a spare one.
    static inline std::array<SigningKey, 2> AnswerKeys;
    // Signs game code, and the list of it.
    static inline SigningKey CodeSigningKey;
    // Together they make the key that opens game code, which is kept nowhere as a whole.
    static inline std::array<std::uint32_t, 8> CodeKeyPieces{};
    static inline std::uint32_t CodeKeySeed = 0;

    // Certificates of the authorities that vouch for servers, in PEM form; where it is empty, those of the
    // device count. Devices that show theirs to nobody need it.
    static inline std::string Authorities;

    // Packages of the app for devices without a store: only what lies below this address is opened or
    // downloaded, and nothing where it is empty.
    static inline std::string PackageAddress;
    // The app's pages, as links into the store apps and on the web.
    static inline std::string AppStorePage, TestFlightLink, PlayStoreLink, PlayStorePage;
};

}  // namespace Velmora
