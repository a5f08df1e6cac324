// The message schemas of the protocol, as they are written in the .msg files:
//
//     # A heading becomes a comment above the classes that follow.
//     PqKickParty: F10 u32, F14 u32
//     PqInvitePartyTovren = 0x4B4B07B3: F14 u32
//     PcAddMember: V0 u8, F8 wstr, L18 [u32]{V0 u32, F4 obj},
//         F24 byte[36], Raw rest
//     PcChatMsg: V0 obj(ChatMsg)
//
// Each class has its fields in the order in which they are sent, each with its name and type. The id of a
// class is the hash of its name, unless another id is given. A line that begins with a space continues the
// line before it.
//
// The types are: u8 to u64 for integers, wstr for UTF-16 texts, astr for Latin-1 texts, byte[36] for a block
// of 36 bytes, and rest for all remaining bytes. [u32]{...} is a list: its count is sent as a u32, and the
// fields of each element are in the braces. obj is an embedded message of any class. If its class is known,
// it follows in parentheses, which only informs the reader: messages of other classes can still be sent and
// received.
#pragma once

#include <optional>
#include <stdexcept>
#include <string>
#include <vector>

namespace Velmora::Schema {

struct Field;

// The fields of a class, or of the elements of a list.
struct Record {
    std::string Name;
    std::vector<Field> Fields;
};

struct Field {
    std::string Name;
    std::string Type;            // u8, u16, u32, u64, wstr, astr, obj, rest, byte or list
    int Size = 0;                // the bytes of a block, or of the count of a list
    std::string ObjectClass;     // the class of an obj, if it is known
    std::optional<Record> Item;  // the fields of the elements of a list
};

struct Class : Record {
    std::string Schema;   // the text from the file, as one line
    std::string Id;       // empty if the id is the hash of the name
    std::string Heading;  // the heading above this class, only set for the first class below it
    std::string File;
    int Line = 0;
};

// All classes of one .msg file.
struct Family {
    std::string Name;
    std::vector<Class> Classes;
};

// An error in a schema. Its text begins with the file and the line.
struct Error : std::runtime_error {
    Error(const std::string& file, int line, const std::string& what)
        : std::runtime_error(file + ":" + std::to_string(line) + ": " + what) {}
};

// Parses the text of a .msg file. `file` is its path, from which the family gets its name.
Family Parse(const std::string& file, const std::string& text);

// Throws an Error if two classes have the same name or are given the same id, even in different files, or if
// the class of an obj is unknown.
void CheckNames(const std::vector<Family>& families);

}  // namespace Velmora::Schema
