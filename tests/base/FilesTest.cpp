// Tests of files and folders, also on a disk that fails, does not answer, or loses power.
#include "base/Files.h"

#include <gtest/gtest.h>

#include <array>
#include <chrono>
#include <filesystem>
#include <functional>

#include "base/Errors.h"
#include "base/WorkerPool.h"
#include "standins/files/TempFolder.h"
#include "standins/phone/DiskFaults.h"
#include "tests/support/CaughtLog.h"

namespace Velmora {
namespace {

using Demo::DiskFaults;

// Each entry is one open descriptor. The one that lists the folder is counted too, but equally in
// each call, so two results can be compared.
std::ptrdiff_t OpenFiles() { return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {}); }

TEST(Files, ReplacesAppendsLocksAndDeletesWithoutLeavingTemporaryFiles) {
    const std::ptrdiff_t openBefore = OpenFiles();
    const Testing::TempFolder own;
    const std::string folder = own / "new";
    Files::CreateFolders(folder + "/a/b");
    const std::string path = folder + "/a/b/file";
    EXPECT_EQ(Files::Size(path), -1);
    Files::Replace(path, "first, longer");
    // This leftover must neither hinder the next Replace nor survive it: FilesBelow then lists
    // just a/b/file. The new text is also shorter than the first, so nothing of the old one may
    // remain behind it.
    Files::Replace(path + ".tmp", "what remains if the app is killed while it replaces the file");
    Files::Replace(path, "second");
    EXPECT_EQ(Files::ReadText(path), "second");
    EXPECT_EQ(Files::FilesBelow(folder), std::vector<std::string>{"a/b/file"});
    // Exists is true for files only; folders have FolderExists.
    EXPECT_FALSE(Files::Exists(folder));
    EXPECT_THROW(Files::ReadAll(folder), IoException);
    EXPECT_THROW(Files::Replace(folder + "/none/file", "x"), IoException);
    EXPECT_THROW(Files::Replace(folder + "/a", "x"), IoException);
    // A link to itself must not prevent the others from being listed.
    std::filesystem::create_symlink("loop", folder + "/loop");
    // Looking up the link fails because it leads to itself, and that counts as "does not exist"
    // instead of throwing.
    EXPECT_FALSE(Files::Exists(folder + "/loop"));
    Files::Replace(Files::Join(folder + "/", "a-b"), "");
    EXPECT_EQ(Files::NamesIn(folder), (std::vector<std::string>{"a", "a-b", "loop"}));
    EXPECT_EQ(Files::FoldersIn(folder), std::vector<std::string>{"a"});
    // The order is that of whole paths: '-' sorts before '/', so a-b comes before a/b/file,
    // although NamesIn puts the folder a first. The link appears neither here nor among the
    // folders.
    EXPECT_EQ(Files::FilesBelow(folder), (std::vector<std::string>{"a-b", "a/b/file"}));
    EXPECT_GT(Files::FreeSpace(folder), 0);
    EXPECT_LT(Files::FreeSpace(folder), INT64_MAX);
    EXPECT_EQ(Files::FreeSpace("/proc"), INT64_MAX);  // this file system has no size

    FileHandle file;
    file = FileHandle(path, FileHandle::Mode::Append);
    const std::uint8_t more[] = {'!', '?'};
    file.Write(more);
    std::uint8_t tail[10];
    // The file now holds "second!?", so from offset 5 there are just the three bytes "d!?". A read
    // at the end of the file returns fewer bytes than asked for.
    EXPECT_EQ(file.ReadAt(5, tail), 3u);
    EXPECT_EQ(tail[1], '!');
    // "se" remains, Write appends at the new end to give "se!?", and WriteAt replaces the 'e'. On
    // Linux, pwrite ignores its offset if the file was opened with O_APPEND, so the last step also
    // shows that WriteAt keeps to its position in Append mode.
    file.Truncate(2);
    file.Write(more);
    file.WriteAt(1, std::array<std::uint8_t, 1>{'o'});
    EXPECT_EQ(Files::ReadText(path), "so!?");
    file.Close();
    {
        const FolderLock lock(folder + "/a/new");
        // A second lock has to fail even within the same process. The lock after this block
        // succeeds only because the end of the scope released the first one.
        EXPECT_THROW(FolderLock(folder + "/a/new"), InvalidOperationException);
    }
    FolderLock(folder + "/a/new");
    Files::DeleteTree(folder);
    EXPECT_FALSE(Files::FolderExists(folder));
    // The file went with its folder, and deleting a missing file is no error.
    Files::Delete(path);
    EXPECT_EQ(OpenFiles(), openBefore);
}

TEST(Files, NamesTheActionAndTheFileThatFailed) {
    const Testing::TempFolder folder;
    const std::string none = folder / "none", file = folder / "file", sealed = folder / "sealed",
                      pack = folder / "new.pak";
    Files::Replace(file, "x");
    Files::CreateFolders(sealed);
    Files::CreateFolders(pack);
    // Permissions don't stop root, so the cases with this folder need an ordinary user.
    std::filesystem::permissions(sealed, std::filesystem::perms::none);
    // Linux lets this device be opened, but each write to it fails as on a full disk.
    FileHandle full("/dev/full", FileHandle::Mode::Append);
    const std::uint8_t byte[] = {1};
    const struct {
        // The message only has to start with this text. Entries that end in a colon and a space
        // leave the system's reason open.
        std::string Error;
        std::function<void()> Call;
    } cases[] = {
        {"cannot open " + none + ": No such file or directory", [&] { Files::ReadAll(none); }},
        {"cannot open " + sealed + ": ", [&] { Files::ReadAll(sealed); }},
        {"cannot open " + folder.Path + ": Is a directory", [&] { Files::ReadAll(folder.Path); }},
        {"cannot open " + none + ": ", [&] { Files::SyncFolder(none); }},
        {"cannot look up " + sealed + ": ", [&] { Files::Size(sealed); }},
        {"cannot list " + sealed + ": ", [&] { Files::NamesIn(sealed); }},
        {"cannot create " + file + "/a: Not a directory", [&] { Files::CreateFolders(file + "/a"); }},
        {"cannot delete " + folder.Path + ": ", [&] { Files::Delete(folder.Path); }},
        {"cannot delete " + sealed + ": ", [&] { Files::DeleteTree(sealed); }},
        {"cannot rename to " + file + ": No such file or directory", [&] { Files::Rename(none, file); }},
        {"cannot write /dev/full: No space left on device", [&] { full.Write(byte); }},
        {"cannot write /dev/full: No space left on device", [&] { full.WriteAt(0, byte); }},
        {"cannot read " + file + ": Input/output error",
         [&] {
             // Opening still works, so the error names reading instead of opening. The fault stays
             // in force until after the loop, so a new case that has to read successfully belongs
             // before this one.
             DiskFaults::FailReads(1 << 30, /*failsOpen*/ false);
             Files::ReadAll(file);
         }},
        {"cannot sync " + pack + ": Input/output error",
         [&] {
             DiskFaults::FailPackSyncs(1);
             Files::SyncFolder(pack);
         }},
    };
    for (const auto& [error, call] : cases) {
        try {
            call();
            ADD_FAILURE() << "no error, but expected: " << error;
        } catch (const IoException& thrown) {
            EXPECT_TRUE(std::string_view(thrown.what()).starts_with(error)) << thrown.what();
        }
    }
    // The faults belong to the whole process and would reach later tests. The folder needs its
    // permissions back so that it can be deleted.
    DiskFaults::FailReads(0);
    std::filesystem::permissions(sealed, std::filesystem::perms::owner_all);
}

TEST(Files, ReplaceSurvivesALossOfPowerAtAnyMoment) {
    const Testing::TempFolder folder;
    const std::string path = folder / "file";
    std::string text;
    // Each round loses power one change later than the round before, until the action completes
    // before the kill and RunAndKillAt returns false.
    for (long change = 1;; ++change) {
        Files::Replace(path, "old");
        const auto replaceAndGoOn = [&] {
            Files::Replace(path, "new");
            // This adds a change after Replace has returned. Without it, the last kill could fall
            // inside Replace, where "old" is a valid result too.
            Files::CreateFolders(folder / "next");
        };
        if (!Demo::RunAndKillAt(change, replaceAndGoOn)) break;
        text = Files::ReadText(path);
        EXPECT_TRUE(text == "old" || text == "new") << text << " after change " << change;
    }
    EXPECT_EQ(text, "new");  // The last loss of power was after Replace had returned.
}

TEST(Files, RepeatsFailedReadsWithoutDelayingEveryFrame) {
    const Testing::TempFolder folder;
    Files::Replace(folder / "file", "x");
    // A background thread always waits. The main thread does not if another test has just made it wait.
    StartThread("Patient", [&](const std::stop_token&) {
        DiskFaults::FailAllButChanges(folder.Path, 30);
        // The read succeeds although the caller doesn't repeat it, so the repetition happens
        // inside Files.
        EXPECT_EQ(Files::ReadText(folder / "file"), "x");
    });
    DiskFaults::FailReads(1 << 30);
    const auto readAll = [&] {
        const auto start = std::chrono::steady_clock::now();
        // If each of the 100 reads waited 60 ms, they would take 6 seconds, twice the limit.
        for (int i = 0; i < 100; ++i) EXPECT_THROW(Files::ReadAll(folder / "file"), IoException);
        EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(3));  // not 60 ms for each
    };
    readAll();
    StartThread("Impatient", [&](const std::stop_token&) {
        // While this object lives, a background thread has to keep to the same time limit as the
        // main thread.
        const Files::Impatience impatience;
        readAll();
    });
    DiskFaults::FailReads(0);
}

