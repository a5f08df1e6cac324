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

// An MP4 file tells the size of its picture in the header of a track: two numbers in 16.16 fixed point,
// behind dates that are longer in its second version. A sound track tells 0.
std::optional<PixelSize> SizeOfMp4(std::span<const std::uint8_t> file) {
    constexpr std::string_view header = "tkhd";
    constexpr std::ptrdiff_t version = 4, width = 80, longer = 12;
    for (auto at = file.begin();; ++at) {
        at = std::search(at, file.end(), header.begin(), header.end());
        if (file.end() - at < width + longer + 8) return {};
        const auto size = at + width + (at[version] == 1 ? longer : 0);
        if (const int pixels = size[0] << 8 | size[1]) return PixelSize{pixels, size[4] << 8 | size[5]};
    }
}

// A WebM file is a tree of elements, each with a name and a length, which are as long as their first bits
// say.
std::optional<PixelSize> SizeOfWebm(std::span<const std::uint8_t> file) {
    enum : std::uint64_t {
        Segment = 0x18538067,
        Tracks = 0x1654AE6B,
        Track = 0xAE,
        Video = 0xE0,
        Width = 0xB0,
        Height = 0xBA
    };
    const auto take = [&file](std::size_t count) {
        std::uint64_t number = 0;
        for (const std::uint8_t byte : file.first(std::min(count, file.size()))) number = number << 8 | byte;
        file = file.subspan(std::min(count, file.size()));
        return number;
    };
    const auto bytesOfNext = [&file] {
        return file.empty() ? 1u : 1u + static_cast<unsigned>(std::countl_zero(file[0]));
    };
    PixelSize size;
    while (!file.empty()) {
        const std::uint64_t name = take(bytesOfNext());
        const unsigned bytes = bytesOfNext();
        const std::uint64_t length = take(bytes) & ~(std::uint64_t{1} << 7 * bytes);
        if (name == Segment || name == Tracks || name == Track || name == Video) continue;  // into it
        const auto content = file.first(std::min<std::uint64_t>(length, file.size()));
        if (name == Width || name == Height) {
            (name == Width ? size.Width : size.Height) = static_cast<int>(take(content.size()) & 0xFFFF);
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

// What a worker decodes ahead of the player.
struct VideoPlayer::Film {
    struct Shot {
        Bitmap Image;
        double At = 0;  // seconds on the player's clock, which runs on when the clip begins again
    };
    static constexpr std::size_t Ahead = 4;

    Film(std::shared_ptr<const ByteBuffer> file, bool loops) : File(std::move(file)), Loops(loops) {}

    // Runs on a worker, until enough shots wait or the player has let go of the film.
    static void Decode(const std::shared_ptr<Film>& film) {
        std::string error;
        try {
            while (film.use_count() > 1 && film->ReadShot()) {
            }
        } catch (const std::exception& failure) {
            error = failure.what();
        }
        const std::scoped_lock lock(film->Gate);
        film->Error = error;
        film->IsDecoding = false;
    }

    bool ReadShot() {
        if (!Reader) Reader.emplace(File);
        Shot shot;
        bool isRead = Reader->Read(shot.Image, shot.At);
        if (!isRead && Loops) {
            Start = End;
            Reader->Rewind();
            isRead = Reader->Read(shot.Image, shot.At);
        }
        if (!isRead && End == 0) throw InvalidDataException("video: no pictures");
        const std::scoped_lock lock(Gate);
        HasEnded = !isRead;
        if (HasEnded) return false;
        constexpr double shortest = 0.01;
        shot.At += Start;
        End = shot.At + std::max(shot.At - Last, shortest);  // the last one stays as long as the one before
        Last = shot.At;
        Shots.push_back(std::move(shot));
        return Shots.size() < Ahead;
    }

    const std::shared_ptr<const ByteBuffer> File;
    const bool Loops;

    // Of the worker.
    std::optional<VideoFile> Reader;
    double Start = 0, Last = 0, End = 0;

    std::mutex Gate;  // of all that follows
    std::deque<Shot> Shots;
    std::string Error;
    bool IsDecoding = false, HasEnded = false;
};

void VideoPlayer::Play() {
    _film = std::make_shared<Film>(Clip ? Clip->File : nullptr, Loops);
    _time = 0;
    _isStarted = false;
}

void VideoPlayer::Update() {
    if (!_film) return;
    std::optional<Film::Shot> due;
    std::string error;
    bool isOver = false;
    {
        const std::scoped_lock lock(_film->Gate);
        auto& shots = _film->Shots;
        if (_isStarted && !shots.empty()) _time += Time::UnscaledDelta();  // else it waits for the worker
        for (; !shots.empty() && shots.front().At <= _time; shots.pop_front()) due = std::move(shots.front());
        error = _film->Error;
        isOver = shots.empty() && (_film->HasEnded || !error.empty());
        if (!_film->HasEnded && error.empty() && !_film->IsDecoding && shots.size() <= Film::Ahead / 2) {
            _film->IsDecoding = true;
            WorkerPool::Shared().Run([film = _film] { Film::Decode(film); });
        }
    }
    if (isOver) Stop();
    if (due && Target) Target->Show(due->Image);
    if (due && !std::exchange(_isStarted, true)) Started();
    if (isOver && !error.empty() && Exists()) Failed(error);
}

}  // namespace Velmora::Platform
