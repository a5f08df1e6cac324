// Hides the jump where a sound changes from one wave to another, for example to that of the next clip. It
// would be heard as a click.
#pragma once

#include <array>
#include <span>

namespace Velmora::Platform {

using StereoFrame = std::array<float, 2>;  // a sample for the left channel and one for the right channel

class JumpHider {
  public:
    // Takes the next samples of the sound, for the left and the right channel alternately. If `isOtherWave`
    // is true, they do not continue the wave before. Then the first ones are moved towards its end, less and
    // less.
    void Pass(std::span<float> samples, bool isOtherWave);
    StereoFrame Last() const { return {_end[_end.size() - 2], _end[_end.size() - 1]}; }

  private:
    void FindJump(std::span<const float> next);

    std::array<float, 32> _end{};  // the last samples
    StereoFrame _distance{};       // how far the next sample is moved
    StereoFrame _change{};         // how much less each further sample is moved
};

}  // namespace Velmora::Platform
