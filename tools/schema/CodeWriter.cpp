/*
 * Turns a parsed Family into the text of a C++ header and of its source file. Both texts come from
 * walking the same tree of records: a list field carries the record of its elements, and the
 * writers call themselves for it before they finish the owner. The header gets the structs with
 * their members, the source gets the bodies of Each and the table of classes, so names that both
 * build have to agree.
 */
#include "tools/schema/CodeWriter.h"

#include <algorithm>
#include <map>
#include <sstream>
#include <utility>

namespace Velmora::Schema {

namespace {

constexpr std::size_t LineWidth = 110;

// Breaks the text into lines. The first one begins with `first`, all others with `next`.
std::string Wrap(const std::string& first, const std::string& next, const std::string& text) {
    // Reading by words turns each run of white space into one space and drops the space that
    // FieldList leaves after its last call.
    std::istringstream words(text);
    std::string out;
    std::string line = first;
    bool empty = true;
    for (std::string word; words >> word;) {
        // The 1 is the space before the word: a line of 100 characters takes a word of 9, but one
        // of 10 moves on. The first word of a line is not measured, so an overlong word stays
        // whole.
        if (!empty && line.size() + 1 + word.size() > LineWidth) {
            out += line + "\n";
            line = next;
            empty = true;
        }
        line += (empty ? "" : " ") + word;
        empty = false;
    }
    return out + line + "\n";
}

std::string TypeOf(const Field& field) {
    static const std::map<std::string, std::string> types = {
        {"u8", "std::uint8_t"},     {"u16", "std::uint16_t"},
        {"u32", "std::uint32_t"},   {"u64", "std::uint64_t"},
        {"wstr", "std::u16string"}, {"astr", "AStr"},
        {"obj", "Object"},          {"rest", "Rest"}};
    if (field.Type == "byte") return "Fixed<" + std::to_string(field.Size) + ">";
    // Size is the width of the count in bytes, and 4 is left out: a u32 count gives List<AItem>, a
    // u16 count List<AItem, 2>.
    if (field.Type == "list")
        return "List<" + field.Item->Name + (field.Size == 4 ? "" : ", " + std::to_string(field.Size)) + ">";
    // Throws std::out_of_range for an unknown type, so this table has to cover the parser's
    // PlainTypes.
    return types.at(field.Type);
}

void WriteMembers(std::ostream& out, const Record& record, const std::string& indent) {
    // The structs of list elements come first, because the members below name them in their types.
    for (const Field& field : record.Fields) {
        if (!field.Item) continue;
        out << "\n"
            << indent << "struct " << field.Item->Name << " : RecordOf<" << field.Item->Name << "> {\n";
        WriteMembers(out, *field.Item, indent + "    ");
        out << "\n" << indent << "    template <class C> void Each(C& c);\n" << indent << "};\n";
    }
    if (!record.Fields.empty()) out << "\n";
    for (const Field& field : record.Fields)
        out << indent << TypeOf(field) << " " << field.Name << (field.Type[0] == 'u' ? " = 0" : "") << ";\n";
}

// Returns the calls that read or write the fields, such as: c(A, B); c.Object(C, "Owner.C");
std::string FieldList(const Record& record) {
    std::string out;
    std::string plainFields;  // the arguments of the next call of c(...)
    auto finish = [&] {
        if (!plainFields.empty()) out += "c(" + std::exchange(plainFields, "") + "); ";
    };
    for (const Field& field : record.Fields) {
        // An obj ends the current run of plain fields, so that the calls keep the order of the
        // schema.
        if (field.Type == "obj") {
            finish();
            out += "c.Object(" + field.Name + ", \"" + record.Name + "." + field.Name + "\"); ";
        } else {
            plainFields += (plainFields.empty() ? "" : ", ") + field.Name;
        }
    }
    finish();
    return out;
}

void WriteCode(std::ostream& out, const Record& record, const std::string& scope) {
    const std::string name = scope + record.Name;
    for (const Field& field : record.Fields)
        if (field.Item) WriteCode(out, *field.Item, name + "::");
    // Without fields the parameter stays unnamed, as the body would not use it.
    const std::string start =
        "template <class C> void " + name + "::Each(C&" + (record.Fields.empty() ? "" : " c") + ") {";
    const std::string body = FieldList(record);
    // The 2 stands for the space before the body and the closing brace. The body brings its own
    // space at the end.
    if (start.size() + body.size() + 2 <= LineWidth)
        out << start << (body.empty() ? "" : " ") << body << "}\n";
    else
        out << start << "\n" << Wrap("    ", "      ", body) << "}\n";
    out << "PACKET_CODE(" << name << ")\n";
}

// Converts the name of a family: race_rooms becomes RaceRooms.
std::string PascalCase(const std::string& family) {
    std::string title;
    bool upper = true;
    for (const char c : family) {
        if (c != '_') title += upper ? static_cast<char>(std::toupper(c)) : c;
        upper = c == '_';
    }
    return title;
}

}  // namespace

std::string HeaderOf(const Family& family) {
    std::ostringstream out;
    out << "// Generated from " << family.Name << ".msg. Change that file, not this one.\n"
        << "#pragma once\n\n#include \"net/codec/Fields.h\"\n\n"
        << "namespace Velmora::Protocol::GameServer {\n";
    for (const Class& type : family.Classes) {
        // The parser gives a heading just to the first class after it, so it is printed once above
        // its group.
        if (!type.Heading.empty()) out << "\n// ---- " << type.Heading << "\n";
        out << "\n" << Wrap("// ", "//     ", type.Schema);
        out << "struct " << type.Name << " : PacketOf<" << type.Name << "> {\n";
        if (type.Id.empty())
            out << "    PACKET(" << type.Name << ")\n";
        else
            out << "    PACKET_NAME_AS(" << type.Name << ", \"" << type.Name << "\", " << type.Id << ")\n"
                << "    template <class C> void Each(C& c);\n";
        WriteMembers(out, type, "    ");
        out << "};\n";
    }
    out << "\n// The table of all classes above, which PacketRegistry needs.\n"
        << "std::span<const Core::Packets::PacketClass* const> " << PascalCase(family.Name)
        << "Classes();\n\n"
        << "}  // namespace Velmora::Protocol::GameServer\n";
    return out.str();
}

std::string SourceOf(const Family& family) {
    std::ostringstream out;
    out << "// Generated from " << family.Name << ".msg. Change that file, not this one.\n"
        << "#include \"net/catalogue/" << family.Name << "/" << family.Name << ".h\"\n\n"
        << "namespace Velmora::Protocol::GameServer {\n\n";
    for (const Class& type : family.Classes) {
        WriteCode(out, type, "");
        out << "\n";
    }
    // The name must match the declaration in HeaderOf. The generated array is static because the
    // returned span only points to it.
    out << "std::span<const Core::Packets::PacketClass* const> " << PascalCase(family.Name) << "Classes() {\n"
        << "    using Core::Packets::ClassOf;\n"
        << "    static constexpr const Core::Packets::PacketClass* classes[] = {\n";
    for (const Class& type : family.Classes) out << "        &ClassOf<" << type.Name << ">,\n";
    out << "    };\n    return classes;\n}\n\n}  // namespace Velmora::Protocol::GameServer\n";
    return out.str();
}

}  // namespace Velmora::Schema
