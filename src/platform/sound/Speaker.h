// The loudspeaker of the device: plays the mix for as long as it exists. Without one time still passes, so
// that every song comes to its end.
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
