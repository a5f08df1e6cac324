#include "net/codec/Fields.h"

#include <fmt/format.h>

namespace Velmora::Protocol::GameServer {

void FieldWriter::FailMissing(std::string_view name) {
    throw InvalidOperationException(fmt::format("{} is required", name));
}

}  // namespace Velmora::Protocol::GameServer
