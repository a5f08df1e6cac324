/*
 * Turns a byte count that is polled over time into a status line with rate and time left, or a
 * notice that nothing arrives. The rate spans the samples in a ring buffer, taken at least a
 * second apart, so short bursts are smoothed out.
 */
#include "data/delivery/Speed.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/Numbers.h"

namespace Velmora::World {

namespace {

std::string TimeLeft(double seconds) {
    if (seconds >= 3600) return fmt::format(" · เหลือ {} ชม.", Fixed(seconds / 3600, 1));
    if (seconds >= 60) return fmt::format(" · เหลือ {} นาที", Fixed(seconds / 60, 0));
    return fmt::format(" · เหลือ {} วิ", Fixed(seconds, 0));
}

}  // namespace

std::string Speed::Line(std::int64_t got, std::int64_t total, double now) {
    // A finished download counts as progress on each call, so it never shows as stalled.
    if (got != _lastBytes || got >= total) {
        _lastBytes = got;
        _lastProgressTime = now;
    }
    if (now - _lastSampleTime >= 1) {
        _lastSampleTime = now;
        _samples[_count++ % _samples.size()] = {now, got};
        if (_count > 1) {
            // Once the ring is full, the slot to be overwritten next holds the oldest sample.
            const Sample& oldest = _samples[_count >= _samples.size() ? _count % _samples.size() : 0];
            const double time = now - oldest.Time;
            // `got` may become smaller, because the bytes of damaged files are subtracted again.
            const double rate = time > 0 ? std::max(0.0, static_cast<double>(got - oldest.Bytes) / time) : 0;
            // This also keeps the division below from a rate of zero.
            const bool isMoving = got < total && rate > 1024;
            _text = fmt::format("{} MB/วิ{}", Fixed(rate / 1048576, 1),
                                isMoving ? TimeLeft(static_cast<double>(total - got) / rate) : "");
        }
    }
    if (_lastProgressTime > 0 && now - _lastProgressTime > 5)
        return fmt::format("หยุดนิ่ง {} วิ (เช็กเน็ต) · จะต่อเองอัตโนมัติ", Fixed(now - _lastProgressTime, 0));
    return _text;
}

}  // namespace Velmora::World
