#include "platform/sound/ClipReader.h"

#include <algorithm>
#include <iterator>
#include <span>
#include <utility>

#include "platform/sound/Sound.h"

namespace Velmora::Platform {

ClipReader::ClipReader(std::shared_ptr<const SoundData> data) { Append(OpenClip(std::move(data))); }

void ClipReader::Append(OpenClip clip) {
    _samples.resize(std::max(_samples.size(), BlockLength * static_cast<std::size_t>(clip.Data->Channels)));
    _clips.push_back(std::move(clip));
    // Do not read the clip before it again, because a song from the disk continues with its start after the
    // end.
    if (std::exchange(_isAtEnd, false)) BeginClip(_clips.size() - 1);
}

std::vector<ClipReader::OpenClip> ClipReader::TakePlayedClips() {
    const auto current = _clips.begin() + static_cast<std::ptrdiff_t>(_current);
    std::vector<OpenClip> played(std::move_iterator(_clips.begin()), std::move_iterator(current));
    _clips.erase(_clips.begin(), current);
    _current = 0;
    return played;
}

void ClipReader::StartAt(std::int64_t frame) {
    _frame = frame;
    _clips[0].Stream->Seek(frame);
}

std::vector<std::shared_ptr<const SoundData>> ClipReader::Rest() const {
    std::vector<std::shared_ptr<const SoundData>> rest;
    for (std::size_t i = _current; i < _clips.size(); ++i) rest.push_back(_clips[i].Data);
    return rest;
}

void ClipReader::BeginClip(std::size_t index) {
    _current = index;
    _frame = 0;
    _step = static_cast<double>(Data().Rate) / Sound::Output.Rate;
}

// Reads the next block. At the end of a clip, goes to the next one. The last one is repeated if Loops is
// true. The block is empty if there is nothing more, or if the disk has not delivered it yet.
void ClipReader::Read() {
    const auto read = [this] {
        const auto channels = static_cast<std::size_t>(Data().Channels);
        return _clips[_current].Stream->Read(std::span(_samples).first(BlockLength * channels));
    };
    const std::size_t clipBefore = _current;
    auto length = read();
    while (length == 0u && _current + 1 < _clips.size()) {
        BeginClip(_current + 1);
        length = read();
    }
    if (length == 0u && Loops) {
        _clips[_current].Stream->Seek(0);
        _frame = 0;
        length = read();
    }
    _isAtEnd = length == 0u;
    const bool continuesOtherClip = _current != clipBefore && HasSound();
    _blockPosition = 0;
    _blockLength = length.value_or(0);
    const auto channels = static_cast<std::size_t>(Data().Channels);
    for (std::size_t i = 0; i < _blockLength; ++i) {
        const std::int16_t* frame = &_samples[i * channels];
        _block[2 * i] = static_cast<float>(frame[0]) / 32768;
        _block[2 * i + 1] = static_cast<float>(frame[channels > 1]) / 32768;
    }
    // The end of a clip and the start of the next one rarely fit together exactly.
    if (HasSound()) _jumpHider.Pass(std::span(_block).first(2 * _blockLength), continuesOtherClip);
}

}  // namespace Velmora::Platform
