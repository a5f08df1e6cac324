// A volume that changes gradually, because a sudden change is heard as a click.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstddef>

namespace Velmora::VoiceCore {

class GradualVolume {
  public:
    // Begins a block of samples. The volume changes evenly in its first half, and is `volume` in its second
    // half. The first block of all has this volume from the start. Infinity and NaN count as 0.
    void BeginBlock(float volume, std::size_t samples) {
        if (samples == 0) return;
        const float end = std::isfinite(volume) ? volume : 0;
        _start = _step > 0 ? _end : end;
        _end = end;
        _step = 2 / static_cast<float>(samples);
    }
    // Returns the volume for a sample of the block.
    float At(std::size_t sample) const {
        const float rest = std::max(0.0f, 1 - static_cast<float>(sample + 1) * _step);
        return _end + (_start - _end) * rest;
    }

  private:
    float _start = 0, _end = 0;
    float _step = 0;  // the part of the change that each sample makes; 0 before the first block
};

}  // namespace Velmora::VoiceCore
