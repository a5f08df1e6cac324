// Helpers for groups of fields that begin with a class id, like a message, but are not a message class.
#pragma once

#include "net/codec/Fields.h"

namespace Velmora::Protocol::GameServer {

class WorldObjects {
  public:
    // Writes the class id of `className`, and then whatever `body` writes.
    template <class F> static void Object(PacketWriter& writer, std::string_view className, F body) {
        writer.U32(Core::Packets::HashName(className));
        body(writer);
    }

    // Reads or writes the class id, as the first entry of a field list. Reading accepts any class id.
    template <class C> static void ReadOrWriteClassId(C& c, std::string_view className) {
        if constexpr (C::Reading)
            c.In.U32();
        else
            c.Out.U32(Core::Packets::HashName(className));
    }
};

}  // namespace Velmora::Protocol::GameServer
