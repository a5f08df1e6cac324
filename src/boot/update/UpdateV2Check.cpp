// The steps of the start check, which run on its own thread.
#include <fmt/format.h>

#include <utility>

#include "base/Clock.h"
#include "base/Crypto.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Log.h"
#include "boot/update/CodeGuard.h"
#include "boot/update/UpdateV2Keys.h"
#include "boot/update/UpdateV2State.h"
#include "data/delivery/DataLink.h"
#include "data/delivery/DataStart.h"
#include "platform/device/App.h"

namespace Velmora::Boot {

using namespace V2Core;

// Returns the text, or "-" for an empty one, for the log.
static const char* Dash(const std::string& text) { return text.empty() ? "-" : text.c_str(); }

NetStream UpdateV2::ConnectToDataServer(const std::string& host, int readTimeoutMs,
                                        const std::stop_token& stop) {
    // A stop that was requested earlier ends the attempt before a connection is opened.
    if (stop.stop_requested()) throw InvalidOperationException("stopped");
    // Only the connecting itself turns a timeout into an IoException; a timeout in StartTls below
    // leaves this function unchanged.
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

std::optional<CodeList> UpdateV2::LoadKeptCodeList(const std::string& dir, const std::string& platform,
                                                   std::int64_t minSeq, std::string& log) {
    const std::string json = Files::Join(dir, "index.json"), sig = Files::Join(dir, "index.sig");
    // AcceptCodeList writes the two files one after the other, so an app that ends in between can
    // leave just the first. That counts as no list, without a note in the log.
    if (!Files::Exists(json) || !Files::Exists(sig)) return std::nullopt;
    try {
        std::string why;
        auto codeList = ReadCodeList(Files::ReadAll(json), Files::ReadAll(sig), UpdateV2Keys::VerifyIndex,
                                     platform, minSeq, why);
        if (!codeList) log += fmt::format("kept list NOT USED ({}); ", why);
        return codeList;
    } catch (const IoException& error) {
        // A read error costs only the kept list: AskServer then reports sequence number 0, and
        // AcceptCodeList can still take a list from the answer.
        log += fmt::format("kept list: {}; ", error.what());
        return std::nullopt;
    }
}

void UpdateV2::DeleteOldCodeFolder(const Inputs& inputs, std::string& log) {
    if (!Files::FolderExists(inputs.OldCodeDir)) return;
    if (!inputs.IsPhone) {
        log += "computer: old code folder left; ";
        return;
    }
    try {
        // Counted before deleting, since afterwards there is nothing left to count. If deleting
        // fails, the folder is still there and the next start tries again.
        const std::size_t count = Files::FilesBelow(inputs.OldCodeDir).size();
        Files::DeleteTree(inputs.OldCodeDir);
        log += fmt::format("old code folder deleted ({} files); ", count);
    } catch (const IoException& error) {
        log += fmt::format("old code folder: {}; ", error.what());
    }
}

// The paths build on each other, and C++ initializes members in the order of their declaration. So
// the class must declare _inputs before _folder, and _folder before the other two paths. With the
// root "a", the state is in a/v2/state.json and the code in a/v2/code.
UpdateV2::Check::Check(Inputs inputs, std::stop_token stop)
    : _inputs(std::move(inputs)),
      _stop(std::move(stop)),
      _folder(Files::Join(_inputs.Root, "v2")),
      _codeFolder(Files::Join(_folder, "code")),
      _stateFile(Files::Join(_folder, "state.json")) {}

// The body of the thread. An exception that left it would end the process, so a failed step is
// logged here and the choice of downloaded code is withdrawn. GateStop is not touched: if it is
// empty, the app starts with its own code.
void UpdateV2::Check::Run() {
    auto& results = TheState();
    try {
        RunSteps();
    } catch (const std::exception& error) {
        results.CodeFile.reset();
        results.RunningCode.clear();
        _log += fmt::format("v2 failed: {} {} - the app's own code", TypeNameOf(error), error.what());
    }
    // The log gets only the first 8 characters of the id, or "-" if it is shorter.
    const std::string device = results.DeviceId.size() < 8 ? "-" : results.DeviceId.substr(0, 8);
    results.Report = fmt::format("v2 online dev {} build {} own code {}: {}", device, _inputs.Build,
                                 Dash(_inputs.BuiltIn), _log);
    Log::Info(results.Report);
    // Nothing may be written to the results after this line, because the main thread starts
    // reading them when it sees Done.
    results.Done = true;
}

// Each step feeds the next: Prepare loads the state and the list that AskServer reports, and the
// answer decides about space, list and code. The way out is one of three: an exception (own code),
// a filled GateStop (no start), or a finished choice.
void UpdateV2::Check::RunSteps() {
    Prepare();
    TheState().Stage = FirstStage;
    const auto answer = AskServer();
    // The answer counts even if the device cannot save files: a required update must stop the start in any
    // case.
    if (answer) Publish(*answer);
    // Must stay ahead of the test for a missing answer. If the device cannot save and no answer
    // came either, the exception leaves GateStop empty and the app starts; in the other order, the
    // start would stop at the gate.
    if (_storageFault) throw IoException(*_storageFault);
    if (!answer) {
        TheState().GateStop = NoServerText;
        _log += "gate: no verified answer - the start stops (fail closed); ";
        return;
    }
    // Space comes first, because the list must be written to the same disk. The list comes before
    // the choice, because ChooseCode and FetchCode look the code up in it.
    MakeSpaceForCode(*answer);
    AcceptCodeList(*answer);
    ChooseAndFetchGameCode(*answer);
}

void UpdateV2::Check::WaitUntilStateIsReadable() {
    // What is read here is thrown away: the reads only find out whether the disk answers for the
    // state file and for the folder. Save and the download call this between two attempts.
    Files::AskUntilAnswered(_inputs.Root, _stop, [this](const DamagedFiles& damaged) {
        damaged.TryRead([this] {
            if (Files::Size(_stateFile) >= 0) Files::ReadAll(_stateFile);
        });
        damaged.TryRead([this] { Files::NamesIn(_folder); });
    });
}

// Tries twice at most. The second call is outside the try block, so its exception reaches the
// caller: Prepare remembers it, while in AcceptCodeList it ends the check. Since `save` can run
// again after getting halfway, it must be repeatable.
void UpdateV2::Check::Save(const std::function<void()>& save) {
    try {
        return save();
    } catch (const IoException&) {
        WaitUntilStateIsReadable();
    }
    save();
}

void UpdateV2::Check::Prepare() {
    // Wait for the disk if necessary: a device keeps its id as long as its state is not lost.
    bool isFirstTry = true;
    // This function can run several times, so it replaces _device as a whole. The waiting title
    // appears from the second round on; RunSteps sets the normal title again after Prepare.
    Files::AskUntilAnswered(_inputs.Root, _stop, [&](const DamagedFiles& damaged) {
        if (!std::exchange(isFirstTry, false)) TheState().Stage = World::DataStart::WaitingTitle;
        Platform::App::CreateDataFolder();
        _device = V2Core::DeviceState::Load(_stateFile, damaged);
    });
    // Needs the device state first, since its IndexSeq is the lowest number accepted. With 9 in
    // the state, a kept list 8 is refused, while a kept list 12 raises the number to 12.
    _codeList = LoadKeptCodeList(_folder, _inputs.Platform, _device.IndexSeq, _log);
    // The state file may be missing or damaged, but the code list is signed, so the higher number counts.
    if (_codeList) _device.IndexSeq = std::max(_device.IndexSeq, _codeList->Seq);
    const bool isNew = _device.DeviceId.empty();
    // The new id is used in this start even if it cannot be saved.
    if (isNew) _device.DeviceId = NewDeviceId();
    TheState().DeviceId = _device.DeviceId;
    try {
        Save([this] { Files::CreateFolders(_codeFolder); });
        if (isNew) {
            SaveState();
            _log += "new device id; ";
        }
    } catch (const IoException& error) {
        // Kept for later instead of thrown, because the server must still be asked. RunSteps
        // throws it once the answer is published.
        _storageFault = error.what();
    }
    DeleteOldCodeFolder(_inputs, _log);
}

std::optional<Answer> UpdateV2::Check::AskServer() {
    // Declared outside the try block, so that a verified answer is still returned if one of the
    // three writes at the end fails. Errors before that point leave it empty.
    std::optional<V2Core::Answer> answer;
    try {
        // Made anew for each question and handed to ReadVerifiedAnswer below, together with
        // platform, build and time, so that an answer to another question can be told apart.
        const std::string nonce = RandomHex(16);
        const std::int64_t start = Clock::Milliseconds();
        const std::string question = HelloJson({.Platform = _inputs.Platform,
                                                .Build = _inputs.Build,
                                                .VersionName = _inputs.VersionName,
                                                .CurrentCode = _device.CurrentCode,
                                                .PreviousCode = _device.PreviousCode,
                                                .FailedCodes = _device.FailedCodes,
                                                .DataHash = _inputs.DataHash,
                                                .Variant = _inputs.Variant,
                                                .DeviceId = _device.DeviceId,
                                                .Nonce = nonce,
                                                .IndexSeq = _codeList ? _codeList->Seq : 0});
        World::HttpStream stream(ConnectToDataServer(_inputs.Host, 6000, _stop));
        const Response response =
            SendRequest(stream, "POST", "/v2/hello", _inputs.Host, question, "", 1 << 20);
        if (response.Status != 200) {
            _log += fmt::format("hello: server {}; ", response.Status);
            return answer;
        }
        const auto header = [&response](const char* name) {
            const auto found = response.Headers.find(name);
            return found == response.Headers.end() ? std::nullopt : std::optional(found->second);
        };
        std::string why;
        // A missing header does not end the request here: the key id is passed on as nothing, and
        // the signature as a decoded empty text.
        answer =
            ReadVerifiedAnswer(response.Body, header("X-KQ-Key"), FromBase64(header("X-KQ-Sig").value_or("")),
                               UpdateV2Keys::All(),
                               {nonce, _inputs.Platform, _inputs.Build,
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

// The deleted code would not run anyway: if the answer names no code, or if its code cannot be downloaded,
// the app's own code runs.
void UpdateV2::Check::MakeSpaceForCode(const V2Core::Answer& answer) {
    constexpr std::int64_t spaceForState = 1 << 20;  // also for the code list
    const std::string id = answer.CodeId.value_or("");
    // Exists is also true if the disk cannot tell right now.
    const std::int64_t codeSize = Files::Exists(CodeFile(_codeFolder, id)) ? 0 : answer.CodeSize;
    // The code must fit into the free space less 1 MiB. With 30 MiB free, a code of 29 MiB just
    // fits and nothing is deleted; one byte more, and old sets go. Code that is already there
    // counts as 0.
    if (Files::FreeSpace(_codeFolder) - spaceForState >= codeSize) return;
    // The state built here names only the answer's code. The device's current and previous codes
    // are left out, unlike in ChooseAndFetchGameCode, so they can be deleted, too.
    const int deleted = DeleteOldCode(_codeFolder, {.CurrentCode = id}, id);
    if (deleted > 0) _log += fmt::format("disk full: {} old set(s) removed; ", deleted);
}

void UpdateV2::Check::AcceptCodeList(const V2Core::Answer& answer) {
    // Without a new list, the one loaded by Prepare stays in use. The same holds if the new one is
    // refused below.
    if (!answer.IndexJson) return;
    std::string why;
    auto codeList = ReadCodeList(answer.IndexJson, answer.IndexSig, UpdateV2Keys::VerifyIndex,
                                 _inputs.Platform, _device.IndexSeq, why);
    if (!codeList) {
        _log += fmt::format("list NOT USED ({}); ", why);
        return;
    }
    // Save the number before the list: if the app ends in between, it must still refuse older lists.
    if (_device.IndexSeq != codeList->Seq) {
        _device.IndexSeq = codeList->Seq;
        SaveState();
    }
    // Both files are written in one Save, so that a second attempt writes the pair again and not
    // just one half.
    Save([&] {
        WriteAtomic(Files::Join(_folder, "index.json"), codeList->Json);
        WriteAtomic(Files::Join(_folder, "index.sig"), codeList->Sig);
    });
    _log += fmt::format("list seq {}; ", codeList->Seq);
    _codeList = std::move(codeList);
}

// Fills the results before Done is set, so they are not yet for the main thread. Maintenance only
// adds a word to the log here and stops nothing.
void UpdateV2::Check::Publish(const V2Core::Answer& answer) {
    auto& results = TheState();
    results.Answer = answer;
    results.Switches = answer.Switches;
    results.StartTimeoutSeconds = answer.StartTimeoutSeconds;
    results.AppState = answer.AppState;
    results.Channel = answer.Channel;
    results.DataVersion = answer.DataVer;
    _log += fmt::format("app {} ({}){}; ", answer.AppState, answer.Channel,
                        answer.MaintOn ? ", MAINTENANCE" : "");
}

void UpdateV2::Check::ChooseAndFetchGameCode(const V2Core::Answer& answer) {
    CodeChoice choice;
    // The choice is made again from the start in each round, so nothing from a round with
    // unreadable files is kept.
    Files::AskUntilAnswered(_inputs.Root, _stop, [&](const DamagedFiles& damaged) {
        choice = ChooseCode(answer, _codeList ? &*_codeList : nullptr, _device, _inputs.Build,
                            _inputs.BuiltIn, _codeFolder, damaged);
    });
    std::string why;
    // A failed download is no error for the start: without Run, the results below name no code,
    // and the app's own code runs.
    if (choice.Download && !FetchCode(*choice.Download, why)) {
        choice.Why += fmt::format(" - {}: the app's own code", why);
        choice.Run.reset();
    }
    // Comes before DeleteOldCode, which gets _device: until MakeCurrent has run, the state does
    // not name the new code as the current one.
    if (choice.Run && *choice.Run != _device.CurrentCode) {
        MakeCurrent(_device, *choice.Run);
        SaveState();
    }
    const int deleted = DeleteOldCode(_codeFolder, _device, choice.Run ? std::nullopt : answer.CodeId);
    TheState().RunningCode = choice.Run.value_or("");
    TheState().CodeFile = choice.Run ? std::optional(CodeFile(_codeFolder, *choice.Run)) : std::nullopt;
    // Relies on chosen code being in _codeList. If the id were missing, at() would throw, and Run
    // would clear the RunningCode and CodeFile set just above.
    TheState().CodeSha256 = choice.Run ? _codeList->Codes.at(*choice.Run).Sha256 : "";
    _log += fmt::format("{}; kept cur {} prev {}", choice.Why, Dash(_device.CurrentCode),
                        Dash(_device.PreviousCode));
    if (deleted > 0) _log += fmt::format(", {} old set(s) removed", deleted);
}

bool UpdateV2::Check::FetchCode(const std::string& id, std::string& why) {
    const CodeInfo& info = _codeList->Codes.at(id);
    // Reset before Total is set, so that after a retry the bar does not start with the amount of
    // an earlier download. DrawGui shows a fraction as soon as Total is above 0.
    TheState().Received = 0;
    TheState().Total = info.Size;
    TheState().Stage = "กำลังอัปเดตเกม";
    // Connect is a function, so that a new connection can be opened for another attempt; its read
    // timeout is 30 seconds instead of the 6 for the question. IsAuthentic drops the decrypted
    // code and reports only whether decrypting worked. Progress ignores its second number, because
    // Total already comes from the code list.
    return DownloadCode(
        {.Connect = [this] { return ConnectToDataServer(_inputs.Host, 30000, _stop); },
         .Host = _inputs.Host,
         .Platform = _inputs.Platform,
         .Info = info,
         .CodeDir = _codeFolder,
         .IsAuthentic = [](auto file) { return CodeGuard::VerifyAndDecrypt(file).has_value(); },
         .Progress = [](std::int64_t received, std::int64_t) { TheState().Received = received; },
         .WaitAfterFailure = [this] { WaitUntilStateIsReadable(); }},
        why);
}

}  // namespace Velmora::Boot
