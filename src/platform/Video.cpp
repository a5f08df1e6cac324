#include "platform/Video.h"

#include <algorithm>
#include <array>
#include <bit>
#include <deque>
#include <mutex>
#include <optional>
#include <utility>

#include "base/WorkerPool.h"
#include "platform/assets/VideoFile.h"
#include "platform/core/Time.h"
#include "platform/device/Screen.h"

namespace Velmora::Platform {

// ---- Clips

namespace {

// An MP4 file contains the size of its video in the header of a track ("tkhd"), as two 16.16 fixed-point
// numbers. In version 1 of the header, they are 12 bytes later than in version 0, because the dates and the
// duration before them are longer. Sound tracks have the size 0.
std::optional<PixelSize> SizeOfMp4(std::span<const std::uint8_t> file) {
    constexpr std::string_view header = "tkhd";
    constexpr std::ptrdiff_t version = 4, width = 80, longerDates = 12;
    for (auto track = file.begin();; ++track) {
        track = std::search(track, file.end(), header.begin(), header.end());
        if (file.end() - track < width + longerDates + 8) return {};
        const auto size = track + width + (track[version] == 1 ? longerDates : 0);
        if (const int pixels = size[0] << 8 | size[1]) return PixelSize{pixels, size[4] << 8 | size[5]};
    }
}

// A WebM file is a tree of elements. Each begins with a name and a length, two numbers whose first bits
// contain the number of their bytes.
std::optional<PixelSize> SizeOfWebm(std::span<const std::uint8_t> file) {
    enum : std::uint64_t {
        Segment = 0x18538067,
        Tracks = 0x1654AE6B,
        Track = 0xAE,
        Video = 0xE0,
        Width = 0xB0,
        Height = 0xBA
    };
    const auto readNumber = [&file](std::size_t count) {
        std::uint64_t number = 0;
        for (const std::uint8_t byte : file.first(std::min(count, file.size()))) number = number << 8 | byte;
        file = file.subspan(std::min(count, file.size()));
        return number;
    };
    const auto bytesOfNextNumber = [&file] {
        return file.empty() ? 1u : 1u + static_cast<unsigned>(std::countl_zero(file[0]));
    };
    PixelSize size;
    while (!file.empty()) {
        const std::uint64_t name = readNumber(bytesOfNextNumber());
        const unsigned bytes = bytesOfNextNumber();
        const std::uint64_t length = readNumber(bytes) & ~(std::uint64_t{1} << 7 * bytes);
        // These elements contain others, which come next in the file.
        if (name == Segment || name == Tracks || name == Track || name == Video) continue;
        const auto content = file.first(std::min<std::uint64_t>(length, file.size()));
        if (name == Width || name == Height) {
            (name == Width ? size.Width : size.Height) =
                static_cast<int>(readNumber(content.size()) & 0xFFFF);
            if (size.Width && size.Height) return size;
        } else {
            file = file.subspan(content.size());
        }
    }
    return {};
}

}  // namespace

Asset<VideoClip> VideoClip::FromPackage(const std::string& name, std::span<const std::uint8_t> file) {
    constexpr std::array<std::uint8_t, 4> webm = {0x1A, 0x45, 0xDF, 0xA3};
    const bool isWebm = file.size() > webm.size() && std::ranges::equal(file.first(webm.size()), webm);
    const PixelSize size = (isWebm ? SizeOfWebm(file) : SizeOfMp4(file)).value_or(PixelSize{});
    const auto clip = Make<VideoClip>(name, std::max(size.Width, 1), std::max(size.Height, 1));
    clip->File = std::make_shared<ByteBuffer>(file.begin(), file.end());
    return clip;
}

// ---- Playing

// A video that is playing. A worker thread decodes its frames shortly before they are shown.
struct VideoPlayer::Playback {
    struct VideoFrame {
        Bitmap Image;
        double Time = 0;  // when it is due, compared with VideoPlayer::_time
    };
    static constexpr std::size_t FramesAhead = 4;

    Playback(std::shared_ptr<const ByteBuffer> file, bool loops) : File(std::move(file)), Loops(loops) {}

    // Runs on a worker thread, until enough frames are decoded or the player has stopped.
    static void Decode(const std::shared_ptr<Playback>& playback) {
        std::string error;
        try {
            while (playback.use_count() > 1 && playback->DecodeFrame()) {
            }
        } catch (const std::exception& failure) {
            error = failure.what();
        }
        const std::scoped_lock lock(playback->Mutex);
        playback->Error = error;
        playback->IsDecoding = false;
    }

    // Returns whether more frames should be decoded now.
    bool DecodeFrame() {
        if (!Reader) Reader.emplace(File);
        VideoFrame frame;
        bool isRead = Reader->Read(frame.Image, frame.Time);
        if (!isRead && Loops) {
            Start = End;
            Reader->Rewind();
            isRead = Reader->Read(frame.Image, frame.Time);
        }
        if (!isRead && End == 0) throw InvalidDataException("video: no pictures");
        const std::scoped_lock lock(Mutex);
        HasEnded = !isRead;
        if (HasEnded) return false;
        constexpr double shortest = 0.01;
        frame.Time += Start;
        // The last frame of the clip is shown as long as the one before it.
        End = frame.Time + std::max(frame.Time - Last, shortest);
        Last = frame.Time;
        Frames.push_back(std::move(frame));
        return Frames.size() < FramesAhead;
    }

    const std::shared_ptr<const ByteBuffer> File;
    const bool Loops;

    // Only the worker thread uses the fields from here to End.
    std::optional<VideoFile> Reader;
    double Start = 0;  // when the current run through the clip began
    double Last = 0;   // when the last decoded frame is due
    double End = 0;    // when the last decoded frame is over

    std::mutex Mutex;  // protects the fields below
    std::deque<VideoFrame> Frames;
    std::string Error;
    bool IsDecoding = false, HasEnded = false;
};

void VideoPlayer::Play() {
    _playback = std::make_shared<Playback>(Clip ? Clip->File : nullptr, Loops);
    _time = 0;
    _isStarted = false;
}

void VideoPlayer::Update() {
    if (!_playback) return;
    std::optional<Playback::VideoFrame> due;
    std::string error;
    bool isOver = false;
    {
        const std::scoped_lock lock(_playback->Mutex);
        auto& frames = _playback->Frames;
        // The time stands still while the worker thread has not decoded the next frame.
        if (_isStarted && !frames.empty()) _time += Time::UnscaledDelta();
        while (!frames.empty() && frames.front().Time <= _time) {
            due = std::move(frames.front());
            frames.pop_front();
        }
        error = _playback->Error;
        isOver = frames.empty() && (_playback->HasEnded || !error.empty());
        if (!_playback->HasEnded && error.empty() && !_playback->IsDecoding &&
            frames.size() <= Playback::FramesAhead / 2) {
            _playback->IsDecoding = true;
            WorkerPool::Shared().Run([playback = _playback] { Playback::Decode(playback); });
        }
    }
    if (isOver) Stop();
    if (due && Target) Target->Show(due->Image);
    if (due && !std::exchange(_isStarted, true)) Started();
    if (isOver && !error.empty() && Exists()) Failed(error);
}

}  // namespace Velmora::Platform
