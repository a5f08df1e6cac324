/*
 * Keeps the latest duration of each recorded stage in one table, which Record fills and Last
 * searches, and asks the system's allocator how much heap is in use.
 */
#include "platform/core/Profiler.h"

#ifdef __APPLE__
#include <malloc/malloc.h>
#else
#include <malloc.h>
#endif

#include <algorithm>
#include <utility>
#include <vector>

namespace Velmora::Platform {

namespace {

// Holds views, not copies, so a name passed to Record must outlive the table, as the constants in
// Profiler do.
std::vector<std::pair<std::string_view, std::int64_t>> stages;

}  // namespace

Profiler::Stage Profiler::Last(std::string_view stage) {
    const auto found = std::ranges::find(stages, stage, [](const auto& entry) { return entry.first; });
    return found == stages.end() ? Stage{} : Stage{true, found->second};
}

void Profiler::Record(std::string_view stage, std::int64_t nanoseconds) {
    const auto found = std::ranges::find(stages, stage, [](const auto& entry) { return entry.first; });
    if (found == stages.end())
        stages.emplace_back(stage, nanoseconds);
    else
        found->second = nanoseconds;
}

std::int64_t Profiler::HeapBytes() {
#ifdef __APPLE__
    malloc_statistics_t heap;
    malloc_zone_statistics(nullptr, &heap);
    return static_cast<std::int64_t>(heap.size_in_use);
#else
    const auto heap = mallinfo2();
    // uordblks leaves out the large blocks that malloc maps separately; hblkhd adds them.
    return static_cast<std::int64_t>(heap.uordblks + heap.hblkhd);
#endif
}

}  // namespace Velmora::Platform