TEST(Files, AskUntilAnsweredWaitsForASilentDisk) {
    const Testing::TempFolder folder;
    Files::Replace(folder / "file", "x");
    const Testing::CaughtLog log;
    DiskFaults::FailAllButChanges(folder.Path, 500);
    std::string text;
    // The logged error comes from a read that failed, so the callback has to run again to get the
    // text. Callbacks passed here must therefore bear repetition, as this assignment does.
    Files::ReadWhenAnswered(folder.Path, {}, [&] { text = Files::ReadText(folder / "file"); });
    EXPECT_EQ(text, "x");
    const std::string line =
        "disk: cannot open " + (folder / "file") + ": Input/output error - waiting for it";
    // There is a single line, however many attempts the wait took.
    EXPECT_EQ(log.Lines(), std::vector<std::string>{line});
}

TEST(FilesPatience, LastsForASilentDiskButNotForDamagedFiles) {
    const Testing::TempFolder folder;
    Files::CreateFolders(folder / "more");
    Files::Replace(folder / "more/readable", "x");
    const Files::Patience patience(folder.Path, {});
    for (int i = 0; i < 7; ++i) {
        const std::string damaged = folder / ("damaged" + std::to_string(i));
        Files::Replace(damaged, "x");
        // The disk still answers and just this file is unreadable, so waiting would be pointless
        // and the read has to throw.
        std::filesystem::permissions(damaged, std::filesystem::perms::none);
        EXPECT_THROW(Files::ReadAll(damaged), IoException);
    }
    // Now the whole folder fails for a while. The seven earlier failures must not have used up the
    // patience, or this read would throw.
    DiskFaults::FailAllButChanges(folder.Path, 500);
    EXPECT_EQ(Files::ReadText(folder / "more/readable"), "x");
}

