// Speech as Opus packets, 20 ms each. A packet that cannot be made or read is an InvalidDataException.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

struct OpusEncoder;
struct OpusDecoder;

namespace Velmora::Platform {

// From one channel of 16 kHz, made to survive the loss of every tenth packet.
class VoiceEncoder {
  public:
    static constexpr int Samples = 320;  // in a packet

    VoiceEncoder(int bitsPerSecond, int complexity);
    // Gives the length of the packet.
    std::size_t Encode(std::span<const std::int16_t, Samples> samples, std::span<std::uint8_t> packet);

  private:
    struct Closer {
        void operator()(OpusEncoder* encoder) const;
    };
    std::unique_ptr<OpusEncoder, Closer> _encoder;
};

// To one channel of 48 kHz.
class VoiceDecoder {
  public:
    static constexpr int Samples = 960;

    VoiceDecoder();
    void Decode(std::span<const std::uint8_t> packet, std::span<float, Samples> samples);
    // The lost packet before this one, from what this one tells about it.
    void DecodeLost(std::span<const std::uint8_t> next, std::span<float, Samples> samples);
    // A lost packet of which nothing is known.
    void Conceal(std::span<float, Samples> samples);

  private:
    struct Closer {
        void operator()(OpusDecoder* decoder) const;
    };
    void Run(std::span<const std::uint8_t> packet, std::span<float, Samples> samples, bool isLost);
    std::unique_ptr<OpusDecoder, Closer> _decoder;
};

}  // namespace Velmora::Platform
