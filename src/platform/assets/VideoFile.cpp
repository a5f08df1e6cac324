#include "platform/assets/VideoFile.h"

#include "base/Errors.h"

#if __has_include(<libavcodec/avcodec.h>) && __has_include(<libavformat/avformat.h>) && \
    __has_include(<libswscale/swscale.h>)

#include <dlfcn.h>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libswscale/swscale.h>
}

#include <algorithm>
#include <string>

namespace Velmora::Platform {

namespace {

// The functions of libavcodec and its sister libraries. They are loaded when the first video is played, not
// at the start of the app, because they depend on about a hundred other libraries, and loading all of them
// takes a tenth of a second.
class Libraries {
    // With these two handles, dlsym also finds the functions of the libraries that they depend on, such as
    // libavcodec.
    void* const _handles[2] = {Open("libavformat.so." AV_STRINGIFY(LIBAVFORMAT_VERSION_MAJOR)),
                               Open("libswscale.so." AV_STRINGIFY(LIBSWSCALE_VERSION_MAJOR))};

  public:
#define FUNCTION(name) decltype(&::name) const name = Find<decltype(&::name)>(#name)
    FUNCTION(av_find_best_stream);
    FUNCTION(av_frame_alloc);
    FUNCTION(av_frame_free);
    FUNCTION(av_freep);
    FUNCTION(av_log_set_level);
    FUNCTION(av_malloc);
    FUNCTION(av_packet_alloc);
    FUNCTION(av_packet_free);
    FUNCTION(av_packet_unref);
    FUNCTION(av_read_frame);
    FUNCTION(av_seek_frame);
    FUNCTION(av_strerror);
    FUNCTION(avcodec_alloc_context3);
    FUNCTION(avcodec_flush_buffers);
    FUNCTION(avcodec_free_context);
    FUNCTION(avcodec_open2);
    FUNCTION(avcodec_parameters_to_context);
    FUNCTION(avcodec_receive_frame);
    FUNCTION(avcodec_send_packet);
    FUNCTION(avformat_alloc_context);
    FUNCTION(avformat_close_input);
    FUNCTION(avformat_find_stream_info);
    FUNCTION(avformat_open_input);
    FUNCTION(avio_alloc_context);
    FUNCTION(avio_context_free);
    FUNCTION(sws_freeContext);
    FUNCTION(sws_getCachedContext);
    FUNCTION(sws_getCoefficients);
    FUNCTION(sws_scale);
    FUNCTION(sws_setColorspaceDetails);
#undef FUNCTION

    static const Libraries& Get() {
        static const Libraries libraries;
        return libraries;
    }

  private:
    Libraries() { av_log_set_level(AV_LOG_QUIET); }  // Decoder::Check reports the errors

    static void* Open(const char* name) {
        void* handle = dlopen(name, RTLD_LAZY | RTLD_LOCAL);
        if (!handle) throw NotSupportedException(std::string("no video: ") + dlerror());
        return handle;
    }

    template <class F> F Find(const char* name) const {
        void* found = dlsym(_handles[0], name);
        if (!found) found = dlsym(_handles[1], name);
        if (!found) throw NotSupportedException(std::string("no video: there is no ") + name);
        return reinterpret_cast<F>(found);
    }
};

}  // namespace

struct VideoFile::Decoder {
    const Libraries& Av = Libraries::Get();
    std::shared_ptr<const ByteBuffer> File;
    std::size_t Offset = 0;  // the position in File at which libavformat reads on
    AVIOContext* Input = nullptr;
    AVFormatContext* Format = nullptr;
    AVCodecContext* Codec = nullptr;
    AVPacket* Packet = nullptr;
    AVFrame* Frame = nullptr;
    SwsContext* Scaler = nullptr;
    int Stream = 0;  // the index of the video stream in the file

    Decoder() = default;
    ~Decoder() {
        Av.sws_freeContext(Scaler);
        Av.av_frame_free(&Frame);
        Av.av_packet_free(&Packet);
        Av.avcodec_free_context(&Codec);
        Av.avformat_close_input(&Format);
        if (Input) Av.av_freep(&Input->buffer);
        Av.avio_context_free(&Input);
    }
    Decoder(const Decoder&) = delete;
    Decoder& operator=(const Decoder&) = delete;

    // Returns the result of a library function, or throws an exception if it is an error code.
    int Check(int result) const {
        if (result >= 0) return result;
        char text[AV_ERROR_MAX_STRING_SIZE] = "";
        Av.av_strerror(result, text, sizeof text);
        throw InvalidDataException(std::string("video: ") + text);
    }

    // Callbacks with which libavformat reads the file from main memory.
    static int Read(void* decoder, std::uint8_t* into, int size) {
        auto& self = *static_cast<Decoder*>(decoder);
        const std::size_t count = std::min(static_cast<std::size_t>(size), self.File->size() - self.Offset);
        std::copy_n(self.File->data() + self.Offset, count, into);
        self.Offset += count;
        return count ? static_cast<int>(count) : AVERROR_EOF;
    }

