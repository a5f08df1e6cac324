// Game code that the device downloads: chooses which code set may run, downloads it, and deletes old ones. A
// code set is one version of the game code. It may run only if two signed texts agree: the answer to this
// start, and the code list.
#pragma once

#include <functional>
#include <set>

#include "base/Files.h"
#include "boot/update/V2Core.h"

namespace Velmora::Boot::V2Core {

// What the start check remembers between starts.
struct DeviceState {
    std::string DeviceId;  // random, made at the first start
    // Ids of the code set that was chosen last, and of the one before. Empty if there is none.
    std::string CurrentCode, PreviousCode;
    std::int64_t IndexSeq = 0;  // sequence number of the newest code list that this device has accepted
    std::vector<std::string> FailedCodes;  // ids of code sets that must not run on this device

    // Reads the state from a file. Invalid values stay empty, and so does the whole state if the file is
    // missing or damaged. Throws an IoException if the disk cannot read the file right now.
    static DeviceState Load(const std::string& path, const DamagedFiles& damaged = {});
    void Save(const std::string& path) const;
};
std::string NewDeviceId();

// ---- The code list

struct CodeInfo {
    std::string Id, Sha256;
    std::int64_t Size = 0;
    std::set<std::int32_t> Builds;  // build numbers of the apps that can run this code
};

// The signed list of all code sets, and of those that were revoked.
struct CodeList {
    std::string Platform;
    std::int64_t Seq = 0;                                // sequence number; a newer list has a higher one
    std::map<std::string, CodeInfo, std::less<>> Codes;  // by id
    std::set<std::string, std::less<>> Revoked;
    ByteBuffer Json, Sig;  // the text and its signature, as received

    // Whether apps with this build number may run the code set.
    bool Allows(std::string_view id, std::int32_t build) const;
};

using SignatureCheck =
    std::function<bool(std::span<const std::uint8_t> data, std::span<const std::uint8_t> signature)>;
// Checks the signature and reads the list. Returns nothing and puts the reason into `why` if the list cannot
// be trusted, is damaged or for another platform, or has a sequence number below minSeq.
std::optional<CodeList> ReadCodeList(const std::optional<ByteBuffer>& json,
                                     const std::optional<ByteBuffer>& sig, const SignatureCheck& verify,
                                     const std::string& platform, std::int64_t minSeq, std::string& why);

// ---- The choice

// The path of a code set's only file, which exists once the set is downloaded.
std::string CodeFile(const std::string& codeDir, const std::string& id);
std::string Sha256File(const std::string& path);

// Whether the code set is on the device without damage, and may run there. `failed` is
// DeviceState::FailedCodes. Throws an IoException if the disk cannot read the code right now.
bool IsIntactAndAllowed(const std::string& codeDir, const std::string& id, const CodeList* codeList,
                        std::int32_t build, const std::vector<std::string>& failed,
                        const DamagedFiles& damaged = {});

struct CodeChoice {
    std::optional<std::string> Run;       // id of the code set to run; nothing for the app's own code
    std::optional<std::string> Download;  // the same id if the code set must be downloaded first
    std::string Why;                      // for the log
};
// Chooses the code set that the answer names, or the app's own code if there is any doubt. builtInId is the
// id of the app's own code. Throws an IoException if the disk cannot read the code right now.
CodeChoice ChooseCode(const Answer& answer, const CodeList* codeList, const DeviceState& state,
                      std::int32_t build, std::string_view builtInId, const std::string& codeDir,
                      const DamagedFiles& damaged = {});

// ---- Downloads

struct CodeDownload {
    std::function<NetStream()> Connect;  // opens a connection to the server; called for every attempt
    std::string Host, Platform;
    CodeInfo Info;
    std::string CodeDir;
    std::function<bool(std::span<const std::uint8_t> file)> IsAuthentic;  // checks the complete file
    std::function<void(std::int64_t received, std::int64_t total)> Progress;
    // Called after each failed attempt, unless another attempt would be useless.
    std::function<void()> WaitAfterFailure = [] {};
};
// Downloads a code set, in up to four attempts. Continues a download that an earlier attempt or start has not
// finished. If the disk has too little space for the rest, deletes the unfinished file instead. If the
// download fails, returns false and puts the reason into `why`. Throws an exception if the folder cannot be
// created, or if the file is signed but the app's key does not decrypt it.
bool DownloadCode(const CodeDownload& download, std::string& why);

// Stores the id as CurrentCode, and the old CurrentCode as PreviousCode.
void MakeCurrent(DeviceState& state, const std::string& id);
// Deletes all code sets except the current and the previous one, and all unfinished downloads except that of
// keepPart. Returns how many folders were deleted.
int DeleteOldCode(const std::string& codeDir, const DeviceState& state,
                  const std::optional<std::string>& keepPart);

}  // namespace Velmora::Boot::V2Core
