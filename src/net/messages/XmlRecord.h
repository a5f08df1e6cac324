// The protocol's own record of an XML node, for writing.
#pragma once

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "net/codec/PacketWriter.h"

namespace Velmora::Protocol::GameServer {

// In the byte form that Core::Serialization::XmlNode reads. Copies share the lists; two nodes are equal when
// they share them.
struct XmlNode {
    using AttributeList = std::vector<std::pair<std::u16string, std::u16string>>;

    void WriteTo(Core::Serialization::PacketWriter& writer) const;
    ByteBuffer ToBytes() const;
    std::string ToString() const;
    bool operator==(const XmlNode&) const = default;

    std::u16string Name;
    std::u16string Text;
    std::shared_ptr<AttributeList> Attrs;
    std::shared_ptr<std::vector<XmlNode>> Children;
};

}  // namespace Velmora::Protocol::GameServer
