// The message schemas of the protocol: what a .msg file says.
//
//     # A heading becomes a comment above the classes that follow.
//     PqKickParty: F10 u32, F14 u32
//     PqInvitePartyTovren = 0x4B4B07B3: F14 u32
//     PcAddMember: V0 u8, F8 wstr, L18 [u32]{V0 u32, F4 obj},
//         F24 byte[36], Raw rest
//     PcChatMsg: V0 obj(ChatMsg)
//
// Fields stand in wire order, each with its name and type; a list has the width of its count and the fields
// of its items. A line that begins with a blank continues the one before it.
//
// An "obj" is an embedded message, which may be of any class. If its class is known, it follows in
// parentheses. This only informs the reader: other classes can still be sent and received.
#pragma once

#include <optional>
#include <stdexcept>
#include <string>
#include <vector>

namespace Velmora::Schema {

struct Field;

struct Record {
    std::string Name;
    std::vector<Field> Fields;
};

struct Field {
    std::string Name;
    std::string Type;            // u8, u16, u32, u64, wstr, astr, obj, rest, byte or list
    int Size = 0;                // bytes of a block, or of a list's count
    std::string ObjectClass;     // the class of an obj, if it is known
    std::optional<Record> Item;  // of a list
};

struct Class : Record {
    std::string Schema;  // the line as it stands in the file
    std::string Id;      // where it is not the name's hash
    std::string Heading;
    std::string File;
    int Line = 0;
};

struct Family {
    std::string Name;
    std::vector<Class> Classes;
};

// Names file and line.
struct Error : std::runtime_error {
    Error(const std::string& file, int line, const std::string& what)
        : std::runtime_error(file + ":" + std::to_string(line) + ": " + what) {}
};

Family Parse(const std::string& file, const std::string& text);

// Fails if two classes of any files have the same name or the same stated id, or if an obj names an unknown
// class.
void CheckNames(const std::vector<Family>& families);

}  // namespace Velmora::Schema
