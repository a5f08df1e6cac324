// Game code that the device has downloaded: which set may run, how it comes, and when it goes. What may run
// is said twice: by the answer to this start, and by a signed list of all code.
#pragma once

#include <functional>
#include <set>

#include "boot/update/V2Core.h"

namespace Velmora::Boot::V2Core {

// What the device remembers between starts.
struct State {
    std::string Dev;        // its id
    std::string Cur, Prev;  // ids of the set that ran last, and of the one before; or empty
    std::int64_t IndexSeq = 0;
    std::vector<std::string> Bad;  // sets that must not run here

    // Keeps what can be read of a damaged file.
    static State Load(const std::string& path);
    void Save(const std::string& path) const;
};
std::string NewDeviceId();

// ---- The signed list

struct CodeInfo {
    std::string Id, Sha256;
    std::int64_t Size = 0;
    std::set<std::int32_t> Builds;  // of the app that can run it
};

struct Index {
    std::string Platform;
    std::int64_t Seq = 0;
    std::map<std::string, CodeInfo, std::less<>> Codes;
    std::set<std::string, std::less<>> Revoked;
    ByteBuffer Json, Sig;  // as they came

    bool Allows(std::string_view id, std::int32_t build) const;
};

using SignatureCheck =
    std::function<bool(std::span<const std::uint8_t> data, std::span<const std::uint8_t> signature)>;
// Nothing for a list that is not to be used; `why` says the reason.
std::optional<Index> OpenIndex(const std::optional<ByteBuffer>& json, const std::optional<ByteBuffer>& sig,
                               const SignatureCheck& verify, const std::string& platform, std::int64_t minSeq,
                               std::string& why);

// ---- The choice

std::string CodeFile(const std::string& codeDir, const std::string& id);
std::string Sha256File(const std::string& path);

// Whether the set is on the device, whole and allowed.
bool LocalOk(const std::string& codeDir, const std::string& id, const Index* index, std::int32_t build,
             const std::vector<std::string>& bad);

struct Choice {
    std::optional<std::string> Run, Download;  // none to run is the app's own code
    std::string Why;
};
Choice Decide(const Answer& answer, const Index* index, const State& state, std::int32_t build,
              std::string_view builtInId, const std::string& codeDir);

// ---- Coming and going

struct CodeDownload {
    std::function<NetStream()> Open;
    std::string Host, Platform;
    CodeInfo Info;
    std::string CodeDir;
    std::function<bool(std::span<const std::uint8_t> file)> SealedOk;
    std::function<void(std::int64_t held, std::int64_t total)> Progress;
};
// Goes on where an earlier try or start has stopped. False with the reason in `why`.
bool Download(const CodeDownload& download, std::string& why);

void Swap(State& state, const std::string& id);
// Deletes all sets but the current and the previous one, and all unfinished ones but that of `keepPart`.
// Gives their number.
int Prune(const std::string& codeDir, const State& state, const std::optional<std::string>& keepPart);

}  // namespace Velmora::Boot::V2Core
