// A small tree of named nodes with texts and attributes, in the protocol's byte form.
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
    static constexpr int MaxDepth = 64;

    XmlNode() = default;
    explicit XmlNode(std::u16string name, std::u16string text = {})
        : _name(std::move(name)), _text(std::move(text)) {}

    // The whole document's root element. Fails with a PacketFormatException when it is no XML.
    static std::shared_ptr<XmlNode> From(std::string_view document);
    static std::shared_ptr<XmlNode> Read(PacketReader& reader, int depth);
    void Write(PacketWriter& writer) const;

    const std::u16string& Name() const { return _name; }
    void SetName(std::u16string name) { _name = std::move(name); }
    const std::u16string& Text() const { return _text; }
    void SetText(std::u16string text) { _text = std::move(text); }
    // Keys may repeat.
    std::vector<std::pair<std::u16string, std::u16string>>& Attributes() { return _attributes; }
    std::vector<std::shared_ptr<XmlNode>>& Children() { return _children; }

    // The value of the first attribute of that key.
    std::optional<std::u16string> operator[](std::u16string_view key) const;
    // The first child of that name, or null.
    std::shared_ptr<XmlNode> Child(std::u16string_view name) const;

    XmlNode& Attr(std::u16string key, std::u16string value);
    template <class T>
    requires std::is_arithmetic_v<T> XmlNode& Attr(std::u16string key, T value) {
        return Attr(std::move(key), TextOf(value));
    }
    XmlNode& Add(std::shared_ptr<XmlNode> child);

    // An outline for reading, not for parsing: a line a node, without closing tags.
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
