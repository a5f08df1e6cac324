/*
 * Turns 16000 Hz mono speech into Opus packets, and packets back into 48000 Hz mono samples. Both
 * codecs keep state from one call to the next, so each voice needs its own decoder, with its
 * packets in order. For a gap, DecodeLost or Conceal takes the place of the missing Decode.
 */
#include "platform/sound/VoiceCodec.h"

#include <opus/opus.h>

#include <algorithm>

#include "base/Errors.h"

namespace Velmora::Platform {

namespace {

// Opus reports errors as negative numbers; others, such as a length or a sample count, pass
// through.
int Check(int result) {
    if (result < 0) throw InvalidDataException(std::string("opus: ") + opus_strerror(result));
    return result;
}

}  // namespace

void VoiceEncoder::Closer::operator()(OpusEncoder* encoder) const { opus_encoder_destroy(encoder); }
void VoiceDecoder::Closer::operator()(OpusDecoder* decoder) const { opus_decoder_destroy(decoder); }

VoiceEncoder::VoiceEncoder(int bitsPerSecond, int complexity) {
    int error = 0;
    _encoder.reset(opus_encoder_create(16000, 1, OPUS_APPLICATION_VOIP, &error));
    Check(error);
    // Takes a pack because each OPUS_SET macro expands to two arguments: the request's number and
    // its value.
    const auto set = [this](auto... request) { Check(opus_encoder_ctl(_encoder.get(), request...)); };
    set(OPUS_SET_BITRATE(bitsPerSecond));
    set(OPUS_SET_COMPLEXITY(complexity));
    set(OPUS_SET_VBR(1));
    set(OPUS_SET_DTX(0));
    set(OPUS_SET_INBAND_FEC(1));
    set(OPUS_SET_PACKET_LOSS_PERC(10));
    set(OPUS_SET_SIGNAL(OPUS_SIGNAL_VOICE));
}

std::size_t VoiceEncoder::Encode(std::span<const std::int16_t, Samples> samples,
                                 std::span<std::uint8_t> packet) {
    return static_cast<std::size_t>(Check(opus_encode(_encoder.get(), samples.data(), Samples, packet.data(),
                                                      static_cast<opus_int32>(packet.size()))));
}

VoiceDecoder::VoiceDecoder() {
    int error = 0;
    _decoder.reset(opus_decoder_create(48000, 1, &error));
    Check(error);
}

void VoiceDecoder::DecodeInto(std::span<const std::uint8_t> packet, std::span<float, Samples> samples,
                              bool isLost) {
    // Without data, Opus extrapolates from its state. A 10 ms packet gives a count of 480.
    const int count =
        Check(opus_decode_float(_decoder.get(), packet.empty() ? nullptr : packet.data(),
                                static_cast<opus_int32>(packet.size()), samples.data(), Samples, isLost));
    std::fill(samples.begin() + count, samples.end(), 0.0f);  // the packet may be shorter than 20 ms
}

void VoiceDecoder::Decode(std::span<const std::uint8_t> packet, std::span<float, Samples> samples) {
    // Opus would take an empty packet for a lost one and invent sound.
    if (packet.empty()) throw InvalidDataException("opus: empty packet");
    DecodeInto(packet, samples, false);
}
// Rebuilds the lost packet from the redundant copy that `next` may carry. Afterwards, `next` still
// has to go through Decode for its own sound.
void VoiceDecoder::DecodeLost(std::span<const std::uint8_t> next, std::span<float, Samples> samples) {
    DecodeInto(next, samples, true);
}
void VoiceDecoder::Conceal(std::span<float, Samples> samples) { DecodeInto({}, samples, false); }

}  // namespace Velmora::Platform
