// What the start check does on its thread.
#include <fmt/format.h>

#include "base/Clock.h"
#include "base/Crypto.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Log.h"
#include "boot/update/CodeGuard.h"
#include "boot/update/UpdateV2Keys.h"
#include "boot/update/UpdateV2State.h"
#include "data/delivery/DataLink.h"

namespace Velmora::Boot {

using namespace V2Core;

static const char* Dash(const std::string& text) { return text.empty() ? "-" : text.c_str(); }

NetStream UpdateV2::Open(const std::string& host, int readTimeoutMs, const std::stop_token& stop) {
    if (stop.stop_requested()) throw InvalidOperationException("stopped");
    const auto connect = [&] {
        try {
            return NetStream::Connect(host, World::DataLink::Port, {3000, readTimeoutMs, readTimeoutMs},
                                      stop);
        } catch (const TimeoutException&) {
            throw IoException("connect timeout");
        }
    };
    NetStream stream = connect();
    stream.StartTls(host, World::DataLink::Check);
    return stream;
}

std::optional<Index> UpdateV2::LoadIndex(const std::string& dir, const std::string& platform,
                                         std::int64_t seq, std::string& log) {
    const std::string json = Files::Join(dir, "index.json"), sig = Files::Join(dir, "index.sig");
    if (!Files::Exists(json) || !Files::Exists(sig)) return std::nullopt;
    try {
        std::string why;
        auto index = OpenIndex(Files::ReadAll(json), Files::ReadAll(sig), UpdateV2Keys::VerifyIndex, platform,
                               seq, why);
        if (!index) log += fmt::format("kept list NOT USED ({}); ", why);
        return index;
    } catch (const IoException& error) {
        log += fmt::format("kept list: {}; ", error.what());
        return std::nullopt;
    }
}

void UpdateV2::CleanOldCode(const Ctx& context, std::string& log) {
    if (!Files::FolderExists(context.OldCodeDir)) return;
    if (!context.Mobile) {
        log += "computer: old code folder left; ";
        return;
    }
    try {
        const std::size_t count = Files::FilesBelow(context.OldCodeDir).size();
        Files::DeleteTree(context.OldCodeDir);
        log += fmt::format("old code folder deleted ({} files); ", count);
    } catch (const IoException& error) {
        log += fmt::format("old code folder: {}; ", error.what());
    }
}

UpdateV2::Check::Check(Ctx context, std::stop_token stop)
    : _context(std::move(context)),
      _stop(std::move(stop)),
      _folder(Files::Join(_context.Root, "v2")),
      _codeFolder(Files::Join(_folder, "code")),
      _stateFile(Files::Join(_folder, "state.json")) {}

void UpdateV2::Check::Run() {
    auto& results = The();
    try {
        Steps();
    } catch (const std::exception& error) {
        results.CodeFile.reset();
        results.RunningCode.clear();
        _log += fmt::format("v2 failed: {} {} - the app's own code", TypeNameOf(error), error.what());
    }
    const std::string device = results.DeviceId.size() < 8 ? "-" : results.DeviceId.substr(0, 8);
    results.Report = fmt::format("v2 online dev {} build {} own code {}: {}", device, _context.Build,
                                 Dash(_context.BuiltIn), _log);
    Log::Info(results.Report);
    results.Done = true;
}

void UpdateV2::Check::Steps() {
    Prepare();
    The().Stage = FirstStage;
    const auto answer = AskServer();
    if (answer) Publish(*answer);  // a required update holds the start whatever the storage does
    if (_storageFault) throw IoException(*_storageFault);
    if (!answer) {
        The().GateStop = NoServerText;
        _log += "gate: no verified answer - the start stops (fail closed); ";
        return;
    }
    TakeIndex(*answer);
    ChooseCode(*answer);
}

void UpdateV2::Check::Prepare() {
    _device = V2Core::State::Load(_stateFile);
    _index = LoadIndex(_folder, _context.Platform, _device.IndexSeq, _log);
    // The state may have been lost, or be somebody else's; the list is signed.
    if (_index) _device.IndexSeq = std::max(_device.IndexSeq, _index->Seq);
    const bool isNew = _device.Dev.empty();
    if (isNew) _device.Dev = NewDeviceId();
    The().DeviceId = _device.Dev;
    try {
        Files::CreateFolders(_codeFolder);
        if (isNew) {
            _device.Save(_stateFile);
            _log += "new device id; ";
        }
    } catch (const IoException& error) {
        _storageFault = error.what();
    }
    CleanOldCode(_context, _log);
}

std::optional<Answer> UpdateV2::Check::AskServer() {
    std::optional<V2Core::Answer> answer;
    try {
        const std::string nonce = RandomHex(16);
        const std::int64_t start = Clock::Milliseconds();
        const std::string question = HelloJson({.Platform = _context.Platform,
                                                .Build = _context.Build,
                                                .VersionName = _context.VersionName,
                                                .Code = _device.Cur,
                                                .Prev = _device.Prev,
                                                .Bad = _device.Bad,
                                                .DataHash = _context.DataHash,
                                                .Variant = _context.Variant,
                                                .Dev = _device.Dev,
                                                .Nonce = nonce,
                                                .IndexSeq = _index ? _index->Seq : 0});
        World::HttpStream stream(Open(_context.Host, 6000, _stop));
        const Response response = Http(stream, "POST", "/v2/hello", _context.Host, question, "", 1 << 20);
        if (response.Status != 200) {
            _log += fmt::format("hello: server {}; ", response.Status);
            return answer;
        }
        const auto header = [&response](const char* name) {
            const auto found = response.Headers.find(name);
            return found == response.Headers.end() ? std::nullopt : std::optional(found->second);
        };
        std::string why;
        answer = Verify(response.Body, header("X-KQ-Key"), FromBase64(header("X-KQ-Sig").value_or("")),
                        UpdateV2Keys::All(),
                        {nonce, _context.Platform, _context.Build,
                         std::chrono::floor<std::chrono::seconds>(std::chrono::system_clock::now())},
                        why);
        if (!answer) {
            _log += fmt::format("hello answer NOT USED ({}); ", why);
            return answer;
        }
        WriteAtomic(Files::Join(_folder, "hello.json"), answer->Body);
        WriteAtomic(Files::Join(_folder, "hello.sig"), answer->Sig);
        WriteAtomic(Files::Join(_folder, "hello.key"), answer->KeyId);
        _log += fmt::format("hello {} ms key {}; ", Clock::Milliseconds() - start, answer->KeyId);
    } catch (const std::exception& error) {
        _log += fmt::format("hello: {} {}; ", TypeNameOf(error), error.what());
    }
    return answer;
}

void UpdateV2::Check::TakeIndex(const V2Core::Answer& answer) {
    if (!answer.IndexJson) return;
    std::string why;
    auto index = OpenIndex(answer.IndexJson, answer.IndexSig, UpdateV2Keys::VerifyIndex, _context.Platform,
                           _device.IndexSeq, why);
    if (!index) {
        _log += fmt::format("list NOT USED ({}); ", why);
        return;
    }
    // The number first: a start that ends half-way must not let an older list in.
    if (_device.IndexSeq != index->Seq) {
        _device.IndexSeq = index->Seq;
        _device.Save(_stateFile);
    }
    WriteAtomic(Files::Join(_folder, "index.json"), index->Json);
    WriteAtomic(Files::Join(_folder, "index.sig"), index->Sig);
    _log += fmt::format("list seq {}; ", index->Seq);
    _index = std::move(index);
}

void UpdateV2::Check::Publish(const V2Core::Answer& answer) {
    auto& results = The();
    results.Answer = answer;
    results.Switches = answer.Switches;
    results.StartTimeoutSeconds = answer.StartTimeoutSeconds;
    results.AppState = answer.AppState;
    results.Channel = answer.Channel;
    results.DataVersion = answer.DataVer;
    _log += fmt::format("app {} ({}){}; ", answer.AppState, answer.Channel,
                        answer.MaintOn ? ", MAINTENANCE" : "");
}

void UpdateV2::Check::ChooseCode(const V2Core::Answer& answer) {
    Choice choice =
        Decide(answer, _index ? &*_index : nullptr, _device, _context.Build, _context.BuiltIn, _codeFolder);
    if (std::string why; choice.Download && !DownloadCode(*choice.Download, why)) {
        choice.Why += fmt::format(" - {}: the app's own code", why);
        choice.Run.reset();
    }
    if (choice.Run && *choice.Run != _device.Cur) {
        Swap(_device, *choice.Run);
        _device.Save(_stateFile);
    }
    const int pruned = Prune(_codeFolder, _device, choice.Run ? std::nullopt : answer.CodeId);
    The().RunningCode = choice.Run.value_or("");
    The().CodeFile = choice.Run ? std::optional(CodeFile(_codeFolder, *choice.Run)) : std::nullopt;
    The().CodeSha256 = choice.Run ? _index->Codes.at(*choice.Run).Sha256 : "";
    _log += fmt::format("{}; kept cur {} prev {}", choice.Why, Dash(_device.Cur), Dash(_device.Prev));
    if (pruned > 0) _log += fmt::format(", {} old set(s) removed", pruned);
}

bool UpdateV2::Check::DownloadCode(const std::string& id, std::string& why) {
    const CodeInfo& info = _index->Codes.at(id);
    The().Got = 0;
    The().Total = info.Size;
    The().Stage = "กำลังอัปเดตเกม";
    return Download({.Open = [this] { return Open(_context.Host, 30000, _stop); },
                     .Host = _context.Host,
                     .Platform = _context.Platform,
                     .Info = info,
                     .CodeDir = _codeFolder,
                     .SealedOk = [](auto file) { return CodeGuard::Open(file).has_value(); },
                     .Progress = [](std::int64_t held, std::int64_t) { The().Got = held; }},
                    why);
}

}  // namespace Velmora::Boot
