// Downloaded game code: which code may run, how it is downloaded, and when it is deleted.
#include "boot/update/CodeSets.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <asio/read_until.hpp>
#include <asio/write.hpp>

#include "base/Crypto.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "standins/files/TempFolder.h"
#include "tests/support/TlsServer.h"

namespace Velmora::Boot {
namespace {

using namespace V2Core;

// These have the form that a list requires. The tests below show that an id like "../x" or a hash
// of 63 digits is refused.
const std::string idA(16, 'a'), idB(16, 'b'), idC(16, 'c');
const std::string sha(64, '0');

// Reads a code list whose signature counts as valid.
std::optional<CodeList> Read(const std::string& json, std::string& why, std::int64_t minSeq = 5) {
    // The check passed in accepts any signature, so only the content and the lowest allowed seq
    // decide. The default of 5 equals the seq in ListOf, and an equal seq is accepted.
    return ReadCodeList(
        ByteBuffer(json.begin(), json.end()), ByteBuffer(256), [](auto, auto) { return true; }, "Android",
        minSeq, why);
}

// Returns a code list as JSON.
std::string ListOf(const std::string& codes, const std::string& otherMembers = "") {
    // Doubled braces are fmt's way to write a single one. The other members follow the closing
    // brace of "codes" directly, so they must begin with a comma.
    return fmt::format(R"({{"v":1,"platform":"Android","seq":5,"codes":{{{}}}{}}})", codes, otherMembers);
}

// Returns an entry of the code list, for build 42.
std::string CodeOf(const std::string& id, const std::string& hash = sha, std::size_t size = 3) {
    // The "x" among the builds is not a number. It must not make the entry invalid, nor hide the
    // 42 beside it.
    return fmt::format(R"("{}":{{"sha256":"{}","size":{},"builds":[42,"x"]}})", id, hash, size);
}

TEST(CodeListTest, IsRefusedIfAnyEntryIsInvalidOrANewerListIsKnown) {
    std::string why;
    const auto list =
        Read(ListOf(CodeOf(idA) + "," + CodeOf(idB), fmt::format(R"(,"revoked":["{}"])", idB)), why);
    ASSERT_TRUE(list) << why;
    // Code idA is made for build 42 only, idB has a valid entry but is revoked, and idC has no
    // entry.
    EXPECT_TRUE(list->Allows(idA, 42));
    EXPECT_FALSE(list->Allows(idA, 43));
    EXPECT_FALSE(list->Allows(idB, 42));
    EXPECT_FALSE(list->Allows(idC, 42));

    // One bad entry refuses the whole list, although idA is valid. Ids become folder names, so one
    // that contains a path must not get through.
    EXPECT_FALSE(Read(ListOf(CodeOf(idA) + "," + CodeOf("../x")), why));
    EXPECT_EQ(why, "list code ../x");
    for (const std::string& invalid : {CodeOf(idC, sha.substr(1)), CodeOf(idC, sha, 0)}) {
        EXPECT_FALSE(Read(ListOf(CodeOf(idA) + "," + invalid), why));
        EXPECT_EQ(why, "list code " + idC);
    }
    // The list has seq 5, so it is refused once seq 6 is known. An older list could still allow a
    // code that has been revoked since.
    EXPECT_FALSE(Read(ListOf(""), why, 6));
    EXPECT_EQ(why, "list seq 5 is lower than 6");
    // The list is empty as well, but the reason names the signature, which is therefore checked
    // before the content.
    EXPECT_FALSE(ReadCodeList(
        ByteBuffer{'{', '}'}, ByteBuffer(256), [](auto, auto) { return false; }, "", 0, why));
    EXPECT_EQ(why, "list signature is not the CodeGuard key's");
}

TEST(DeviceStateTest, KeepsOnlyTheValidValuesOfADamagedFile) {
    const Testing::TempFolder folder;
    const std::string path = folder / "v2/state.json";
    // The values are the device id, the current code, the previous code, the seq and the failed
    // codes, in this order.
    DeviceState state{NewDeviceId(), idA, idB, 9, {idC}};
    state.Save(path);
    const DeviceState kept = DeviceState::Load(path);
    EXPECT_EQ(kept.DeviceId, state.DeviceId);
    EXPECT_EQ(kept.PreviousCode, idB);
    EXPECT_EQ(kept.IndexSeq, 9);
    EXPECT_EQ(kept.FailedCodes, state.FailedCodes);
    // Each member is judged by itself: the malformed ids and both entries of "bad" are dropped,
    // while the seq of 3 is kept. A file that is not JSON at all gives an empty state with seq 0.
    Files::Replace(path, R"({"dev":"XY","cur":"../..","ixSeq":3,"bad":["no",5]})");
    const DeviceState damaged = DeviceState::Load(path);
    EXPECT_EQ(damaged.DeviceId + damaged.CurrentCode, "");
    EXPECT_EQ(damaged.IndexSeq, 3);
    EXPECT_TRUE(damaged.FailedCodes.empty());
    Files::Replace(path, std::string_view("{"));
    EXPECT_EQ(DeviceState::Load(path).IndexSeq, 0);
}

TEST(CodeChoiceTest, ChoosesTheAppsOwnCodeWhenInDoubt) {
    const Testing::TempFolder folder;
    std::string why;
    const std::string file = "abc";
    const std::string hash = ToHex(Sha256({reinterpret_cast<const std::uint8_t*>("abc"), 3}));
    const auto list =
        Read(ListOf(CodeOf(idA, hash) + "," + CodeOf(idB), fmt::format(R"(,"revoked":["{}"])", idB)), why);
    ASSERT_TRUE(list) << why;
    Answer answer;
    answer.CodeSha256 = hash;
    answer.CodeSize = 3;
    DeviceState state;
    const auto decide = [&](const std::string& id, int build = 42) {
        answer.CodeId = id;
        const CodeChoice choice = ChooseCode(answer, &*list, state, build, idC, folder.Path);
        // Code is downloaded only in order to run it, so a choice to download without running
        // would be a contradiction.
        EXPECT_FALSE(choice.Download && !choice.Run);
        return choice.Why + (choice.Run ? " run" : "");
    };
    // This must come before the first call of decide, which sets the id in the answer.
    EXPECT_EQ(ChooseCode(answer, &*list, state, 42, idC, folder.Path).Why,
              "the server names no code: the app's own code");
    EXPECT_EQ(decide(idC), "the server names the app's own code " + idC);
    // The hash in the answer does not fit idB either, but the revocation is reported, so it is
    // checked first.
    EXPECT_EQ(decide(idB), "code " + idB + " is revoked in the signed list: the app's own code");
    EXPECT_EQ(decide(idA, 43), "code " + idA + " is not made for build 43: the app's own code");
    EXPECT_EQ(decide(idA), "code " + idA + " (downloading) run");
    Files::CreateFolders(folder / idA);
    // The content fits the hash and the size in the list, so the same answer no longer leads to a
    // download.
    Files::Replace(CodeFile(folder.Path, idA), file);
    EXPECT_EQ(decide(idA), "code " + idA + " (kept here) run");
    answer.CodeSize = 4;
    EXPECT_EQ(decide(idA), "the answer and the signed list differ for " + idA + ": the app's own code");
    // The size in the answer is still wrong, yet the earlier failure is the reason given, so it is
    // looked up before the comparison.
    state.FailedCodes = {idA};
    EXPECT_EQ(decide(idA), "code " + idA + " failed on this device before: the app's own code");
}

TEST(CodeSetsTest, DeletesAllButTheCurrentAndThePreviousCode) {
    const Testing::TempFolder folder;
    DeviceState state{"", idA, idB, 0, {}};
    for (const std::string& name : {idA, idB, idC, idC + ".part", idA + ".part"})
        Files::CreateFolders(folder / name);
    MakeCurrent(state, idC);
    // Making the same code current twice must not make it its own predecessor: idA stays the
    // previous code, to which the device can return.
    MakeCurrent(state, idC);
    EXPECT_EQ(state.PreviousCode, idA);
    // The two deleted folders are those of idB and the part of idC. The part of idA stays because
    // idA is passed as the code whose download may go on.
    EXPECT_EQ(DeleteOldCode(folder.Path, state, idA), 2);
    EXPECT_EQ(Files::FoldersIn(folder.Path), (std::vector<std::string>{idA, idA + ".part", idC}));
}

// Runs DownloadCode against a local TLS server that follows a script. Load can be called several
// times in a test; the folder keeps its files between the calls, as between two starts of the app.
struct CodeDownloadTest : testing::Test {
    // Downloads the code from a server that gives these responses, one for each connection. Returns the
    // error, or an empty text.
    std::string Load(const std::vector<std::string>& responses) {
        Requests.clear();
        TlsServer server([&](TlsServer::Stream& stream) {
            std::string request;
            asio::read_until(stream, asio::dynamic_buffer(request), "\r\n\r\n");
            // Notes which part was requested. A header with "bytes=4-" adds "4- ", because the six
            // characters of "bytes=" and the line end are cut off.
            const std::size_t bytes = request.find("bytes=");
            Requests += bytes == request.npos
                            ? "all "
                            : request.substr(bytes + 6, request.find('\r', bytes) - bytes - 6) + " ";
            // Takes the next response and counts the request. A connection beyond the end of the
            // script makes at() throw.
            const std::string response = responses.at(std::exchange(RequestCount, RequestCount + 1));
            asio::write(stream, asio::buffer(response));
            asio::error_code ignored;
            // The responses carry no Content-Length, so the end of the connection marks the end of
            // the body. The client may have closed it already, which is no error here.
            stream.shutdown(ignored);
        });
        RequestCount = 0;
        // Each try needs a new connection, since the server answers one request on each.
        const auto open = [&] {
            NetStream stream = NetStream::Connect("127.0.0.1", server.Port(), {});
            stream.StartTls("data.example", [](auto) { return true; });
            return stream;
        };
        std::string why;
        const bool isDownloaded = DownloadCode({open, "host", "Android", Info, Folder.Path,
                                                [this](std::span<const std::uint8_t>) { return IsAuthentic; },
                                                [this](std::int64_t received, std::int64_t size) {
                                                    Received = received;
                                                    EXPECT_LE(received, size);
                                                }},
                                               why);
        // The reason must be empty exactly if the download succeeded, so that the tests can rely
        // on the text alone.
        EXPECT_EQ(isDownloaded, why.empty());
        return why;
    }

