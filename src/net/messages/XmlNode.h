// A tree of named nodes with texts and attributes. It can be read from XML documents, and from messages in
// the binary form of the protocol.
#pragma once

#include <concepts>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "net/codec/PacketReader.h"
#include "net/codec/PacketWriter.h"

namespace Velmora::Core::Serialization {

class XmlNode {
  public:
    static constexpr int MaxDepth = 64;  // of the binary form; an XML document can have 1000 levels

    XmlNode() = default;
    explicit XmlNode(std::u16string name, std::u16string text = {})
        : _name(std::move(name)), _text(std::move(text)) {}

    // Parses an XML document and returns its root element. Throws a PacketFormatException if the document is
    // not valid XML. Prefixes of names are removed, and an element with children has no text.
    static std::shared_ptr<XmlNode> From(std::string_view document);
    // Reads the binary form. `depth` is 0 for the root. Throws if the depth exceeds MaxDepth.
    static std::shared_ptr<XmlNode> Read(PacketReader& reader, int depth);
    // Writes the binary form.
    void Write(PacketWriter& writer) const;

    const std::u16string& Name() const { return _name; }
    void SetName(std::u16string name) { _name = std::move(name); }
    const std::u16string& Text() const { return _text; }
    void SetText(std::u16string text) { _text = std::move(text); }
    // The same key may occur several times.
    std::vector<std::pair<std::u16string, std::u16string>>& Attributes() { return _attributes; }
    std::vector<std::shared_ptr<XmlNode>>& Children() { return _children; }

    // Returns the value of the first attribute with this key.
    std::optional<std::u16string> operator[](std::u16string_view key) const;
    // Returns the first child with this name, or null.
    std::shared_ptr<XmlNode> Child(std::u16string_view name) const;

    // Attr adds an attribute, and Add a child. They return this node, so that calls can be chained.
    XmlNode& Attr(std::u16string key, std::u16string value);
    template <class T>
    requires std::is_arithmetic_v<T> XmlNode& Attr(std::u16string key, T value) {
        return Attr(std::move(key), TextOf(value));
    }
    XmlNode& Add(std::shared_ptr<XmlNode> child);

    // Returns an outline for the log, with one line for each node. It is not valid XML.
    std::string ToString() const;
    void Dump(std::string& out, int indent) const;

  private:
    static std::u16string TextOf(double value);
    static std::u16string TextOf(float value);
    static std::u16string TextOf(std::integral auto value) {
        const std::string digits = std::to_string(value);
        return {digits.begin(), digits.end()};
    }
    static std::u16string TextOf(bool value) { return value ? u"True" : u"False"; }

    std::u16string _name, _text;
    std::vector<std::pair<std::u16string, std::u16string>> _attributes;
    std::vector<std::shared_ptr<XmlNode>> _children;
};

}  // namespace Velmora::Core::Serialization
