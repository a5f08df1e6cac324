/*
 * Produces voice frames at the pace of the clock, without a microphone. ClockSource works out from
 * the elapsed time which samples are due, and its Read calls Fill with the number of the first
 * one. TestSignalSource computes an artificial voice for them, and WavSource takes them from a
 * file that it repeats. Read gives nothing until SetActive(true) was called.
 */
#include "audio/voice/VoiceSource.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "base/Errors.h"
#include "base/Files.h"
#include "base/Numbers.h"

namespace Velmora::VoiceCore {

// ---- ClockSource

std::int64_t ClockSource::Elapsed() const {
    // Uses double, because the product of nanoseconds and 16000 would exceed 64 bits after less
    // than seven days.
    return static_cast<std::int64_t>(static_cast<double>(VoiceInfo::Now() - _t0) * VoiceInfo::Rate /
                                     VoiceInfo::TicksPerSecond);
}

void ClockSource::SetActive(bool active) {
    if (active && !_active) {
        // The start time is set only once, so sample numbers go on counting during a pause. _next
        // then moves to the present, and the time of the pause is not delivered.
        if (!_t0) _t0 = VoiceInfo::Now();
        _next = Elapsed();
    }
    _active = active;
}

bool ClockSource::Read(Samples frame, std::uint32_t& sample, std::int64_t& ticks) {
    constexpr int length = VoiceInfo::FrameSamples;
    constexpr int mostBehind = 10 * length;
    sample = 0;
    ticks = 0;
    if (!_active) return false;
    const std::int64_t elapsed = Elapsed();
    if (elapsed - _next < length) return false;
    // After a delay of more than 3200 samples (200 ms), only the newest full frame is delivered.
    // If 10000 samples have elapsed and _next is 5000, it becomes 9680.
    if (elapsed - _next > mostBehind) _next = elapsed - length;
    Fill(frame, _next);
    sample = static_cast<std::uint32_t>(_next);
    // Derived from the sample number and not from the current time, so that irregular calls of
    // Read do not disturb it.
    ticks = _t0 + static_cast<std::int64_t>(static_cast<double>(_next) * VoiceInfo::TicksPerSecond /
                                            VoiceInfo::Rate);
    _next += length;
    return true;
}

// ---- TestSignalSource

void TestSignalSource::Fill(Samples frame, std::int64_t first) {
    constexpr double circle = 2 * std::numbers::pi;
    for (std::size_t i = 0; i < frame.size(); ++i) {
        const double t = static_cast<double>(first + static_cast<std::int64_t>(i)) / VoiceInfo::Rate;
        // The position in a cycle of 2 seconds: 1.2 of voice, rising in 30 ms and falling in 50
        // ms, then 0.8 of faint noise. That noise stays within 0.002, below the default GateLevel
        // of VoiceSender.
        const double inCycle = t - std::floor(t * 0.5) * 2;
        const double envelope =
            inCycle < 1.2 ? std::min(1.0, std::min(inCycle / 0.03, (1.2 - inCycle) / 0.05)) : 0;
        const double pitch = std::sin(t * 2.324778563656447) * 45 + 130;
        // The phase is summed up, because the pitch moves between 85 and 175 Hz, and computing it
        // from t alone would distort the tone. Subtracting whole circles keeps the number small
        // and changes no harmonic.
        _phase += pitch * circle / VoiceInfo::Rate;
        if (_phase > 1000 * circle) _phase -= 1000 * circle;
        const double wobble = std::sin(t * 8.168140899333462);

        // Adds the harmonics of the basic tone. As in a vowel, they are loud near two frequencies. The second
        // frequency moves up and down.
        double voice = 0;
        for (int h = 1; h <= 24 && pitch * h <= 7000; ++h) {
            const double low = (pitch * h - 700) / 350;
            const double high = (pitch * h - 1900 - 300 * wobble) / 450;
            voice += (1 / (low * low + 1) + 0.7 / (high * high + 1)) * std::sin(_phase * h);
        }
        _noise = _noise * 1664525 + 1013904223;
        const double noise = ((_noise >> 8 & 0xFFFF) / 65535.0 - 0.5) * 0.004;
        frame[i] = static_cast<std::int16_t>(std::clamp(envelope * (voice * 0.1) + noise, -1.0, 1.0) * 32767);
    }
}

// ---- WavSource

WavSource::WavSource(const std::string& path) : _file(Files::ReadAll(path)) {
    if (_file.size() <= 43 || _file[0] != 'R' || _file[8] != 'W')
        throw InvalidDataException("not a WAV file: " + path);
    const auto size = static_cast<std::int64_t>(_file.size());
    const auto wrongFormat = [&] { return InvalidDataException("WAV must be 16-bit PCM: " + path); };
    int bits = 16, channels = 1;
    std::int64_t count = 0;  // the number of samples of each channel
    constexpr std::int64_t firstChunk = 12;
    for (std::int64_t offset = firstChunk;;) {
        if (offset + 8 > size) throw wrongFormat();
        const std::uint8_t* const chunk = &_file[static_cast<std::size_t>(offset)];
        const std::string_view id(reinterpret_cast<const char*>(chunk), 4);
        const std::int64_t length = LoadLittle<std::int32_t>(chunk + 4);
        if (id == "data") {
            // Uses the format read so far, so a "fmt " chunk has an effect only if it comes before
            // the data.
            if (bits != 16 || length < 0) throw wrongFormat();
            _body = static_cast<std::size_t>(offset) + 8;
            // Limited to the bytes that are really there, in case the file is cut off. In stereo,
            // 1000 bytes are 250 samples of each channel.
            if (channels > 0) count = std::min(length, size - offset - 8) / (2 * channels);
            break;
        }
        if (id == "fmt ") {
            if (offset + 8 + 16 > size) throw InvalidDataException("WAV format is cut off: " + path);
            channels = LoadLittle<std::int16_t>(chunk + 8 + 2);
            _rate = LoadLittle<std::int32_t>(chunk + 8 + 4);
            bits = LoadLittle<std::int16_t>(chunk + 8 + 14);
        }
        // A negative length would move the offset backwards, and the loop might not end.
        if (length < 0) throw wrongFormat();
        offset += 8 + length + (length & 1);  // chunks begin at even offsets
    }
    if (_rate > 0 && count > 0) {
        _frameBytes = static_cast<std::size_t>(2 * channels);
        // The length after conversion to VoiceInfo::Rate: 44100 samples at 44100 become 16000.
        _length = count * VoiceInfo::Rate / _rate;
    }
    _name = "wav " + path.substr(path.rfind('/') + 1) + " (" +
            Fixed(static_cast<double>(_length) / VoiceInfo::Rate, 1) + " s)";
}

void WavSource::Fill(Samples frame, std::int64_t first) {
    // At least one frame, so that the remainder below never divides by 0.
    const std::int64_t cycle = std::max<std::int64_t>(_length, VoiceInfo::FrameSamples);
    for (std::size_t i = 0; i < frame.size(); ++i) {
        const std::int64_t position = (first + static_cast<std::int64_t>(i)) % cycle;
        // Takes the nearest earlier sample of the first channel, without interpolation. At 44100,
        // position 1 reads sample 2. Since _length was rounded down, the index stays below the
        // number of samples in the file.
        const auto inFile = static_cast<std::size_t>(position * _rate / VoiceInfo::Rate);
        frame[i] = position < _length ? LoadLittle<std::int16_t>(&_file[_body + inFile * _frameBytes])
                                      : std::int16_t{0};
    }
}

}  // namespace Velmora::VoiceCore
