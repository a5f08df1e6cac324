#include "platform/FrameTimes.h"

#include <algorithm>
#include <cmath>

namespace Velmora::Platform {

void FrameTimes::SetRefreshTime(double seconds) {
    if (seconds == _refreshTime) return;
    _refreshTime = _averageRefresh = seconds;
}

double FrameTimes::Next(double measured) {
    const double due = std::max(measured + _lag, 0.0);
    double next = due;
    if (_refreshTime > 0) {
        const auto wholeRefreshes = [this](double time) { return std::round(time / _refreshTime); };
        _averageRefresh += (measured / std::max(wholeRefreshes(measured), 1.0) - _averageRefresh) / 50;
        // Some displays refresh whenever a frame is ready, and some systems report a wrong rate. The average
        // shows it.
        const bool isSynced = std::abs(_averageRefresh - _refreshTime) < 0.02 * _refreshTime;
        const double even = wholeRefreshes(due) * _refreshTime;
        const double difference = due - even;
        // Adding a tenth of the difference keeps the clocks close to real time, although the reported rate
        // is rounded.
        if (isSynced && even > 0 && std::abs(difference) < _refreshTime / 4) next = even + difference / 10;
    }
    _lag = due - next;
    return next;
}

}  // namespace Velmora::Platform
