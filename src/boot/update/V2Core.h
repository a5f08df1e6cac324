// The start check's exchange with the data server: what is asked, and the signed answer that says what may
// run.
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
#include "data/delivery/HttpStream.h"

namespace Velmora::Boot::V2Core {

using Key = SigningKey;
using Utc = std::chrono::sys_seconds;  // finer clocks end before the year 9999

// ---- The question

struct Hello {
    std::string Platform;  // "iOS" or "Android"
    std::int32_t Build = 0;
    std::string VersionName;
    std::string Code, Prev;        // sets of game code on the device
    std::vector<std::string> Bad;  // and those that failed here, of which at most 32 are sent
    std::string DataHash, Variant;
    std::string Dev;    // the device's id
    std::string Nonce;  // new for every question
    std::int64_t IndexSeq = 0;
};
std::string HelloJson(const Hello& hello);

// ---- The way there and back

struct Response {
    struct IgnoreCase {
        bool operator()(std::string_view a, std::string_view b) const;
    };
    int Status = 0;
    std::map<std::string, std::string, IgnoreCase> Headers;
    ByteBuffer Body;
};

// One request; the answer ends with the connection. Extra header lines end in CR LF each.
Response Http(World::HttpStream& stream, std::string_view method, std::string_view target,
              std::string_view host, std::string_view body, std::string_view extraHeaders,
              std::size_t maxBody);
// Status and headers alone.
Response ReadHead(World::HttpStream& stream);

// ---- The answer

struct Answer {
    ByteBuffer Body, Sig;  // as they came
    std::string KeyId;
    std::optional<std::string> N, P;  // the nonce and the platform that it is for
    std::string AppState = "latest", Channel, Title, Text, Action = "none", Store;
    std::int32_t B = 0, Min = 0, Rec = 0;  // builds of the app: this one, the oldest allowed, the advised one
    std::int32_t StartTimeoutSeconds = 120;
    std::int32_t AskMobileDataMB = 50;
    bool FirstTimeAlwaysAsk = true;
    Utc T, Exp;
    std::optional<std::string> CodeId, CodeSha256;  // the game code to run
    std::string CodeGroup;
    std::int64_t CodeSize = 0;
    std::int64_t IndexSeq = 0;
    std::optional<ByteBuffer> IndexJson, IndexSig;  // a newer list of game code
    std::string DataHash, DataVer;
    bool MaintOn = false;
    std::string MaintStart, MaintEnd, MaintText;
    std::vector<std::string> Switches;
    std::int32_t NewBuild = 0;  // a newer package of the app
    std::string Url, Sha256;
    std::int64_t Size = 0;
};

// What an answer must be for.
struct Question {
    std::string Nonce;  // empty for any
    std::string Platform;
    std::int32_t Build = 0;
    Utc Now;
};
// Nothing for an answer that is not to be trusted; `why` says the reason.
std::optional<Answer> Verify(std::span<const std::uint8_t> body, const std::optional<std::string>& keyId,
                             const std::optional<ByteBuffer>& sig, const std::vector<Key>& keys,
                             const Question& question, std::string& why);
// The key's numbers in Base64. False for anything malformed.
bool VerifyRsa(std::span<const std::uint8_t> data, std::span<const std::uint8_t> sig,
               std::string_view modulus, std::string_view exponent);

// ---- Files and texts

// All or nothing; makes the folder.
void WriteAtomic(const std::string& path, std::span<const std::uint8_t> bytes);
void WriteAtomic(const std::string& path, std::string_view text);

std::string RandomHex(std::size_t bytes);  // that nobody can guess
bool IsHex(std::string_view text, std::size_t min, std::size_t max);
bool IsCodeId(std::string_view text);
std::string Q(std::string_view text);  // as a JSON text
std::optional<Utc> Time(std::string_view text);

}  // namespace Velmora::Boot::V2Core