    const std::string File = "0123456789";
    const CodeInfo Info{
        idA, ToHex(Sha256({reinterpret_cast<const std::uint8_t*>("0123456789"), 10})), 10, {42}};
    Testing::TempFolder Folder;
    std::string Requests;  // "all", or the first byte of the requested part, for each request
    std::size_t RequestCount = 0;
    std::int64_t Received = 0;
    bool IsAuthentic = true;
};

TEST_F(CodeDownloadTest, ContinuesAnInterruptedDownload) {
    const std::string whole = "HTTP/1.1 200 OK\r\n\r\n", rest = "HTTP/1.1 206 Part\r\n\r\n";
    const std::string kept = "download failed (server answered 500); the part is kept for the next start";
    const std::string failed = "HTTP/1.1 500 No\r\n\r\n";
    // The first response brings bytes 0 to 3 and the second 4 and 5, so the third request begins
    // at 6. The failures bring nothing, and the next one begins at 6 again.
    EXPECT_EQ(Load({whole + "0123", rest + "45", failed, failed}), kept);
    EXPECT_EQ(Requests, "all 4- 6- 6- ");
    EXPECT_EQ(Load({rest + "6789"}), "");
    EXPECT_EQ(Requests, "6- ");
    // Only four bytes came in the second call, but the progress counts the six kept ones too.
    EXPECT_EQ(Received, 10);
    EXPECT_EQ(Files::ReadText(CodeFile(Folder.Path, idA)), File);
    EXPECT_EQ(Files::FoldersIn(Folder.Path), std::vector<std::string>{idA});
}

TEST_F(CodeDownloadTest, AcceptsOnlyTheFileInTheCodeList) {
    const std::string whole = "HTTP/1.1 200 OK\r\n\r\n";
    const std::string part = Folder / (idA + ".part/GameLogic.dll.bytes");
    // The first body has the right size but the wrong hash, and the second is 14 bytes long
    // instead of 10. Neither leaves a part to continue from, so each request asks for everything.
    // After the 404 there is no further try.
    EXPECT_EQ(Load({whole + "012345678X", whole + File + "more", "HTTP/1.1 404 No\r\n\r\n"}),
              "the server does not serve code " + idA + " (404)");
    EXPECT_EQ(Requests, "all all all ");
    // The hash and the size are right now, so this refusal comes from the check of the seal alone.
    // The part must go, or the next start would continue with it.
    IsAuthentic = false;
    EXPECT_EQ(Load({whole + File}), "the file is not sealed with our key (CodeGuard)");
    EXPECT_FALSE(Files::Exists(part));
    IsAuthentic = true;
    // This part is 11 bytes long, more than the whole code has. It must not get in the way of a
    // new download, and neither must the damaged file in the final folder.
    Files::Replace(part, File + "x");
    Files::CreateFolders(Folder / idA);  // from an earlier download
    Files::Replace(CodeFile(Folder.Path, idA), std::string_view("damaged"));
    EXPECT_EQ(Load({"HTTP/1.1 500 No\r\n\r\n", whole + File}), "");
    EXPECT_EQ(Files::ReadText(CodeFile(Folder.Path, idA)), File);
    EXPECT_FALSE(Files::FolderExists(Files::Parent(part)));
    Files::CreateFolders(Files::Parent(part));
    Files::Replace(part, std::string_view("0123"));
    // Appended to the four kept bytes, the body would give 14 bytes with the wrong hash. A 200
    // response has to replace the part.
    EXPECT_EQ(Load({whole + File}), "");  // the server ignores that only the rest is missing
}

}  // namespace
}  // namespace Velmora::Boot
