#include "platform/sound/ReadAhead.h"

#include <algorithm>
#include <utility>

#include "base/Files.h"
#include "base/Log.h"
#include "base/WorkerPool.h"

namespace Velmora::Platform {

ReadAhead::ReadAhead(std::string path, int channels, Opener open)
    : _path(std::move(path)),
      _open(std::move(open)),
      _channels(static_cast<std::size_t>(channels)),
      _thread(StartThread("Sound", [this](const std::stop_token& stop) { ReadBlocks(stop); })) {}

ReadAhead::~ReadAhead() {
    _thread.request_stop();
    SetPlayedBlocks(_filledBlocks);  // wakes the thread if it waits for a free block
}

// ---- Called by the sound thread

std::optional<std::size_t> ReadAhead::Read(std::span<std::int16_t> samples) {
    // Read _filledBlocks only once: the thread may finish a block for an earlier seek after the loop.
    const unsigned filled = _filledBlocks;
    while (_playedBlocks != filled && BlockAt(_playedBlocks).SeekNumber != _seekNumber)
        SetPlayedBlocks(_playedBlocks + 1);
    if (_playedBlocks == filled) return _hasFailed ? std::optional<std::size_t>(0) : std::nullopt;
    const Block& block = BlockAt(_playedBlocks);
    _isAtStart = block.Length == 0;
    const std::size_t count = std::min(samples.size() / _channels * _channels, block.Length - _blockPosition);
    std::copy_n(block.Samples.begin() + static_cast<std::ptrdiff_t>(_blockPosition), count, samples.begin());
    _blockPosition += count;
    if (_blockPosition == block.Length) SetPlayedBlocks(_playedBlocks + 1);
    return count / _channels;
}

void ReadAhead::Seek(std::int64_t frame) {
    if (frame == 0 && _isAtStart) return;
    // Skip only these blocks: as soon as _lastSeek is set, the thread may fill the first block after the
    // seek.
    const unsigned filledBefore = _filledBlocks;
    {
        const std::scoped_lock lock(_mutex);
        _lastSeek = {++_seekNumber, frame};
    }
    _isAtStart = frame == 0;
    SetPlayedBlocks(filledBefore);
}

void ReadAhead::SetPlayedBlocks(unsigned next) {
    _blockPosition = 0;
    _playedBlocks = next;
    _playedBlocks.notify_one();
}

// ---- Running on the thread that decodes

ReadAhead::SeekRequest ReadAhead::LastSeek() const {
    const std::scoped_lock lock(_mutex);
    return _lastSeek;
}

void ReadAhead::ReadBlocks(const std::stop_token& stop) try {
    constexpr std::size_t framesInABlock = 8192;
    // The folder above the sound's own one, which may contain no other file.
    const std::string folder = Files::Parent(Files::Parent(_path));
    std::unique_ptr<SoundStream> stream;
    std::int64_t position = 0;  // the sample frame at which the next block starts
    const auto seekTo = [&](std::int64_t frame) {
        position = frame;
        if (stream) stream->Seek(frame);
    };
    const auto readInto = [&](Block& block) {
        // After an error, the decoder cannot continue, so the next attempt opens the file again.
        auto current = std::exchange(stream, nullptr);
        if (!current) {
            current = _open();
            if (position > 0) current->Seek(position);
        }
        std::size_t frames = 0;
        while (frames < framesInABlock) {  // decoders may return less at a time
            const auto rest = std::span(block.Samples).subspan(frames * _channels);
            const std::size_t more = current->Read(rest).value_or(0);
            if (more == 0) break;
            frames += more;
        }
        block.Length = frames * _channels;
        position += static_cast<std::int64_t>(frames);
        stream = std::move(current);
    };
    for (SeekRequest seek; !stop.stop_requested();) {
        if (const unsigned played = _playedBlocks; _filledBlocks - played == _blocks.size()) {
            _playedBlocks.wait(played);
            continue;
        }
        if (const SeekRequest last = LastSeek(); last.Number != seek.Number) {
            seek = last;
            seekTo(seek.Frame);
        }
        Block& block = BlockAt(_filledBlocks);
        block.Samples.resize(framesInABlock * _channels);
        block.Length = 0;
        block.SeekNumber = seek.Number;
        Files::ReadWhenAnswered(folder, stop, [&] { readInto(block); });
        if (block.Length == 0) seekTo(0);
        ++_filledBlocks;
    }
} catch (const std::exception& error) {
    if (stop.stop_requested()) return;
    Log::Warning("sound: " + _path + ": " + error.what());
    _hasFailed = true;
}

}  // namespace Velmora::Platform
