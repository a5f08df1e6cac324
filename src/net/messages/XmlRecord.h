// A plain struct for building XML trees and writing them in the binary form of the protocol.
#pragma once

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "net/codec/PacketWriter.h"

namespace Velmora::Protocol::GameServer {

// Core::Serialization::XmlNode reads what this struct writes. Copies share the lists of the original. Two
// nodes are equal if their texts are equal and they share the same lists.
struct XmlNode {
    using AttributeList = std::vector<std::pair<std::u16string, std::u16string>>;

    // Writes the node and everything below it.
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
