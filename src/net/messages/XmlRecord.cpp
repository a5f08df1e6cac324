/*
 * Turns an XmlNode tree into bytes by recursion: each node writes its name, text and attributes,
 * then its children in list order.
 */
#include "net/messages/XmlRecord.h"

#include <fmt/format.h>

#include "base/Text.h"

namespace Velmora::Protocol::GameServer {

void XmlNode::WriteTo(Core::Serialization::PacketWriter& writer) const {
    writer.WString(Name);
    writer.WString(Text);
    // A null list is written as count 0, so the bytes do not tell it from an empty list, although
    // operator== does.
    writer.U32(Attrs ? static_cast<std::uint32_t>(Attrs->size()) : 0);
    if (Attrs)
        for (const auto& [key, value] : *Attrs) {
            writer.WString(key);
            writer.WString(value);
        }
    writer.U32(Children ? static_cast<std::uint32_t>(Children->size()) : 0);
    if (Children)
        for (const XmlNode& child : *Children) child.WriteTo(writer);
}

ByteBuffer XmlNode::ToBytes() const {
    Core::Serialization::PacketWriter writer(256);
    WriteTo(writer);
    return writer.ToArray();
}

// Shows only the sizes of the lists and does not descend into them.
std::string XmlNode::ToString() const {
    return fmt::format("XmlNode {{ Name = {}, Text = {}, Attrs = {}, Children = {} }}", ToUtf8(Name),
                       ToUtf8(Text), Attrs ? Attrs->size() : 0, Children ? Children->size() : 0);
}

}  // namespace Velmora::Protocol::GameServer
