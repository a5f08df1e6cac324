// Tests of the small helpers in src/base/: text, numbers, threads, events and the log.
#include <gtest/gtest.h>
#include <pthread.h>

#include <array>
#include <cmath>
#include <latch>
#include <limits>
#include <map>
#include <mutex>
#include <set>

#include "base/ByteReader.h"
#include "base/Clock.h"
#include "base/Errors.h"
#include "base/Event.h"
#include "base/Files.h"
#include "base/Futures.h"
#include "base/Lifetime.h"
#include "base/Log.h"
#include "base/LogFile.h"
#include "base/MadeAhead.h"
#include "base/Numbers.h"
#include "base/Queue.h"
#include "base/Random.h"
#include "base/ReadOnce.h"
#include "base/Scan.h"
#include "base/Text.h"
#include "base/WorkerPool.h"
#include "standins/files/TempFolder.h"
#include "tests/support/CaughtLog.h"

namespace Velmora {

namespace {

TEST(Text, ConvertsBetweenUtf8AndUtf16AndReplacesInvalidSequences) {
    const std::u16string text = u"a\u00e9\u0e01\U0001F697";
    EXPECT_EQ(ToUtf16(ToUtf8(text)), text);
    EXPECT_EQ(ToUtf8(u"\U0001F697"), "\xF0\x9F\x9A\x97");
    // The first and the last characters that have one, two, three and four bytes in UTF-8, and those next to
    // the surrogates.
    const std::u16string limits = u"\u007F\u0080\u07FF\u0800\uD7FF\uE000\uFFFF\U00010000\U0010FFFF";
    const std::string bytes =
        "\x7F\xC2\x80\xDF\xBF\xE0\xA0\x80\xED\x9F\xBF\xEE\x80\x80\xEF\xBF\xBF\xF0\x90\x80\x80\xF4\x8F\xBF"
        "\xBF";
    EXPECT_EQ(ToUtf8(limits), bytes);
    EXPECT_EQ(ToUtf16(bytes), limits);
    struct Case {
        std::string_view Bytes;
        std::u16string_view Text;
    };
    // A sequence that begins correctly but breaks off becomes one replacement character, as with
    // E0 B8. If the second byte already rules the sequence out, each byte is replaced by itself:
    // overlong forms such as C0 80, surrogates such as ED A0 80 and values above 10FFFF such as F4
    // 90 80 80. The last literal is split because the b would otherwise belong to the hexadecimal
    // escape.
    for (const Case& c :
         {Case{"a\xFFz", u"a\uFFFDz"}, Case{"\xE0\xB8", u"\uFFFD"}, Case{"\xC0\x80", u"\uFFFD\uFFFD"},
          Case{"\xE0\x9F\x80", u"\uFFFD\uFFFD\uFFFD"}, Case{"\xF0\x8F\x80\x80", u"\uFFFD\uFFFD\uFFFD\uFFFD"},
          Case{"\xF4\x90\x80\x80", u"\uFFFD\uFFFD\uFFFD\uFFFD"},
          Case{"\xF5\x80\x80\x80", u"\uFFFD\uFFFD\uFFFD\uFFFD"}, Case{"\xED\xA0\x80", u"\uFFFD\uFFFD\uFFFD"},
          Case{"\xF0\x9F\x9A"
               "b",
               u"\uFFFDb"}})
        EXPECT_EQ(ToUtf16(c.Bytes), c.Text) << c.Bytes;
    // A surrogate without its partner is replaced, and the character after it survives. Two low
    // surrogates do not form a pair.
    EXPECT_EQ(ToUtf8(std::u16string{0xD800, u'x', 0xDC00}), "\xEF\xBF\xBDx\xEF\xBF\xBD");
    EXPECT_EQ(ToUtf8(std::u16string{0xDC00, 0xDC00}), "\xEF\xBF\xBD\xEF\xBF\xBD");
}

TEST(Text, SplitsAndComparesWithoutTheRulesOfALanguage) {
    using Parts = std::vector<std::string_view>;
    // Split keeps empty parts, even after the last separator, while Words treats a run of white
    // space as one separator and yields no empty words.
    EXPECT_EQ(Split("a,,b,", ','), (Parts{"a", "", "b", ""}));
    EXPECT_EQ(Words(" one\t\r\ntwo"), (Parts{"one", "two"}));
    EXPECT_EQ(Trim("\t one two\r\n"), "one two");
    EXPECT_EQ(Trim(" \n"), "");
    // Only the letters A to Z change. The characters just outside this range and the accented
    // letter stay as they are.
    EXPECT_EQ(ToLower("@AZ[az\u00c9"), "@az[az\u00c9");
    EXPECT_TRUE(EqualsIgnoreCase("aZ", "Az"));
    EXPECT_FALSE(EqualsIgnoreCase("az", "aza"));
    // They differ only in the bit that also separates capital from small letters, so a comparison
    // that ignores this bit would call them equal.
    EXPECT_FALSE(EqualsIgnoreCase("@", "`"));  // characters just before the letters
    // For this order "B" is the same key as "b", so the fourth entry is not inserted and the first
    // one keeps its spelling and its value.
    const std::map<std::string, int, LessIgnoringCase> names{{"b", 1}, {"A", 2}, {"\u00e9", 3}, {"B", 4}};
    EXPECT_EQ(names, (decltype(names){{"A", 2}, {"b", 1}, {"\u00e9", 3}}));
}

TEST(ByteReader, ReadsNumbersAndTextsButNothingPastTheEnd) {
    // Numbers are stored with the lowest byte first, so 2, 1 is 0x102. The text has its length in
    // two bytes before it, and 0, 0, 0x20, 0xC0 is the float -2.5. These reads use 1 + 2 + 4 + 4 +
    // 4 = 15 bytes.
    const ByteBuffer bytes{1, 2, 1, 0xFE, 0xFF, 0xFF, 0xFF, 2, 0, 'h', 'i', 0, 0, 0x20, 0xC0, 7};
    ByteReader reader(bytes);
    EXPECT_EQ(reader.U8(), 1);
    EXPECT_EQ(reader.U16(), 0x102);
    EXPECT_EQ(reader.I32(), -2);
    EXPECT_EQ(reader.ShortText(), "hi");
    EXPECT_EQ(reader.F32(), -2.5f);
    EXPECT_EQ(reader.Position(), 15u);
    try {
        reader.U64();
        ADD_FAILURE();
    } catch (const EndOfDataException& error) {
        EXPECT_STREQ(error.what(), "need 8 bytes at 15, have 1");
    }
    // The failed read has not moved the position, so the last byte can still be read.
    EXPECT_EQ(reader.Remaining(), 1u);
    EXPECT_EQ(reader.U8(), 7);
    // Added to the position, this count would wrap around to 15 and seem to lie within the data.
    // It has to be compared with what remains.
    EXPECT_THROW(reader.Skip(~std::uint64_t{0}), EndOfDataException);
}

TEST(Scan, FindsEachMatchAndItsCapturedParts) {
    const std::string_view rows =
        "<part id='1' mesh=''/>\n<part  id='22'\n mesh='door' /><PART id='3' mesh='x'/><part id='4' "
        "mesh='roof'";
    std::vector<std::string> found;
    // Scan moves position behind each match, which makes the loop advance and end. The first row
    // does not match because + needs at least one character, the third because capitals matter.
    // The second shows that one space in the pattern stands for any run of white space.
    for (std::size_t position = 0; const auto row = Scan(rows, position, "<part id='#' mesh='+'~");)
        found.push_back(std::to_string(row->Int(0)) + std::string((*row)[1]));
    EXPECT_EQ(found, (std::vector<std::string>{"22door", "4roof"}));
    EXPECT_EQ((*Scan("<a></a>", "<a>*</a>"))[0], "");
    EXPECT_FALSE(Scan("id=''", "id='#'"));
    // The attempt at the first bracket fails at the second one, where the search must begin again.
    EXPECT_TRUE(Scan("<<a>", "<a>"));
    EXPECT_EQ(Scan("x='-1.5'", "x='*'")->Float(0), -1.5f);
    EXPECT_THROW(Scan("x='1,5'", "x='*'")->Float(0), InvalidDataException);
    // The first digit belongs to the pattern. The ten that are captured are too large for an int.
    EXPECT_THROW(Scan("99999999999", "9#")->Int(0), InvalidDataException);
    // The search must end after the first attempt. If it tried every "<a ", this test would run for minutes.
    std::string damaged;
    // No quote follows anywhere, so what fails for the first start fails for the other 299,999
    // too. Trying them all would look at more than a hundred billion characters.
    for (int i = 0; i < 300'000; ++i) damaged += "<a ";
    EXPECT_EQ(Scan(damaged, "<a *'"), std::nullopt);
    // A comment without an end is kept, so an unfinished one does not swallow the rest of the
    // text.
    EXPECT_EQ(WithoutComments("a<!--b\n--><!---->c<!--d"), "ac<!--d");
    // Text is read as UTF-16 if it has the mark FF FE or if its second byte is zero. A single byte
    // left over at the end is ignored. The last case has its zero in third place, so it is UTF-8
    // and the zero remains part of the text.
    EXPECT_EQ(DecodeText(ByteBuffer{0xFF, 0xFE, 'h', 0, 'i', 0, 0}), "hi");
    EXPECT_EQ(DecodeText(ByteBuffer{'h', 0, 'i', 0}), "hi");
    EXPECT_EQ(DecodeText(ByteBuffer{0xEF, 0xBB, 0xBF, 'h', 'i'}), "hi");
    EXPECT_EQ(DecodeText(ByteBuffer{0xFF, 0xFE}), "");
    EXPECT_EQ(DecodeText(ByteBuffer{'h', 0}), "h");
    EXPECT_EQ(DecodeText(ByteBuffer{'h', 'i', 0}), std::string("hi\0", 3));
}

TEST(Numbers, RoundsHalvesAwayFromZeroAndNeverWritesMinusZero) {
    EXPECT_EQ(Fixed(2.5, 0), "3");
    // As a double, 1.005 is slightly below its decimal value and would round down to 1.00. The
    // expected result follows the digits that a person would write.
    EXPECT_EQ(Fixed(1.005, 2), "1.01");
    EXPECT_EQ(Fixed(-0.04, 1), "0.0");
    EXPECT_EQ(Fixed(999.999, 2), "1000.00");
    EXPECT_EQ(Fixed(1e-9, 3), "0.000");
    EXPECT_EQ(ShortFixed(-0.04, 1), "0");
    // Only zeros after the decimal point are dropped. Those of 100 must stay, even when there is
    // no point.
    EXPECT_EQ(ShortFixed(100, 2), "100");
    EXPECT_EQ(ShortFixed(100, 0), "100");
    EXPECT_EQ(ShortFixed(0.25, 1), "0.3");
    // A float must be rounded by its own shortest digits. Converted to double, 0.35f is 0.34999999
    // and would give 0.3.
    EXPECT_EQ(ShortFixed(0.35f, 1), "0.4");
    EXPECT_EQ(WithCommas(-1234567.5), "-1,234,568");
    EXPECT_EQ(WithCommas(999) + WithCommas(-999) + WithCommas(1000), "999-9991,000");
    EXPECT_EQ(Megabytes(1'572'864, 1), "1.5");
    constexpr double infinity = std::numeric_limits<double>::infinity();
    EXPECT_EQ(Fixed(std::nan(""), 1) + Fixed(-infinity, 1) + WithCommas(infinity), "NaN-InfinityInfinity");
}

TEST(Numbers, RejectsTextsThatAreNotExactlyOneNumber) {
    EXPECT_EQ(ToNumber<int>(" +12\n"), 12);
    EXPECT_EQ(ToNumber<float>("-.5e1"), -5);
    // A number too small for the type becomes zero, but one that is too large, such as 1e999, is
    // rejected.
    EXPECT_EQ(ToNumber<float>("1e-50"), 0);
    EXPECT_EQ(ToNumber<double>("0.1"), 0.1);
    for (const char* text : {"", " ", "+-1", "1x", "1 2", "nan", "inf", "0x10", "1,5", "1e999", "e"})
        EXPECT_EQ(ToNumber<double>(text), std::nullopt) << text;
    // 2147483648 is one more than the largest int.
    for (const char* text : {"", "+-1", "1.5", "2147483648", "0x10"})
        EXPECT_EQ(ToNumber<int>(text), std::nullopt) << text;
    EXPECT_EQ(ToNumber<unsigned>("-1"), std::nullopt);
    EXPECT_EQ(ToNumberOrInfinity(" -1e999"), -std::numeric_limits<double>::infinity());
}

TEST(WorkerPool, AllowsForEachInsideTasksAndPassesErrorsOn) {
    WorkerPool pool(2);
    std::atomic<int> sum = 0;
    // The outer calls can occupy both threads of the pool while they wait for the inner ones. This
    // ends only if a waiting thread takes part in the work itself. Each outer call adds 0 to 7,
    // which is 28.
    pool.ForEach(8, [&](int) { pool.ForEach(8, [&](int i) { sum += i; }); });
    EXPECT_EQ(sum, 8 * 28);
    EXPECT_THROW(pool.ForEach(3,
                              [](int i) {
                                  if (i == 1) throw IoException("no");
                              }),
                 IoException);
    // Returns only when the calls on other threads have ended, too.
    std::latch bothRun(2);
    std::atomic<int> ended = 0;
    pool.ForEach(2, [&](int) {
        bothRun.arrive_and_wait();
        if (IsBackgroundThread()) std::this_thread::sleep_for(std::chrono::milliseconds(50));
        ++ended;
    });
    EXPECT_EQ(ended, 2);
    EXPECT_EQ(pool.Run([] { return 7; }).get(), 7);
    EXPECT_THROW(pool.Run([] { throw IoException("no"); }).get(), IoException);
}

TEST(WorkerPool, StopWaitsForRunningTasksAndDropsTheOthers) {
    WorkerPool pool(1);
    // Tells the test that the first task is running. If Stop came earlier, it would drop this task
    // instead of waiting for it.
    std::promise<void> started;
    std::atomic<bool> hasEnded = false;
    auto running = pool.Run([&] {
        started.set_value();
        // Wait until Stop has begun: from then on, the pool drops new tasks immediately.
        while (pool.Run([] {}).wait_for(std::chrono::milliseconds(1)) != std::future_status::ready) continue;
        // Gives Stop the time to return too early, which hasEnded would reveal.
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        hasEnded = true;
    });
    auto waiting = pool.Run([] {});
    started.get_future().wait();
    pool.Stop();
    EXPECT_TRUE(hasEnded);
    // A dropped task destroys its promise, so whoever waits for the result gets an error instead
    // of waiting forever.
    EXPECT_THROW(waiting.get(), std::future_error);
    EXPECT_THROW(pool.Run([] {}).get(), std::future_error);

    WorkerPool other(1);
    // Stop waits for running tasks, so a task that calls it would wait for itself. It throws
    // instead.
    EXPECT_THROW(other.Run([&] { other.Stop(); }).get(), InvalidOperationException);
}

TEST(WorkerPool, RunOnThreadsWaitsForAllThreadsAndPassesAnErrorOn) {
    // Makes the three threads wait for each other, so none has ended before the last has started.
    std::latch allRun(3);
    std::atomic<int> ended = 0;
    std::mutex mutex;
    std::set<std::string> names;
    const auto work = [&] {
        EXPECT_TRUE(IsBackgroundThread());
        char name[16];
        pthread_getname_np(pthread_self(), name, sizeof name);
        {
            const std::scoped_lock lock(mutex);
            names.insert(name);
        }
        allRun.arrive_and_wait();
        // The second thread to finish throws while the third may still be running. That ended is 3
        // afterwards shows that the error was held back until then.
        if (++ended == 2) throw IoException("no");
    };
    EXPECT_THROW(RunOnThreads({{"LongerThanTheSystemAllows", 1, work}, {"B", 2, work}}), IoException);
    EXPECT_EQ(ended, 3);
    // Threads get a number only if there are several of a kind. The system allows 15 characters,
    // and the longer name is cut to that length.
    EXPECT_EQ(names, (std::set<std::string>{"B0", "B1", "LongerThanTheSy"}));
    EXPECT_FALSE(IsBackgroundThread());
}

TEST(MadeAhead, MakesEachObjectOnceEvenIfManyThreadsAskForIt) {
    WorkerPool pool(4);
    MadeAhead<int> numbers;
    std::atomic<int> made = 0;
    std::latch callers(4);
    std::atomic<int> failures = 0;
    // The pause lets the other callers arrive while the first attempt is still running. They then
    // receive its error.
    const auto fail = [&]() -> int {
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        throw IoException(std::to_string(++failures));
    };
    pool.ForEach(4, [&](int) {
        callers.arrive_and_wait();
        EXPECT_THROW(numbers.Prepare("a", fail), IoException);
    });
    EXPECT_LT(failures, 4);  // a thread that waited for a failed attempt does not repeat it
    const auto make = [&made] {
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        return ++made;
    };
    pool.ForEach(4, [&](int) { numbers.Prepare("a", make); });
    auto preparation = pool.Run([&] { numbers.Prepare("b", make); });
    // Four threads have asked for the object but only one has made it, so its value is 1.
    EXPECT_EQ(numbers.TakeOrMake("a", make), 1);
    // Whether the preparation has finished, is still running or has not yet begun, the object is
    // made just once.
    EXPECT_EQ(numbers.TakeOrMake("b", make), 2);
    preparation.get();
    numbers.Prepare("b", make);  // does nothing, because the object has been taken
    EXPECT_EQ(made, 2);
}

TEST(ReadOnce, ReadsAFileAgainOnlyIfTheDiskCouldNotReadIt) {
    const Testing::CaughtLog log;
    ReadOnce<int> files("tables: ");
    int reads = 0;
    // The number of the read is the text of the error, so the log shows which reads really took
    // place.
    const auto damaged = [&]() -> int { throw InvalidDataException(std::to_string(++reads)); };
    const auto unreadable = [&]() -> int { throw IoException(std::to_string(++reads)); };
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(files.Get("damaged", damaged, 7), 7);
        EXPECT_EQ(files.Get("unreadable", unreadable, 8), 8);  // the second call does not read
    }
    EXPECT_EQ(reads, 2);
    EXPECT_EQ(log.Lines(), (std::vector<std::string>{"tables: damaged: 1", "tables: unreadable: 2"}));
    std::this_thread::sleep_for(std::chrono::milliseconds(110));
    // A damaged file would be just as damaged the next time, so its fallback value stays for good.
    // A failure of the disk may pass, so that file is read again after a short pause.
    EXPECT_EQ(files.Get("damaged", [] { return 1; }), 7);
    EXPECT_EQ(files.Get("unreadable", [] { return 2; }), 2);
}

TEST(ReadOnce, ReadsAFileSoonAfterTheDiskAnswersAgain) {
    ReadOnce<int> files;
    const std::int64_t answersAt = Clock::Milliseconds() + 2000;
    const auto read = [answersAt] {
        return Clock::Milliseconds() < answersAt ? throw IoException("the disk is silent") : 1;
    };
    while (files.Get("file", read) != 1) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    // However long the disk was silent, the pause between two attempts must stay short enough to
    // notice soon that it answers again.
    EXPECT_LT(Clock::Milliseconds() - answersAt, 800);
}

TEST(Event, AllowsChangesByHandlersAndByDestructorsOfTheirCaptures) {
    Event<int> event;
    // Destroying the second handler removes all others.
    auto clearsEvent = std::shared_ptr<void>(nullptr, [&](void*) { event.Clear(); });
    int sum = 0;
    event.Add([&](int i) { sum += i; });
    // The handler now holds the last reference, so removing it runs the deleter, which calls Clear
    // while Remove is still at work. The event must be in a consistent state by then.
    const int number = event.Add([held = std::move(clearsEvent)](int) {});
    event(3);
    event.Remove(number);
    event(4);
    EXPECT_EQ(sum, 3);

    // A handler that an earlier one removes is not called any more, because its owner may no longer exist.
    int second = 0;
    // Refers to the variable second, because the number is known only after the next handler has
    // been added.
    event.Add([&](int) { event.Remove(second); });
    second = event.Add([&](int i) { sum += i; });
    event(5);
    EXPECT_EQ(sum, 3);
}

TEST(Event, CallAllGoesOnAfterAnError) {
    Event<int> event;
    std::string calls;
    event.Add([](int i) { throw IoException(std::to_string(i)); });
    event.Add([&](int i) { calls += std::to_string(i); });
    event.CallAll([&](const std::exception& error) { calls += error.what() + TypeNameOf(error); }, 7);
    EXPECT_EQ(calls, "7IoException7");
    // A plain call stops at the first error, so the second handler is not reached and calls stays
    // unchanged.
    EXPECT_THROW(event(7), IoException);
    EXPECT_EQ(calls, "7IoException7");
}

TEST(Lifetime, EndsWhenTheLastReferenceIsReleased) {
    struct Connection {
        Lifetime<Connection> Life;
    };
    auto connection = std::make_shared<Connection>();
    const std::weak_ptr<Connection> observer = connection;
    connection->Life.Start(connection);
    auto work = connection->Life.Hold();
    const auto ended = connection->Life.Ended();
    connection->Life.Release();
    connection.reset();
    // Only work still keeps the connection alive. When it goes too, the object is destroyed and
    // the future becomes ready.
    EXPECT_FALSE(observer.expired() || IsReady(ended));
    work.reset();
    ASSERT_TRUE(observer.expired() && IsReady(ended));
    EXPECT_NO_THROW(ended.get());
}

TEST(Queue, PassesEachValueOnOnceAndInOrder) {
    Queue<int> queue;
    constexpr int each = 1000;
    // RunOnThreads returns when the four threads have ended, so the size is exact and the values
    // are taken by one thread.
    RunOnThreads({{"Push", 4, [&] {
                       for (int i = 0; i < each; ++i) queue.Push(i);
                   }}});
    EXPECT_EQ(queue.Size(), 4u * each);
    std::array<int, each> count{};
    while (const auto value = queue.Pop()) {
        const auto i = static_cast<std::size_t>(*value);
        // A thread has pushed the number before this one earlier.
        EXPECT_TRUE(i == 0 || count[i - 1] > count[i]);
        ++count[i];
    }
    // A number has never been taken more often than the one before it. If the first and the last
    // both occur four times, so do those between them.
    EXPECT_EQ(count[0], 4);
    EXPECT_EQ(count[each - 1], 4);
}

TEST(Errors, HaveATextAndAName) {
    EXPECT_EQ(MessageOf(std::make_exception_ptr(TimeoutException("late"))), "late");
    EXPECT_EQ(MessageOf(std::make_exception_ptr(7)), "unknown error");
    EXPECT_EQ(TypeNameOf(TimeoutException("late")), "TimeoutException");
}

TEST(Random, StaysWithinItsLimits) {
    std::uint32_t bits = 0;
    Random::SetSource([&] { return bits; });
    EXPECT_EQ(Random::Below(10) + Random::Next() + static_cast<int>(Random::Unit()), 0);
    // The largest input must stay below the upper limits. Unit needs care here: as a float, the
    // quotient of this value and 2^32 would round to 1.
    bits = ~0u;
    EXPECT_EQ(Random::Below(10), 9);
    EXPECT_EQ(Random::Next(), 0x7FFFFFFE);
    EXPECT_LT(Random::Unit(), 1);
    EXPECT_GT(Random::Unit(), 0.9999f);
    Random::SetSource({});
    std::set<std::int32_t> numbers;
    for (int i = 0; i < 100; ++i) numbers.insert(Random::Next());
    EXPECT_GT(numbers.size(), 90u);
    ByteBuffer key(32);
    Random::Secure(key);
    EXPECT_NE(key, ByteBuffer(32));
}

TEST(WorkerPool, SleepUnlessStoppedEndsInTimeOrAtAStopRequest) {
    const auto start = std::chrono::steady_clock::now();
    // An empty token cannot request a stop, so the full time passes and the result is true.
    EXPECT_TRUE(SleepUnlessStopped({}, std::chrono::milliseconds(20)));
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(20));
    {
        // Leaving the block stops the thread and waits for it. If the request did not wake it,
        // this would take an hour.
        auto thread = StartThread(
            "Sleeper", [](const std::stop_token& stop) { SleepUnlessStopped(stop, std::chrono::hours(1)); });
    }
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10));
}

