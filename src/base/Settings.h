// Keys and addresses that are different for each operator of the game. Fill them in here, or set them before
// the app starts.
#pragma once

#include <array>
#include <cstdint>
#include <string>

namespace Velmora {

// A public RSA key of 2048 bits. The modulus and the exponent are big-endian numbers in Base64.
struct SigningKey {
    std::string Id;  // 16 lower-case hexadecimal digits, by which a server names the key that it has used
    std::string Modulus, Exponent = "AQAB";
    std::string Note;  // free text for developers
};

struct Settings {
    // The SHA-256 hash of the data server's public key, in Base64. If it is empty, no data server is trusted.
    // Unlike the usual pin, this hash does not cover the name of the key's algorithm. For an RSA key:
    // openssl x509 -in server.pem -pubkey -noout | openssl rsa -pubin -RSAPublicKey_out -outform DER |
    //     openssl sha256 -binary | base64
    // The app accepts no other key, so renew the server's certificate with the same key. If the key must
    // change, give the next version of the app another host. Keep the old host and its key for older
    // versions: without its answer, they cannot even ask the player to update.
    static inline std::string DataServerPin;
    // The folder with the game data on a computer. Phones store it in the app's own folder.
    static inline std::string DevelopmentDataRoot = "gamedata";

    // The keys that sign the server's answer to the start check of the app: the key in use, and a spare key.
    static inline std::array<SigningKey, 2> AnswerKeys;
    // The key that signs two things: the game code, and the list of available game code.
    static inline SigningKey CodeSigningKey;
    // The AES key of the game code, in pieces, so that it is not stored anywhere as a whole. Piece i is the
    // i-th 32-bit number of the key (little-endian), XORed with the i-th number that CodeGuard::DecryptionKey
    // generates from the seed. With seed 0, the pieces are the key itself.
    static inline std::array<std::uint32_t, 8> CodeKeyPieces{};
    static inline std::uint32_t CodeKeySeed = 0;

    // The certificates of the trusted certificate authorities, in PEM format. If this is empty, the device's
    // own list is used. Set it on devices that do not let apps read their list.
    static inline std::string Authorities;

    // The address below which the packages of new app versions are stored, for devices without an app store.
    // The app does not download or open packages from other addresses, and none at all if this is empty.
    static inline std::string PackageAddress;
    // The addresses of the app's pages in the app stores. PlayStorePage opens in a browser if PlayStoreLink,
    // which opens the store's app, does not work.
    static inline std::string AppStorePage, TestFlightLink, PlayStoreLink, PlayStorePage;
};

}  // namespace Velmora
