// A sound that is decoded while it plays, on a thread of its own and ahead of its listener, who never waits
// for the disk. Behind the end it goes on with the start, so that a loop has no gap.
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
    // What cannot be opened is logged under the name, and ends at once.
    ReadAhead(std::string name, int channels, Opener open);
    ~ReadAhead() override;

    std::optional<std::size_t> Read(std::span<std::int16_t> samples) override;
    void Seek(std::int64_t frame) override;

  private:
    // Each Seek begins a new run; blocks of older ones are passed over.
    struct Run {
        int Number = 0;
        std::int64_t From = 0;
    };
    struct Block {
        std::vector<std::int16_t> Samples;
        std::size_t Length = 0;  // 0 stands for the end
        int Run = 0;
    };

    void Fill(const std::stop_token& stop);
    Run Wanted() const;
    Block& At(unsigned number) { return _blocks[number % _blocks.size()]; }
    void Pass(unsigned next);

    const std::string _name;
    const Opener _open;
    const std::size_t _channels;
    std::array<Block, 8> _blocks;                   // used in turn
    std::atomic<unsigned> _filled = 0, _heard = 0;  // counts of blocks; what lies between is ready
    std::atomic<bool> _hasFailed = false;
    mutable std::mutex _gate;  // held for a moment only
    Run _run;

    // Of the listener.
    std::size_t _at = 0;  // in the block that is heard
    int _number = 0;
    bool _isAtStart = true;

    std::jthread _thread;  // the last one, since it uses all the others
};

}  // namespace Velmora::Platform