TEST(Log, PrintsToStandardErrorWhatASinkLogsOrFailsToWrite) {
    int lines = 0;
    testing::internal::CaptureStderr();
    // What a sink logs itself goes directly to standard error and not to the sink again, which
    // would never end. As the sink then throws, the line it was given is printed there as well.
    Log::SetSink([&](Log::Level, std::string_view line) {
        ++lines;
        Log::Info("inner " + std::string(line));
        throw IoException("full");
    });
    Log::Info("one");
    Log::Warning("two");
    Log::SetSink({});
    // The stack is added to errors only, not to the line before.
    Log::SetStackTracer([] { return std::string("  called by nobody\n"); });
    Log::Info("three");
    Log::Error("four");
    Log::SetStackTracer(nullptr);
    EXPECT_EQ(lines, 2);
    EXPECT_EQ(testing::internal::GetCapturedStderr(),
              "inner one\none\ninner two\nwarning: two\nthree\nerror: four\n  called by nobody\n");
}

TEST(Log, PrintableLinesCannotFakeOtherLinesOrControlTheTerminal) {
    // Each control character becomes one space, including U+009B, which starts a terminal command
    // like escape and bracket do. A lone byte 9B is invalid UTF-8 and is replaced accordingly.
    // Line separators and marks that reverse the direction of text also become spaces.
    EXPECT_EQ(Log::Printable("Nok says: hi\r\nerror: \x1b[2J\x7f \xc2\x9b"
                             "2J \x9b \u2028\u202e\u2066."),
              "Nok says: hi  error:  [2J   2J \uFFFD    .");
    EXPECT_EQ(Log::Printable("สวัสดี é 🚗"), "สวัสดี é 🚗");
    // Characters next to those that are replaced are kept.
    EXPECT_EQ(Log::Printable(ToUtf8(
                  u"a\u001F\u0020~\u007F\u009F\u00A0\u2027\u2028\u202E\u202F\u2065\u2066\u2069\u206A")),
              ToUtf8(u"a  ~  \u00A0\u2027  \u202F\u2065  \u206A"));
}

TEST(LogFile, KeepsTheBeginningAndTheLatestLines) {
    const Testing::TempFolder folder;
    const std::string path = folder / "log.txt";
    LogFile log(path, 103);
    for (int i = 100; i < 400; ++i) {
        log.Write(std::to_string(i) + " line\n");
        // The 300 lines have 2700 bytes in total, so the file would soon exceed this limit if no
        // lines were left out.
        ASSERT_LE(Files::Size(path), 4 * 103);
    }
    const std::string all = Files::ReadText(path);
    EXPECT_TRUE(all.starts_with("100 line\n101 line\n")) << all;
    // A line has 9 bytes. The beginning keeps whole lines within 103 bytes: the eleven up to 110
    // take 99, and another would make 108.
    EXPECT_NE(all.find("110 line\n[lines are left out here]\n3"), all.npos) << all;
    EXPECT_TRUE(all.ends_with("398 line\n399 line\n")) << all;
}

}  // namespace
}  // namespace Velmora
