#include "boot/update/CodeSets.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <array>
#include <ranges>

#include "base/Crypto.h"
#include "base/Errors.h"
#include "base/Text.h"
#include "boot/update/MiniJson.h"

namespace Velmora::Boot::V2Core {

// ---- The state between starts

static void ReadState(DeviceState& state, const std::string& path) {
    const MiniJson::Value json = MiniJson::Parse(Files::ReadText(path));
    state.DeviceId = MiniJson::Str(&json, "dev").value_or("");
    state.CurrentCode = MiniJson::Str(&json, "cur").value_or("");
    state.PreviousCode = MiniJson::Str(&json, "prev").value_or("");
    state.IndexSeq = MiniJson::Integer(&json, "ixSeq");
    const MiniJson::Value* bad = MiniJson::Get(&json, "bad");
    if (const auto* ids = bad ? bad->As<MiniJson::Array>() : nullptr)
        for (const MiniJson::Value& member : *ids)
            if (const auto* id = member.As<std::string>(); id && IsCodeId(*id))
                state.FailedCodes.push_back(*id);
}

DeviceState DeviceState::Load(const std::string& path, const DamagedFiles& damaged) {
    DeviceState state;
    try {
        damaged.TryRead([&] {
            if (Files::Size(path) >= 0) ReadState(state, path);
        });
    } catch (const InvalidDataException&) {
        // The content is damaged. The state stays empty.
    }
    if (!IsHex(state.DeviceId, 32, 32)) state.DeviceId.clear();
    for (std::string* id : {&state.CurrentCode, &state.PreviousCode})
        if (!IsCodeId(*id)) id->clear();
    return state;
}

void DeviceState::Save(const std::string& path) const {
    const auto failed = FailedCodes | std::views::transform(JsonString);
    WriteAtomic(path, fmt::format(R"({{"v":1,"dev":{},"cur":{},"prev":{},"ixSeq":{},"bad":[{}]}})",
                                  JsonString(DeviceId), JsonString(CurrentCode), JsonString(PreviousCode),
                                  IndexSeq, fmt::join(failed.begin(), failed.end(), ",")));
}

std::string NewDeviceId() { return RandomHex(16); }

// ---- The code list

bool CodeList::Allows(std::string_view id, std::int32_t build) const {
    const auto code = Codes.find(id);
    return code != Codes.end() && !Revoked.contains(id) && code->second.Builds.contains(build);
}

// Returns nothing if the entry is invalid.
static std::optional<CodeInfo> ReadCodeInfo(const std::string& id, const MiniJson::Value& member) {
    CodeInfo info{id, MiniJson::Str(&member, "sha256").value_or(""), MiniJson::Integer(&member, "size"), {}};
    const MiniJson::Value* list = MiniJson::Get(&member, "builds");
    const auto* builds = list ? list->As<MiniJson::Array>() : nullptr;
    if (!IsCodeId(id) || !IsHex(info.Sha256, 64, 64) || info.Size <= 0 || !builds) return std::nullopt;
    for (const MiniJson::Value& build : *builds)
        if (const auto* number = build.As<double>())
            info.Builds.insert(static_cast<std::int32_t>(MiniJson::ToInteger(*number)));
    return info;
}

std::optional<CodeList> ReadCodeList(const std::optional<ByteBuffer>& json,
                                     const std::optional<ByteBuffer>& sig, const SignatureCheck& verify,
                                     const std::string& platform, std::int64_t minSeq, std::string& why) {
    const auto refuse = [&why](std::string reason) {
        why = std::move(reason);
        return std::nullopt;
    };
    if (!json || json->empty() || !sig || sig->size() != 256) return refuse("no list");
    if (!verify(*json, *sig)) return refuse("list signature is not the CodeGuard key's");
    MiniJson::Value root;
    try {
        root = MiniJson::Parse({reinterpret_cast<const char*>(json->data()), json->size()});
    } catch (const InvalidDataException& error) {
        return refuse(fmt::format("list json: {}", error.what()));
    }
    if (MiniJson::Integer(&root, "v") != 1) return refuse("list v");

    CodeList codeList;
    codeList.Platform = MiniJson::Str(&root, "platform").value_or("");
    codeList.Seq = MiniJson::Integer(&root, "seq");
    if (codeList.Platform != platform) return refuse("list for " + codeList.Platform);
    if (codeList.Seq <= 0 || codeList.Seq < minSeq)
        return refuse(fmt::format("list seq {} is lower than {}", codeList.Seq, minSeq));
    const MiniJson::Value* codes = MiniJson::Get(&root, "codes");
    if (const auto* members = codes ? codes->As<MiniJson::Object>() : nullptr)
        for (const auto& [id, member] : *members) {
            auto info = ReadCodeInfo(id, member);
            if (!info) return refuse("list code " + id);
            codeList.Codes.emplace(id, std::move(*info));
        }
    const MiniJson::Value* revoked = MiniJson::Get(&root, "revoked");
    if (const auto* ids = revoked ? revoked->As<MiniJson::Array>() : nullptr)
        for (const MiniJson::Value& member : *ids)
            if (const auto* id = member.As<std::string>(); id && IsCodeId(*id)) codeList.Revoked.insert(*id);
    codeList.Json = *json;
    codeList.Sig = *sig;
    why.clear();
    return codeList;
}

// ---- The choice

// The name of the only file in a code set's folder.
static constexpr const char* fileName = "GameLogic.dll.bytes";

std::string CodeFile(const std::string& codeDir, const std::string& id) {
    return Files::Join(Files::Join(codeDir, id), fileName);
}

std::string Sha256File(const std::string& path) { return ToHex(Sha256Hasher::OfFile(path)); }

bool IsIntactAndAllowed(const std::string& codeDir, const std::string& id, const CodeList* codeList,
                        std::int32_t build, const std::vector<std::string>& failed,
                        const DamagedFiles& damaged) {
    if (!IsCodeId(id) || !codeList || !codeList->Allows(id, build) || std::ranges::count(failed, id))
        return false;
    const CodeInfo& info = codeList->Codes.at(id);
    const std::string file = CodeFile(codeDir, id);
    bool isIntact = false;
    damaged.TryRead([&] { isIntact = Files::Size(file) == info.Size && Sha256File(file) == info.Sha256; });
    return isIntact;
}

CodeChoice ChooseCode(const Answer& answer, const CodeList* codeList, const DeviceState& state,
                      std::int32_t build, std::string_view builtInId, const std::string& codeDir,
                      const DamagedFiles& damaged) {
    const auto useOwnCode = [](std::string why) {
        return CodeChoice{{}, {}, std::move(why) + ": the app's own code"};
    };
    if (!answer.CodeId) return useOwnCode("the server names no code");
    const std::string& id = *answer.CodeId;
    if (id == builtInId) return {{}, {}, "the server names the app's own code " + id};
    if (!codeList) return useOwnCode("no signed list");
    if (codeList->Revoked.contains(id))
        return useOwnCode(fmt::format("code {} is revoked in the signed list", id));
    if (!codeList->Allows(id, build))
        return useOwnCode(fmt::format("code {} is not made for build {}", id, build));
    if (std::ranges::count(state.FailedCodes, id))
        return useOwnCode(fmt::format("code {} failed on this device before", id));
    const CodeInfo& info = codeList->Codes.at(id);
    if (info.Size != answer.CodeSize || info.Sha256 != answer.CodeSha256)
        return useOwnCode(fmt::format("the answer and the signed list differ for {}", id));
    if (IsIntactAndAllowed(codeDir, id, codeList, build, state.FailedCodes, damaged))
        return {id, {}, fmt::format("code {} (kept here)", id)};
    return {id, id, fmt::format("code {} (downloading)", id)};
}

// ---- Downloads

namespace {

// Thrown if another attempt would fail, too.
struct PermanentFailure {
    std::string Why;
};

// Downloads the rest of the file, of which the device has the first `received` bytes.
void FetchRest(const CodeDownload& download, const std::string& path, std::int64_t received) {
    const CodeInfo& info = download.Info;
    World::HttpStream stream(download.Connect());
    stream.Send(fmt::format("GET /v2/code?p={}&id={} HTTP/1.1\r\nHost: {}\r\nConnection: close\r\n{}\r\n",
                            download.Platform, info.Id, download.Host,
                            received > 0 ? fmt::format("Range: bytes={}-\r\n", received) : ""));

    const int status = ReadHead(stream).Status;
    if (status == 404)
        throw PermanentFailure{fmt::format("the server does not serve code {} (404)", info.Id)};
    if (status != 200 && status != 206) throw IoException(fmt::format("server answered {}", status));
    if (status == 200) received = 0;  // the server sends the whole file
    FileHandle file(path, status == 200 ? FileHandle::Mode::Write : FileHandle::Mode::Append);
    stream.ReadPieces(INT64_MAX, [&](auto piece) {
        received += static_cast<std::int64_t>(piece.size());
        if (received > info.Size) throw IoException("more bytes than the list gives");
        file.Write(piece);
        download.Progress(received, info.Size);
    });
    file.Sync();
}

// Downloads the missing part of the file and checks the whole file. Throws if either of them fails.
void FetchAndCheck(const CodeDownload& download, const std::string& path) {
    const CodeInfo& info = download.Info;
    if (Files::Size(path) > info.Size) Files::Delete(path);
    const std::int64_t received = std::max<std::int64_t>(Files::Size(path), 0);
    if (Files::FreeSpace(download.CodeDir) < info.Size - received) {
        // The unfinished file would take the space that the game data and the player's settings need.
        Files::Delete(path);
        throw PermanentFailure{"the disk has too little space for the file"};
    }
    if (received < info.Size) FetchRest(download, path, received);
    if (Files::Size(path) != info.Size) throw IoException("the download stopped early");
    if (Sha256File(path) != info.Sha256) {
        Files::Delete(path);
        throw IoException("the file is not the one the signed list gives (SHA-256)");
    }
    if (!download.IsAuthentic(Files::ReadAll(path))) {
        Files::Delete(path);
        throw PermanentFailure{"the file is not sealed with our key (CodeGuard)"};
    }
}

}  // namespace

bool DownloadCode(const CodeDownload& download, std::string& why) {
    const std::string folder = Files::Join(download.CodeDir, download.Info.Id);
    const std::string part = folder + ".part";
    Files::CreateFolders(part);
    for (int attempt = 0; attempt < 4; ++attempt) {
        try {
            FetchAndCheck(download, Files::Join(part, fileName));
            Files::DeleteTree(folder);
            Files::Rename(part, folder);
            why.clear();
            return true;
        } catch (const PermanentFailure& failure) {
            why = failure.Why;
            return false;
        } catch (const IoException& error) {
            why = fmt::format("download failed ({}); the part is kept for the next start", error.what());
            download.WaitAfterFailure();
        }
    }
    return false;
}

void MakeCurrent(DeviceState& state, const std::string& id) {
    if (state.CurrentCode == id) return;
    if (IsCodeId(state.CurrentCode)) state.PreviousCode = state.CurrentCode;
    state.CurrentCode = id;
}

int DeleteOldCode(const std::string& codeDir, const DeviceState& state,
                  const std::optional<std::string>& keepPart) {
    std::vector<std::string> folders;
    try {
        folders = Files::FoldersIn(codeDir);
    } catch (const IoException&) {
        // The chosen code can run all the same. The next start tries again to delete the others.
    }
    int deleted = 0;
    for (const std::string& name : folders) {
        if (name == state.CurrentCode || name == state.PreviousCode ||
            (keepPart && name == *keepPart + ".part"))
            continue;
        try {
            Files::DeleteTree(Files::Join(codeDir, name));
            ++deleted;
        } catch (const IoException&) {
            // The folder stays until the next start, which tries to delete it again.
        }
    }
    return deleted;
}

}  // namespace Velmora::Boot::V2Core
