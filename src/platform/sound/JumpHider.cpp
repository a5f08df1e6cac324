#include "platform/sound/JumpHider.h"

#include <algorithm>
#include <cmath>

namespace Velmora::Platform {

void JumpHider::Pass(std::span<float> samples, bool isOtherWave) {
    if (isOtherWave) FindJump(samples.first(std::min(samples.size(), _end.size())));
    for (std::size_t i = 0; i < samples.size() && _distance != StereoFrame{}; i += 2)
        for (std::size_t side = 0; side < 2; ++side) {
            samples[i + side] += _distance[side];
            _distance[side] -= std::clamp(_distance[side], -_change[side], _change[side]);
        }
    const auto last = samples.last(std::min(samples.size(), _end.size()));
    std::ranges::copy(last, std::shift_left(_end.begin(), _end.end(), std::ssize(last)));
}

// A bright sound consists of large steps, and one more is not heard. If its samples were moved for long, this
// would add a deep thump instead. Therefore, only the part of the jump that is larger than the steps around
// it is hidden, and the larger these are, the sooner the samples are in their places again.
void JumpHider::FindJump(std::span<const float> next) {
    constexpr float longest = 512;  // sample frames, about 10 ms
    for (std::size_t side = 0; side < 2; ++side) {
        float largestStep = 0;
        for (const std::span<const float> wave : {std::span<const float>(_end), next})
            for (std::size_t i = side + 2; i < wave.size(); i += 2)
                largestStep = std::max(largestStep, std::abs(wave[i] - wave[i - 2]));
        const float jump = Last()[side] - next[side];
        _distance[side] = jump - std::clamp(jump, -largestStep, largestStep);
        _change[side] = std::max(std::abs(_distance[side]) / longest, largestStep / 32);
    }
}

}  // namespace Velmora::Platform
