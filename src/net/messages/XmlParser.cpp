// Parses XML documents into XmlNode trees.
#include <expat.h>
#include <fmt/format.h>

#include "base/Text.h"
#include "net/messages/XmlNode.h"

namespace Velmora::Core::Serialization {

namespace {

constexpr std::size_t MaxElementDepth = 1000;

struct Builder {
    XML_Parser Parser;
    std::shared_ptr<XmlNode> Root;
    std::vector<XmlNode*> Open;      // the elements that have begun, but not ended, from the root on
    std::vector<std::string> Texts;  // the texts of the open elements
    bool TooDeep = false;
};

// Returns the name without its namespace prefix.
std::u16string LocalName(std::string_view name) {
    // Without a prefix, find returns npos, and npos + 1 is 0.
    return ToUtf16(name.substr(name.find(':') + 1));
}

void XMLCALL Start(void* user, const char* name, const char** attributes) {
    Builder& builder = *static_cast<Builder*>(user);
    if (builder.Open.size() == MaxElementDepth) {
        builder.TooDeep = true;
        XML_StopParser(builder.Parser, XML_FALSE);
        return;
    }
    auto node = std::make_shared<XmlNode>(LocalName(name));
    for (; *attributes; attributes += 2) node->Attr(LocalName(attributes[0]), ToUtf16(attributes[1]));
    builder.Open.push_back(node.get());
    builder.Texts.emplace_back();
    if (builder.Open.size() == 1)
        builder.Root = std::move(node);
    else
        builder.Open[builder.Open.size() - 2]->Add(std::move(node));
}

void XMLCALL End(void* user, const char*) {
    Builder& builder = *static_cast<Builder*>(user);
    // The text of an element that has children is dropped.
    if (builder.Open.back()->Children().empty()) builder.Open.back()->SetText(ToUtf16(builder.Texts.back()));
    builder.Open.pop_back();
    builder.Texts.pop_back();
}

void XMLCALL Characters(void* user, const char* text, int length) {
    static_cast<Builder*>(user)->Texts.back().append(text, static_cast<std::size_t>(length));
}

}  // namespace

std::shared_ptr<XmlNode> XmlNode::From(std::string_view document) {
    const std::unique_ptr<XML_ParserStruct, decltype(&XML_ParserFree)> parser(XML_ParserCreate(nullptr),
                                                                              XML_ParserFree);
    Builder builder{parser.get(), nullptr, {}, {}, false};
    XML_SetUserData(parser.get(), &builder);
    XML_SetElementHandler(parser.get(), Start, End);
    XML_SetCharacterDataHandler(parser.get(), Characters);
    if (XML_Parse(parser.get(), document.data(), static_cast<int>(document.size()), XML_TRUE) ==
        XML_STATUS_OK)
        return builder.Root;
    if (builder.TooDeep) throw PacketFormatException("xml nesting too deep");
    throw PacketFormatException(fmt::format("xml line {}: {}", XML_GetCurrentLineNumber(parser.get()),
                                            XML_ErrorString(XML_GetErrorCode(parser.get()))));
}

}  // namespace Velmora::Core::Serialization
