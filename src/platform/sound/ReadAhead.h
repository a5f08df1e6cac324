// Decodes a sound on a thread of its own while it plays, some blocks ahead, so that the sound thread never
// waits for the disk. If the disk does not answer, there is silence until it does. After the end of the sound
// it continues with the start, so that a loop has no gap.
#pragma once

#include <array>
#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "platform/sound/SoundFile.h"

namespace Velmora::Platform {

class ReadAhead final : public SoundStream {
  public:
    using Opener = std::function<std::unique_ptr<SoundStream>()>;
    // Calls `open` on the new thread, to open the file with this path, and again after each IoException. If
    // `open` throws anything else, the error is logged, and the sound ends immediately.
    ReadAhead(std::string path, int channels, Opener open);
    ~ReadAhead() override;

    std::optional<std::size_t> Read(std::span<std::int16_t> samples) override;
    void Seek(std::int64_t frame) override;

  private:
    // Seek requests have numbers. Blocks that were decoded for an earlier request are skipped.
    struct SeekRequest {
        int Number = 0;
        std::int64_t Frame = 0;
    };
    struct Block {
        std::vector<std::int16_t> Samples;
        std::size_t Length = 0;  // the number of samples; 0 marks the end of the sound
        int SeekNumber = 0;
    };

    void ReadBlocks(const std::stop_token& stop);  // runs on the thread
    SeekRequest LastSeek() const;
    Block& BlockAt(unsigned number) { return _blocks[number % _blocks.size()]; }
    void SetPlayedBlocks(unsigned next);

    const std::string _path;
    const Opener _open;
    const std::size_t _channels;
    std::array<Block, 8> _blocks;  // a ring buffer
    // The numbers of blocks that were decoded and played since the beginning. Those in between are ready to
    // be played.
    std::atomic<unsigned> _filledBlocks = 0, _playedBlocks = 0;
    std::atomic<bool> _hasFailed = false;
    // Protects _lastSeek. It is never locked for long, because the sound thread waits for it.
    mutable std::mutex _mutex;
    SeekRequest _lastSeek;

    // Used only by the caller of Read and Seek.
    std::size_t _blockPosition = 0;  // the next sample in the block that is playing
    int _seekNumber = 0;             // the number of the last SeekRequest
    bool _isAtStart = true;          // the next block is the start of the sound

    std::jthread _thread;  // must be the last field, because the thread uses all others
};

}  // namespace Velmora::Platform
