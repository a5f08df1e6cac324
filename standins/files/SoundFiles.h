// Small sound files, made on the spot.
#pragma once

#include <vorbis/vorbisenc.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <numbers>

#include "base/Bytes.h"

namespace Velmora::Testing {

// What `sample` gives for each second and part of it, -1 to 1, in one channel of 48 kHz, as Ogg Vorbis.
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

    const int frames = static_cast<int>(length * 48000);
    for (int done = 0; done <= frames;) {
        const int count = std::min(1024, frames - done);  // 0 says that this was all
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

// A steady tone of half the full strength.
inline ByteBuffer OggTone(double seconds, double pitch = 440) {
    return OggSound(seconds,
                    [pitch](double second) { return 0.5 * std::sin(2 * std::numbers::pi * pitch * second); });
}

// So many frames of silence, 1152 samples each, in one channel of 44.1 kHz.
inline ByteBuffer SilentMp3(int frames) {
    ByteBuffer frame(417);
    frame[0] = 0xFF, frame[1] = 0xFB, frame[2] = 0x90, frame[3] = 0xC0;
    ByteBuffer file;
    for (int i = 0; i < frames; ++i) file.insert(file.end(), frame.begin(), frame.end());
    return file;
}

}  // namespace Velmora::Testing
