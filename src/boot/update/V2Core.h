// The start check's request to the data server, and the signed answer that says which app and which game code
// may run.
#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/Bytes.h"
#include "base/Settings.h"
#include "base/Text.h"
#include "data/delivery/HttpStream.h"

namespace Velmora::Boot::V2Core {

using Key = SigningKey;
// In whole seconds, because an answer may be valid until the year 9999, which a clock in nanoseconds cannot
// express.
using Utc = std::chrono::sys_seconds;

// ---- The request

// The contents of the request. A code set is one version of the game code that the device has downloaded.
struct Hello {
    std::string Platform;  // "iOS" or "Android"
    std::int32_t Build = 0;
    std::string VersionName;
    std::string CurrentCode, PreviousCode;  // ids of code sets, or empty
    // Ids of code sets that must not run on this device. Only the first 32 are sent.
    std::vector<std::string> FailedCodes;
    std::string DataHash;  // version of the saved data list (DataBundles::LocalHash)
    std::string Variant;   // words by which the server chooses textures and meshes for this device
    std::string DeviceId;
    std::string Nonce;  // random text that the answer must repeat, so that nobody can replay an old answer
    std::int64_t IndexSeq = 0;  // sequence number of the device's code list, or 0
};
// Returns the start check's request as JSON text.
std::string HelloJson(const Hello& hello);

// ---- HTTP

struct Response {
    int Status = 0;
    std::map<std::string, std::string, LessIgnoringCase> Headers;
    ByteBuffer Body;
};

// Sends one HTTP request and reads the response until the server closes the connection. Each line of
// extraHeaders must end with CR LF. Throws an IoException if the body has more than maxBody bytes, or fewer
// than the response's Content-Length.
Response SendRequest(World::HttpStream& stream, std::string_view method, std::string_view target,
                     std::string_view host, std::string_view body, std::string_view extraHeaders,
                     std::size_t maxBody);
// Reads only the status and the headers of a response.
Response ReadHead(World::HttpStream& stream);

// ---- The answer

// What the server says about this app, its game code and its game data. A game logic reads it from
// UpdateV2::Answer().
struct Answer {
    ByteBuffer Body, Sig;             // the JSON text and its signature, as received
    std::string KeyId;                // the id of the key that signed Body
    std::optional<std::string> N, P;  // nonce and platform of the request that it answers
    // AppState is "latest", "recommended" or "required": whether the player should or must update the app.
    // Store says where: "play", "appstore", "testflight" or "direct".
    std::string AppState = "latest", Channel, Title, Text, Action = "none", Store;
    // Build numbers of the app: B is the one that asked, Min the oldest that may run, Rec the recommended
    // one.
    std::int32_t B = 0, Min = 0, Rec = 0;
    // The client does not use these itself, but passes them on to the game logic.
    std::int32_t StartTimeoutSeconds = 120;
    std::int32_t AskMobileDataMB = 50;
    bool FirstTimeAlwaysAsk = true;
    Utc T, Exp;  // when the answer was signed, and when it expires
    // The game code to run. Nothing for the code that is packaged with the app.
    std::optional<std::string> CodeId, CodeSha256;
    std::string CodeGroup;
    std::int64_t CodeSize = 0;
    // The code list (CodeSets.h) and its sequence number, if the server has a newer one than the device.
    std::int64_t IndexSeq = 0;
    std::optional<ByteBuffer> IndexJson, IndexSig;
    std::string DataHash, DataVer;  // hash and version of the server's game data
    bool MaintOn = false;           // whether the servers are down for maintenance
    std::string MaintStart, MaintEnd, MaintText;
    std::vector<std::string> Switches;  // words that switch features of the game logic
    // The build number of the newest version of the app, and its package.
    std::int32_t NewBuild = 0;
    std::string Url, Sha256;
    std::int64_t Size = 0;
};

// Values that an answer must match to be trusted.
struct ExpectedAnswer {
    std::string Nonce;  // empty if any nonce is accepted
    std::string Platform;
    std::int32_t Build = 0;
    Utc Now;  // the answer must expire after this time
};
// Checks the signature and reads the answer. If the answer cannot be trusted, returns nothing and puts the
// reason into `why`.
std::optional<Answer> ReadVerifiedAnswer(std::span<const std::uint8_t> body,
                                         const std::optional<std::string>& keyId,
                                         const std::optional<ByteBuffer>& sig, const std::vector<Key>& keys,
                                         const ExpectedAnswer& expected, std::string& why);
// Whether the RSA signature is valid. The public key's modulus and exponent are in Base64.
bool VerifyRsa(std::span<const std::uint8_t> data, std::span<const std::uint8_t> sig,
               std::string_view modulus, std::string_view exponent);

// ---- Files and texts

// Writes the whole file or, if that fails, leaves the old one as it is. Creates missing folders.
void WriteAtomic(const std::string& path, std::span<const std::uint8_t> bytes);
void WriteAtomic(const std::string& path, std::string_view text);

// Returns random bytes from a cryptographic generator as lower-case hexadecimal digits.
std::string RandomHex(std::size_t bytes);
// Whether the text consists of `min` to `max` lower-case hexadecimal digits.
bool IsHex(std::string_view text, std::size_t min, std::size_t max);
bool IsCodeId(std::string_view text);
// Returns the text as a JSON string, in quotes and with escapes.
std::string JsonString(std::string_view text);
// Reads a time such as "2030-01-31T23:59:59Z".
std::optional<Utc> ParseTime(std::string_view text);

}  // namespace Velmora::Boot::V2Core
