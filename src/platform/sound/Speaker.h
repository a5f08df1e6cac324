// Plays the mix of all sounds (Sound::Render) on the device's loudspeaker, as long as this object exists. If
// there is no loudspeaker, the sounds are still mixed at the same speed, because the game waits for the end
// of some of them.
#pragma once

#include <cstdint>

namespace Velmora::Platform {

class Speaker {
  public:
    Speaker();
    ~Speaker();
    Speaker(const Speaker&) = delete;
    Speaker& operator=(const Speaker&) = delete;

  private:
    std::uint32_t _device = 0;
};

}  // namespace Velmora::Platform
