/*
 * Writes lines to a file and, once it exceeds four parts, cuts it down to its beginning, a gap
 * mark and the newest part.
 */
#include "base/LogFile.h"

#include <algorithm>

namespace Velmora {

void LogFile::Write(std::string_view lines) {
    _file.Write({reinterpret_cast<const std::uint8_t*>(lines.data()), lines.size()});
    const std::int64_t size = _file.Size();
    if (size <= _partSize) _beginningSize = size;
    if (size > 4 * _partSize) Shorten();
}

void LogFile::Shorten() {
    ByteBuffer newest(static_cast<std::size_t>(_partSize));
    _file.ReadAt(_file.Size() - _partSize, newest);
    // The line end that is found stays, and ends the gap line inserted before it.
    newest.erase(newest.begin(), std::ranges::find(newest, '\n'));  // an incomplete line
    _file.Truncate(_beginningSize);
    constexpr std::string_view gap = "[lines are left out here]";
    newest.insert(newest.begin(), gap.begin(), gap.end());
    _file.Write(newest);
}

}  // namespace Velmora
