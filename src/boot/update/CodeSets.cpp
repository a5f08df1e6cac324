#include "boot/update/CodeSets.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <array>
#include <ranges>

#include "base/Crypto.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Text.h"
#include "boot/update/MiniJson.h"

namespace Velmora::Boot::V2Core {

// ---- State

static void ReadState(State& state, const std::string& path) {
    const MiniJson::Value json = MiniJson::Parse(Files::ReadText(path));
    state.Dev = MiniJson::Str(&json, "dev").value_or("");
    state.Cur = MiniJson::Str(&json, "cur").value_or("");
    state.Prev = MiniJson::Str(&json, "prev").value_or("");
    state.IndexSeq = MiniJson::Num(&json, "ixSeq");
    const MiniJson::Value* bad = MiniJson::Get(&json, "bad");
    if (const auto* ids = bad ? bad->As<MiniJson::Array>() : nullptr)
        for (const MiniJson::Value& one : *ids)
            if (const auto* id = one.As<std::string>(); id && IsCodeId(*id)) state.Bad.push_back(*id);
}

State State::Load(const std::string& path) {
    State state;
    if (Files::Exists(path)) try {
            ReadState(state, path);
        } catch (const IoException&) {
        } catch (const InvalidDataException&) {
        }
    if (!IsHex(state.Dev, 32, 32)) state.Dev.clear();
    for (std::string* id : {&state.Cur, &state.Prev})
        if (!IsCodeId(*id)) id->clear();
    return state;
}

void State::Save(const std::string& path) const {
    const auto bad = Bad | std::views::transform(Q);
    WriteAtomic(path, fmt::format(R"({{"v":1,"dev":{},"cur":{},"prev":{},"ixSeq":{},"bad":[{}]}})", Q(Dev),
                                  Q(Cur), Q(Prev), IndexSeq, fmt::join(bad.begin(), bad.end(), ",")));
}

std::string NewDeviceId() { return RandomHex(16); }

// ---- The signed list

bool Index::Allows(std::string_view id, std::int32_t build) const {
    const auto code = Codes.find(id);
    return code != Codes.end() && !Revoked.contains(id) && code->second.Builds.contains(build);
}

static std::optional<CodeInfo> ReadCodeInfo(const std::string& id, const MiniJson::Value& member) {
    CodeInfo info{id, MiniJson::Str(&member, "sha256").value_or(""), MiniJson::Num(&member, "size"), {}};
    const MiniJson::Value* list = MiniJson::Get(&member, "builds");
    const auto* builds = list ? list->As<MiniJson::Array>() : nullptr;
    if (!IsCodeId(id) || !IsHex(info.Sha256, 64, 64) || info.Size <= 0 || !builds) return std::nullopt;
    for (const MiniJson::Value& build : *builds)
        if (const auto* number = build.As<double>())
            info.Builds.insert(static_cast<std::int32_t>(MiniJson::Whole(*number)));
    return info;
}

std::optional<Index> OpenIndex(const std::optional<ByteBuffer>& json, const std::optional<ByteBuffer>& sig,
                               const SignatureCheck& verify, const std::string& platform, std::int64_t minSeq,
                               std::string& why) {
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
    if (MiniJson::Num(&root, "v") != 1) return refuse("list v");

    Index index;
    index.Platform = MiniJson::Str(&root, "platform").value_or("");
    index.Seq = MiniJson::Num(&root, "seq");
    if (index.Platform != platform) return refuse("list for " + index.Platform);
    if (index.Seq <= 0 || index.Seq < minSeq)
        return refuse(fmt::format("list seq {} is lower than {}", index.Seq, minSeq));
    const MiniJson::Value* codes = MiniJson::Get(&root, "codes");
    if (const auto* members = codes ? codes->As<MiniJson::Object>() : nullptr)
        for (const auto& [id, member] : *members) {
            auto info = ReadCodeInfo(id, member);
            if (!info) return refuse("list code " + id);
            index.Codes.emplace(id, std::move(*info));
        }
    const MiniJson::Value* revoked = MiniJson::Get(&root, "revoked");
    if (const auto* ids = revoked ? revoked->As<MiniJson::Array>() : nullptr)
        for (const MiniJson::Value& one : *ids)
            if (const auto* id = one.As<std::string>(); id && IsCodeId(*id)) index.Revoked.insert(*id);
    index.Json = *json;
    index.Sig = *sig;
    why.clear();
    return index;
}

// ---- The choice

static constexpr const char* fileName = "GameLogic.dll.bytes";

std::string CodeFile(const std::string& codeDir, const std::string& id) {
    return Files::Join(Files::Join(codeDir, id), fileName);
}

std::string Sha256File(const std::string& path) { return ToHex(Sha256Hasher::OfFile(path)); }

bool LocalOk(const std::string& codeDir, const std::string& id, const Index* index, std::int32_t build,
             const std::vector<std::string>& bad) {
    if (!IsCodeId(id) || !index || !index->Allows(id, build) || std::ranges::count(bad, id)) return false;
    const CodeInfo& info = index->Codes.at(id);
    const std::string file = CodeFile(codeDir, id);
    try {
        return Files::Size(file) == info.Size && Sha256File(file) == info.Sha256;
    } catch (const IoException&) {
        return false;
    }
}

Choice Decide(const Answer& answer, const Index* index, const State& state, std::int32_t build,
              std::string_view builtInId, const std::string& codeDir) {
    const auto own = [](std::string why) { return Choice{{}, {}, std::move(why) + ": the app's own code"}; };
    if (!answer.CodeId) return own("the server names no code");
    const std::string& id = *answer.CodeId;
    if (id == builtInId) return {{}, {}, "the server names the app's own code " + id};
    if (!index) return own("no signed list");
    if (index->Revoked.contains(id)) return own(fmt::format("code {} is revoked in the signed list", id));
    if (!index->Allows(id, build)) return own(fmt::format("code {} is not made for build {}", id, build));
    if (std::ranges::count(state.Bad, id))
        return own(fmt::format("code {} failed on this device before", id));
    const CodeInfo& info = index->Codes.at(id);
    if (info.Size != answer.CodeSize || info.Sha256 != answer.CodeSha256)
        return own(fmt::format("the answer and the signed list differ for {}", id));
    if (LocalOk(codeDir, id, index, build, state.Bad))
        return {id, {}, fmt::format("code {} (kept here)", id)};
    return {id, id, fmt::format("code {} (downloading)", id)};
}

// ---- Coming and going

namespace {

// Ends the download at once, where another try would not help.
struct Hopeless {
    std::string Why;
};

void Fetch(const CodeDownload& download, const std::string& path, std::int64_t held) {
    const CodeInfo& info = download.Info;
    World::HttpStream stream(download.Open());
    stream.Send(fmt::format("GET /v2/code?p={}&id={} HTTP/1.1\r\nHost: {}\r\nConnection: close\r\n{}\r\n",
                            download.Platform, info.Id, download.Host,
                            held > 0 ? fmt::format("Range: bytes={}-\r\n", held) : ""));

    const int status = ReadHead(stream).Status;
    if (status == 404) throw Hopeless{fmt::format("the server does not serve code {} (404)", info.Id)};
    if (status != 200 && status != 206) throw IoException(fmt::format("server answered {}", status));
    if (status == 200) held = 0;
    FileHandle file(path, status == 200 ? FileHandle::Mode::Write : FileHandle::Mode::Append);
    stream.ReadPieces(INT64_MAX, [&](auto piece) {
        held += static_cast<std::int64_t>(piece.size());
        if (held > info.Size) throw IoException("more bytes than the list gives");
        file.Write(piece);
        download.Progress(held, info.Size);
    });
    file.Sync();
}

void Try(const CodeDownload& download, const std::string& path) {
    const CodeInfo& info = download.Info;
    if (Files::Size(path) > info.Size) Files::Delete(path);
    const std::int64_t held = std::max<std::int64_t>(Files::Size(path), 0);
    if (held < info.Size) Fetch(download, path, held);
    if (Files::Size(path) != info.Size) throw IoException("the download stopped early");
    if (Sha256File(path) != info.Sha256) {
        Files::Delete(path);
        throw IoException("the file is not the one the signed list gives (SHA-256)");
    }
    if (!download.SealedOk(Files::ReadAll(path))) {
        Files::Delete(path);
        throw Hopeless{"the file is not sealed with our key (CodeGuard)"};
    }
}

}  // namespace

bool Download(const CodeDownload& download, std::string& why) {
    const std::string set = Files::Join(download.CodeDir, download.Info.Id), part = set + ".part";
    Files::CreateFolders(part);
    for (int attempt = 0; attempt < 4; ++attempt) try {
            Try(download, Files::Join(part, fileName));
            Files::DeleteTree(set);
            Files::Rename(part, set);
            why.clear();
            return true;
        } catch (const Hopeless& end) {
            why = end.Why;
            return false;
        } catch (const IoException& error) {
            why = fmt::format("download failed ({}); the part is kept for the next start", error.what());
        }
    return false;
}

void Swap(State& state, const std::string& id) {
    if (state.Cur == id) return;
    if (IsCodeId(state.Cur)) state.Prev = state.Cur;
    state.Cur = id;
}

int Prune(const std::string& codeDir, const State& state, const std::optional<std::string>& keepPart) {
    int deleted = 0;
    for (const std::string& name : Files::FoldersIn(codeDir)) {
        if (name == state.Cur || name == state.Prev || (keepPart && name == *keepPart + ".part")) continue;
        try {
            Files::DeleteTree(Files::Join(codeDir, name));
            ++deleted;
        } catch (const IoException&) {
            // Another start gets it.
        }
    }
    return deleted;
}

}  // namespace Velmora::Boot::V2Core
