#include "base/LogFile.h"

#include <algorithm>

namespace Velmora {

void LogFile::Write(std::string_view lines) {
    _file.Write({reinterpret_cast<const std::uint8_t*>(lines.data()), lines.size()});
    const std::int64_t size = _file.Size();
    if (size <= _part) _beginning = size;
    if (size > 4 * _part) Shorten();
}

void LogFile::Shorten() {
    ByteBuffer newest(static_cast<std::size_t>(_part));
    _file.ReadAt(_file.Size() - _part, newest);
    newest.erase(newest.begin(), std::ranges::find(newest, '\n'));  // the rest of a line
    _file.Truncate(_beginning);
    constexpr std::string_view gap = "[lines are left out here]";
    newest.insert(newest.begin(), gap.begin(), gap.end());
    _file.Write(newest);
}

}  // namespace Velmora