    static std::int64_t Seek(void* decoder, std::int64_t to, int from) {
        auto& self = *static_cast<Decoder*>(decoder);
        const auto size = static_cast<std::int64_t>(self.File->size());
        if (from & AVSEEK_SIZE) return size;
        if ((from & ~AVSEEK_FORCE) != SEEK_SET || to < 0 || to > size) return -1;
        self.Offset = static_cast<std::size_t>(to);
        return to;
    }

    void Open() {
        constexpr int buffer = 1 << 16;
        Input = Av.avio_alloc_context(static_cast<std::uint8_t*>(Av.av_malloc(buffer)), buffer, 0, this, Read,
                                      nullptr, Seek);
        Format = Av.avformat_alloc_context();
        Format->pb = Input;
        Check(Av.avformat_open_input(&Format, nullptr, nullptr, nullptr));
        Check(Av.avformat_find_stream_info(Format, nullptr));
        const AVCodec* codec = nullptr;
        Stream = Check(Av.av_find_best_stream(Format, AVMEDIA_TYPE_VIDEO, -1, -1, &codec, 0));
        Codec = Av.avcodec_alloc_context3(codec);
        Check(Av.avcodec_parameters_to_context(Codec, Format->streams[Stream]->codecpar));
        Check(Av.avcodec_open2(Codec, codec, nullptr));
        Packet = Av.av_packet_alloc();
        Frame = Av.av_frame_alloc();
    }

    // Decodes the next frame into Frame. Returns false at the end.
    bool Next() {
        for (;;) {
            const int result = Av.avcodec_receive_frame(Codec, Frame);
            if (result == AVERROR_EOF) return false;
            if (result != AVERROR(EAGAIN)) {
                Check(result);
                return true;
            }
            const int read = Av.av_read_frame(Format, Packet);
            if (read != AVERROR_EOF) Check(read);
            if (read == AVERROR_EOF)
                Check(Av.avcodec_send_packet(Codec, nullptr));  // asks the decoder for its last frames
            else if (Packet->stream_index == Stream)
                Check(Av.avcodec_send_packet(Codec, Packet));
            Av.av_packet_unref(Packet);
        }
    }

    // Converts Frame to RGBA.
    void Convert(Bitmap& image) {
        const int width = Frame->width;
        const int height = Frame->height;
        Scaler =
            Av.sws_getCachedContext(Scaler, width, height, static_cast<AVPixelFormat>(Frame->format), width,
                                    height, AV_PIX_FMT_RGBA, SWS_BILINEAR, nullptr, nullptr, nullptr);
        if (!Scaler) throw NotSupportedException("video: unknown kind of pixels");
        constexpr int unchanged = 1 << 16;  // contrast and saturation are fixed-point numbers, and this is 1
        Av.sws_setColorspaceDetails(Scaler, Av.sws_getCoefficients(Frame->colorspace),
                                    Frame->color_range == AVCOL_RANGE_JPEG,
                                    Av.sws_getCoefficients(SWS_CS_DEFAULT), 1, 0, unchanged, unchanged);
        image.Width = width;
        image.Height = height;
        image.Pixels.resize(static_cast<std::size_t>(width) * static_cast<std::size_t>(height));
        const int pitch = -4 * width;  // negative, because the top row is the last one in memory
        auto* const top = reinterpret_cast<std::uint8_t*>(image.Pixels.data() + image.Pixels.size() - width);
        Av.sws_scale(Scaler, Frame->data, Frame->linesize, 0, height, &top, &pitch);
    }
};

VideoFile::VideoFile(std::shared_ptr<const ByteBuffer> file) : _decoder(std::make_unique<Decoder>()) {
    if (!file) throw InvalidDataException("video: no file");
    _decoder->File = std::move(file);
    _decoder->Open();
}

bool VideoFile::Read(Bitmap& image, double& time) {
    if (!_decoder->Next()) return false;
    _decoder->Convert(image);
    const AVStream& stream = *_decoder->Format->streams[_decoder->Stream];
    const std::int64_t start = stream.start_time == AV_NOPTS_VALUE ? 0 : stream.start_time;
    time = static_cast<double>(_decoder->Frame->best_effort_timestamp - start) * av_q2d(stream.time_base);
    return true;
}

void VideoFile::Rewind() {
    _decoder->Check(_decoder->Av.av_seek_frame(_decoder->Format, _decoder->Stream, 0, AVSEEK_FLAG_BACKWARD));
    _decoder->Av.avcodec_flush_buffers(_decoder->Codec);
}

}  // namespace Velmora::Platform

#else

// Without the headers of libavcodec, the app is built without video.
namespace Velmora::Platform {

struct VideoFile::Decoder {};
VideoFile::VideoFile(std::shared_ptr<const ByteBuffer>) {
    throw NotSupportedException("this device plays no video");
}
bool VideoFile::Read(Bitmap&, double&) { return false; }
void VideoFile::Rewind() {}

}  // namespace Velmora::Platform

#endif

namespace Velmora::Platform {

VideoFile::~VideoFile() = default;

}  // namespace Velmora::Platform
