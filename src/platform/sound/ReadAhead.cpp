#include "platform/sound/ReadAhead.h"

#include <algorithm>

#include "base/Log.h"
#include "base/WorkerPool.h"

namespace Velmora::Platform {

ReadAhead::ReadAhead(std::string name, int channels, Opener open)
    : _name(std::move(name)),
      _open(std::move(open)),
      _channels(static_cast<std::size_t>(channels)),
      _thread(StartThread("Sound", [this](const std::stop_token& stop) { ReadBlocks(stop); })) {}

ReadAhead::~ReadAhead() {
    _thread.request_stop();
    SetPlayedBlocks(_filledBlocks);  // wakes the thread if it waits for a free block
}

// ---- Called by the sound thread

std::optional<std::size_t> ReadAhead::Read(std::span<std::int16_t> samples) {
    while (_playedBlocks != _filledBlocks && BlockAt(_playedBlocks).SeekNumber != _seekNumber)
        SetPlayedBlocks(_playedBlocks + 1);
    if (_playedBlocks == _filledBlocks) return _hasFailed ? std::optional<std::size_t>(0) : std::nullopt;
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
    {
        const std::scoped_lock lock(_mutex);
        _lastSeek = {++_seekNumber, frame};
    }
    _isAtStart = frame == 0;
    SetPlayedBlocks(_filledBlocks);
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
    const auto stream = _open();
    for (SeekRequest seek; !stop.stop_requested();) {
        if (const unsigned played = _playedBlocks; _filledBlocks - played == _blocks.size()) {
            _playedBlocks.wait(played);
            continue;
        }
        if (const SeekRequest last = LastSeek(); last.Number != seek.Number) {
            seek = last;
            stream->Seek(seek.Frame);
        }
        Block& block = BlockAt(_filledBlocks);
        block.Samples.resize(framesInABlock * _channels);
        block.Length = stream->Read(block.Samples).value_or(0) * _channels;
        block.SeekNumber = seek.Number;
        if (block.Length == 0) stream->Seek(0);
        ++_filledBlocks;
    }
} catch (const std::exception& error) {
    Log::Warning("sound: " + _name + ": " + error.what());
    _hasFailed = true;
}

}  // namespace Velmora::Platform
