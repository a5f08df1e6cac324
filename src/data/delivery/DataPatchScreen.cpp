// The progress screen of a patch, and the end of the patch on the main thread.
#include <fmt/format.h>

#include <algorithm>
#include <limits>

#include "base/Numbers.h"
#include "data/StartWords.h"
#include "data/delivery/DataPatch.h"
#include "data/delivery/NeededSpace.h"
#include "platform/core/Time.h"
#include "platform/device/Screen.h"

namespace Velmora::World {

// Moves the shown progress towards a target and, once the full bar has stayed for 0.6 s, destroys
// the object and calls the callback. TakeBootShot comes first, because the early returns would
// skip it.
void DataPatch::Update() {
    TakeBootShot();
    const double now = Platform::Time::Unscaled();
    const bool finished = _finished;
    constexpr float progressOfPhase[] = {0.3f, 0.62f, 0.88f};
    const float target = finished ? 1 : progressOfPhase[_phase];
    // A frame counts for 0.05 s at most, so after a long stall the bar moves by 0.045 at the end
    // instead of filling at once.
    const float step = std::min(Platform::Time::UnscaledDelta(), 0.05f) * (finished ? 0.9f : 0.55f);
    _shown += std::clamp(target - _shown, -step, step);
    if (!finished) return;
    if (_shown >= 1 && !_doneAt) _doneAt = now;
    if (!_doneAt || now - *_doneAt < 0.6) return;
    // Later calls now return early, so the callback runs once.
    _finished = false;
    // Moved out first, so that the call does not need this object after Destroy.
    const auto done = std::move(_done);
    Destroy(Object());
    if (done) done();
}

void DataPatch::TakeBootShot() {
    const double now = Platform::Time::Unscaled();
    if (!_shotAt) {
        // Infinity means that no picture is due. It is set before the checks, so each early return
        // below is final and the words are read once.
        _shotAt = std::numeric_limits<double>::infinity();
        const auto words = StartWords::Args();
        const auto word = std::ranges::find(words, "-bootshot");
        // A file name and the seconds must follow. If they are the last words, the distance is 3;
        // without -bootshot it is 0.
        if (words.end() - word <= 2) return;
        const auto seconds = ToNumber<double>(word[2]);
        if (!seconds) return;
        _shotAt = now + *seconds;
        _shotFile = word[1];
    }
    if (now < *_shotAt) return;
    _shotAt = std::numeric_limits<double>::infinity();
    Platform::Screen::Capture(_shotFile);
}

ProgressScreen DataPatch::Screen() {
    const auto grouped = [](std::int64_t number) { return WithCommas(static_cast<double>(number)); };
    std::scoped_lock lock(_mutex);
    const std::string version = _dataVer.empty() ? "" : "ข้อมูล " + _dataVer.substr(0, 8);
    // Update clears _finished before it destroys the object; _doneAt then still marks the end.
    const bool hasEnded = _finished || _doneAt;
    if (const std::int64_t missing = _missingSpace; hasEnded && missing > 0)
        return {"พื้นที่ว่างในเครื่องไม่พอ - เล่นด้วยข้อมูลเดิม", _shown, NoSpaceException::Advice(missing)};
    if (hasEnded)
        return {_failed       ? "เชื่อมต่อเซิร์ฟเวอร์ไม่ได้ - เล่นด้วยข้อมูลเดิม"
                : _downloaded ? "อัปเดตข้อมูลเกมเสร็จสิ้น"
                              : "ตรวจสอบไฟล์เสร็จสิ้น",
                _shown, version};
    // _bundles must be set once _count is above 0. Without a byte total, the files count: 3 of 12
    // give 0.25.
    if (const int count = _count; count > 0) {
        const std::int64_t bytes = _bytes, got = _bundles->Got;
        const int done = _bundles->Done;
        return {
            _stage,
            bytes > 0 ? static_cast<double>(got) / static_cast<double>(bytes)
                      : static_cast<double>(done) / count,
            fmt::format("{} / {} ไฟล์  ({} / {} MB)  ·  {}", grouped(done), grouped(count), Megabytes(got, 1),
                        Megabytes(bytes, 1), _speed.Line(got, bytes, Platform::Time::Real()))};
    }
    if (const int total = _checkTotal; total > 0)
        return {_stage, static_cast<double>(_checkDone) / total,
                fmt::format("{} / {} ไฟล์", grouped(_checkDone), grouped(total))};
    constexpr const char* titles[] = {"กำลังเชื่อมต่อเซิร์ฟเวอร์", "กำลังตรวจสอบเวอร์ชัน", "กำลังตรวจสอบไฟล์เกม"};
    return {titles[_phase], _shown, version};
}

}  // namespace Velmora::World
