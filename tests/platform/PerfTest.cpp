// Tests the measurement of where the time and the memory of a frame go.
#include "platform/core/Perf.h"

#include <gtest/gtest.h>

#include <utility>

#include "base/Bytes.h"
#include "base/Errors.h"
#include "base/Scan.h"
#include "platform/Frame.h"
#include "platform/core/Profiler.h"
#include "platform/core/Thing.h"

namespace Velmora::World {
namespace {

using namespace Platform;

TEST(Perf, AddsUpTimesInEachFrameAndReportsSamples) {
    MainThread::Claim();
    int id = -1;
    { const Perf::Sample sample(id, "SkyDome", Profiler::LateSuffix); }
    EXPECT_EQ(id, -1);
    std::vector<std::string> names;
    int added = 0;
    Perf::NamedId = [&](const std::string& name) { return names.push_back(name), 7; };
    Perf::NamedAdd = [&](int of, double ms, std::int64_t) { added += of == 7 && ms >= 0; };
    for (int i = 0; i < 2; ++i) const Perf::Sample sample(id, "SkyDome", Profiler::LateSuffix);
    EXPECT_EQ(names, (std::vector<std::string>{"SkyDome.Late"}));
    EXPECT_EQ(added, 2);
    // An exception from a hook reaches the caller, unless another exception is already being thrown.
    Perf::NamedAdd = [](int, double, std::int64_t) { throw InvalidOperationException("profiler"); };
    EXPECT_THROW(const Perf::Sample sample(id, "", ""), InvalidOperationException);
    const auto fail = [&] {
        const Perf::Sample sample(id, "", "");
        throw NotSupportedException("step");
    };
    EXPECT_THROW(fail(), NotSupportedException);
    Perf::NamedId = {};
    Perf::NamedAdd = {};

    Frame::Run(0.1);
    Perf::Add(Perf::Stream, 1.5);
    Perf::Add(Perf::Stream, 1);
    Frame::Run(0.1);
    Perf::Add(Perf::Npc, 9);
    EXPECT_EQ(Perf::LastText(), " phys=0 ticks=0 stream=2.5 fx=0 main=0 load=0 ui=0 npc=0");
    Profiler::Record(Profiler::Updates, 3'100'000);
    static bool isFirstCall = true;  // in this process
    if (std::exchange(isFirstCall, false)) {
        EXPECT_EQ(Perf::Engine(), "");
    }
    // On a busy machine, any stage of the frames above can have taken long enough to be listed.
    for (const auto stage :
         {Profiler::Frame, Profiler::Presenting, Profiler::Cameras, Profiler::LateUpdates, Profiler::Gui})
        Profiler::Record(stage, 0);
    EXPECT_EQ(Perf::Engine(), " Updates=3 Updates=3");
}

TEST(Perf, ReportsHowFastTheHeapGrows) {
    Perf::CountFrame();
    Perf::MemoryText(1);
    const std::int64_t before = Profiler::HeapBytes();
    const ByteBuffer large(8 << 20);
    const double kilobytes =
        static_cast<double>(Profiler::HeapBytes() - before) / 1024;  // 0 with a sanitizer
    for (int frame = 0; frame < 4; ++frame) Perf::CountFrame();
    const std::string text = Perf::MemoryText(2);
    const auto found = Scan(text, "alloc=*KB/s (*KB/f) gcs=0");
    ASSERT_TRUE(found) << text;
    EXPECT_NEAR(found->Float(0), kilobytes / 2, 50);
    EXPECT_NEAR(found->Float(1), kilobytes / 4, 50);
    EXPECT_EQ(Perf::MemoryText(2), "alloc=0KB/s (0.0KB/f) gcs=0");
}

}  // namespace
}  // namespace Velmora::World
