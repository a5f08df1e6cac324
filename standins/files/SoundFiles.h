// Makes small sound files for tests and made-up game data.
#pragma once

#include <vorbis/vorbisenc.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <numbers>
#include <string_view>

#include "base/Bytes.h"

namespace Velmora::Testing {

// Returns an Ogg Vorbis file of `length` seconds, with one channel at 48 kHz. sample(second) returns the
// sound at a time, from -1 to 1.
inline ByteBuffer OggSound(double length, const std::function<double(double second)>& sample) {
    ByteBuffer file;
    const auto write = [&file](const ogg_page& page) {
        file.insert(file.end(), page.header, page.header + page.header_len);
        file.insert(file.end(), page.body, page.body + page.body_len);
    };
    vorbis_info info;
    vorbis_info_init(&info);
    vorbis_encode_init_vbr(&info, 1, 48000, 0.6f);
    vorbis_comment comment;
    vorbis_comment_init(&comment);
    vorbis_dsp_state state;
    vorbis_analysis_init(&state, &info);
    vorbis_block block;
    vorbis_block_init(&state, &block);
    ogg_stream_state stream;
    ogg_stream_init(&stream, 1);

    ogg_packet heads[3];
    vorbis_analysis_headerout(&state, &comment, &heads[0], &heads[1], &heads[2]);
    for (ogg_packet& head : heads) ogg_stream_packetin(&stream, &head);
    ogg_page page;
    while (ogg_stream_flush(&stream, &page)) write(page);

    const int sampleCount = static_cast<int>(length * 48000);
    for (int done = 0; done <= sampleCount;) {
        const int count = std::min(1024, sampleCount - done);  // the last round has 0, which ends the stream
        float* samples = vorbis_analysis_buffer(&state, count)[0];
        for (int i = 0; i < count; ++i) samples[i] = static_cast<float>(sample((done + i) / 48000.0));
        vorbis_analysis_wrote(&state, count);
        done += std::max(count, 1);
        ogg_packet packet;
        while (vorbis_analysis_blockout(&state, &block) == 1) {
            vorbis_analysis(&block, nullptr);
            vorbis_bitrate_addblock(&block);
            while (vorbis_bitrate_flushpacket(&state, &packet)) ogg_stream_packetin(&stream, &packet);
        }
    }
    while (ogg_stream_flush(&stream, &page)) write(page);

    ogg_stream_clear(&stream);
    vorbis_block_clear(&block);
    vorbis_dsp_clear(&state);
    vorbis_comment_clear(&comment);
    vorbis_info_clear(&info);
    return file;
}

// Returns an Ogg Vorbis file with a steady tone at half the full volume. `pitch` is in Hz.
inline ByteBuffer OggTone(double seconds, double pitch = 440) {
    return OggSound(seconds,
                    [pitch](double second) { return 0.5 * std::sin(2 * std::numbers::pi * pitch * second); });
}

// Returns an Ogg Vorbis file with damaged tables and a correct checksum. A decoder opens the file, but fails
// at the first sample.
inline ByteBuffer UndecodableOgg() {
    ByteBuffer file = OggTone(0.2);
    const std::string_view text(reinterpret_cast<const char*>(file.data()), file.size());
    const std::size_t codes = text.find("BCV");
    const std::size_t head = text.rfind("OggS", codes);
    const std::size_t body = head + 27 + file[head + 26];
    const std::size_t end = text.find("OggS", codes);
    file[codes + 480] = 0xFF;
    ogg_page page{&file[head], static_cast<long>(body - head), &file[body], static_cast<long>(end - body)};
    ogg_page_checksum_set(&page);
    return file;
}

// Returns an MP3 file with silence: frames of 1152 samples, with one channel at 44.1 kHz.
inline ByteBuffer SilentMp3(int frames) {
    ByteBuffer frame(417);
    std::ranges::copy(std::array<std::uint8_t, 4>{0xFF, 0xFB, 0x90, 0xC0}, frame.begin());  // the header
    ByteBuffer file;
    for (int i = 0; i < frames; ++i) file.insert(file.end(), frame.begin(), frame.end());
    return file;
}

}  // namespace Velmora::Testing
