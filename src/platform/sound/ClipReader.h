// Reads the clips that a sound source plays, one after the other, without a gap or a click between them.
#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

#include "platform/sound/JumpHider.h"
#include "platform/sound/SoundFile.h"

namespace Velmora::Platform {

// Only one thread at a time may use a reader. Any thread may change Loops and call HasPlayedClips.
class ClipReader {
  public:
    struct OpenClip {
        explicit OpenClip(std::shared_ptr<const SoundData> data)
            : Data(std::move(data)), Stream(Data->Open()) {}
        // Shared, because the clip may be destroyed while it is playing.
        std::shared_ptr<const SoundData> Data;
        std::unique_ptr<SoundStream> Stream;
    };

    explicit ClipReader(std::shared_ptr<const SoundData> data);

    std::atomic<bool> Loops = false;  // whether the last clip is repeated

    // Adds a clip that begins right after the last sample of the others.
    void Append(OpenClip clip);
    // Removes the clips that are over, and returns them. Their destructors may have to wait for the disk.
    std::vector<OpenClip> TakePlayedClips();
    bool HasPlayedClips() const { return _current > 0; }
    // Makes a new reader start at this sample frame of its clip.
    void StartAt(std::int64_t frame);

    // Returns the next sample frame. After the end of the last clip, and while the disk has not delivered the
    // next part yet, it is silent, and HasSound returns false.
    StereoFrame Next() {
        if (_blockPosition == _blockLength && !_isAtEnd) Read();
        if (_blockLength == 0) return {};
        ++_frame;
        const float* frame = &_block[2 * _blockPosition++];
        return {frame[0], frame[1]};
    }
    bool HasSound() const { return _blockLength > 0; }
    bool IsAtEnd() const { return _isAtEnd; }

    // ---- The clip that is playing

    const SoundData& Data() const { return *_clips[_current].Data; }
    std::int64_t Frame() const { return _frame; }  // the sample frame that Next returns next
    // How many sample frames of the clip pass during one of the loudspeaker.
    double Step() const { return _step; }
    // Returns this clip and those after it.
    std::vector<std::shared_ptr<const SoundData>> Rest() const;

  private:
    void BeginClip(std::size_t index);
    void Read();

    static constexpr std::size_t BlockLength = 512;  // in sample frames

    std::vector<OpenClip> _clips;
    std::atomic<std::size_t> _current = 0;  // the index of the clip that is playing
    std::int64_t _frame = 0;
    double _step = 1;
    std::vector<std::int16_t> _samples;                // memory for a block, as the clip contains it
    std::array<float, 2 * BlockLength> _block;         // the samples that were read last, for both channels
    std::size_t _blockPosition = 0, _blockLength = 0;  // in sample frames
    bool _isAtEnd = true;                              // whether no clip is left to read
    JumpHider _jumpHider;
};

}  // namespace Velmora::Platform
