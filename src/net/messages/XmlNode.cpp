/*
 * Reads, writes, searches and prints trees of nodes. In the binary form a node consists of its
 * name, its text, the counted attributes and the counted children, and each child has the same
 * form, so Read, Write and Dump call themselves.
 */
#include "net/messages/XmlNode.h"

#include <fmt/format.h>

#include "base/Text.h"

namespace Velmora::Core::Serialization {

std::shared_ptr<XmlNode> XmlNode::Read(PacketReader& reader, int depth) {
    // Limits the recursion, and so the use of the call stack, for received data. The root has
    // depth 0, so depth 64 is still accepted and 65 throws.
    if (depth > MaxDepth) throw PacketFormatException("xml nesting too deep");
    auto node = std::make_shared<XmlNode>();
    node->_name = reader.WString();
    node->_text = reader.WString();
    // The count is not used to reserve memory; the list grows only as entries are read.
    for (std::uint32_t left = reader.U32(); left > 0; --left) {
        auto& [key, value] = node->_attributes.emplace_back();
        key = reader.WString();
        value = reader.WString();
    }
    for (std::uint32_t left = reader.U32(); left > 0; --left)
        node->_children.push_back(Read(reader, depth + 1));
    return node;
}

void XmlNode::Write(PacketWriter& writer) const {
    writer.WString(_name);
    writer.WString(_text);
    writer.U32(static_cast<std::uint32_t>(_attributes.size()));
    for (const auto& [key, value] : _attributes) {
        writer.WString(key);
        writer.WString(value);
    }
    writer.U32(static_cast<std::uint32_t>(_children.size()));
    for (const auto& child : _children) child->Write(writer);
}

// An absent key gives nullopt, which differs from an attribute with an empty value.
std::optional<std::u16string> XmlNode::operator[](std::u16string_view key) const {
    for (const auto& attribute : _attributes)
        if (attribute.first == key) return attribute.second;
    return std::nullopt;
}

std::shared_ptr<XmlNode> XmlNode::Child(std::u16string_view name) const {
    for (const auto& child : _children)
        if (child->_name == name) return child;
    return nullptr;
}

XmlNode& XmlNode::Attr(std::u16string key, std::u16string value) {
    _attributes.emplace_back(std::move(key), std::move(value));
    return *this;
}

std::u16string XmlNode::TextOf(double value) { return ToUtf16(fmt::format("{}", value)); }
// Floats have their own overload because 0.1f widened to double would be printed as
// 0.10000000149011612 instead of 0.1.
std::u16string XmlNode::TextOf(float value) { return ToUtf16(fmt::format("{}", value)); }

// The child must not be null, since Write, Child and Dump use each child without a test.
XmlNode& XmlNode::Add(std::shared_ptr<XmlNode> child) {
    _children.push_back(std::move(child));
    return *this;
}

std::string XmlNode::ToString() const {
    std::string out;
    Dump(out, 0);
    return out;
}

void XmlNode::Dump(std::string& out, int indent) const {
    out.append(static_cast<std::size_t>(2 * indent), ' ');
    out += "<" + ToUtf8(_name);
    for (const auto& [key, value] : _attributes) out += fmt::format(" {}='{}'", ToUtf8(key), ToUtf8(value));
    out += ">" + ToUtf8(_text) + "\n";
    for (const auto& child : _children) child->Dump(out, indent + 1);
}

}  // namespace Velmora::Core::Serialization
