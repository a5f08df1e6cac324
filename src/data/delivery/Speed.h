// Speed and time left of a download, as a text for its screen.
#pragma once

#include <array>
#include <cstdint>
#include <string>

namespace Velmora::World {

class Speed {
  public:
    // To be asked every frame. `now` is in seconds.
    std::string Line(std::int64_t got, std::int64_t total, double now);

  private:
    struct Sample {
        double Time;
        std::int64_t Bytes;
    };
    std::array<Sample, 5> _samples{};
    std::size_t _count = 0;
    double _lastSample = -1, _lastMove = 0;
    std::int64_t _lastBytes = -1;
    std::string _text;
};

}  // namespace Velmora::World
