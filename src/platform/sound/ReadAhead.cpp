#include "platform/sound/ReadAhead.h"

#include <algorithm>

#include "base/Log.h"
#include "base/WorkerPool.h"

namespace Velmora::Platform {

ReadAhead::ReadAhead(std::string name, int channels, Opener open)
    : _name(std::move(name)),
      _open(std::move(open)),
      _channels(static_cast<std::size_t>(channels)),
      _thread(StartThread("Sound", [this](const std::stop_token& stop) { Fill(stop); })) {}

ReadAhead::~ReadAhead() {
    _thread.request_stop();
    Pass(_filled);  // wakes it
}

// ---- The listener

std::optional<std::size_t> ReadAhead::Read(std::span<std::int16_t> samples) {
    while (_heard != _filled && At(_heard).Run != _number) Pass(_heard + 1);
    if (_heard == _filled) return _hasFailed ? std::optional<std::size_t>(0) : std::nullopt;
    const Block& block = At(_heard);
    _isAtStart = block.Length == 0;
    const std::size_t count = std::min(samples.size() / _channels * _channels, block.Length - _at);
    std::copy_n(block.Samples.begin() + static_cast<std::ptrdiff_t>(_at), count, samples.begin());
    _at += count;
    if (_at == block.Length) Pass(_heard + 1);
    return count / _channels;
}

void ReadAhead::Seek(std::int64_t frame) {
    if (frame == 0 && _isAtStart) return;
    {
        const std::scoped_lock lock(_gate);
        _run = {++_number, frame};
    }
    _isAtStart = frame == 0;
    Pass(_filled);
}

void ReadAhead::Pass(unsigned next) {
    _at = 0;
    _heard = next;
    _heard.notify_one();
}

// ---- The thread

ReadAhead::Run ReadAhead::Wanted() const {
    const std::scoped_lock lock(_gate);
    return _run;
}

void ReadAhead::Fill(const std::stop_token& stop) try {
    constexpr std::size_t framesInABlock = 8192;
    const auto stream = _open();
    for (Run run; !stop.stop_requested();) {
        if (const unsigned heard = _heard; _filled - heard == _blocks.size()) {
            _heard.wait(heard);
            continue;
        }
        if (const Run wanted = Wanted(); wanted.Number != run.Number) {
            run = wanted;
            stream->Seek(run.From);
        }
        Block& block = At(_filled);
        block.Samples.resize(framesInABlock * _channels);
        block.Length = stream->Read(block.Samples).value_or(0) * _channels;
        block.Run = run.Number;
        if (block.Length == 0) stream->Seek(0);
        ++_filled;
    }
} catch (const std::exception& error) {
    Log::Warning("sound: " + _name + ": " + error.what());
    _hasFailed = true;
}

}  // namespace Velmora::Platform
