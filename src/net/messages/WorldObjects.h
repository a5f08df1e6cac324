// Records that travel with the class id of a name in front, though no class is registered under it.
#pragma once

#include "net/codec/Fields.h"

namespace Velmora::Protocol::GameServer {

class WorldObjects {
  public:
    // The class id of `className`, then what `body` writes.
    template <class F> static void Object(PacketWriter& writer, std::string_view className, F body) {
        writer.U32(Core::Packets::HashName(className));
        body(writer);
    }

    // For a list of fields: its first entry. The reader does not look at the id.
    template <class C> static void ClassId(C& c, std::string_view className) {
        if constexpr (C::Reading)
            c.In.U32();
        else
            c.Out.U32(Core::Packets::HashName(className));
    }
};

}  // namespace Velmora::Protocol::GameServer
