#include "net/codec/Fields.h"

#include <fmt/format.h>

#include "base/Text.h"

namespace Velmora::Protocol::GameServer {

// Replaces invalid UTF-8 by U+FFFD, because a JSON parser would refuse the whole text otherwise.
void FieldReader::Field(Utf8Text& v) {
    const auto bytes = In.Take(In.I32());
    v = ToUtf8(ToUtf16({reinterpret_cast<const char*>(bytes.data()), bytes.size()}));
}

void FieldWriter::FailMissing(std::string_view name) {
    throw InvalidOperationException(fmt::format("{} is required", name));
}

}  // namespace Velmora::Protocol::GameServer
