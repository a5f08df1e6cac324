#include "platform/core/Profiler.h"

#include <malloc.h>

#include <algorithm>
#include <utility>
#include <vector>

namespace Velmora::Platform {

namespace {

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
    const auto heap = mallinfo2();
    return static_cast<std::int64_t>(heap.uordblks + heap.hblkhd);
}

}  // namespace Velmora::Platform
