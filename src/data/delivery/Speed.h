// The text about the speed and the remaining time of a download, for its progress screen.
#pragma once

#include <array>
#include <cstdint>
#include <string>

namespace Velmora::World {

class Speed {
  public:
    // Returns the text. Call this in every frame, with the bytes received so far, the size of the whole
    // download, and the time in seconds.
    std::string Line(std::int64_t got, std::int64_t total, double now);

  private:
    struct Sample {
        double Time;
        std::int64_t Bytes;
    };
    std::array<Sample, 5> _samples{};  // the latest samples, one for each second
    std::size_t _count = 0;            // the number of samples taken so far
    double _lastSampleTime = -1;
    double _lastProgressTime = 0;  // when the number of received bytes changed last, or no bytes were missing
    std::int64_t _lastBytes = -1;
    std::string _text;
};

}  // namespace Velmora::World
