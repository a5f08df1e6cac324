// Encodes and decodes speech with Opus, in packets of 20 ms. All functions throw an InvalidDataException if
// Opus reports an error.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

struct OpusEncoder;
struct OpusDecoder;

namespace Velmora::Platform {

// Encodes one channel with 16,000 samples a second. The packets contain enough redundancy for a loss of 10 %.
class VoiceEncoder {
  public:
    static constexpr int Samples = 320;  // the number of samples in a packet

    VoiceEncoder(int bitsPerSecond, int complexity);
    // Writes a packet and returns its length.
    std::size_t Encode(std::span<const std::int16_t, Samples> samples, std::span<std::uint8_t> packet);

  private:
    struct Closer {
        void operator()(OpusEncoder* encoder) const;
    };
    std::unique_ptr<OpusEncoder, Closer> _encoder;
};

// Decodes packets to one channel with 48,000 samples a second.
class VoiceDecoder {
  public:
    static constexpr int Samples = 960;  // the number of samples in a packet

    VoiceDecoder();
    void Decode(std::span<const std::uint8_t> packet, std::span<float, Samples> samples);
    // Replaces a lost packet, using the redundancy in the packet after it.
    void DecodeLost(std::span<const std::uint8_t> next, std::span<float, Samples> samples);
    // Replaces a lost packet by a continuation of the speech before it.
    void Conceal(std::span<float, Samples> samples);

  private:
    struct Closer {
        void operator()(OpusDecoder* decoder) const;
    };
    // If `isLost` is set, replaces a lost packet, and `packet` is the one after it. An empty packet means
    // that there is none.
    void DecodeInto(std::span<const std::uint8_t> packet, std::span<float, Samples> samples, bool isLost);
    std::unique_ptr<OpusDecoder, Closer> _decoder;
};

}  // namespace Velmora::Platform