// Otherwise, a slow disk would delay the end of the app.
TEST(FilesPatience, ReadsNothingAfterAStopRequest) {
    const Testing::TempFolder folder;
    Files::Replace(folder / "file", "x");
    std::stop_source stop;
    // The stop comes before the Patience is created, so reading and listing fail at once on a
    // working disk. Exists still answers.
    stop.request_stop();
    const Files::Patience patience(folder.Path, stop.get_token());
    EXPECT_THROW(Files::ReadAll(folder / "file"), IoException);
    EXPECT_THROW(Files::NamesIn(folder.Path), IoException);
    EXPECT_TRUE(Files::Exists(folder / "file"));
}

// A dying memory card can take long for each file that it cannot read.
TEST(FilesPatience, SoonEndsAfterAStopRequestAlthoughEachReadFailsSlowly) {
    const Testing::TempFolder folder;
    for (int i = 0; i < 10; ++i) Files::Replace(folder / ("file" + std::to_string(i)), "x");
    const auto read = [&] { Files::ReadAll(folder / "file0"); };
    const auto readWithPatience = [&](const std::stop_token& stop) {
        const Files::Patience patience(folder.Path, stop);
        read();
    };
    const auto readWhenAnswered = [&](const std::stop_token& stop) {
        Files::ReadWhenAnswered(folder.Path, stop, read);
    };
    // Both ways of waiting have to meet the same limit. std::function gives the two lambdas a
    // common type.
    for (const auto& wait : std::initializer_list<std::function<void(const std::stop_token&)>>{
             readWithPatience, readWhenAnswered}) {
        // This path is the common beginning of file0 to file9 and names no file itself.
        DiskFaults::FailAllButChanges(folder / "file", 60'000, /*delay*/ 300);
        std::stop_source stop;
        // stopper is declared after stop, so it is joined before the stop source is destroyed,
        // even if a check fails.
        const std::jthread stopper([&stop] {
            std::this_thread::sleep_for(std::chrono::milliseconds(1300));  // until it tries the other files
            stop.request_stop();
        });
        const auto start = std::chrono::steady_clock::now();
        EXPECT_THROW(wait(stop.get_token()), IoException);
        // 2400 - 1300 leaves 1100 ms after the stop request: a read under way may finish, but the
        // wait must not go on.
        EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(2400));
        // Without this, the second way would start with the fault of the first still active.
        DiskFaults::FailAllButChanges("", 0);
    }
}

}  // namespace
}  // namespace Velmora
