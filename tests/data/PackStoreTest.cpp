/*
 * Checks that a pack store returns the right bytes whatever the disk does: when it is full,
 * read-only, fails to read, sync or rename, or loses power in the middle of a change. Many tests
 * write through one store and then open a second one on the same folder, which knows only what
 * reached the disk. Content makes bytes that tell paths and versions apart, and
 * MakePackWithOldFiles builds packs with enough removable bytes for a compaction. The
 * PackStoreKilled tests repeat their work and move the kill one disk change further each time,
 * until a run ends without one.
 */
#include "data/store/PackStore.h"

#include <fcntl.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <map>
#include <thread>

#include "base/Errors.h"
#include "data/store/PackIndex.h"
#include "data/store/PathRules.h"
#include "data/store/ShortHash.h"
#include "standins/files/TempFolder.h"
#include "standins/phone/DiskFaults.h"
#include "tests/support/CaughtLog.h"

namespace Velmora::World {
namespace {

using Demo::DiskFaults;
using Demo::RunAndKillAt;
using Testing::TempFolder;

// Content that differs for each path and version.
ByteBuffer Content(const std::string& path, int version, std::size_t size = 5000) {
    // Repeats the path and version, and adds 1 more after every 251 bytes, so that a shifted piece
    // of a file does not look like the right one. For path a and version 1, the bytes begin with
    // a1a1. The version adds at least one digit, so the seed is never empty, even for an empty
    // path.
    ByteBuffer bytes(size);
    const std::string seed = path + std::to_string(version);
    for (std::size_t i = 0; i < size; ++i)
        bytes[i] = static_cast<std::uint8_t>(seed[i % seed.size()] + i / 251);
    return bytes;
}

ByteBuffer Read(const PackStore& store, const std::string& path) {
    ByteBuffer bytes;
    EXPECT_TRUE(store.Read(path, bytes)) << path;
    return bytes;
}

TEST(DataPaths, AssignEachFileToItsPack) {
    // A group is usually the first folder, but below field it includes the second one:
    // field/12/0_0.kqf belongs to field_12. An empty group here means that the file stays loose.
    // In field/tex, the ending decides, and its case matters.
    const std::map<std::string, std::string> groups = {{"field/12/0_0.kqf", "field_12"},
                                                       {"field/tex/a.kqt", "field_tex"},
                                                       {"ui4x/button.png", "ui4x"},
                                                       {"field//x", "field_"},
                                                       {"field/tex/a.png", ""},
                                                       {"field/tex/a.KQT", ""},
                                                       {"field/a.txt", ""},
                                                       {"cars.txt", ""},
                                                       {"/cars/x", ""},
                                                       {"sound/fx.json", ""}};
    for (const auto& [path, group] : groups) EXPECT_EQ(PackGroup(path).value_or(""), group) << path;
}

TEST(DataPaths, MustNotLeaveTheirFolder) {
    for (const char* path : {"a", "cars/..x/a..", "a/.../b", "field/kr/1.kqf"})
        EXPECT_TRUE(IsSafePath(path)) << path;
    // Only a whole part named .. leads out of the folder, so dots inside a name are fine above. A
    // backslash separates parts like a slash. The length 4 keeps the zero byte and the x behind
    // it, which a plain C string would drop.
    for (const std::string& path :
         {std::string(), std::string("/a"), std::string("\\a"), std::string(".."), std::string("a/../b"),
          std::string("a\\..\\b"), std::string("a/.."), std::string("c:\\a"), std::string("..\0x", 4)})
        EXPECT_FALSE(IsSafePath(path)) << path;
}

TEST(PackStore, KeepsTheLastVersionOfEachFile) {
    const TempFolder folder;
    {
        PackStore store(folder.Path);
        EXPECT_TRUE(store.Write("cars/a", Content("a", 1)));
        EXPECT_TRUE(store.Write("cars/b", Content("b", 1, 0)));
        EXPECT_TRUE(store.Write("cars/a", Content("a", 2, 70000)));
        EXPECT_TRUE(store.Write("field/kr/" + std::string(200, 'x'), Content("x", 1)));
        // No pack is responsible for this path. That is not an error: Write returns false and
        // leaves the file to the caller.
        EXPECT_FALSE(store.Write("cars.txt", Content("a", 1)));
        EXPECT_TRUE(store.Delete("field/kr/" + std::string(200, 'x')));
        EXPECT_TRUE(store.Write("field/kr/" + std::string(200, 'x'), Content("x", 2)));
        EXPECT_TRUE(store.Flush().empty());
        // The three files are cars/a, cars/b and the long name in field_kr. Replaced and deleted
        // versions do not count as files, and their few bytes round down to 0 MB.
        EXPECT_EQ(store.Summary(), "pak: 2 packs, 3 files, 0 MB (0 MB dead) in " + folder.Path);
    }
    PackStore store(folder.Path);
    EXPECT_FALSE(store.HasLostFiles());
    EXPECT_EQ(Read(store, "cars/a"), Content("a", 2, 70000));
    EXPECT_EQ(Read(store, "cars/b"), ByteBuffer());
    EXPECT_EQ(Read(store, "field/kr/" + std::string(200, 'x')), Content("x", 2));
    EXPECT_EQ(store.SizeOf("cars/c"), -1);
    EXPECT_TRUE(store.AnyGroup("field_"));
    EXPECT_FALSE(store.AnyGroup("ui"));
    EXPECT_EQ(store.Names("cars").size(), 2u);

    // Reads a file of the pack as a stream, in small and in large steps.
    DataStream stream = *store.Open("cars/a");
    ByteBuffer got(70000);
    std::size_t done = 0;
    // The steps grow as 1, 4, 13, 40 and so on, so the stream is read both in tiny pieces and in
    // pieces of many thousand bytes. The last step is cut to what is left.
    for (std::size_t step = 1; done < got.size(); step = step * 3 + 1)
        done += stream.Read(std::span(got).subspan(done, std::min(step, got.size() - done)));
    EXPECT_EQ(got, Content("a", 2, 70000));
    EXPECT_EQ(stream.Read(got), 0u);
    EXPECT_EQ(stream.Seek(-3, DataStream::From::End), 69997);
    // From 69997, five bytes further would be 70002, so the position stops at the end, 70000. A
    // position before the start becomes 0 in the same way.
    EXPECT_EQ(stream.Seek(5, DataStream::From::Current), 70000);
    stream.SetPosition(-1);
    EXPECT_EQ(stream.Position(), 0);
}

TEST(PackStore, ReadsPartsOfAFileWithoutItsNeighbours) {
    const TempFolder folder;
    constexpr std::int64_t size = 70000;
    // The five characters of the folder and 123 more make 128, the first length that does not fit
    // into seven bits.
    const std::string path = "cars/" + std::string(123, 'x');  // the shortest whose length takes two bytes
    const ByteBuffer bytes = Content("x", 1, size);
    {
        PackStore store(folder.Path);
        store.Write("cars/before", Content("before", 1));
        store.Write(path, bytes);
        store.Write("cars/after", Content("after", 1, 2 * size));
        store.Flush();
    }
    // The store is a temporary that is gone after this line, so the stream must keep the pack open
    // by itself.
    DataStream stream = *PackStore(folder.Path).Open(path);
    struct Part {
        std::int64_t Start, Length;
    };
    // The second part begins in the bytes that were read ahead for the first one, and ends after them.
    for (const auto& [start, length] : {Part{0, 1}, Part{65000, 1000}, Part{69990, 100}, Part{1000, size}}) {
        // A part may reach past the end of the file: 100 bytes from 69990 would end at 70090, so
        // only 10 are returned. The neighbour that follows in the pack must not show up in them.
        const std::int64_t end = std::min(start + length, size);
        ByteBuffer got(static_cast<std::size_t>(length));
        stream.SetPosition(start);
        got.resize(stream.Read(got));
        EXPECT_EQ(got, ByteBuffer(bytes.begin() + start, bytes.begin() + end)) << start;
        EXPECT_EQ(stream.Position(), end);
    }
    // Adding these values to the position would overflow, so the stream has to limit them without
    // computing the sum.
    EXPECT_EQ(stream.Seek(INT64_MIN, DataStream::From::Current), 0);
    EXPECT_EQ(stream.Seek(INT64_MAX, DataStream::From::End), size);
}

TEST(PackStore, SavesItsIndexesOnlyFromTimeToTime) {
    const TempFolder folder;
    PackStore store(folder.Path);
    // Makes the index outdated, calls FlushEvery, and tells whether the file has changed. The
    // content is the same each time, but it gets a new place in the pack, so a newly saved index
    // differs from the last one.
    const auto savesIndex = [&](std::int64_t milliseconds) {
        store.Write("cars/a", Content("a", 1));
        const ByteBuffer before = Files::ReadAll(folder / "cars.idx");
        store.FlushEvery(milliseconds);
        return Files::ReadAll(folder / "cars.idx") != before;
    };
    constexpr std::int64_t hour = 3'600'000;
    EXPECT_TRUE(savesIndex(hour));  // for the first time
    EXPECT_FALSE(savesIndex(hour));
    EXPECT_TRUE(savesIndex(0));
}

TEST(PackStore, IgnoresInvalidEntriesOfAnIndex) {
    const TempFolder folder;
    Files::Replace(folder / "cars.pak", std::string(120, 'a'));
    // The pack has 120 bytes, so only cars/good fits exactly. cars/cut would end at 150, two
    // entries have a negative start or length, the end of cars/far overflows, and the last one
    // leaves the folder.
    PackIndexWriter index(6, 0);
    for (const PackIndexEntry& entry : std::initializer_list<PackIndexEntry>{{"cars/good", 0, 120},
                                                                             {"cars/cut", 100, 50},
                                                                             {"cars/before", -1, 5},
                                                                             {"cars/negative", 5, -1},
                                                                             {"cars/far", INT64_MAX, 5},
                                                                             {"../outside", 0, 5}})
        index.Add(entry);
    Files::Replace(folder / "cars.idx", index.Bytes());
    Files::Replace(folder / "ui.idx", "KQPK1");
    ByteBuffer otherFormat = index.Bytes();
    // Byte 4 is the digit behind KQPK, so this index claims another format. The store must not
    // read it, although its entries are well-formed otherwise.
    otherFormat[4] = '2';
    Files::Replace(folder / "xref.pak", std::string(120, 'a'));
    Files::Replace(folder / "xref.idx", otherFormat);
    Files::Replace(folder / "glass.pak", "bytes without an index");
    // A start that does not write off the lost files must not hide them from the next one.
    PackIndexWriter cutShort(2, 0);
    cutShort.Add({"tree/good", 0, 5});
    Files::Replace(folder / "tree.pak", "12345");
    Files::Replace(folder / "tree.idx", cutShort.Bytes());
    PackStore(folder.Path).Flush();
    EXPECT_EQ(Files::ReadAll(folder / "tree.idx"), cutShort.Bytes());
    {
        PackStore store(folder.Path);
        EXPECT_EQ(store.Names("cars"), std::vector<std::string>{"cars/good"});
        EXPECT_FALSE(store.AnyGroup("ui"));
        EXPECT_FALSE(store.AnyGroup("xref"));
        EXPECT_TRUE(store.HasLostFiles());
        // The pack has bytes that no index explains, so the store refuses to add to it until the
        // lost files are written off.
        EXPECT_THROW(store.Write("glass/new", Content("glass", 1)), IoException);
        store.WriteOffLostFiles();
        EXPECT_TRUE(store.Write("glass/new", Content("glass", 1)));
        EXPECT_EQ(Read(store, "glass/new"), Content("glass", 1));
        EXPECT_TRUE(store.Flush().empty());
        // The pack is cut to 5 bytes while its index still lists cars/good with 120. The Flush of
        // the store opened next must not save an index without the file, or the last store would
        // not notice the loss.
        Files::Replace(folder / "cars.pak", "short");
        PackStore(folder.Path).Flush();
    }
    PackStore store(folder.Path);
    EXPECT_TRUE(store.HasLostFiles());
    store.WriteOffLostFiles();
    store.Flush();
    EXPECT_FALSE(PackStore(folder.Path).HasLostFiles());
}

TEST(PackStore, WritesOffLostFilesOnceTheDiskHasSpace) {
    const TempFolder folder;
    const std::vector<std::string> groups = {"cars", "ui"};
    for (const std::string& group : groups) {
        Files::Replace(folder / (group + ".pak"), "bytes without an index");
        Files::Replace(folder / (group + ".pakhash"), "the server's");
    }
    PackStore store(folder.Path);
    DiskFaults::SetFreeSpace(0);
    // Writing off needs space for new indexes. On a full disk it fails, and it must be possible to
    // call it again later with the same store.
    EXPECT_THROW(store.WriteOffLostFiles(), IoException);
    DiskFaults::SetFreeSpace(-1);
    store.WriteOffLostFiles();
    EXPECT_FALSE(PackStore(folder.Path).HasLostFiles());
    // Such a hash says that the pack is the same as the server's. That is no longer true once its
    // files are written off.
    for (const std::string& group : groups) EXPECT_FALSE(Files::Exists(store.HashPath(group)));
}

// An incomplete store would let the app download files again that the device has.
TEST(PackStore, OpensOnlyIfTheDiskCanReadAllPacks) {
    const TempFolder folder;
    for (const char* path : {"cars/a", "ui/b"}) {
        PackStore store(folder.Path);
        store.Write(path, Content(path, 1));
        store.Flush();
    }
    DiskFaults::FailReads(4);  // more errors than one read tolerates
    EXPECT_THROW(PackStore(folder.Path), IoException);
    // Three errors are just within the limit: the fourth try of the same read succeeds, and the
    // store opens with all its files.
    DiskFaults::FailReads(3);
    const PackStore store(folder.Path);
    EXPECT_FALSE(store.HasLostFiles());
    for (const char* path : {"cars/a", "ui/b"}) EXPECT_EQ(Read(store, path), Content(path, 1));
    // A pack without files need not be readable.
    Files::Replace(folder / "glass.idx", PackIndexWriter(0, 0).Bytes());
    Files::Replace(folder / "glass.pak", "bytes that belong to no file");
    std::filesystem::permissions(folder / "glass.pak", std::filesystem::perms::none);
    EXPECT_FALSE(PackStore(folder.Path).HasLostFiles());
}

TEST(PackStore, OpensOnAReadOnlyDiskEvenAfterAnInterruptedCompaction) {
    const TempFolder folder;
    {
        PackStore store(folder.Path);
        store.Write("cars/a", Content("a", 1));
        store.Flush();
    }
    // The app was killed between the last two steps of a compaction.
    Files::Rename(folder / "cars.idx", folder / "cars.idx.new");
    // The right index is now cars.idx.new, and the one with the usual name is empty. A store that
    // chose by name alone would open without cars/a.
    Files::Replace(folder / "cars.idx", PackIndexWriter(0, 0).Bytes());
    DiskFaults::SetReadOnly(true);
    // The store cannot finish the renaming on this disk, so it has to remember which index is
    // right. It refuses to write until the disk allows changes.
    PackStore store(folder.Path);
    EXPECT_EQ(Read(store, "cars/a"), Content("a", 1));
    EXPECT_THROW(store.Write("cars/b", Content("b", 1)), IoException);
    DiskFaults::SetReadOnly(false);
    store.Write("cars/b", Content("b", 1));
    // This Flush must also settle which index is valid, because the second store below has to find
    // the old and the new file.
    EXPECT_TRUE(store.Flush().empty());
    const PackStore again(folder.Path);
    for (const char* name : {"a", "b"}) EXPECT_EQ(Read(again, std::string("cars/") + name), Content(name, 1));
}

// If the store forgot the pack, the next file would be written into it, and the old index would return wrong
// bytes after a restart.
TEST(PackStore, KeepsAPackThatTheDiskDoesNotDelete) {
    const TempFolder folder;
    PackStore store(folder.Path);
    store.Write("cars/a", Content("a", 1));
    store.Flush();
    DiskFaults::SetReadOnly(true);
    EXPECT_THROW(store.DeletePack("cars"), IoException);
    DiskFaults::SetReadOnly(false);
    // This must go behind cars/a, which the failed deletion has left in the pack. The index on the
    // disk is still the one from before, and its offset for cars/a has to stay right.
    store.Write("cars/b", Content("b", 1));
    EXPECT_EQ(Read(store, "cars/a"), Content("a", 1));
    EXPECT_EQ(Read(PackStore(folder.Path), "cars/a"), Content("a", 1));
}

TEST(PackStore, ReportsAPackThatIsTooShort) {
    const TempFolder folder;
    PackStore store(folder.Path);
    store.Write("cars/a", Content("a", 1));
    // Shortens the pack behind the store's back, so the store's own list still says that the file
    // has 5000 bytes.
    FileHandle(folder / "cars.pak", FileHandle::Mode::Append).Truncate(100);
    ByteBuffer bytes;
    try {
        store.Read("cars/a", bytes);
        FAIL();
    } catch (const IoException& error) {
        EXPECT_STREQ(error.what(), "cars/a: pack cars ends at 5000 before 5000");
    }
    EXPECT_TRUE(store.HasLostFiles());
    bytes.resize(5000);
    // A stream does not throw here, but returns the 100 bytes that the pack still has. The caller
    // has to compare the count.
    EXPECT_EQ(store.Open("cars/a")->Read(bytes), 100u);
}

TEST(PackStore, ReportsPacksThatAFullDiskCouldNotSave) {
    const TempFolder folder;
    PackStore store(folder.Path);
    store.Write("cars/a", Content("a", 1));
    // The part of a file that did not fit must not take the space that the index needs.
    DiskFaults::SetFreeSpace(1000);
    // The file needs 5000 bytes and only 1000 are free. The store must give the partly written
    // bytes back, so that the index of cars/a still fits.
    EXPECT_THROW(store.Write("cars/c", Content("c", 1)), IoException);
    EXPECT_TRUE(store.Flush().empty()) << "The stored files are lost at the next start.";
    DiskFaults::SetFreeSpace(5000);
    // This file takes all 5000 bytes. Nothing is left for the index, so Flush has to name the
    // group as not saved.
    store.Write("cars/b", Content("b", 1));
    EXPECT_THROW(store.Write("cars/c", Content("c", 1)), IoException);
    EXPECT_EQ(store.Flush(), PackStore::Groups{"cars"});
    // A loose file is not deleted before its pack is safe on the disk.
    DiskFaults::SetFreeSpace(-1);
    Files::CreateFolders(folder / "root/cars");
    Files::Replace(folder / "root/cars/d", Content("d", 1));
    DiskFaults::SetFreeSpace(5000, false);
    // Copying cars/d uses up the space, so the index that would list it cannot be saved. Until it
    // is, the loose file is the only copy that survives a restart.
    store.MigrateLoose(folder / "root");
    EXPECT_TRUE(Files::Exists(folder / "root/cars/d"));
    DiskFaults::SetFreeSpace(-1);
    EXPECT_TRUE(store.Flush().empty());
    store.MigrateLoose(folder / "root");
    EXPECT_FALSE(Files::Exists(folder / "root/cars/d"));
    const PackStore again(folder.Path);
    // The list leaves out cars/c, because both attempts to write it threw.
    for (const std::string& name : std::vector<std::string>{"a", "b", "d"})
        EXPECT_EQ(Read(again, "cars/" + name), Content(name, 1));
}

TEST(PackStore, MovesLooseFilesIntoPacks) {
    const TempFolder folder;
    PackStore store(folder / "paks");
    const auto loose = [&](const std::string& path, const ByteBuffer& bytes) {
        Files::CreateFolders(Files::Parent(folder / path));
        Files::Replace(folder / path, bytes);
    };
    for (int i = 0; i < 600; ++i) loose("cars/" + std::to_string(i), Content(std::to_string(i), 1, 10));
    // The unfinished download and the picture in field/tex belong to no pack, so they must stay
    // where they are and do not count in the total.
    loose("field/kr/1.kqf.part", Content("part", 1));
    loose("field/tex/1.png", Content("png", 1));
    loose("ui/patched", Content("ui", 1, 50));
    loose("ui/grown", Content("ui", 1, 60));
    store.Write("ui/patched", Content("ui", 2, 40));
    store.Write("ui/grown", Content("ui", 2, 40));
    DiskFaults::FailLookUps(60'000);  // no file may get lost because of this
    EXPECT_EQ(store.MigrateLoose(folder.Path), 0);
    DiskFaults::FailLookUps(0);
    // A damaged file must not keep the others out of the packs.
    loose("field/kr/0.zvt", Content("damaged", 1));
    std::filesystem::permissions(folder / "field/kr/0.zvt", std::filesystem::perms::none);
    std::vector<int> reported;
    std::size_t left = 0;  // loose cars when 576 files are done: the first 500 are safe in their pack
    // The total of 603 is 600 cars, the two files in ui, and the unreadable one. Written are 601,
    // because ui/patched keeps the store's version and the unreadable file stays loose.
    const int written = store.MigrateLoose(
        folder.Path,
        [&](int done, int total) {
            EXPECT_EQ(total, 603);
            reported.push_back(done);
            if (done == 576) left = Files::NamesIn(folder / "cars").size();
        },
        [&](std::string_view path, const std::string& hash) {
            // Tells the store which packed files are already right. For ui/patched the packed
            // version stays and the loose one goes. For ui/grown the answer is no, so the loose
            // version replaces the packed one.
            return path == "ui/patched" && hash == ShortHash(Content("ui", 2, 40));
        });
    EXPECT_EQ(written, 601);
    // Progress comes after every 64 files and once more at the end.
    EXPECT_EQ(reported, (std::vector{64, 128, 192, 256, 320, 384, 448, 512, 576, 603}));
    EXPECT_EQ(left, 100u);
    EXPECT_EQ(Read(store, "cars/77"), Content("77", 1, 10));
    EXPECT_EQ(Read(store, "ui/patched"), Content("ui", 2, 40));
    EXPECT_EQ(Read(store, "ui/grown"), Content("ui", 1, 60));
    loose("ui/patched", Content("ui", 1, 50));
    DiskFaults::FailReads(4);  // the store's version cannot be read for now, so it may be the right one
    store.MigrateLoose(folder.Path, {}, [](auto, auto&) { return true; });
    EXPECT_EQ(Read(store, "ui/patched"), Content("ui", 2, 40));
    EXPECT_EQ(Files::FilesBelow(folder / "field"),
              (std::vector<std::string>{"kr/0.zvt", "kr/1.kqf.part", "tex/1.png"}));
    EXPECT_TRUE(Files::FilesBelow(folder / "cars").empty());
    Files::DeleteTree(folder / "cars");
    store.EnsureDirs(folder.Path);
    EXPECT_TRUE(Files::FolderExists(folder / "cars"));
}

TEST(PackStore, MovesLooseFilesEvenIfTheDiskIsNearlyFull) {
    const TempFolder folder;
    PackStore store(folder / "paks");
    Files::CreateFolders(folder / "cars");
    // These are 1.5 MB, but at most 100,000 bytes are free below. So they can only move in groups,
    // each of which gives its loose space back before the next one is copied.
    for (int i = 0; i < 300; ++i)
        Files::Replace(folder / ("cars/" + std::to_string(i)), Content(std::to_string(i), 1));
    // The first file never fits on the disk. The last one is already in its pack, so it needs no space.
    for (const char* name : {"field/kr/large", "tree/stored"}) {
        Files::CreateFolders(Files::Parent(folder / name));
        Files::Replace(folder / name, Content(name, 1, 200'000));
    }
    store.Write("tree/stored", Content("tree/stored", 1, 200'000));
    // With 12,000 bytes nothing is moved, but tree/stored disappears even then. It is not counted,
    // since it is only deleted and not written. The large file must not keep the small ones from
    // moving in the second round.
    for (const auto& [freeSpace, moved] : {std::pair(12'000, 0), std::pair(100'000, 300)}) {
        DiskFaults::SetFreeSpace(freeSpace);
        EXPECT_EQ(store.MigrateLoose(folder.Path), moved);
        EXPECT_GT(Files::FreeSpace(folder.Path), freeSpace - 12'000);  // only the indexes need more space now
        EXPECT_EQ(Files::NamesIn(folder / "cars").size(), 300u - static_cast<std::size_t>(moved));
        EXPECT_FALSE(Files::Exists(folder / "tree/stored"));
    }
    DiskFaults::SetFreeSpace(-1);
}

// Otherwise, the file would use space in the pack, and the loose one could still not be deleted.
TEST(PackStore, MovesALooseFileOnlyIfTheNewIndexFitsOnTheDisk) {
    const TempFolder folder;
    PackStore store(folder / "paks");
    // The names have 208 characters each, so they alone need 20,800 bytes in the index. With the
    // 5000 bytes of cars/a that makes 25,800, and the rest of the index moves the limit to between
    // 27,000 and 28,000.
    for (int i = 100; i < 200; ++i) store.Write("cars/" + std::string(200, 'x') + std::to_string(i), {});
    store.Flush();
    Files::CreateFolders(folder / "cars");
    Files::Replace(folder / "cars/a", Content("a", 1));
    for (const bool fits : {false, true}) {
        DiskFaults::SetFreeSpace(fits ? 28'000 : 27'000);
        EXPECT_EQ(store.MigrateLoose(folder.Path), fits);
        EXPECT_EQ(Files::Exists(folder / "cars/a"), !fits);
    }
    DiskFaults::SetFreeSpace(-1);
}

// Makes all bytes of a file take disk space, also those that were never written.
void FillHoles(const std::string& path) {
    const int file = open(path.c_str(), O_WRONLY);
    // Truncate alone leaves holes, which take no space. Tests that measure how much a compaction
    // or a hole gives back need real blocks here.
    EXPECT_EQ(posix_fallocate(file, 0, Files::Size(path)), 0) << path;
    close(file);
}

// Creates a pack with these small files, and with two old ones of 40 MB each.
void MakePackWithOldFiles(const std::string& folder, const std::vector<std::string>& names) {
    constexpr std::int64_t oldSize = 40 << 20;
    const std::string path = Files::Join(folder, "cars.pak");
    FileHandle pack(path, FileHandle::Mode::Write);
    PackIndexWriter index(names.size() + 2, 0);
    index.Add({"cars/old1", 0, oldSize});
    // The small files lie between the two old ones: the first at 41,943,040, the second 5000 bytes
    // later, and old2 behind the last. So a compaction has to move them, and cannot just cut off
    // the end.
    std::int64_t offset = oldSize;
    for (const std::string& name : names) {
        pack.WriteAt(offset, Content(name, 1));
        index.Add({name, offset, 5000});
        offset += 5000;
    }
    index.Add({"cars/old2", offset, oldSize});
    pack.Truncate(offset + oldSize);
    FillHoles(path);
    Files::Replace(Files::Join(folder, "cars.idx"), index.Bytes());
}

// Makes the pack consist of dead bytes, almost completely.
void DeleteOldFiles(PackStore& store) {
    for (const char* name : {"cars/old1", "cars/old2"}) EXPECT_TRUE(store.Delete(name));
}

TEST(PackStore, CompactsWhileOtherThreadsReadAndWrite) {
    const std::vector<std::string> names = {"cars/a", "cars/b", "cars/c"};
    const TempFolder folder;
    MakePackWithOldFiles(folder.Path, names);
    PackStore store(folder.Path);
    std::atomic<bool> done = false;
    // Leaves out cars/b, which is deleted while this thread runs. The other two must be readable
    // at every moment, also while the packs are exchanged.
    std::jthread reader([&] {
        while (!done)
            for (const std::string& name : {names[0], names[2]})
                EXPECT_EQ(Read(store, name), Content(name, 1));
    });
    std::jthread writer([&] {
        for (int i = 0; !done; ++i) store.Write("cars/w" + std::to_string(i % 3), Content("w", i, 100));
    });
    // Opened before the deletion and the compaction, so it refers to a place that the new pack no
    // longer has.
    DataStream oldStream = *store.Open("cars/b");
    Files::Replace(folder / "cars.pakhash", std::string_view("as the server has it"));
    store.Delete("cars/b");
    DeleteOldFiles(store);
    // The two old files are exactly 80 MB, and the deleted cars/b comes on top, so the result must
    // be larger. The saved hash has to go, because the pack is no longer the one from the server.
    EXPECT_GT(store.Compact(), 80 << 20);
    EXPECT_FALSE(Files::Exists(folder / "cars.pakhash"));
    // Both loops run until they see this, so it has to be set before the joins.
    done = true;
    reader.join();
    writer.join();
    EXPECT_LT(Files::Size(folder / "cars.pak"), 80 << 20);
    ByteBuffer bytes(5000);
    oldStream.Read(bytes);
    EXPECT_EQ(bytes, Content("cars/b", 1));  // still reads from the old pack
    EXPECT_EQ(store.Compact(), 0);
    store.Flush();
    const PackStore again(folder.Path);
    EXPECT_FALSE(again.Has("cars/b"));
    EXPECT_EQ(Read(again, "cars/c"), Content("cars/c", 1));
}

TEST(PackStore, CompactsOnlyPacksWithManyDeadBytes) {
    constexpr std::int64_t enough = 32 << 20;
    const TempFolder folder;
    struct Case {
        std::string Group;
        std::int64_t Dead, Used;
    };
    // Only cars qualifies. glass is one byte short of 32 MB of dead bytes. tree has enough of
    // them, but its pack has 128 MB and one byte, so they are just under a quarter of it.
    for (const auto& [group, dead, used] : {Case{"cars", enough, 5000}, Case{"glass", enough - 1, 5000},
                                            Case{"tree", enough, 3 * enough + 1}}) {
        FileHandle(folder / (group + ".pak"), FileHandle::Mode::Write).Truncate(dead + used);
        FillHoles(folder / (group + ".pak"));
        PackIndexWriter index(2, 0);
        index.Add({group + "/old", 0, dead});
        index.Add({group + "/a", dead, used});
        Files::Replace(folder / (group + ".idx"), index.Bytes());
    }
    PackStore store(folder.Path);
    for (const char* old : {"cars/old", "glass/old", "tree/old"}) store.Delete(old);
    std::vector<std::string> compacted;
    EXPECT_EQ(store.Compact([&](const std::string& group) { compacted.push_back(group); }), enough);
    EXPECT_EQ(compacted, std::vector<std::string>{"cars"});
}

TEST(PackStore, CompactsOnlyIfTheDiskHasSpaceForTheCopyAndNobodyStopsIt) {
    const TempFolder folder;
    MakePackWithOldFiles(folder.Path, {"cars/a", "cars/b"});
    PackStore store(folder.Path);
    DeleteOldFiles(store);
    const Testing::CaughtLog log;
    // The two files need exactly 10,000 bytes, which leaves nothing for the new index. With 200
    // bytes more, both fit.
    DiskFaults::SetFreeSpace(10'000);
    EXPECT_EQ(store.Compact(), 0);
    EXPECT_EQ(log.Count("pak: "), 0) << log;  // it has not even tried
    DiskFaults::SetFreeSpace(10'200);
    std::stop_source stop;
    // The callback asks for the stop as soon as the store names the pack. The store must then free
    // nothing and remove the unfinished copy, and a later call must still work.
    EXPECT_EQ(store.Compact([&](const auto&) { stop.request_stop(); }, stop.get_token()), 0);
    EXPECT_FALSE(Files::Exists(folder / "cars.pak.new"));
    EXPECT_EQ(store.Compact(), 80 << 20);
    DiskFaults::SetFreeSpace(-1);
}

// Without holes, the pack would grow with each patch, because there is never space for a copy. Once the dead
// bytes are holes, there is space, but the copy would free nothing.
TEST(PackStore, GivesTheSpaceOfDeadBytesBackIfNoCopyFitsOnTheDisk) {
    for (const bool supportsHoles : {true, false}) {
        const TempFolder folder;
        MakePackWithOldFiles(folder.Path, {"cars/a", "cars/b"});
        {
            PackStore store(folder.Path);
            DeleteOldFiles(store);
            EXPECT_TRUE(store.Flush().empty());
        }
        const Testing::CaughtLog log;
        DiskFaults::SetHoleSupport(supportsHoles);
        constexpr int patches = 5;
        for (int version = 1; version <= patches; ++version) {
            // Writing a and c takes 100,000 of these bytes in each round. The remaining 1000 hold
            // the index, but not a copy of the 105,000 bytes in use, so Compact always returns 0.
            DiskFaults::SetFreeSpace(101'000);
            PackStore store(folder.Path);
            DataStream old = *store.Open("cars/a");
            store.Write("cars/a", Content("cars/a", version));
            store.Write("cars/c", Content("cars/c", version, 95'000));
            EXPECT_EQ(store.Compact(), 0);
            EXPECT_TRUE(store.Flush().empty());
            ByteBuffer bytes(5000);
            old.Read(bytes);  // the old version stays as it was while somebody reads it
            // In round 1 the old version is the one that the pack was made with, also version 1.
            // In round 3 it is version 2.
            EXPECT_EQ(bytes, Content("cars/a", std::max(1, version - 1)));
        }
        DiskFaults::SetFreeSpace(-1);
        const PackStore store(folder.Path);
        DiskFaults::SetHoleSupport(true);
        EXPECT_EQ(log.Count("pak: "), 0) << log;
        EXPECT_EQ(Read(store, "cars/a"), Content("cars/a", patches));
        EXPECT_EQ(Read(store, "cars/b"), Content("cars/b", 1));
        EXPECT_EQ(Read(store, "cars/c"), Content("cars/c", patches, 95'000));
        const std::int64_t space = Files::SpaceOf(folder / "cars.pak");
        // With holes, the space stays close to what is in use. Without them nothing comes back:
        // the 80 MB of the old files remain, and the five versions of c add 475,000 bytes.
        if (supportsHoles)
            EXPECT_LT(space, 2 * 100'000);
        else
            EXPECT_GE(space, (80 << 20) + patches * 95'000);
    }
}

// Some disks rename a file, but report an error. The store then does not know which pack has the final name.
TEST(PackStore, ReturnsTheRightFilesAfterACompactionWithAFalseError) {
    const TempFolder folder;
    MakePackWithOldFiles(folder.Path, {"cars/a", "cars/b"});
    PackStore store(folder.Path);
    DeleteOldFiles(store);
    DiskFaults::ReportFalseErrorsFor(folder / "cars.pak");
    EXPECT_EQ(store.Compact(), 0);
    DiskFaults::ReportFalseErrorsFor("");
    // The store has to put this file where its own reads find it, whichever pack has the final
    // name now.
    store.Write("cars/c", Content("cars/c", 1));
    for (const char* name : {"cars/a", "cars/b", "cars/c"}) EXPECT_EQ(Read(store, name), Content(name, 1));
    EXPECT_EQ(store.Flush(), PackStore::Groups{"cars"});
    // cars/c is not expected after the restart, because Flush has just named its group as not
    // saved. The files from before the compaction must be there under either outcome.
    const PackStore again(folder.Path);
    for (const char* name : {"cars/a", "cars/b"}) EXPECT_EQ(Read(again, name), Content(name, 1));
}

TEST(PackStore, ForgetsOnlyTheFilesThatTheDiskMayHaveLost) {
    const TempFolder folder;
    PackStore store(folder.Path);
    for (const char* name : {"cars/a", "ui/a"}) store.Write(name, Content(name, 1));
    store.Flush();
    // Now cars/a is synced and cars/b is not. The failing sync therefore makes only cars/b
    // doubtful, and ui/b, which is not flushed either, belongs to a pack without an error.
    store.Write("cars/b", Content("cars/b", 1));
    DiskFaults::FailPackSyncs(1);
    EXPECT_EQ(store.Flush(), PackStore::Groups{"cars"});
    store.Write("ui/b", Content("ui/b", 1));
    store.ForgetUnsafeFiles();
    EXPECT_FALSE(store.Has("cars/b"));
    for (const char* name : {"cars/a", "ui/a", "ui/b"}) EXPECT_EQ(Read(store, name), Content(name, 1));
    // Forgetting the file must not block its group: the same path can be written again, and the
    // next Flush succeeds.
    store.Write("cars/b", Content("cars/b", 2));
    EXPECT_TRUE(store.Flush().empty());
    EXPECT_EQ(Read(PackStore(folder.Path), "cars/b"), Content("cars/b", 2));
}

TEST(PackStore, CanUseADamagedPackAgainAfterItsReplacement) {
    const TempFolder folder;
    Files::Replace(folder / "cars.pak", "bytes without an index");
    PackStore store(folder.Path);
    EXPECT_FALSE(store.CanWriteTo("cars"));
    Files::Replace(folder / "new", "12345");
    PackIndexWriter index(1, 0);
    index.Add({"cars/a", 0, 5});
    // The new pack and its index replace the damaged ones together, so there is nothing
    // unexplained left in the group, and the store takes new files for it again.
    store.InstallPack("cars", folder / "new", index.Bytes());
    EXPECT_FALSE(store.HasLostFiles());
    EXPECT_TRUE(store.CanWriteTo("cars"));
    EXPECT_EQ(store.SizeOf("cars/a"), 5);
}

TEST(PackStore, DoesNotCompactAPackThatTheDiskFailedToSync) {
    const TempFolder folder;
    MakePackWithOldFiles(folder.Path, {"cars/a", "cars/b"});
    PackStore store(folder.Path);
    DeleteOldFiles(store);
    store.Write("cars/c", Content("cars/c", 1));
    DiskFaults::FailPackSyncs(1);
    EXPECT_EQ(store.Flush(), PackStore::Groups{"cars"});
    // The disk has lost the new file.
    FileHandle(folder / "cars.pak", FileHandle::Mode::Append)
        .WriteAt(Files::Size(folder / "cars.pak") - 5000, ByteBuffer(5000));
    // A copy would read the zeros in place of cars/c and sync them without an error. The file
    // would then count as saved with wrong bytes, so the group has to stay reported.
    store.Compact();
    EXPECT_EQ(store.Flush(), PackStore::Groups{"cars"});
    EXPECT_FALSE(PackStore(folder.Path).Has("cars/c"));
}

TEST(PackStore, DoesNotCompactAPackThatWasCutShort) {
    const TempFolder folder;
    MakePackWithOldFiles(folder.Path, {"cars/a", "cars/b"});
    PackStore store(folder.Path);
    DeleteOldFiles(store);
    // The cut is 6000 bytes behind the first old file. cars/a, the first 5000 of them, is still
    // whole, and cars/b has only 1000 bytes left.
    FileHandle(folder / "cars.pak", FileHandle::Mode::Append).Truncate((40 << 20) + 6000);
    const Testing::CaughtLog log;
    EXPECT_EQ(store.Compact(), 0);
    EXPECT_EQ(log.Last(), "pak: compact cars: pack cars cut short at cars/b");
    EXPECT_TRUE(store.HasLostFiles());
    // The attempt has also removed its unfinished copy, so only the pack and its index remain.
    EXPECT_EQ(Files::NamesIn(folder.Path), (std::vector<std::string>{"cars.idx", "cars.pak"}));
    EXPECT_EQ(Read(store, "cars/a"), Content("cars/a", 1));
    // A new index would hide from later starts that a file is lost.
    EXPECT_EQ(PackStore(folder.Path).Compact(), 0);
    EXPECT_TRUE(PackStore(folder.Path).HasLostFiles());
}

// ---- The process is killed at each of its changes to the disk

constexpr DiskFaults::Kill kinds[] = {DiskFaults::Kill::LosesPower, DiskFaults::Kill::OnlyTheApp};

TEST(PackStoreKilled, CompactionLosesNothing) {
    const std::vector<std::string> names = {"cars/a", "cars/b", "cars/c", "cars/d"};
    for (const DiskFaults::Kill kind : kinds) {
        bool isKilled = true;
        // Each round starts from a fresh folder and kills the work one change later. The loop ends
        // with the first run that has fewer changes than that, so every step has been interrupted
        // once.
        for (long change = 1; isKilled; ++change) {
            const TempFolder folder;
            MakePackWithOldFiles(folder.Path, names);
            const auto compact = [&] {
                PackStore store(folder.Path);
                DeleteOldFiles(store);
                store.Compact();
                store.Write("cars/e", Content("cars/e", 1));
                store.Flush();
            };
            isKilled = RunAndKillAt(change, compact, kind);
            // The store must not choose the wrong index, even if the disk cannot say which files exist.
            DiskFaults::FailLookUps(60'000);
            // Opened while look-ups fail, so the store has to pick the index that belongs to the
            // pack without asking which files exist.
            PackStore store(folder.Path);
            DiskFaults::FailLookUps(0);
            EXPECT_FALSE(store.HasLostFiles()) << change;
            for (const std::string& name : names) EXPECT_EQ(Read(store, name), Content(name, 1)) << change;
            if (!isKilled) {
                // If the work ended after a few changes, the loop would pass without having
                // interrupted a compaction.
                EXPECT_GT(change, 10);
                EXPECT_EQ(Read(store, "cars/e"), Content("cars/e", 1));
                // Five files of 5000 bytes: the four old ones and cars/e. So the compaction was
                // complete, and no dead bytes are left.
                EXPECT_EQ(Files::Size(folder / "cars.pak"), 25000);
            }
        }
    }
}

// The last start has deleted two files, and was killed when it had saved the new index, but not synced the
// folder. So the old index, which lists the two files, may return after a loss of power.
TEST(PackStoreKilled, MakingHolesLosesNothing) {
    const std::vector<std::string> names = {"cars/a", "cars/b", "cars/c", "cars/d"};
    constexpr std::int64_t start = 40 << 20, size = 5000;  // of the first file
    for (const DiskFaults::Kill kind : kinds) {
        bool isKilled = true;
        for (long change = 1; isKilled; ++change) {
            const TempFolder folder;
            MakePackWithOldFiles(folder.Path, names);
            // The second argument is the number of dead bytes: the two old files and the 10,000
            // bytes of cars/b and cars/c. These two lie between the files that are kept, so holes
            // would destroy their content.
            PackIndexWriter index(2, 2 * start + 2 * size);
            index.Add({"cars/a", start, size});
            index.Add({"cars/d", start + 3 * size, size});
            Files::Replace(folder / "new", index.Bytes());
            const auto readFiles = [&folder] {
                ByteBuffer bytes(4 * size);
                FileHandle(folder / "cars.pak", FileHandle::Mode::Read).ReadAt(start, bytes);
                return bytes;
            };
            const ByteBuffer before = readFiles();
            isKilled = RunAndKillAt(
                change,
                [&] {
                    Files::Rename(folder / "new", folder / "cars.idx");
                    // Opening the store is enough to make the holes. It must first make sure that
                    // the new index is the one that survives, since the old one still refers to
                    // the bytes that disappear.
                    PackStore(folder.Path);
                },
                kind);
            const PackStore store(folder.Path);
            // cars/a and cars/d must be there in every case. The other two may be gone, but if the
            // index lists them, their bytes must still be right.
            for (const std::string& name : names)
                if (name == "cars/a" || name == "cars/d" || store.Has(name)) {
                    EXPECT_EQ(Read(store, name), Content(name, 1)) << change;
                }
            if (!isKilled) {
                EXPECT_GT(change, 4);
                // The bytes of cars/b and cars/c have changed, so the run without a kill has
                // really made holes.
                EXPECT_TRUE(readFiles() != before);
            }
        }
    }
}

// The app was killed during a compaction, and the next start cannot change the disk at first.
TEST(PackStoreKilled, KeepsFlushedFilesAfterAnInterruptedCompaction) {
    const auto run = [](long change, DiskFaults::Kill kind, bool isPackRenamed, bool compacts) {
        const TempFolder folder;
        MakePackWithOldFiles(folder.Path, {"cars/a"});
        // Two moments of a compaction. Either the new pack already has its final name and its
        // index does not, or the copy is unfinished and the old pack and index are still valid.
        if (isPackRenamed)
            Files::Rename(folder / "cars.idx", folder / "cars.idx.new");
        else
            Files::Replace(folder / "cars.pak.new", "a part of the copy");
        const char* const otherIndex = isPackRenamed ? "cars.idx" : "cars.idx.new";
        // The index that must not be used is empty, so a store that picks it would lose cars/a.
        Files::Replace(folder / otherIndex, PackIndexWriter(0, 0).Bytes());
        const auto work = [&] {
            // The store opens while it cannot tidy up, and has to do so later, before what it
            // writes can count as saved.
            DiskFaults::SetReadOnly(true);
            PackStore store(folder.Path);
            DiskFaults::SetReadOnly(false);
            store.Write("cars/b", Content("cars/b", 1));
            if (compacts) {
                DeleteOldFiles(store);
                store.Compact();
            }
            // The marker is written only after a Flush without failures. If it has its byte,
            // cars/b must survive. Without it, cars/b may be missing, but not wrong.
            if (store.Flush().empty())
                FileHandle(folder / "flushed", FileHandle::Mode::Write).Write(Content("", 0, 1));
        };
        const bool isKilled = RunAndKillAt(change, work, kind);
        const PackStore store(folder.Path);
        EXPECT_FALSE(store.HasLostFiles());
        EXPECT_EQ(Read(store, "cars/a"), Content("cars/a", 1));
        if (Files::Size(folder / "flushed") > 0 || store.Has("cars/b")) {
            EXPECT_EQ(Read(store, "cars/b"), Content("cars/b", 1));
        }
        return isKilled;
    };
    for (const DiskFaults::Kill kind : kinds)
        for (const bool isPackRenamed : {false, true})
            for (const bool compacts : {false, true}) {
                long change = 1;
                while (run(change, kind, isPackRenamed, compacts)) ++change;
                EXPECT_GT(change, 5);
            }
}

TEST(PackStoreKilled, InstallsAPackWithItsOwnIndex) {
    const std::vector<std::string> names = {"cars/a", "cars/b"};
    for (const DiskFaults::Kill kind : kinds) {
        bool isKilled = true;
        for (long change = 1; isKilled; ++change) {
            const TempFolder folder;
            PackIndexWriter index(2, 0);
            {
                PackStore store(folder.Path);
                for (const std::string& name : names) store.Write(name, Content(name, 1));
                store.Flush();
                // The new pack has the files in another order.
                FileHandle pack(folder / "new", FileHandle::Mode::Write);
                pack.Write(Content(names[1], 2));
                pack.Write(Content(names[0], 2));
                pack.Sync();
                // The two files have swapped places. With the new pack and the old index, cars/a
                // would return the bytes of cars/b, and the comparison below would notice.
                index.Add({names[1], 0, 5000});
                index.Add({names[0], 5000, 5000});
            }
            const auto install = [&] {
                PackStore store(folder.Path);
                store.InstallPack("cars", folder / "new", index.Bytes());
                EXPECT_EQ(Read(store, names[0]), Content(names[0], 2));
            };
            isKilled = RunAndKillAt(change, install, kind);
            const PackStore store(folder.Path);
            for (const std::string& name : names) {
                ByteBuffer bytes;
                // After a kill, the old or the new version is right, and a file may even be
                // missing. In the run that was not killed, it has to be there.
                if (store.Read(name, bytes))
                    EXPECT_TRUE(bytes == Content(name, 1) || bytes == Content(name, 2)) << change;
                else
                    EXPECT_TRUE(isKilled);
            }
        }
    }
}

TEST(PackStoreKilled, MovingLooseFilesLosesNone) {
    bool isKilled = true;
    for (long change = 1; isKilled; ++change) {
        const TempFolder folder;
        for (const std::string& name : std::vector<std::string>{"cars/a", "cars/b", "ui/c"}) {
            Files::CreateFolders(Files::Parent(folder / name));
            Files::Replace(folder / name, Content(name, 2));
        }
        isKilled = RunAndKillAt(change, [&] {
            PackStore store(folder / "paks");
            // The pack starts with an older and shorter version, so the loose file has to win,
            // also if the kill comes between writing it and deleting the loose one.
            store.Write("cars/a", Content("cars/a", 1, 3000));  // an old version
            store.MigrateLoose(folder.Path);
        });
        PackStore store(folder / "paks");
        EXPECT_FALSE(store.HasLostFiles()) << change;
        // Does what the next start would do. Files that are still loose are moved now, and those
        // that were already moved must be found in their pack.
        store.MigrateLoose(folder.Path);
        for (const std::string& name : std::vector<std::string>{"cars/a", "cars/b", "ui/c"})
            EXPECT_EQ(Read(store, name), Content(name, 2)) << change;
    }
}

TEST(PackStoreKilled, KeepsFlushedFiles) {
    const std::vector<std::string> names = {"cars/a", "cars/b", "ui/c"};
    bool isKilled = true;
    for (long change = 1; isKilled; ++change) {
        const TempFolder folder;
        isKilled = RunAndKillAt(change, [&] {
            PackStore store(folder.Path);
            for (int version = 1; version <= 3; ++version) {
                for (const std::string& name : names) store.Write(name, Content(name, version));
                store.Flush();
                // Adds one byte after each Flush, so the size of this file is the number of
                // versions that are certain to be saved.
                FileHandle(folder / "flushed", FileHandle::Mode::Append).Write(Content("", 0, 1));
            }
        });
        const PackStore store(folder.Path);
        // Files that were written after the last flush use no disk space.
        EXPECT_EQ(std::max<std::int64_t>(0, Files::Size(folder / "cars.pak")) % 10'000, 0) << change;
        const int flushed = static_cast<int>(std::max<std::int64_t>(0, Files::Size(folder / "flushed")));
        EXPECT_FALSE(store.HasLostFiles()) << change;
        for (const std::string& name : names) {
            ByteBuffer bytes;
            if (!store.Read(name, bytes)) {
                EXPECT_EQ(flushed, 0) << change;
                continue;
            }
            // The kill can fall between a Flush and its marker, so the version after the counted
            // one is right too. With no marker, only version 1 can be there, or no file at all.
            EXPECT_TRUE(bytes == Content(name, flushed) || bytes == Content(name, flushed + 1)) << change;
        }
    }
}

}  // namespace
}  // namespace Velmora::World
